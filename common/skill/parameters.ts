import type { ElementLocator, UiSnapshot } from '../locator';
import { recordedChoices } from './choices';
import { shownNameOf, subjectOf } from './fieldName';
import type { BrowserSkillSpec, BrowserSkillStep, ChoiceKind, ParamDefinition } from './spec';
import { choosesSuggestion, followSearch, followTypedTexts, isDistinctive, type TypedText } from './typedTexts';
import { hasPlaceholder, isRecord, listOf, recordOf, textOf } from './values';

const paramTypes = ['string', 'number', 'boolean', 'json', 'file', 'directory'] as const;
export type ParamType = (typeof paramTypes)[number];

/** One value that a run asks for. */
export interface RunParamField {
  name: string;
  description: string;
  type: ParamType;
  required: boolean;
  multiple: boolean;
  /** A password or the like: masked on screen, and never stored in plans, cards or packages. */
  secret?: true;
  /** Its field takes several lines. */
  multiline?: true;
  /** The step that a recorded input comes from. The name changes with the step's position in the flow; this id is stable. */
  stepId?: string;
  /** Set for a taught choice. A run asks for it only if a sheet has a column with its name; otherwise it is made as it was taught. */
  choice?: ChoiceKind;
  /** The type of the page's field, which takes only what it can hold: `date`, `number` and the like. */
  inputType?: string;
  /** How many lists follow one another until a value is chosen, as for province and town. */
  levels?: number;
}

export const fieldLabel = ({ description, name }: RunParamField) => description || name;
export const isAsked = ({ choice }: RunParamField) => choice === undefined;

/** The values that a run of this flow asks for, first those with a default, then the rest; and the choices that a sheet can change. */
export function skillParamFields(spec: Partial<BrowserSkillSpec>): RunParamField[] {
  const definitions = recordOf(spec.meta?.paramDefinitions);
  const names = new Set([...Object.keys(recordOf(spec.params)), ...Object.keys(definitions)]);
  const inputs = listOf<BrowserSkillStep>(spec.steps).filter(step => isRecord(step) && step.action === 'input');
  const inputTypes = new Map(inputs.map(({ value, ui }) => [textOf(value).replace(/\s/g, ''), recordOf<UiSnapshot>(ui).inputType]));
  return [...names].map(name => {
    const { description, type, required, multiple, secret, multiline, stepId, choice, levels } = recordOf<ParamDefinition>(
      definitions[name],
    );
    const inputType = inputTypes.get(`{{${name}}}`);
    return {
      name,
      description: textOf(description).trim(),
      type: paramTypes.find(known => known === type) ?? 'string',
      required: required === true,
      multiple: multiple === true,
      ...(secret === true && { secret }),
      ...(multiline === true && { multiline }),
      ...(stepId && { stepId }),
      ...(choice && { choice, levels }),
      ...(inputType && { inputType }),
    };
  });
}

/** Whether a step types a password. */
export const isSecretInput = (step: BrowserSkillStep) =>
  step.action === 'input' && (step.valueSource?.kind === 'secret' || step.locator?.type === 'password');

/** Turns the text typed during recording into parameters, so that each run can supply its own values. */
export function parameterizeRecordedInputs(spec: BrowserSkillSpec): BrowserSkillSpec {
  const params = { ...recordOf(spec.params) };
  const paramDefinitions = { ...recordOf(spec.meta?.paramDefinitions) } as Record<string, ParamDefinition>;
  const typed: TypedText[] = [];
  const nameField = createFieldNames();
  let last: TypedText | undefined;
  const recorded = listOf<BrowserSkillStep>(spec.steps);
  const begun = linesBegun(recorded);
  const steps = recorded.map((step, index) => {
    const before = last;
    last = undefined;
    if (!isRecord(step)) return step;
    if (begun.has(step)) return { ...step, enabled: false };
    if (step.action !== 'input' || typeof step.value !== 'string' || hasPlaceholder(step.value))
      return followTypedTexts(step, typed, before);
    const name = `inputStep${index + 1}`;
    const locator = followSearch(step.locator, typed);
    const text = step.value.trim();
    if (isDistinctive(text) && !isSecretInput(step) && step.enabled !== false) {
      last = { text, placeholder: `{{${name}}}` };
      typed.push(last);
    }
    params[name] = step.value;
    paramDefinitions[name] = {
      type: 'string',
      description: nameField(step, describeInput(step, index + 1, openerOf(recorded, index))),
      required: true,
      source: 'recorded-input',
      ...(step.id !== undefined && { stepId: String(step.id) }),
      ...(isSecretInput(step) && { secret: true }),
      ...((recordOf(step.locator).tag === 'textarea' || step.value.includes('\n')) && { multiline: true }),
    };
    return { ...step, ...(locator && { locator }), value: `{{${name}}}` };
  });
  for (const { name, definition } of recordedChoices({ steps })) paramDefinitions[name] = definition;
  return { ...spec, params, meta: { ...recordOf(spec.meta), paramDefinitions }, steps };
}

