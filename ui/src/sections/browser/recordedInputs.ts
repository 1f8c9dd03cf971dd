/*
 * Moves the text typed in `input` steps into run parameters, each with a required string
 * definition, and leaves a placeholder in the step. The given spec stays unchanged, because the
 * records are copied before they are written to.
 */
import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition } from '../../../../common/skill/spec';

const placeholder = /\{\{\s*[\w.]+\s*\}\}/;
const recordOf = <Value>(value: unknown) =>
  (value && typeof value === 'object' && !Array.isArray(value) ? { ...value } : {}) as Record<string, Value>;

/** What was typed while a skill was recorded becomes a parameter, so that each run can give its own. */
export function parameterizeRecordedInputs(spec: BrowserSkillSpec): BrowserSkillSpec {
  const params = recordOf<unknown>(spec.params);
  const definitions = recordOf<ParamDefinition & { source?: string; description?: string }>(spec.meta?.paramDefinitions);
  const steps = spec.steps.map((step, at) => {
    if (!step || step.action !== 'input' || typeof step.value !== 'string' || placeholder.test(step.value)) return step;
    // Numbered by the place among all steps, not among inputs: if only the third step types
    // something, its parameter is `inputStep3`.
    const name = `inputStep${at + 1}`;
    params[name] = step.value;
    definitions[name] = { type: 'string', description: describe(step, at + 1), required: true, source: 'recorded-input' };
    return { ...step, value: `{{${name}}}` };
  });
  return { ...spec, params, meta: { ...recordOf(spec.meta), paramDefinitions: definitions }, steps };
}

function describe({ locator, intent }: BrowserSkillStep, place: number): string {
  const { placeholder: hint, ariaLabel, text } = recordOf<string>(locator);
  const words = [hint, ariaLabel, text, intent].find(Boolean) || `输入内容 ${place}`;
  // Strips the sentence around a recorded field name: 在「手机号」填入内容 becomes 手机号.
  return words
    .replace(/^在[「“]/, '')
    .replace(/[」”]填入内容$/, '')
    .trim();
}
