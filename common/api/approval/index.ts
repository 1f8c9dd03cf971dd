/*
 * Joins the template, record and leave operations into one table and passes on everything their
 * modules export.
 */
import { joinTables } from '../contract';
import { leaveTable } from './leave';
import { approvalRecordsTable } from './records';
import { approvalTemplatesTable } from './templates';

export * from './leave';
export * from './records';
export * from './templates';

export const approvalTable = joinTables(approvalTemplatesTable, approvalRecordsTable, leaveTable);
