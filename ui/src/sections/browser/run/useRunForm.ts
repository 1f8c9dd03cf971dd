import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { isAsked, type RunParamField } from '../../../../../common/skill/parameters';
import type { BrowserRunPlan, RunRow } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { errorMessageOf, useChanges, useLatest } from '../../../kit';
import { deletePlan, openPlan, storePlan, syncPlans, uploadPlan } from './planStorage';
import { getLocalRunPlan, listLocalRunPlans, saveLocalRunPlan, stepIdsOf } from './runPlans';
import { applyFixedValues, emptyRunRow, fieldsInUse, filePathsOf, textFieldsOf, validateRunRow, withoutDefaults } from './runRows';
import type { ParsedSheet } from './sheetRows';

export const defaultPlanName = '默认方案';

/** A row of the dialog. `key` is stable when rows are removed; `line` is its place in the imported sheet. */
export interface Task {
  key: number;
  line?: number;
  values: RunRow;
}
let lastKey = 0;
export const toTask = (values: RunRow, line?: number): Task => ({ key: ++lastKey, line, values });

export interface RunForm extends Pick<BrowserRunPlan, 'mode' | 'fixedValues' | 'headerByField'> {
  tasks: Task[];
  imageMatchField: string;
  sheet?: ParsedSheet;
  /** Empty while no saved plan is selected. */
  planId: string;
  planName: string;
  error: string;
}

function toForm(fields: RunParamField[], defaults: RunRow, plan?: BrowserRunPlan): RunForm {
  const start = emptyRunRow(fields, defaults);
  const rows = plan?.rows.length ? plan.rows.map(row => ({ ...(plan.mode === 'single' ? start : emptyRunRow(fields)), ...row })) : [start];
  return {
    mode: plan?.mode ?? 'single',
    tasks: rows.map(row => toTask(row)),
    fixedValues: plan?.fixedValues ?? {},
    headerByField: plan?.headerByField ?? {},
    imageMatchField: plan?.imageMatchField || textFieldsOf(fields).find(field => isAsked(field) && !field.secret)?.name || '',
    sheet: undefined,
    planId: plan?.id ?? '',
    planName: plan?.name ?? defaultPlanName,
    error: '',
  };
}

/** Rows that the dialog starts with instead of the current plan. */
const toStart = (rows: RunRow[], fields: RunParamField[]): BrowserRunPlan => ({
  ...{ version: 2, id: '', name: defaultPlanName, mode: rows.length > 1 ? 'batch' : 'single', updatedAt: '' },
  ...{ rows, headerByField: {}, fixedValues: {}, stepIdByField: stepIdsOf(fields) },
});

