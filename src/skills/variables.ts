import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition, Variables } from '../../common/skill/spec';
import { isRecord, recordOf } from '../../common/skill/values';

const placeholder = /\{\{\s*([A-Za-z0-9_.]+)\s*\}\}/g;
const wholePlaceholder = /^\{\{\s*([A-Za-z0-9_.]+)\s*\}\}$/;
/** Fields with names, references or code, in which placeholders are never substituted, at any depth. */
const literalFields = new Set([
  'id',
  'action',
  'input',
  'into',
  'collectInto',
  'variable',
  'sourceVariable',
  'parameter',
  'language',
  'code',
  'body',
  'elseBody',
  'skillId',
]);
/** A step's fields that hold records: a variable can't take their place. */
const recordFields = new Set(['script', 'source', 'destination']);
export const hiddenValue = '••••••';

function definitionsOf(spec: BrowserSkillSpec): [string, ParamDefinition][] {
  return Object.entries(spec.meta?.paramDefinitions ?? {}).map(([name, definition]) => [
    name,
    definition && typeof definition === 'object' ? definition : {},
  ]);
}

const isTrue = (value: unknown) => value === true || String(value).toLowerCase() === 'true';

function typed(name: string, value: unknown, type?: string): unknown {
  if (type === 'boolean') return isTrue(value);
  if (type === 'number') {
    const number = Number(value);
    if (!Number.isFinite(number)) throw new Error(`运行参数 ${name} 必须是数字`);
    return number;
  }
  if (type !== 'json' || typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    throw new Error(`运行参数 ${name} 必须是合法 JSON`);
  }
}

/** For a run's variables, the values that the skill's author has given them. */
const ownValues = new WeakMap<Variables, Variables>();

/** The variables that a run starts with; throws a user-facing error for an invalid parameter. */
export function resolveRuntimeParams(spec: BrowserSkillSpec, supplied: Variables = {}): Variables {
  const values: Variables = { ...spec.params, ...supplied };
  const { defaults } = recordOf(spec.runtime);
  ownValues.set(values, isRecord(defaults) ? defaults : { ...spec.params });
  for (const [name, { type, required }] of definitionsOf(spec)) {
    const value = values[name];
    if (value !== undefined && value !== null && value !== '') values[name] = typed(name, value, type);
    else if (required === true) throw new Error(`缺少必填运行参数：${name}`);
  }
  return values;
}

/** A copy of the variables with other values, for an embedded flow. */
export function withValues(vars: Variables, values: Variables): Variables {
  const copy = { ...vars, ...values };
  ownValues.set(copy, ownValues.get(vars) ?? {});
  return copy;
}

export function secretParameterNames(spec: BrowserSkillSpec): Set<string> {
  return new Set(definitionsOf(spec).flatMap(([name, { secret }]) => (secret === true ? [name] : [])));
}

export function readPath(path: string, vars: Variables): unknown {
  let value: unknown = vars;
  for (const part of path.split('.')) {
    if (value === null || typeof value !== 'object' || !Object.hasOwn(value, part)) return undefined;
    value = (value as Variables)[part];
  }
  return value;
}

function fillIn(text: string, read: (path: string) => unknown): unknown {
  const whole = wholePlaceholder.exec(text);
  if (whole) return read(whole[1]) ?? '';
  return text.replace(placeholder, (_, path) => {
    const found = read(path) ?? '';
    return typeof found === 'string' ? found : JSON.stringify(found);
  });
}

/**
 * A variable's value. Placeholders in it are filled in only where it still is the skill's own text: what a page, a file, a script or the user has
 * given is taken as it is, or it could draw out the other variables.
 */
export function variableValue(path: string, vars: Variables): unknown {
  const fillOwn = (value: unknown, own: unknown): unknown => {
    if (Array.isArray(value) && Array.isArray(own)) return value.map((item, place) => fillOwn(item, own[place]));
    return typeof value === 'string' && value === own ? fillIn(value, name => readPath(name, vars)) : value;
  };
  return fillOwn(readPath(path, vars), readPath(path, ownValues.get(vars) ?? {}));
}

/**
 * Fills in placeholders. A text that is nothing but one placeholder gives the value itself, with its type. Never fill in a text twice: handlers get
 * their step filled in.
 */
export const subst = (value: unknown, vars?: Variables): unknown =>
  typeof value === 'string' && vars ? fillIn(value, path => variableValue(path, vars)) : value;

/** A copy of a step, or of any piece of one, with its placeholders filled in. */
export function resolveStepInputs<Value>(value: Value, vars: Variables, key = ''): Value {
  if (literalFields.has(key)) return value;
  if (typeof value === 'string') return subst(value, vars) as Value;
  if (Array.isArray(value)) return value.map(item => resolveStepInputs(item, vars)) as Value;
  if (!value || typeof value !== 'object') return value;
  const isRecordOfStep = (name: string) => 'action' in value && recordFields.has(name);
  const fill = (name: string, field: unknown) =>
    typeof field === 'string' && isRecordOfStep(name) ? field : resolveStepInputs(field, vars, name);
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, fill(name, field)])) as Value;
}

