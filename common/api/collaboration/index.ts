/*
 * Merges the task, group and notice tables into one; an operation name found in two of them fails
 * to compile.
 */
import { joinTables } from '../contract';
import { taskGroupsTable } from './groups';
import { noticesTable } from './notices';
import { collaborationTasksTable } from './tasks';

export * from './groups';
export * from './notices';
export * from './records';
export * from './tasks';

export const collaborationTable = joinTables(collaborationTasksTable, taskGroupsTable, noticesTable);
