import type { RunParamField } from '../../../../../common/skill/parameters';
import { type AutomationApi, automationApi, type BrowserRunPlan } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { statusOf } from '../../../kit';
import {
  confirmPlanDeleted,
  deleteLocalRunPlan,
  keepLocalPlanFiles,
  listLocalRunPlans,
  saveLocalRunPlan,
  stripLocalPlanFiles,
  stripPlanSecrets,
  usableServerPlans,
  withPlanSecrets,
} from './runPlans';

// A plan is stored in page storage without its secrets, and on the server without its secrets and paths. If it has
// secrets, the main process also keeps a full copy, encrypted by the operating system.

const hasSecrets = (fields: RunParamField[]) => fields.some(({ secret }) => secret);

/** A stored plan ready for use: with the current field names and its secrets. */
export async function openPlan(skillId: string, plan: BrowserRunPlan, fields: RunParamField[]): Promise<BrowserRunPlan> {
  // Secrets that can't be read are asked for again.
  const sealedCopy = hasSecrets(fields) ? await qiwu?.browser.readPlanSecrets(skillId, plan.id).catch(() => '') : '';
  return withPlanSecrets(plan, sealedCopy ?? '', fields);
}

/** Stores a plan on this computer and makes it current. Returns a warning if its secrets could not be stored. */
export async function storePlan(skillId: string, plan: BrowserRunPlan, fields: RunParamField[]): Promise<string> {
  saveLocalRunPlan(skillId, stripPlanSecrets(plan, fields));
  if (!hasSecrets(fields)) return '';
  const answer = await qiwu?.browser.writePlanSecrets(skillId, plan.id, JSON.stringify(plan)).catch(() => undefined);
  return answer?.ok ? '' : `方案已保存，但其中的密码没能保存在本机${answer?.error ? `：${answer.error}` : ''}`;
}

export const uploadPlan = (skillId: string, plan: BrowserRunPlan, fields: RunParamField[]) =>
  automationApi.saveServerRunPlan(skillId, plan.id, plan.name, stripLocalPlanFiles(plan, fields), true);

async function deleteServerCopy(skillId: string, planId: string): Promise<boolean> {
  const isGone = await automationApi.deleteServerRunPlan(skillId, planId).then(
    () => true,
    error => statusOf(error) === 404,
  );
  if (isGone) confirmPlanDeleted(skillId, planId);
  return isGone;
}

/** False when the server's copy is still there; `syncPlans` tries again. */
export async function deletePlan(skillId: string, planId: string): Promise<boolean> {
  deleteLocalRunPlan(skillId, planId);
  await qiwu?.browser.writePlanSecrets(skillId, planId, '').catch(() => {}); // the encrypted copy is never read without its plan
  return deleteServerCopy(skillId, planId);
}

/** Stores the server's newer copies without changing the current plan. Returns the id of the server's active plan. */
export async function syncPlans(skillId: string, fields: RunParamField[], isStillOpen: () => boolean): Promise<string | undefined> {
  const copies = usableServerPlans(skillId, await automationApi.listServerRunPlans(skillId));
  if (!isStillOpen()) return undefined;
  const { plans, deleted = [] } = listLocalRunPlans(skillId);
  for (const planId of deleted) void deleteServerCopy(skillId, planId);
  for (const { plan } of copies) {
    const local = plans.find(({ id }) => id === plan.id);
    if (!local || local.updatedAt < plan.updatedAt) saveLocalRunPlan(skillId, keepLocalPlanFiles(plan, local, fields), false);
  }
  return copies.find(({ isActive }) => isActive)?.plan.id;
}

/** The plan for a scheduled run when this computer has no current plan. */
export async function readServerPlan(skillId: string, api: Pick<AutomationApi, 'listServerRunPlans'>) {
  const copies = usableServerPlans(skillId, await api.listServerRunPlans(skillId).catch(() => []));
  const plan = (copies.find(({ isActive }) => isActive) ?? copies[0])?.plan;
  // The copy on this computer also has its files.
  return listLocalRunPlans(skillId).plans.find(({ id, updatedAt }) => id === plan?.id && updatedAt >= plan.updatedAt) ?? plan;
}

/** Removes the plans of a deleted skill, including their passwords. */
export async function forgetPlans(skillId: string) {
  for (const { id } of listLocalRunPlans(skillId).plans) await deletePlan(skillId, id);
}
