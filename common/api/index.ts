import { applicationsTable } from './applications';
import { approvalTable } from './approval';
import { archiveFiles, archiveTable } from './archive';
import { assetsTable } from './assets';
import { assistantAdminTable } from './assistantAdmin';
import { attendanceTable } from './attendance';
import { authTable } from './auth';
import { browserAgentTable } from './browserAgent';
import { codeTable } from './code';
import { collaborationTable } from './collaboration';
import type { ApiTable } from './contract';
import { creationStreams, creationTable } from './creation';
import { employeesTable } from './employees';
import { feedbackTable } from './feedback';
import { bookkeepingTable, financeAccessTable, financeTable } from './finance';
import { hrTable } from './hr';
import { knowledgeTable } from './knowledge';
import { legalStreams, legalTable } from './legal';
import { onboardingTable } from './onboarding';
import { payTable } from './pay';
import { recruitmentTable } from './recruitment';
import { scheduledTasksTable } from './scheduledTasks';
import { teamTable } from './team';
import { uploadsTable } from './uploads';
import { usageTable, walletTable } from './wallet';

/** All operations of `enterpriseApi`. A new product area adds its table here. */
export const enterpriseTable = {
  ...uploadsTable,
  ...teamTable,
  ...employeesTable,
  ...applicationsTable,
  ...codeTable,
  ...knowledgeTable,
  ...assistantAdminTable,
  ...creationTable,
  ...hrTable,
  ...attendanceTable,
  ...payTable,
  ...recruitmentTable,
  ...approvalTable,
  ...archiveTable,
  ...legalTable,
};

/** Every table by the name of its client, for the server's list of operations. */
export const apiTables: Record<string, ApiTable> = {
  authApi: authTable,
  walletApi: walletTable,
  usage: usageTable,
  collaborationApi: collaborationTable,
  feedbackApi: feedbackTable,
  onboardingApi: onboardingTable,
  scheduledTaskApi: scheduledTasksTable,
  enterpriseApi: enterpriseTable,
  streams: { ...legalStreams, ...creationStreams },
  files: archiveFiles,
  browserAgent: browserAgentTable,
  assetApi: assetsTable,
  financeAccessApi: financeAccessTable,
  bookkeepingApi: bookkeepingTable,
  finance: financeTable,
};

export type * from './applications';
export type * from './archive';
export type * from './assets';
export type * from './auth';
export type * from './browserAgent';
export type * from './collaboration';
export type * from './contract';
export type * from './employees';
export type * from './finance';
export type * from './legal';
export type * from './onboarding';
export type * from './scheduledTasks';
export type * from './team';
export type * from './uploads';
export type * from './wallet';
