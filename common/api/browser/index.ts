import { clamp } from '../../clamp';
import type { Recording } from '../../recording';
import type { PackagedSkill } from '../../skill/skillPackage';
import { operation, type PageQuery } from '../contract';
import type {
  BrowserRunPlan,
  BrowserSkill,
  BrowserSkillGrant,
  BrowserSkillRun,
  BrowserSkillShares,
  BrowserSkillVersion,
  ReportedRunResult,
  RunningBrowserTask,
  ServerRunPlanEntry,
} from './records';

export type * from './records';

export interface NewBrowserSkill {
  name: string;
  description: string;
  triggers: string;
  siteOrigin: string;
  spec: string;
  /** A skill of the same name is never replaced. */
  createOnly: true;
  allowDuplicateName: boolean;
}
export interface BrowserSkillChanges {
  /** Stored as a new version. */
  spec?: string;
  reason?: string;
  isEnabled?: boolean;
}

export const browserAgentTable = {
  listBrowserSkills: operation(
    'GET /api/browser-agent/skills',
    ({ search, source, page = 1, pageSize = 20 }: { search?: string; source?: string } & PageQuery = {}) => ({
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
  getBrowserSkillByName: operation('GET /api/browser-agent/skill-by-name', (name: string) => ({ query: { name } })).returns<{
    skill: BrowserSkill;
  }>(),
  createBrowserSkill: operation('POST /api/browser-agent/skills').takes<NewBrowserSkill>().keyed().returns<{ skill: BrowserSkill }>(),
  importBrowserSkill: operation('POST /api/browser-agent/skill-imports').takes<PackagedSkill>().keyed().returns<{ skill: BrowserSkill }>(),
  updateBrowserSkill: operation('PATCH /api/browser-agent/skills/:id').takes<BrowserSkillChanges>().returns<{ skill: BrowserSkill }>(),
  deleteBrowserSkill: operation('DELETE /api/browser-agent/skills/:id').takes<undefined>().returns<object>(),
  listBrowserSkillVersions: operation(
    'GET /api/browser-agent/skills/:id/versions',
    (id: string, { page = 1, pageSize = 20 }: PageQuery = {}) => ({ path: { id }, query: { page, pageSize } }),
  ).returns<{ versions: BrowserSkillVersion[]; hasMore: boolean; page: number }>(),
  saveBrowserRecording: operation('POST /api/browser-agent/recordings')
    .takes<{ content: Recording | string }>()
    .keyed()
    .returns<{ recordingKey: string; skill: BrowserSkill }>(),

  getBrowserSkillShares: operation('GET /api/browser-agent/skills/:id/shares').takes<undefined>().returns<BrowserSkillShares>(),
  saveBrowserSkillShares: operation('PUT /api/browser-agent/skills/:id/shares').takes<BrowserSkillGrant>().returns<object>(),

  listServerRunPlans: operation('GET /api/browser-agent/skills/:id/run-plans')
    .takes<undefined>()
    .returns<{ plans: ServerRunPlanEntry[] }>(),
  saveServerRunPlan: operation(
    'PUT /api/browser-agent/skills/:id/run-plans/:planId',
    (id: string, planId: string, name: string, plan: BrowserRunPlan, isActive: boolean) => ({
      path: { id, planId },
      body: { name, plan, isActive },
    }),
  ).returns<object>(),
  deleteServerRunPlan: operation('DELETE /api/browser-agent/skills/:id/run-plans/:planId').takes<undefined>().returns<object>(),

  reportBrowserSkillRun: operation('POST /api/browser-agent/skills/:id/runs', (id: string, result: ReportedRunResult) => ({
    path: { id },
    body: { result },
  }))
    .unkeyed()
    .returns<{ runId: string; recoveryIds: string[] }>(),
  listBrowserSkillRuns: operation('GET /api/browser-agent/runs', ({ page, pageSize }: PageQuery = {}) => ({
    query: { page: Math.max(1, Number(page) || 1), pageSize: clamp(Number(pageSize) || 20, 1, 50) },
  })).returns<{ runs: BrowserSkillRun[]; running: RunningBrowserTask[]; hasMore: boolean; page: number }>(),
};
