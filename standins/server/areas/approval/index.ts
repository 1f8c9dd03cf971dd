import type { Area } from '../../kit';
import { serveExports } from './exports';
import { serveLeaveImport } from './leave/balanceImport';
import { serveLeaveBalances } from './leave/balances';
import { serveLeaveTypes } from './leave/types';
import { addApprovalOperator } from './operator';
import { serveRecords } from './records';
import { approvalDoor } from './seed';
import { serveTemplates } from './templates';

/** Approval templates and requests, and the leave that they book. */
export const approval: Area = kit => {
  const door = approvalDoor(kit);
  serveTemplates(kit);
  serveRecords(kit, door);
  serveExports(kit, door);
  serveLeaveTypes(kit);
  serveLeaveBalances(kit, door);
  serveLeaveImport(kit, door);
  addApprovalOperator(kit, door);
};