/** What an `assign` step, already filled in, stores; throws when the value does not fit its type. */
export function resolveAssignmentValue(step: BrowserSkillStep, vars: Variables): unknown {
  if (step.sourceType === 'variable') return variableValue(String(step.sourceVariable ?? '').trim(), vars) ?? '';
  const { value } = step;
  if (step.sourceType === 'boolean') return isTrue(value);
  if (step.sourceType === 'number') {
    const number = Number(value);
    if (!Number.isFinite(number)) throw new Error('赋值内容不是有效数字');
    return number;
  }
  if (step.sourceType !== 'json' || typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    throw new Error('赋值内容不是有效 JSON');
  }
}

/** Fields that the run depends on. They are never masked, because a short secret could match part of an id or path. */
const structuralFields = new Set(
  'stage,runId,taskId,sessionId,stepId,id,action,path,localPath,phase,status,failurePolicy,control,index,total,item,items,itemCount,page'.split(
    ',',
  ),
);
/** A run's own events, results, screenshots and files have one of these keys, unlike data from a page or a script. */
const runRecordKeys = ['stage', 'stepId', 'localPath', 'fileName', 'kind'];

/** Finds a secret in a text, also as it stands in an address: `%23` for `#`. */
function patternOf(secret: string): RegExp {
  const characters = Array.from(secret, character => {
    if (/[\w~-]/.test(character)) return character;
    const plain = `\\u{${character.codePointAt(0)!.toString(16)}}`;
    const bytes = Array.from(Buffer.from(character), byte => `%${byte.toString(16).padStart(2, '0')}`).join('');
    const encoded = bytes.replace(/[a-f]/g, digit => `[${digit}${digit.toUpperCase()}]`);
    return `(?:${plain}|${encoded}${character === ' ' ? '|\\+' : ''})`;
  });
  return new RegExp(characters.join(''), 'gu');
}

/** Replaces the values of secret parameters in whatever is shown or stored about a run. */
export function createConcealer(vars: Variables, secretNames: ReadonlySet<string>) {
  let secrets: string[] = [];
  /** The secrets, and parts of them that steps have cut out. The longest come first. */
  let hidden: string[] = [];
  const patterns = new Map<string, RegExp>();
  /** Adds the parameters' current values to the secrets to mask; earlier values stay masked. */
  function learn(changed: Variables) {
    const values = Array.from(secretNames, name => changed[name])
      .filter(value => value !== undefined && value !== null && typeof value !== 'boolean')
      .map(value => (typeof value === 'string' ? value : JSON.stringify(value)))
      .filter(text => text.length > 0);
    secrets = [...new Set([...secrets, ...values])];
    hide(values);
  }
  function hide(texts: string[]) {
    hidden = [...new Set([...hidden, ...texts])].sort((one, other) => other.length - one.length);
    for (const text of texts) if (!patterns.has(text)) patterns.set(text, patternOf(text));
  }
  learn(vars);
  /** A step has read a part of a text: if that is a piece of a secret, it is masked from now on. */
  function learnPart(part: string, whole: string) {
    if (part && finds(whole) && secrets.some(secret => secret.includes(part))) hide([part]);
  }

  function conceal<Value>(value: Value): Value {
    if (hidden.length === 0) return value;
    if (typeof value === 'string')
      return hidden.reduce<string>((text, secret) => text.replace(patterns.get(secret)!, hiddenValue), value) as Value;
    if (typeof value === 'number') return (secrets.includes(String(value)) ? hiddenValue : value) as Value;
    if (Array.isArray(value)) return value.map(conceal) as Value;
    if (!value || typeof value !== 'object') return value;
    const isOfRun = runRecordKeys.some(mark => mark in value);
    const keeps = (name: string, field: unknown) => isOfRun && structuralFields.has(name) && typeof field !== 'object';
    return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, keeps(name, field) ? field : conceal(field)])) as Value;
  }
  /** Whether a secret of at least this length stands anywhere in a value. */
  function finds(value: unknown, shortest = 1): boolean {
    if (value && typeof value === 'object') return Object.values(value).some(field => finds(field, shortest));
    return secrets.some(
      secret =>
        secret.length >= shortest && (typeof value === 'string' ? value.search(patterns.get(secret)!) >= 0 : String(value) === secret),
    );
  }
  return Object.assign(conceal, { learn, learnPart, finds });
}
export type Concealer = ReturnType<typeof createConcealer>;

/** Whether a value is or contains that of a secret parameter, also one that was copied to another variable. */
export const holdsSecret = (value: unknown, { conceal }: { conceal: Concealer }) => conceal.finds(value);
