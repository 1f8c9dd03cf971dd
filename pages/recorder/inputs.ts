import type { ElementLocator, LoadingBaseline, UiSnapshot } from '../../common/locator';
import type { SentAnnotation, SentIteration, ValueSource } from '../../common/recording';
import { captureLoadingBaseline, clip, isElement, isHitTestVisible, renderedTextOf, tagOf } from '../locator';
import { isBlankFrame } from '../tab/blankFrames';
import type { RecorderSession } from './session';

const maxValueLength = 20_000;
const notTyped = /^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/i;
const nativeChoice =
  'select, input[type="date"], input[type="time"], input[type="month"], input[type="week"], input[type="datetime-local"]';
/** Fields whose value is set with the pointer. */
export const valueByPointer = 'input[type="range" i], input[type="color" i]';
/** Fields whose clicks only lead to a value, which is the step. */
export const chosenByPointer = `select, ${valueByPointer}`;
/** The width of the button in a date or time field that opens the browser's picker. */
const pickerButtonWidth = 28;
/** Whether a click opens a list or a picker of the browser, which is drawn over the page. */
export const opensOwnPicker = (element: Element, { clientX }: MouseEvent) =>
  element.matches(chosenByPointer) ||
  (element.matches(nativeChoice) && clientX > element.getBoundingClientRect().right - pickerButtonWidth);
export const notRecordable = '网页的这个部分无法录制，刚才的操作不会写进技能';
const toggles = 'input[type="checkbox" i], input[type="radio" i], [role="checkbox"], [role="radio"], [role="switch"]';

/** The user's annotation of a field, made before typing into it. */
export type FormAnnotation = Pick<SentAnnotation, 'nodeAction' | 'nodeLabel' | 'annotationSource' | 'iteration'>;

export function isTextInputElement(element: unknown): element is HTMLInputElement {
  if (!isElement(element)) return false;
  if ((element as HTMLElement).isContentEditable || tagOf(element) === 'textarea') return true;
  return tagOf(element) === 'input' && !notTyped.test(element.getAttribute('type') ?? 'text');
}

/** Whether the user has been asked which of several identical fields is meant. */
const isDecided = ({ nodeAction, iteration }: FormAnnotation) => Boolean(nodeAction || iteration);

export const typedValue = (element: HTMLInputElement) => (element.isContentEditable ? renderedTextOf(element) : element.value) ?? '';

/** The focused element, also inside a frame that this script serves. */
function focusedElement(page: Document = document): Element | null {
  const inner = (page.activeElement as HTMLIFrameElement | null)?.contentDocument;
  return inner?.defaultView && isBlankFrame(inner.defaultView) ? focusedElement(inner) : page.activeElement;
}

/** Applies the decision about duplicates to its locator. */
export function withDecision(locator: ElementLocator, iteration: SentIteration | undefined): ElementLocator {
  const { anchors, matchPolicy, matchIndex } = iteration ?? {};
  return { ...locator, ...(anchors && { anchors }), ...(matchPolicy === 'nth' && { matchPolicy, matchIndex }) };
}

