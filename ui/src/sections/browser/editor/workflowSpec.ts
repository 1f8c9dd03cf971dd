import { stepActionLabel } from '../../../../../common/skill/actions';
import type { BrowserSkillSpec, BrowserSkillStep, StepAction, Variables } from '../../../../../common/skill/spec';
import { isRecord, listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { type Definitions, parseDynamicValues } from './dynamicValues';
import { branches, childIds, stepDescendantIds } from './stepTree';

const downloadsDestination = { mode: 'downloads', collision: 'rename' };
export const collectionFileNames = { extract: '网页采集结果', extractRecord: '网页结构化采集结果' };

export const stepTitle = ({ intent, action }: BrowserSkillStep) => intent || stepActionLabel(action);

/** Prepares a stored flow for editing: every step gets a unique id, and unknown fields are preserved. */
export function normalizeSkillSpec(specText: string | undefined): BrowserSkillSpec {
  const spec = specText?.trim() ? parseOrNothing(specText) : { steps: [] };
  if (!isRecord(spec) || !Array.isArray(spec.steps)) throw new Error('流程内容缺少 steps');
  // The runner skips entries that are not steps; normalising them would turn them into clicks.
  const steps = (spec.steps as unknown[]).flatMap((step, index) => (isRecord(step) ? normalizeStep(step as BrowserSkillStep, index) : []));
  return { ...spec, steps: withOwnIds(steps, listOf(spec.steps).filter(isRecord)) };
}

function parseOrNothing(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // the caller reports the missing flow
  }
}

function normalizeStep(stored: BrowserSkillStep, index: number): BrowserSkillStep {
  const step = {
    ...stored,
    id: textOf(stored.id) || `step-${index + 1}`,
    action: (textOf(stored.action) || 'click') as StepAction,
    intent: textOf(stored.intent),
  };
  if (step.failurePolicy === 'ask') step.failurePolicy = 'ai';
  if (step.action === 'key' && !textOf(step.key).trim()) step.key = 'Enter';
  return { ...step, intent: currentIntent(step) };
}

/** Older recorders named a text field by its placeholder and called a list loop 遍历. */
function currentIntent({ action, locator, intent = '' }: BrowserSkillStep): string {
  const placeholder = textOf(locator?.role).toLowerCase() === 'textbox' ? textOf(locator?.placeholder).trim() : '';
  if (placeholder && action === 'click' && intent === `点击「${placeholder}」`) return '点击输入框';
  if (placeholder && action === 'input' && intent === `在「${placeholder}」填入内容`) return '在输入框填入内容';
  if (action !== 'forEach') return intent;
  return intent === '遍历列表' ? '批量操作' : intent.replace(/^遍历(?=「.+」所在列表$)/s, '批量操作');
}

/** Makes duplicate step ids unique without changing what runs: a branch refers to the last step with that id. */
function withOwnIds(steps: BrowserSkillStep[], stored: Record<string, unknown>[]): BrowserSkillStep[] {
  const named = new Set(steps.flatMap(step => branches.flatMap(branch => childIds(step, branch))));
  const lastWithId = new Map(stored.map(({ id }, index) => [textOf(id), index]));
  const taken = new Set([...named, ...lastWithId.keys()]);
  return steps.map((step, index) => {
    const hadId = textOf(stored[index].id) !== '';
    if (hadId && lastWithId.get(step.id) === index) return step;
    const id = unusedId(step.id, taken);
    taken.add(id);
    return { ...step, id, ...(hadId && named.has(step.id) && { enabled: false }) };
  });
}

export function unusedId(wanted: string, taken: ReadonlySet<string>): string {
  let id = wanted;
  for (let number = 2; taken.has(id); number++) id = `${wanted}-${number}`;
  return id;
}

const stepDefaults: Partial<Record<StepAction, Partial<BrowserSkillStep>>> = {
  forEach: { body: [] },
  while: { body: [] },
  if: { body: [], elseBody: [], condition: { type: 'variable', operator: 'equals', variable: '', value: '' } },
  extract: {
    sourceMode: 'selection',
    into: 'collectedValue',
    collectInto: 'collectedItems',
    outputMode: 'file',
    outputFormat: 'txt',
    fileName: collectionFileNames.extract,
    destination: downloadsDestination,
  },
  extractRecord: {
    fields: [{ name: 'field1', locator: {}, required: true }],
    into: 'currentRecord',
    collectInto: 'collectedRecords',
    outputMode: 'file',
    outputFormat: 'csv',
    fileName: collectionFileNames.extractRecord,
    destination: downloadsDestination,
  },
  upload: { source: { mode: 'parameter', parameter: 'filePath', multiple: false }, into: 'uploadedFiles' },
  download: { destination: { ...downloadsDestination, fileName: '' }, into: 'downloadedFilePath', timeoutMs: 120_000 },
  assign: { variable: '', sourceType: 'template', value: '' },
  script: {
    script: { language: 'python', code: 'def main(input, vars):\n    return input' },
    input: '',
    into: 'scriptResult',
    timeoutMs: 5000,
  },
  wait: { mode: 'fixed', durationMs: 1000 },
  waitFor: { condition: { type: 'exists', operator: 'exists', locator: {} }, timeoutMs: 15_000, pollIntervalMs: 200 },
  check: { checked: true, locator: { matchPolicy: 'unique' } },
  verify: { assertion: 'textContains', expectText: '', severity: 'error' },
  scroll: { scrollMode: 'position', to: { y: 0 } },
  hover: { durationMs: 2000 },
  key: { key: 'Enter' },
  subflow: { skillId: '' },
  tab: { command: 'wait-new', timeoutMs: 15_000, match: { mode: 'latest' }, into: 'activeTab' },
  browser: { command: 'refresh' },
};

