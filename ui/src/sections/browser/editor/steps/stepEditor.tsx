import type { ListIterationConfig } from '../../../../../../common/browser/elementPicker';
import type { UiSnapshot } from '../../../../../../common/locator';
import type { BrowserSkillStep } from '../../../../../../common/skill/spec';
import { ElementLocatorEditor } from '../ElementLocatorEditor';
import { withTarget } from '../edits';
import { NumberInput, TextInput } from '../fields';
import type { StepContext } from '../stepContext';

export interface StepEditorProps extends StepContext {
  step: BrowserSkillStep;
  /** Shallowly merged into the step: a record such as `source` must be given whole. */
  onChange(patch: Partial<BrowserSkillStep>): void;
  onRequestListIteration?(listIteration: ListIterationConfig, around?: UiSnapshot): void;
}

/** The element that a step works on. With `repeats`, the pick may turn the step into a loop over its list. */
export function Target({ editor, label, repeats }: { editor: StepEditorProps; label: string; repeats?: boolean }) {
  return (
    <ElementLocatorEditor
      label={label}
      value={editor.step.locator}
      pickerUrl={editor.pickerUrl}
      onChange={(locator, around) => editor.onChange(withTarget(editor.step, locator, around))}
      onRequestListIteration={repeats ? editor.onRequestListIteration : undefined}
    />
  );
}

interface StepFieldProps {
  editor: StepEditorProps;
  field: string;
  label: string;
  hint?: string;
}

/** A duration or count field of the step. `usual` is the runner's default. */
export function StepNumber({
  editor,
  field,
  label,
  hint,
  usual,
  ...limits
}: StepFieldProps & { usual: number; min?: number; max?: number }) {
  return (
    <NumberInput
      {...limits}
      label={label}
      helperText={hint}
      value={editor.step[field] ?? usual}
      fallback={usual}
      variables={editor.variables}
      onValueChange={value => editor.onChange({ [field]: value })}
    />
  );
}

/** The name under which the step keeps a result. */
export function ResultName({ editor, field, label, hint, usual }: StepFieldProps & { usual: string }) {
  return (
    <TextInput
      label={label}
      helperText={hint}
      value={editor.step[field] ?? usual}
      onValueChange={name => editor.onChange({ [field]: name })}
    />
  );
}
