import type { ElementLocator } from '../locator';
import { recordedChoices } from './choices';
import { shownNameOf, subjectOf } from './fieldName';
import type { BrowserSkillSpec, BrowserSkillStep, ChoiceKind, ParamDefinition } from './spec';
import { followTypedTexts, isDistinctive, type TypedText } from './typedTexts';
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
  /** The step that a recorded input comes from. The name changes with the step's position in the flow; this id is stable. */
  stepId?: string;
  /** Set for a taught choice. A run asks for it only if a sheet has a column with its name; otherwise it is made as it was taught. */
  choice?: ChoiceKind;
  /** How many lists follow one another until a value is chosen, as for province and town. */
  levels?: number;
}

export const fieldLabel = ({ description, name }: RunParamField) => description || name;
export const isAsked = ({ choice }: RunParamField) => choice === undefined;

/** The values that a run of this flow asks for, first those with a default, then the rest; and the choices that a sheet can change. */
export function skillParamFields(spec: Partial<BrowserSkillSpec>): RunParamField[] {
  const definitions = recordOf(spec.meta?.paramDefinitions);
  const names = new Set([...Object.keys(recordOf(spec.params)), ...Object.keys(definitions)]);
  return [...names].map(name => {
    const { description, type, required, multiple, secret, stepId, choice, levels } = recordOf<ParamDefinition>(definitions[name]);
    return {
      name,
      description: textOf(description).trim(),
      type: paramTypes.find(known => known === type) ?? 'string',
      required: required === true,
      multiple: multiple === true,
      ...(secret === true && { secret }),
      ...(stepId && { stepId }),
      ...(choice && { choice, levels }),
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
  let last: TypedText | undefined;
  const steps = listOf<BrowserSkillStep>(spec.steps).map((step, index) => {
    const before = last;
    last = undefined;
    if (!isRecord(step)) return step;
    if (step.action !== 'input' || typeof step.value !== 'string' || hasPlaceholder(step.value))
      return followTypedTexts(step, typed, before);
    const name = `inputStep${index + 1}`;
    const text = step.value.trim();
    if (isDistinctive(text) && !isSecretInput(step) && step.enabled !== false) {
      last = { text, placeholder: `{{${name}}}` };
      typed.push(last);
    }
    params[name] = step.value;
    paramDefinitions[name] = {
      type: 'string',
      description: describeInput(step, index + 1),
      required: true,
      source: 'recorded-input',
      ...(step.id !== undefined && { stepId: String(step.id) }),
      ...(isSecretInput(step) && { secret: true }),
    };
    return { ...step, value: `{{${name}}}` };
  });
  for (const { name, definition } of recordedChoices({ steps })) paramDefinitions[name] = definition;
  return { ...spec, params, meta: { ...recordOf(spec.meta), paramDefinitions }, steps };
}

function describeInput({ locator, ui, intent }: BrowserSkillStep, place: number): string {
  const field = recordOf<ElementLocator>(locator);
  const named = textOf(intent)
    .replace(/^在[「“]/, '')
    .replace(/[」”]填入内容$/, '')
    .trim();
  return shownNameOf(field, ui) || [named, textOf(field.name)].find(subjectOf) || named || `输入内容 ${place}`;
}
