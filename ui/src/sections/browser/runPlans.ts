import type { BrowserSkillSpec } from '../../../../common/skill/spec';
import type { BrowserRunPlan } from '../../api';
import { jsonStorage } from '../../kit';

const storageKey = 'qiwu-browser-run-plans';
type Stored = Record<string, { current?: string; plans: BrowserRunPlan[] }>;
const readAll = () => jsonStorage.get<Stored>(storageKey, {});

/** The plan with which this computer runs a skill. */
export function getLocalRunPlan(skillId: string): BrowserRunPlan | undefined {
  const { current, plans = [] } = readAll()[skillId] ?? {};
  return plans.find(({ id }) => id === current);
}

/** Adds a plan, or replaces the one with its id, and makes it the current one. */
export function saveLocalRunPlan(skillId: string, plan: BrowserRunPlan) {
  const all = readAll();
  const others = (all[skillId]?.plans ?? []).filter(({ id }) => id !== plan.id);
  jsonStorage.set(storageKey, { ...all, [skillId]: { current: plan.id, plans: [...others, plan] } });
}

/** The flow with the rows and values of a plan. */
export function buildRunSpecFromPlan(spec: BrowserSkillSpec, plan?: BrowserRunPlan): BrowserSkillSpec {
  if (!plan) return spec;
  const { params = {} } = spec;
  const given = plan.rows.length > 0 ? plan.rows : [{}];
  const rows = given.map(row => ({ ...params, ...row, ...plan.fixedValues }));
  return plan.mode === 'batch' ? { ...spec, runtime: { batchRows: rows } } : { ...spec, params: rows[0] };
}
