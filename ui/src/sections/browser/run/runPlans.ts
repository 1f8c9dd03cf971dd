import type { BrowserRunPlan, RunRow, ServerRunPlanEntry } from '../../../../../common/api/browser';
import { repeatedRow } from '../../../../../common/skill/batch';
import { type RunParamField, skillParamFields } from '../../../../../common/skill/parameters';
import type { SkillBatchItem, SkillBatchOutcome } from '../../../../../common/skill/run';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { listOf, textOf } from '../../../../../common/skill/values';
import { accountStorage } from '../../../kit';
import { applyFixedValues, describeFailures, fieldsInUse, isPathField, toRunSpec, validateRunRow } from './runRows';

const storageKey = 'qiwu-browser-run-plans';

interface DevicePlans {
  current?: string;
  plans: BrowserRunPlan[];
  /** Ids of plans deleted here whose server copy may still exist. */
  deleted?: string[];
}

const readAll = () => accountStorage().get<Record<string, DevicePlans>>(storageKey, {});

/** Throws when page storage is full, so that the plan is not reported as saved. */
function change(skillId: string, edit: (stored: DevicePlans) => Partial<DevicePlans>) {
  const stored = listLocalRunPlans(skillId);
  const isStored = accountStorage().set(storageKey, { ...readAll(), [skillId]: { ...stored, ...edit(stored) } });
  if (!isStored) throw new Error('本机存储空间不足，方案没有保存');
}

export const listLocalRunPlans = (skillId: string): DevicePlans => ({ ...{ plans: [] }, ...readAll()[skillId] });

/** The plan with which this computer runs a skill. */
export function getLocalRunPlan(skillId: string): BrowserRunPlan | undefined {
  const { current, plans } = listLocalRunPlans(skillId);
  return plans.find(({ id }) => id === current);
}

/** Adds a plan, or replaces the one with its id. It must hold no secrets. */
export function saveLocalRunPlan(skillId: string, plan: BrowserRunPlan, makesCurrent = true) {
  change(skillId, ({ plans, current, deleted }) => ({
    plans: plans.some(({ id }) => id === plan.id) ? plans.map(known => (known.id === plan.id ? plan : known)) : [...plans, plan],
    current: makesCurrent ? plan.id : current,
    deleted: deleted?.filter(id => id !== plan.id),
  }));
}

/** The plan stays marked as deleted until `confirmPlanDeleted`, so that syncing doesn't restore it. */
export function deleteLocalRunPlan(skillId: string, planId: string) {
  change(skillId, ({ plans, current, deleted = [] }) => ({
    plans: plans.filter(({ id }) => id !== planId),
    current: current === planId ? undefined : current,
    deleted: [...deleted, planId],
  }));
}
export const confirmPlanDeleted = (skillId: string, planId: string) =>
  change(skillId, ({ deleted }) => ({ deleted: deleted?.filter(id => id !== planId) }));

/** The server's copies that this version can read and that were not deleted here. */
export function usableServerPlans(skillId: string, entries: ServerRunPlanEntry[]) {
  const { deleted = [] } = listLocalRunPlans(skillId);
  return entries
    .filter(({ plan, planId }) => plan?.version === 2 && !deleted.includes(planId))
    .map(({ plan, planId, name, updatedAt, isActive }) => ({
      isActive,
      plan: { ...plan, version: 2, id: planId, name, updatedAt } as BrowserRunPlan,
    }));
}

export const stepIdsOf = (fields: RunParamField[]) =>
  Object.fromEntries(fields.flatMap(({ name, stepId }) => (stepId ? [[name, stepId]] : [])));

/** Renames the plan's values to the flow's current field names, and drops values whose step is gone. */
export function fitPlanToFields(plan: BrowserRunPlan, fields: RunParamField[]): BrowserRunPlan {
  const nameNow = (name: string) => {
    const stepId = plan.stepIdByField?.[name];
    return fields.find(field => (stepId ? field.stepId === stepId : field.name === name))?.name;
  };
  const names = new Map<string, string | undefined>();
  const renamed = <Value>(values: Record<string, Value> = {}) =>
    Object.fromEntries(
      Object.entries(values).flatMap(([name, value]) => {
        if (!names.has(name)) names.set(name, nameNow(name));
        return names.get(name) ? [[names.get(name), value]] : [];
      }),
    );
  return {
    ...plan,
    headerByField: renamed(plan.headerByField),
    fixedValues: renamed(plan.fixedValues),
    imageMatchField: plan.imageMatchField && nameNow(plan.imageMatchField),
    rows: (plan.rows ?? []).map(renamed),
    stepIdByField: stepIdsOf(fields),
  };
}

