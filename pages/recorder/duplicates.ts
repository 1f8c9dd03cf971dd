import type { IterationEvidence } from '../../common/locator';
import { picksElement } from '../../common/skill/actions';
import { anchorFor, applyAnchors, isShownChoice, iterationEvidence, recorderDialect } from '../locator';
import type { Layer, Layers } from '../overlay/layers';
import { keepDuplicates, pickAuxiliary, showReview } from '../overlay/reviewDialog';
import type { AuxiliaryPick } from './auxiliaryPick';
import type { NodeContext } from './nodeContext';
import type { PageFocus } from './pageFocus';
import { keepByPosition, repeatedItemOf } from './repeatedItem';
import { questionOf, type ReviewState } from './reviewTexts';
import type { RecorderSession } from './session';
import { isToldByNumber } from './twins';

interface Options {
  session: RecorderSession;
  layers: Layers;
  focus: PageFocus;
  picking: AuxiliaryPick;
  /** Called when the user doesn't want the step. */
  onDropped(): void;
}
interface Question {
  target: Pick<NodeContext, 'el' | 'identity'>;
  proceed(decision: IterationEvidence | null): void;
}

/** Asks the user which of several identical elements a step means: this one, all of them, or the one beside an element that the user picks. */
export function createDuplicates({ session, layers, focus, picking, onDropped }: Options) {
  let dialog: Layer | undefined;

  function closeDuplicateReview() {
    dialog?.remove();
    dialog = undefined;
  }

  function ask(question: Question, state: ReviewState) {
    const { target, proceed } = question;
    const { item, anchors, auxiliaryError } = state;
    const answer = (next: () => void) => () => {
      closeDuplicateReview();
      focus.restoreRecordingPageFocus();
      next();
    };
    const keep = () => proceed(keepByPosition(target.identity?.find() ?? target.el, item, anchors, session));
    const pick = () => picking.start({ operated: target.el, onPicked: auxiliary => narrow(question, state, auxiliary) });
    const isFirst = !auxiliaryError && !anchors.length;
    closeDuplicateReview();
    dialog = showReview(layers, {
      id: '__qiwu_rec_duplicate_review',
      question: questionOf(state),
      batch:
        isFirst && item.sel ? { count: Math.max(2, item.count), onPress: answer(() => proceed(iterationEvidence(item, true))) } : undefined,
      buttons: [
        { label: '取消本次操作', look: 'quiet', onPress: answer(onDropped) },
        { label: keepDuplicates, onPress: answer(keep) },
        { label: pickAuxiliary, onPress: answer(pick) },
      ],
    });
  }

  /** Applies a picked auxiliary element, and asks again unless it leaves one target. */
  function narrow(question: Question, { item, anchors }: ReviewState, auxiliary: Element | undefined) {
    const { el } = question.target;
    const locator = auxiliary && session.locate(auxiliary);
    if (!locator) return onDropped();
    const rivals = session.rivalsOf(el);
    const targets = rivals.length ? rivals : [el];
    const all = [...anchors, anchorFor(el, auxiliary, locator)];
    const left = applyAnchors(targets, all, recorderDialect);
    if (left.length === 1) return question.proceed(iterationEvidence(item, false, all));
    if (left.length === 0) {
      const remainingCount = applyAnchors(targets, anchors, recorderDialect).length;
      return ask(question, { item, anchors, remainingCount, auxiliaryError: true });
    }
    const matchedIndex = Math.max(0, left.indexOf(el));
    ask(question, { item: { ...item, matchedIndex }, anchors: all, remainingCount: left.length, auxiliaryError: false });
  }

  return {
    /** Calls `proceed` with the decision, or with null if there is nothing to decide; doesn't call it if the user cancels. */
    reviewRepeatedElement(target: Question['target'], action: string, proceed: Question['proceed']) {
      const item = picksElement(action) ? repeatedItemOf(target.el, session) : null;
      if (!item || item.count < 2) return proceed(null);
      const { el } = target;
      // The fields of a form have captions or names; only those in records can be meant all together.
      const isNamed = isToldByNumber(el, session.locate(el));
      const isInForm = isShownChoice(el) && !el.closest('tr, li');
      const { anchors, matchIndex } = isNamed || isInForm ? (session.describe(el).element ?? {}) : {};
      const place = matchIndex ? { ...item, matchedIndex: matchIndex - 1 } : item;
      if (anchors || isNamed) return proceed(iterationEvidence(place, false, anchors, !!matchIndex));
      ask({ target, proceed }, { item, anchors: [], remainingCount: 0, auxiliaryError: false });
    },
    closeDuplicateReview,
    isOpen: () => dialog !== undefined,
  };
}
