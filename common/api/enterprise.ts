import { approvalTable } from './approval';
import { apiApplicationsTable, applicationsTable, desktopMenuTable, marketplaceTable } from './apps';
import { archiveTable } from './archive';
import { brandsTable } from './brands';
import { assistantAdminTable } from './chat';
import { codeTable } from './code';
import { joinTables } from './contract';
import { imageTable, videoTable } from './creation';
import { developerTable } from './developer';
import { attendanceTable, employeeArchivesTable, employeesTable, hrTable, payTable, performanceTable, recruitmentTable } from './hr';
import { legalTable } from './legal';
import { knowledgeTable } from './library';
import { teamTable } from './team';
import { uploadsTable } from './uploads';

/** All operations of `enterpriseApi`, the client that several areas share. */
export const enterpriseTable = joinTables(
  uploadsTable,
  teamTable,
  employeesTable,
  employeeArchivesTable,
  desktopMenuTable,
  applicationsTable,
  marketplaceTable,
  apiApplicationsTable,
  developerTable,
  codeTable,
  knowledgeTable,
  brandsTable,
  assistantAdminTable,
  imageTable,
  videoTable,
  hrTable,
  attendanceTable,
  payTable,
  performanceTable,
  recruitmentTable,
  approvalTable,
  archiveTable,
  legalTable,
);