/** Reports what is typed and chosen in the page's fields. */
export function createInputs({ report, locate, describe, isSecret }: RecorderSession) {
  const { baselineFor, ...baselines } = createBaselines();
  const pendingFormAnnotations = new WeakMap<Element, FormAnnotation>();
  const lastReportedInputValues = new WeakMap<Element, string>();
  const composingInputs = new WeakSet<Element>();
  /** Fields in which the user typed and then made a choice; what the page then writes into them is the result of that choice. */
  const settledInputs = new WeakSet<Element>();
  /** Fields in which the user has typed since they got the focus. What the page writes into them is not input. */
  const typedInputs = new WeakSet<Element>();
  /** The UI context of the field being typed into, read once rather than for every letter. */
  let typing: { element: Element; ui: UiSnapshot | null; distinction: Partial<ElementLocator> } | undefined;

  function recordedInputValue(element: Element, given: unknown): { value: string; valueSource: ValueSource } {
    const value = String(given ?? '');
    const originalLength = value.length;
    if (isSecret(element)) return { value: '', valueSource: { kind: 'secret', redacted: true, originalLength } };
    return {
      value: value.slice(0, maxValueLength),
      valueSource: { kind: 'literal', originalLength, truncated: originalLength > maxValueLength },
    };
  }

  function takeAnnotation(element: Element): FormAnnotation {
    const annotation = pendingFormAnnotations.get(element) ?? {};
    pendingFormAnnotations.delete(element);
    return annotation;
  }

  function reportValue(element: HTMLInputElement) {
    const recorded = recordedInputValue(element, typedValue(element));
    const signature = JSON.stringify(recorded);
    if (lastReportedInputValues.get(element) === signature && !pendingFormAnnotations.has(element)) return;
    const locator = locate(element);
    if (!locator) return;
    const annotation = takeAnnotation(element);
    lastReportedInputValues.set(element, signature);
    if (typing?.element !== element) {
      const { element: described, ui } = describe(element);
      const { anchors, matchPolicy, matchIndex } = described ?? {};
      typing = { element, ui, distinction: { ...(anchors && { anchors }), ...(matchPolicy && { matchPolicy, matchIndex }) } };
    }
    const distinction = isDecided(annotation) ? {} : typing.distinction;
    report({
      type: 'input',
      element: withDecision({ ...locator, ...distinction }, annotation.iteration),
      ...recorded,
      ui: typing.ui,
      loadingBaseline: baselineFor(element),
      ...annotation,
    });
  }
  function reportTextInput(element: unknown) {
    if (isTextInputElement(element)) reportValue(element);
  }

  function reportChosenFiles(input: HTMLInputElement) {
    const annotation = takeAnnotation(input);
    const files = Array.from(input.files ?? [], ({ name, size, type }) => ({
      name: clip(name, 160),
      size: size || 0,
      type: clip(type, 100),
    }));
    reportChoice('upload', input, { files }, annotation);
  }

  function reportSelection(list: HTMLSelectElement) {
    const option = list.selectedOptions[0];
    const optionText = clip(option?.label || option?.text, 80);
    reportChoice('select', list, { value: String(list.value), optionText }, takeAnnotation(list));
  }

  function reportChoice(type: 'upload' | 'select', element: Element, fields: object, annotation: FormAnnotation) {
    const { element: described, ui } = describe(element);
    const locator = isDecided(annotation) ? locate(element) : described;
    if (!locator) return;
    const target = withDecision(locator, annotation.iteration);
    report({ type, element: target, ...fields, ui, loadingBaseline: baselineFor(element), ...annotation });
  }

  function flushInput(element: unknown) {
    // During a composition, the text before it has already been reported.
    if (!isTextInputElement(element) || composingInputs.has(element) || settledInputs.has(element)) return;
    if (typedInputs.has(element)) reportValue(element);
  }

  return {
    ...baselines,
    baselineFor,
    annotate: (element: Element, annotation: FormAnnotation) => pendingFormAnnotations.set(element, annotation),

    onInput({ target, isTrusted, isComposing }: InputEvent) {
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
      typing = undefined;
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
    beforeTyping: (field: Element) => void settledInputs.delete(field),
  };
}
export type Inputs = ReturnType<typeof createInputs>;

/** The loading indicators that were there before the page reacted to an action. */
function createBaselines() {
  const loadingBaselines = new WeakMap<Element, LoadingBaseline>();
  const control = 'a, button, [role], input, select, textarea, label, li, td, th, div, span';
  return {
    baselineFor: (element: Element) => loadingBaselines.get(element) ?? captureLoadingBaseline(element),
    beforePress(target: Element) {
      const baseline = captureLoadingBaseline(target);
      loadingBaselines.set(target, baseline);
      const owner = target.closest(control);
      if (owner) loadingBaselines.set(owner, baseline);
    },
    beforeFocus(target: Element) {
      if (!loadingBaselines.has(target)) loadingBaselines.set(target, captureLoadingBaseline(target));
    },
  };
}
