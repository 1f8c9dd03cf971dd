/*
 * Gathers the subject and registry operations into one table and re-exports both modules.
 */
import { joinTables } from '../contract';
import { registryTable } from './registry';
import { subjectsTable } from './subjects';

export * from './registry';
export * from './subjects';

export const archiveTable = joinTables(subjectsTable, registryTable);
