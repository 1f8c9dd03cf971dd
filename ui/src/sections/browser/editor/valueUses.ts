import type { BrowserSkillSpec, BrowserSkillStep } from '../../../../../common/skill/spec';
import { isRecord } from '../../../../../common/skill/values';
import { type Definitions, parseDynamicValues, toValuesText, withKeyRenamed, withoutKeys } from './dynamicValues';
import { type Edit, patchMeta, set } from './edits';
import { variablesAfter } from './stepContext';
import { pathParameterOf, stepTitle } from './workflowSpec';

/** Fields of a step in which the runner fills in no placeholders. An embedded flow has variables of its own. */
const literalFields = new Set(['id', 'action', 'language', 'body', 'elseBody', 'skillId', 'spec', 'ui']);
/** Fields that hold the name of a variable. */
const namingFields = new Set(['input', 'into', 'collectInto', 'variable', 'sourceVariable', 'parameter']);
const placeholder = /(\{\{\s*)([\w.]+)(?=\s*\}\})/g;
const scriptVariable = /(\bvars(?:\[|\.get\()\s*["'])([^"']+)/g;

/** A copy in which every variable that is named has been renamed. Of `customer.phone`, only `customer` is a variable. */
function withNames<Value>(value: Value, rename: (name: string) => string, key = ''): Value {
  if (literalFields.has(key)) return value;
  if (typeof value === 'string') {
    const renamePath = (path: string) => path.replace(/^[^.]+/, rename);
    if (namingFields.has(key)) return renamePath(value) as Value;
    return value.replace(key === 'code' ? scriptVariable : placeholder, (_, before, path) => before + renamePath(path)) as Value;
  }
  if (Array.isArray(value)) return value.map(item => withNames(item, rename)) as Value;
  if (!isRecord(value)) return value;
  const entries = Object.entries(value).map(([name, field]) => [name, withNames(field, rename, name)]);
  // The keys of this record are the caller's variables that a sub-flow sets.
  return Object.fromEntries(key === 'outputMap' ? entries.map(([name, source]) => [rename(String(name)), source]) : entries) as Value;
}

/** Names the parameter of a step that takes its path from the usual one. */
function withNamedPath(step: BrowserSkillStep): BrowserSkillStep {
  const parameter = pathParameterOf(step);
  const field = step.action === 'upload' ? 'source' : 'destination';
  return parameter ? { ...step, [field]: { ...step[field], parameter } } : step;
}

function namesIn(step: BrowserSkillStep): Set<string> {
  const names = new Set<string>();
  withNames(withNamedPath(step), name => {
    names.add(name);
    return name;
  });
  return names;
}

export const stepsUsing = (steps: BrowserSkillStep[], name: string) => steps.filter(step => namesIn(step).has(name));

/** Renames a dynamic value, its definition and every use of it. */
export const renameValue =
  (from: string, to: string): Edit =>
  state => {
    const { values } = parseDynamicValues(state.valuesText);
    if (!values) return state;
    const definitions = state.spec.meta?.paramDefinitions as Definitions | undefined;
    const renamed = (step: BrowserSkillStep) => withNames(withNamedPath(step), name => (name === from ? to : name));
    const steps = state.spec.steps.map(step => (namesIn(step).has(from) ? renamed(step) : step));
    const next = { ...state, spec: { ...state.spec, steps }, valuesText: toValuesText(withKeyRenamed(values, from, to)) };
    if (!definitions || !Object.hasOwn(definitions, from)) return next;
    return patchMeta({ paramDefinitions: withKeyRenamed(withoutKeys(definitions, to), from, to) })(next);
  };

export const removeValue =
  (name: string): Edit =>
  state => {
    const { values = {} } = parseDynamicValues(state.valuesText);
    const definitions = (state.spec.meta?.paramDefinitions ?? {}) as Definitions;
    const next = set({ valuesText: toValuesText(withoutKeys(values, name)) })(state);
    return Object.hasOwn(definitions, name) ? patchMeta({ paramDefinitions: withoutKeys(definitions, name) })(next) : next;
  };

/** A warning about placeholders that would be filled with nothing; empty if there are none. */
export function undefinedValuesIn(spec: BrowserSkillSpec, valuesText = toValuesText(spec.params ?? {})): string {
  const steps = spec.steps.filter(step => isRecord(step) && step.enabled !== false);
  const known = new Set(variablesAfter(spec, valuesText, steps, true).map(({ name }) => name));
  for (const step of steps) {
    const { script, ...texts } = step;
    const used = JSON.stringify(texts, (key, field) => (literalFields.has(key) || namingFields.has(key) ? undefined : field));
    for (const [, , path] of used.matchAll(placeholder)) {
      const [name] = path.split('.');
      if (!known.has(name)) return `节点“${stepTitle(step)}”用到了没有定义的动态值“${name}”，执行时这里会是空的。`;
    }
  }
  return '';
}
