import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition, StepAction } from '../../../../../common/skill/spec';
import { hasPlaceholder, listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { parseDynamicValues } from './dynamicValues';
import { ancestorsOf, type TreeRow } from './stepTree';
import { pathParameterOf, stepTitle } from './workflowSpec';

export interface WorkflowVariable {
  name: string;
  /** The variable's origin or meaning. */
  description?: string;
  /** A field of a collected record, named by its path: it can be read but not assigned. */
  isField?: boolean;
}

export const variableLabel = ({ name, description }: WorkflowVariable) => (description ? `${name}（${description}）` : name);

/** What the editor of a step knows about the flow around it. */
export interface StepContext {
  variables: WorkflowVariable[];
  /** The page on which its elements are picked. */
  pickerUrl: string;
  /** The step runs once for each item of a list. */
  inListLoop: boolean;
}

/** The runner's default variable names for a step's results. */
const usualResults: Partial<Record<StepAction, [into: string, collectInto?: string]>> = {
  extractRecord: ['currentRecord', 'collectedRecords'],
  download: ['downloadedFilePath'],
};

const loopVariables: WorkflowVariable[] = [
  { name: 'loopIndex', description: '正在处理第几项' },
  { name: 'loopItemIndex', description: '本页的第几项' },
  { name: 'loopPage', description: '当前页码' },
  { name: 'loopCount', description: '本页要处理的项数' },
];

function resultsOf(step: BrowserSkillStep): WorkflowVariable[] {
  const [usualInto, usualCollectInto] = usualResults[step.action] ?? [];
  const into = textOf(step.into).trim() || usualInto;
  const collectInto = textOf(step.collectInto).trim() || usualCollectInto;
  const title = stepTitle(step);
  const fields = step.action === 'extractRecord' ? listOf(step.fields).map(field => textOf(recordOf(field).name).trim()) : [];
  const outputs = step.action === 'subflow' ? Object.keys(recordOf(step.outputMap)) : [];
  return [
    ...[into ?? [], outputs].flat().map(name => ({ name, description: `${title}的结果` })),
    ...fields.filter(Boolean).map(field => ({ name: `${into}.${field}`, description: '采集到的字段', isField: true })),
    ...(collectInto ? [{ name: collectInto, description: `${title}的全部结果` }] : []),
  ];
}

/** The dynamic values, and the variables that the given steps set. */
export function variablesAfter(spec: BrowserSkillSpec, valuesText: string, steps: BrowserSkillStep[], inListLoop: boolean) {
  const definitions = recordOf(spec.meta?.paramDefinitions);
  const parameters = [
    ...Object.keys(parseDynamicValues(valuesText).values ?? {}),
    ...Object.keys(definitions),
    ...spec.steps.flatMap(step => pathParameterOf(step) ?? []),
  ].map(name => ({ name, description: recordOf<ParamDefinition>(definitions[name]).description }));
  const all: WorkflowVariable[] = [...parameters, ...steps.flatMap(resultsOf), ...(inListLoop ? loopVariables : [])];
  return [...new Map(all.map(variable => [variable.name, variable])).values()];
}

export function stepContextOf(spec: BrowserSkillSpec, valuesText: string, rows: TreeRow[], row: TreeRow, siteOrigin: string): StepContext {
  const before = rows.slice(0, rows.indexOf(row)).map(({ step }) => step);
  const inListLoop = ancestorsOf(rows, row).some(({ step }) => step.action === 'forEach');
  const opens = ({ action, url, enabled }: BrowserSkillStep) => action === 'navigate' && enabled !== false && !!url;
  const opened = textOf((before.findLast(opens) ?? spec.steps.find(opens))?.url);
  const defaults = parseDynamicValues(valuesText).values ?? {};
  const address = hasPlaceholder(opened) ? opened.replace(/\{\{\s*([\w.]+)\s*\}\}/g, (_, name) => textOf(defaults[name])) : opened;
  return {
    variables: variablesAfter(spec, valuesText, before, inListLoop),
    // A recorded step stores the URL of its page, which may have been reached by clicks.
    pickerUrl: textOf(row.step.ui?.url) || address || siteOrigin,
    inListLoop,
  };
}
