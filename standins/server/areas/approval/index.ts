/*
 * Puts the approval area together on one server kit. The access object is created first, because
 * records, exports, leave balances, leave import and the operator page share it; templates and
 * leave types need just the kit.
 */
import type { Area } from '../../kit';
import { serveExports } from './exports';
import { serveLeaveImport } from './leave/balanceImport';
import { serveLeaveBalances } from './leave/balances';
import { serveLeaveTypes } from './leave/types';
import { addApprovalOperator } from './operator';
import { serveRecords } from './records';
import { approvalAccess } from './seed';
import { serveTemplates } from './templates';

/** Approval templates and requests, and the leave that they book. */
export const approval: Area = kit => {
  const access = approvalAccess(kit);
  serveTemplates(kit);
  serveRecords(kit, access);
  serveExports(kit, access);
  serveLeaveTypes(kit);
  serveLeaveBalances(kit, access);
  serveLeaveImport(kit, access);
  addApprovalOperator(kit, access);
};
