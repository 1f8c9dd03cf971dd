/*
 * Turns typed text, chosen files and selected options into recorded steps, each carrying any
 * annotation the user made for that field beforehand. An annotation waits in a map until the next
 * step of its field takes it, so it applies once. Typed text is reported only if it or the
 * annotation is new, and the costly description of the field is shared by successive reports until
 * typing ends or another field is reported. Files and selections are described afresh each time.
 */
import type { ElementLocator, LoadingBaseline, UiSnapshot } from '../../common/locator';
import type { SentAnnotation, SentIteration, ValueSource } from '../../common/recording';
import { clip } from '../locator';
import { typedValue } from './fields';
import type { RecorderSession } from './session';

const maxValueLength = 20_000;

/** The user's annotation of a field, made before typing into it. */
export type FormAnnotation = Pick<SentAnnotation, 'nodeAction' | 'nodeLabel' | 'annotationSource' | 'iteration'>;

/** Applies the decision about duplicates to its locator. */
export function withDecision(locator: ElementLocator, iteration: SentIteration | undefined): ElementLocator {
  // The index is copied only together with the 'nth' policy; any other policy leaves the locator's
  // own matching as it was.
  const { anchors, matchPolicy, matchIndex } = iteration ?? {};
  return { ...locator, ...(anchors && { anchors }), ...(matchPolicy === 'nth' && { matchPolicy, matchIndex }) };
}

/** Reports the values of fields, each with what the user has said about the field. */
export function createValueSteps(
  { report, locate, describe, isSecret }: RecorderSession,
  baselineFor: (element: Element) => LoadingBaseline,
) {
  // Weak keys let fields that the page has removed be collected, along with their entries.
  const pendingFormAnnotations = new WeakMap<Element, FormAnnotation>();
  const lastReportedInputValues = new WeakMap<Element, string>();
  /** The UI context of the field being typed into, read once rather than for every letter. */
  let typing: { element: Element; ui: UiSnapshot | null; distinction: Partial<ElementLocator> } | undefined;

  function recordedInputValue(element: Element, given: unknown): { value: string; valueSource: ValueSource } {
    const value = String(given ?? '');
    // Measured before the cut: 25,000 characters give a value of 20,000, an originalLength of
    // 25000 and truncated set to true.
    const originalLength = value.length;
    // A secret field gives away only its length, never its text.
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
    // An unchanged value is still reported if an annotation is waiting, which would otherwise be
    // lost.
    if (lastReportedInputValues.get(element) === signature && !pendingFormAnnotations.has(element)) return;
    const locator = locate(element);
    if (!locator) return;
    // Taken only after the locator is known, so a field that can't be located keeps its annotation
    // for the next attempt.
    const annotation = takeAnnotation(element);
    lastReportedInputValues.set(element, signature);
    if (typing?.element !== element) {
      const { element: described, ui } = describe(element);
      const { anchors, matchPolicy, matchIndex } = described ?? {};
      typing = { element, ui, distinction: { ...(anchors && { anchors }), ...(matchPolicy && { matchPolicy, matchIndex }) } };
    }
    // The user's own decision replaces the automatic distinction; merging both could leave anchors
    // that the user didn't choose.
    const distinction = annotation.iteration ? {} : typing.distinction;
    report({
      type: 'input',
      element: withDecision({ ...locator, ...distinction }, annotation.iteration),
      ...recorded,
      ui: typing.ui,
      loadingBaseline: baselineFor(element),
      ...annotation,
    });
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
    // With a decision by the user, the plain locator is the base, free of the anchors that
    // describing the element may have added.
    const locator = annotation.iteration ? locate(element) : described;
    if (!locator) return;
    const target = withDecision(locator, annotation.iteration);
    report({ type, element: target, ...fields, ui, loadingBaseline: baselineFor(element), ...annotation });
  }

  return {
    annotate: (element: Element, annotation: FormAnnotation) => pendingFormAnnotations.set(element, annotation),
    reportValue,
    reportChosenFiles,
    reportSelection,
    /** The user has gone to another field. */
    endTyping() {
      typing = undefined;
    },
  };
}