/** The row that repeats one of an earlier run. */
export const repeating = (row: RunRow, { id }: Partial<SkillBatchItem>): RunRow => (id ? { ...row, [repeatedRow]: id } : row);

/** With what the run dialog starts to repeat the batch rows that failed, or those that the run didn't reach. */
export function rowsToRepeat(batch: SkillBatchOutcome | undefined, unreached: boolean, fields: RunParamField[]) {
  const all = listOf<Partial<SkillBatchItem>>(batch?.items);
  const items = all.filter(({ ok, notBegun = false }) => !ok && notBegun === unreached);
  const known = items.filter(({ values }) => values);
  const rows = known.map(({ values = {} }) => values);
  const { rows: fitted } = fitPlanToFields({ rows, stepIdByField: batch?.stepIdByField } as BrowserRunPlan, fields);
  return { rows: fitted.map((row, at) => repeating(row, known[at])), hint: describeFailures(items, unreached ? [] : all) };
}

const isSecret = ({ secret }: RunParamField) => secret === true;
const staysOnDevice = (field: RunParamField) => isPathField(field) || isSecret(field);
const namesWhere = (fields: RunParamField[], test: (field: RunParamField) => boolean) => fields.filter(test).map(({ name }) => name);
const only = (values: RunRow, test: (name: string) => boolean) => Object.fromEntries(Object.entries(values).filter(([name]) => test(name)));

function without(plan: BrowserRunPlan, names: string[]): BrowserRunPlan {
  const blanks = Object.fromEntries(names.map(name => [name, '']));
  return {
    ...plan,
    fixedValues: only(plan.fixedValues, name => !names.includes(name)),
    rows: plan.rows.map(row => ({ ...row, ...blanks })),
  };
}

/** The copy for page storage. */
export const stripPlanSecrets = (plan: BrowserRunPlan, fields: RunParamField[]) => without(plan, namesWhere(fields, isSecret));
/** The copy for the server. */
export const stripLocalPlanFiles = (plan: BrowserRunPlan, fields: RunParamField[]) => without(plan, namesWhere(fields, staysOnDevice));

/** Copies the named fields from another copy of the plan. Rows are matched by their other values, not by position. */
function withValuesFrom(plan: BrowserRunPlan, source: BrowserRunPlan, names: string[], fields: RunParamField[]): BrowserRunPlan {
  const compared = namesWhere(fields, field => !staysOnDevice(field));
  const keyOf = (row: RunRow) => JSON.stringify(compared.map(name => textOf(row[name])));
  const rowsByValues = new Map(source.rows.map(row => [keyOf(row), [] as RunRow[]]));
  for (const row of source.rows) rowsByValues.get(keyOf(row))?.push(row);
  const taken = (values: RunRow = {}) => only(values, name => names.includes(name));
  return {
    ...plan,
    fixedValues: { ...plan.fixedValues, ...taken(source.fixedValues) },
    rows: plan.rows.map(row => ({ ...row, ...taken(rowsByValues.get(keyOf(row))?.shift()) })),
  };
}

export function keepLocalPlanFiles(serverPlan: BrowserRunPlan, localPlan: BrowserRunPlan | undefined, fields: RunParamField[]) {
  if (!localPlan) return serverPlan;
  return withValuesFrom(fitPlanToFields(serverPlan, fields), fitPlanToFields(localPlan, fields), namesWhere(fields, isPathField), fields);
}

/** The plan fitted to the current fields, with the secrets from `sealedCopy`, the decrypted JSON copy. */
export function withPlanSecrets(plan: BrowserRunPlan, sealedCopy: string, fields: RunParamField[]): BrowserRunPlan {
  const fitted = fitPlanToFields(plan, fields);
  return sealedCopy
    ? withValuesFrom(fitted, fitPlanToFields(JSON.parse(sealedCopy), fields), namesWhere(fields, isSecret), fields)
    : fitted;
}

/** The spec for a scheduled run. Incomplete rows are skipped; throws when no row is complete. */
export function buildRunSpecFromPlan(
  spec: BrowserSkillSpec,
  plan?: BrowserRunPlan,
  skill?: { id: string; name: string },
): BrowserSkillSpec {
  if (!plan) return toRunSpec(spec, { mode: 'single', rows: [] }, skill);
  const fields = skillParamFields(spec);
  const given = plan.rows.length > 0 ? plan.rows : [{}];
  const planned = (plan.mode === 'batch' ? given : given.slice(0, 1)).map(row =>
    applyFixedValues({ ...spec.params, ...row }, plan.fixedValues),
  );
  const used = fieldsInUse(fields, planned);
  const rows = planned.filter(row => validateRunRow(row, used).length === 0);
  if (rows.length === 0) throw new Error('执行方案里没有可以执行的数据');
  return toRunSpec(spec, { mode: plan.mode, rows }, skill);
}