/** The run dialog's form state and plans. It starts with the rows `given`, else with the current plan. */
export function useRunForm(skillId: string, fields: RunParamField[], defaults: RunRow, given?: RunRow[]) {
  const [start] = useState(() => given && toStart(given, fields));
  const [untouched] = useState(() => toForm(fields, defaults, start));
  const [form, setForm] = useState(untouched);
  const contents = { tasks: form.tasks, fixedValues: form.fixedValues };
  const { changed, settle } = useChanges(contents);
  const [opening, setOpening] = useState(() => fields.length > 0 && getLocalRunPlan(skillId) !== undefined);
  const [plans, setPlans] = useState(() => listLocalRunPlans(skillId).plans);
  const { previews, preview } = useImagePreviews();
  const latest = useLatest(form);
  const update = useCallback(
    (change: Partial<RunForm> | ((form: RunForm) => Partial<RunForm>)) =>
      setForm(old => ({ ...old, error: '', ...(typeof change === 'function' ? change(old) : change) })),
    [],
  );
  const reloadPlans = () => setPlans(listLocalRunPlans(skillId).plans);

  function show(plan: BrowserRunPlan) {
    const opened = toForm(fields, defaults, plan);
    update(opened);
    settle({ tasks: opened.tasks, fixedValues: opened.fixedValues });
    void preview(filePathsOf([plan.fixedValues, ...plan.rows], fields));
  }
  async function selectPlan(planId: string) {
    // What was filled in stays, so that it can be saved as another plan.
    if (!planId) return update({ planId, planName: '' });
    const stored = listLocalRunPlans(skillId).plans.find(({ id }) => id === planId);
    if (!stored) return;
    show(await openPlan(skillId, stored, fields));
    saveLocalRunPlan(skillId, stored);
  }

  const open = useEffectEvent(async (isOpen: () => boolean) => {
    const current = getLocalRunPlan(skillId);
    // Rows of an earlier run may lack their passwords, which the current plan can have.
    const lacksSecrets = start?.rows.some(row => fields.some(({ name, secret }) => secret && !row[name]));
    if (start && current && lacksSecrets) {
      const filled = await openPlan(skillId, { ...start, id: current.id }, fields);
      // A plan holds only the values of fields; these rows may also say which of an earlier run they repeat.
      show({ ...filled, id: '', rows: start.rows.map((row, at) => ({ ...row, ...filled.rows[at] })) });
    } else if (start) show(start);
    else if (current) await selectPlan(current.id);
    setOpening(false);
    const activeId = await syncPlans(skillId, fields, isOpen);
    reloadPlans();
    // Don't overwrite what the user typed while the request was pending.
    if (activeId && !current && !start && latest.current === untouched) await selectPlan(activeId);
  });
  const hasFields = fields.length > 0;
  useEffect(() => {
    let isOpen = true;
    if (hasFields)
      open(() => isOpen)
        .catch(() => {}) // the dialog works with the local plans alone
        .finally(() => setOpening(false));
    return () => {
      isOpen = false;
    };
  }, [hasFields]);

  /** What a sheet gives isn't used before it is known which of its lines are data. */
  const awaitsHeader = form.sheet !== undefined && form.sheet.headerLine === undefined;
  const isUndecided = useCallback(({ line }: Task) => awaitsHeader && line !== undefined, [awaitsHeader]);
  const checked = useCheckedRows(form, fields, isUndecided);

  function toPlan(newId: string, unnamed: string): BrowserRunPlan {
    const { mode, headerByField, fixedValues, imageMatchField, tasks, planId, planName } = form;
    const filled = tasks.filter(task => !isUndecided(task)).map(({ values }) => values);
    const rows = mode === 'single' ? filled.map(row => withoutDefaults(row, emptyRunRow(fields, defaults))) : filled;
    const name = planName.trim() || unnamed;
    // Starting a run replaces the last settings that it has saved, but not a plan that the user has named.
    const isTaken = plans.some(plan => plan.id === newId && plan.name !== name);
    const settings = {
      mode,
      headerByField,
      fixedValues,
      ...(imageMatchField && { imageMatchField }),
      rows,
      stepIdByField: stepIdsOf(fields),
    };
    return { version: 2, id: planId || (isTaken ? `plan-${Date.now()}` : newId), name, ...settings, updatedAt: new Date().toISOString() };
  }

  return {
    ...{ form, changed, update, opening, plans, previews, preview, selectPlan, toPlan, ...checked },
    /** True when the local copy, the secrets and the server copy were all saved. */
    async savePlan(): Promise<boolean> {
      if (awaitsHeader) throw new Error('请先选择表格的表头，再保存方案');
      const plan = toPlan(`plan-${Date.now()}`, '未命名方案');
      const secretsError = await storePlan(skillId, plan, fields);
      update({ planId: plan.id });
      settle(contents);
      reloadPlans();
      const uploadError = await uploadPlan(skillId, plan, fields).then(
        () => '',
        error => ['方案已保存在本机；跨设备同步失败', errorMessageOf(error, '')].filter(Boolean).join('：'),
      );
      update({ error: secretsError || uploadError });
      return !secretsError && !uploadError;
    },
    async removePlan() {
      const deleting = deletePlan(skillId, form.planId);
      update({ planId: '', planName: defaultPlanName });
      reloadPlans();
      if (!(await deleting)) update({ error: '方案已从本机删除，但服务器上的副本没能删除；它不会再被使用，下次打开时会重试' });
    },
  };
}
export type RunFormStore = ReturnType<typeof useRunForm>;

/**
 * What keeps each row from running, and the `fields` that the dialog shows: those that every run asks for, and the choices that the rows
 * bring along.
 */
function useCheckedRows({ tasks, fixedValues }: RunForm, all: RunParamField[], isUndecided: (task: Task) => boolean) {
  const inUse = fieldsInUse(
    all,
    tasks.map(({ values }) => values),
  );
  const [fields, setFields] = useState(inUse);
  if (inUse.map(({ name }) => name).join() !== fields.map(({ name }) => name).join()) setFields(inUse);

  // A key press checks only the row that it has changed.
  const messagesOf = useMemo(() => {
    const known = new WeakMap<Task, string[]>();
    return (task: Task) => {
      if (isUndecided(task)) return ['请先选择表头'];
      if (!known.has(task)) known.set(task, validateRunRow(applyFixedValues(task.values, fixedValues), fields));
      return known.get(task)!;
    };
  }, [fixedValues, fields, isUndecided]);
  return { fields, messagesOf };
}

const maxPreviews = 80;

/** Small pictures of the chosen image files, by path. */
function useImagePreviews() {
  const [previews, setPreviews] = useState<Record<string, string>>({});
  const preview = useCallback(async (paths: string[]) => {
    if (paths.length === 0) return;
    const found = await qiwu?.readImagePreviews([...new Set(paths)].slice(0, maxPreviews)).catch(() => []); // file names are shown instead
    setPreviews(known => ({ ...known, ...Object.fromEntries((found ?? []).map(({ path, dataUrl }) => [path, dataUrl])) }));
  }, []);
  return { previews, preview };
}
