import { isElement, isHitTestVisible } from '../locator';
import { focusedElement, isTextInputElement, nativeChoice, toggles, typedValue, valueByPointer } from './fields';
import { createLoadingBaselines } from './loadingBaselines';
import type { RecorderSession } from './session';
import { createValueSteps } from './valueSteps';

/** Reports what is typed and chosen in the page's fields. */
export function createInputs(session: RecorderSession) {
  const { isSecret } = session;
  const baselines = createLoadingBaselines();
  const { annotate, reportValue, reportChosenFiles, reportSelection, endTyping } = createValueSteps(session, baselines.baselineFor);
  const composingInputs = new WeakSet<Element>();
  /** Fields in which the user typed and then made a choice; what the page then writes into them is the result of that choice. */
  const settledInputs = new WeakSet<Element>();
  /** Fields in which the user has typed since they got the focus. What the page writes into them is not input. */
  const typedInputs = new WeakSet<Element>();

  /** The field in which a key was pressed, as it was before. */
  let pressed: { field: HTMLInputElement; value: string } | undefined;

  function reportTextInput(element: unknown) {
    if (isTextInputElement(element)) reportValue(element);
  }
  /** Fields with a format of their own keep the key from the browser and write what was typed themselves: no event reports that. */
  function afterKey() {
    const { field, value } = pressed ?? {};
    pressed = undefined;
    if (!field || typedValue(field) === value) return;
    typedInputs.add(field);
    reportValue(field);
  }
  function flushInput(element: unknown) {
    // During a composition, the text before it has already been reported.
    if (!isTextInputElement(element) || composingInputs.has(element) || settledInputs.has(element)) return;
    if (typedInputs.has(element)) reportValue(element);
  }

  return {
    ...baselines,
    annotate,

    afterKey,
    onInput({ target, isTrusted, isComposing }: InputEvent) {
      pressed = undefined;
      if (!isTrusted || isComposing || !isElement(target) || composingInputs.has(target)) return;
      settledInputs.delete(target);
      typedInputs.add(target);
      reportTextInput(target);
    },
    // The browser doesn't mark the end of a composition as trusted, so its start decides.
    onCompositionStart({ target, isTrusted }: Event) {
      if (!isTrusted || !isTextInputElement(target)) return;
      composingInputs.add(target);
      typedInputs.add(target);
    },
    onCompositionEnd({ target }: Event) {
      if (isElement(target) && composingInputs.delete(target)) reportTextInput(target);
    },
    onChange({ target, isTrusted }: Event) {
      if (!isElement(target) || !('value' in target) || target.matches(toggles)) return;
      // Ignore changes that pages make to text fields and hidden lists in response to clicks, which are recorded themselves.
      if (!isTrusted && !(navigator.userActivation.isActive && target.matches(nativeChoice) && isHitTestVisible(target))) return;
      if (target.matches('select')) reportSelection(target as HTMLSelectElement);
      else if (target.matches('input[type="file" i]')) reportChosenFiles(target as HTMLInputElement);
      else if (target.matches(valueByPointer)) reportValue(target as HTMLInputElement);
      else if (!settledInputs.has(target)) reportTextInput(target);
    },
    focused(element: unknown) {
      endTyping();
      if (!isTextInputElement(element)) return;
      isSecret(element); // mark it as secret now, in case the page later reveals the password
      typedInputs.delete(element);
    },
    flushFocusedInput: () => flushInput(focusedElement()),
    /** Called on a press outside the focused field, or a navigation or confirmation key, which may choose a suggestion or a date. */
    beforeChoice(pressed?: Element) {
      const field = focusedElement();
      if (!isTextInputElement(field) || field.matches(nativeChoice) || (pressed && field.contains(pressed))) return;
      flushInput(field);
      settledInputs.add(field);
    },
    /** Called when the user edits the field again. */
    beforeTyping(field: Element) {
      settledInputs.delete(field);
      if (isTextInputElement(field)) pressed = { field, value: typedValue(field) };
    },
  };
}
export type Inputs = ReturnType<typeof createInputs>;