/** `count` is the number of steps that the flow has now. */
export function createStep(action: StepAction, count: number): BrowserSkillStep {
  const common = { id: `step-${Date.now()}-${count + 1}`, action, intent: '', enabled: true, failurePolicy: 'stop' };
  return { ...common, ...structuredClone(stepDefaults[action]) };
}

/** A manually created skill that is still empty; its first save enables it. */
export function isBlankManualSkill({ isEnabled, spec }: { isEnabled?: boolean; spec?: string }): boolean {
  const { meta, steps } = recordOf<BrowserSkillSpec>(parseOrNothing(spec ?? ''));
  return !isEnabled && meta?.source === 'manual' && Array.isArray(steps) && steps.length === 0;
}

/** The name of the run parameter that gives a step its files or its folder. */
export function pathParameterOf({ action, source, destination }: BrowserSkillStep): string | undefined {
  if (action === 'upload' && source?.mode === 'parameter') return source.parameter || 'filePath';
  if (destination?.mode !== 'parameter') return undefined;
  if (action === 'download') return destination.parameter || 'downloadDirectory';
  return action === 'extract' || action === 'extractRecord' ? destination.parameter || 'collectionDirectory' : undefined;
}

/** The dynamic values and the parameters that steps take paths from; throws while their text is broken. */
export function editorRunParams(valuesText: string, steps: BrowserSkillStep[]): Variables {
  const { values, error } = parseDynamicValues(valuesText);
  if (!values) throw new Error(error === 'JSON 格式有误' ? `动态内容的 ${error}` : error);
  const missing = steps.flatMap(step => pathParameterOf(step) ?? []).filter(name => !Object.hasOwn(values, name));
  return { ...values, ...Object.fromEntries(missing.map(name => [name, ''])) };
}

/** What a step that collects a whole page needs to write its file. */
export const wholePageOutput = ({ outputMode, fileName, destination }: BrowserSkillStep) => ({
  outputMode: outputMode || 'file',
  outputFormat: 'json',
  fileName: fileName || collectionFileNames.extract,
  destination: Object.keys(recordOf(destination)).length > 0 ? destination : downloadsDestination,
});

export function toStoredSpec(spec: BrowserSkillSpec, valuesText: string): BrowserSkillSpec {
  const steps = spec.steps.map(step => ({
    ...step,
    enabled: step.enabled !== false,
    ...(step.action === 'extract' && step.sourceMode === 'page' && wholePageOutput(step)),
  }));
  const params = editorRunParams(valuesText, steps);
  const added = definePathParameters(steps, parseDynamicValues(valuesText).values ?? {});
  if (Object.keys(added).length === 0) return { ...spec, params, steps };
  return { ...spec, params, steps, meta: { ...spec.meta, paramDefinitions: { ...added, ...spec.meta?.paramDefinitions } } };
}

/** Types for the path parameters that saving adds: without one, the run dialog would offer a text field instead of a file picker. */
function definePathParameters(steps: BrowserSkillStep[], values: Variables): Definitions {
  const definitions: Definitions = {};
  for (const step of steps) {
    const name = pathParameterOf(step);
    if (!name || Object.hasOwn(values, name)) continue;
    definitions[name] =
      step.action === 'upload'
        ? { type: 'file', multiple: step.source?.multiple === true, description: step.intent || '上传文件' }
        : { type: 'directory', description: '保存到的文件夹' };
  }
  return definitions;
}

/** The edited flow as it is tried: its run belongs to the skill, so that the history lists it once. */
export function toTrialSpec(spec: BrowserSkillSpec, params: Variables, skillId: string): BrowserSkillSpec {
  const definitions = recordOf<Definitions>(spec.meta?.paramDefinitions);
  const defaults = Object.fromEntries(Object.entries(params).filter(([name]) => !definitions[name]?.secret));
  // Only passwords are entered for the trial. A stored flow's own `runtime` must not count.
  return { ...spec, params, meta: { ...spec.meta, skillId }, runtime: { defaults } };
}

/** A flow of one step and everything inside it, to try on the page at `startUrl`. */
export function toSingleStepSpec(spec: BrowserSkillSpec, step: BrowserSkillStep, startUrl: string): BrowserSkillSpec {
  const inside = stepDescendantIds(spec.steps, step.id);
  const steps = [step, ...spec.steps.filter(({ id }) => id !== step.id && inside.has(id))];
  const meta = { ...spec.meta, name: `单步调试 · ${stepTitle(step)}`, debugMode: 'single-step', ...(startUrl && { startUrl }) };
  return { ...spec, steps, meta };
}
