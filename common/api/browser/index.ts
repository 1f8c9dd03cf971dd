import type { Recording } from '../../recording';
import { operation } from '../contract';

/** A browser skill, as the server keeps it. */
export interface BrowserSkill {
  id: string;
  name: string;
  description: string;
  triggers: string;
  notes: string;
  siteOrigin: string;
  /** The steps, as JSON text. */
  spec: string;
  isEnabled: boolean;
  isCreator: boolean;
  canManage: boolean;
  scope: string;
  source: string;
  category: string;
  memberId: string;
  memberName: string;
  updatedAt: string;
  runCount: number;
  sharedMemberCount: number;
  sharedDepartmentCount: number;
}

/** What the user has set for the runs of a skill: its rows and values. */
export interface BrowserRunPlan {
  /** Other versions are ignored. */
  version: 2;
  id: string;
  name: string;
  mode: 'single' | 'batch';
  /** Parameter to column of a sheet. */
  headerByField: Record<string, string>;
  /** Values for every row. */
  fixedValues: Record<string, unknown>;
  imageMatchField?: string;
  rows: Record<string, unknown>[];
  updatedAt: string;
}
/** A plan as the server keeps it for the user's other computers: without paths of files. */
export interface ServerRunPlanEntry {
  planId: string;
  name: string;
  plan: Omit<BrowserRunPlan, 'version'> & { version: number };
  isActive: boolean;
  updatedAt: string;
}

export const browserAgentTable = {
  listBrowserSkills: operation(
    'GET /api/browser-agent/skills',
    ({ search, source, page = 1, pageSize = 20 }: { search?: string; source?: string; page?: number; pageSize?: number } = {}) => ({
      query: { search, source, page, pageSize },
    }),
  ).returns<{ skills: BrowserSkill[]; hasMore: boolean; page: number; canManageAll: boolean; hasMarketplace: boolean }>(),
  getBrowserSkill: operation(
    'GET /api/browser-agent/skills/:id',
    (id: string, { includeDraft, manualRun }: { includeDraft?: boolean; manualRun?: boolean } = {}) => ({
      path: { id },
      query: { includeDraft: includeDraft ? '1' : undefined, manualRun: manualRun ? '1' : undefined },
    }),
  ).returns<{ skill: BrowserSkill }>(),
  listServerRunPlans: operation('GET /api/browser-agent/skills/:id/run-plans')
    .takes<undefined>()
    .returns<{ plans: ServerRunPlanEntry[] }>(),
  saveBrowserRecording: operation('POST /api/browser-agent/recordings')
    .takes<{ content: Recording | string }>()
    .returns<{ recordingKey: string; skill: BrowserSkill }>(),
};