function placeOf({ locator }: BrowserSkillStep): string {
  const { frameUrl, xpath, css, fallbacks } = recordOf<ElementLocator>(locator);
  return [frameUrl, xpath ?? recordOf<ElementLocator>(listOf(fallbacks).at(-1)).xpath ?? css].join(' ');
}

/** Whether a step only leads to the next part of a date that is being typed, such as its month. */
const isWithinDate = (date: BrowserSkillStep, step: BrowserSkillStep) =>
  /^(date|time|month|week)/.test(recordOf<UiSnapshot>(date.ui).inputType ?? '') &&
  (step.action === 'click' || (step.action === 'key' && /^(Tab|Arrow)/.test(step.key ?? ''))) &&
  placeOf(step) === placeOf(date);

/**
 * The steps that have typed only the first lines of a text or the first parts of a date, and what led to the next one: some recordings have a
 * step for each. The last one types the whole text.
 */
function linesBegun(steps: BrowserSkillStep[]): Set<BrowserSkillStep> {
  const begun = new Set<BrowserSkillStep>();
  steps.forEach((step, index) => {
    if (step?.action !== 'input' || typeof step.value !== 'string') return;
    const leadsOn = (one: BrowserSkillStep) => (one?.action === 'key' && one.key === 'Enter') || (isRecord(one) && isWithinDate(step, one));
    const next = steps.findIndex((one, place) => place > index && !leadsOn(one));
    const whole = steps[next];
    const isWhole = textOf(whole?.value).startsWith(`${step.value}\n`) || (next > index + 1 && isWithinDate(step, steps[index + 1]));
    if (isWhole && whole?.action === 'input' && placeOf(whole) === placeOf(step))
      for (const one of steps.slice(index, next)) begun.add(one);
  });
  return begun;
}

/** Numbers different fields with the same name, such as the lines of an order: one column of a sheet would fill all of them. */
function createFieldNames() {
  const known = new Map<string, { place: string; value: unknown; name: string }[]>();
  return (step: BrowserSkillStep, name: string) => {
    const alike = known.get(name) ?? [];
    const place = placeOf(step);
    const same = alike.find(one => one.place === place || one.value === step.value);
    if (same) return same.name;
    const numbered = alike.length > 0 ? `${name}（${alike.length + 1}）` : name;
    known.set(name, [...alike, { place, value: step.value, name: numbered }]);
    return numbered;
  };
}

/** The field whose list was opened just before the text that finds one of its entries. */
function openerOf(steps: BrowserSkillStep[], index: number): Partial<UiSnapshot> | undefined {
  const [before, next] = [steps[index - 1], steps[index + 1]];
  return before?.action === 'click' && next?.action === 'click' && choosesSuggestion(next) ? recordOf<UiSnapshot>(before.ui) : undefined;
}

function describeInput({ locator, ui, intent }: BrowserSkillStep, place: number, opener?: Partial<UiSnapshot>): string {
  const field = recordOf<ElementLocator>(locator);
  const named = textOf(intent)
    .replace(/^在[「“]/, '')
    .replace(/[」”]填入内容$/, '')
    .trim();
  return shownNameOf(field, ui, opener) || [named, textOf(field.name)].find(subjectOf) || named || `输入内容 ${place}`;
}
