import type { IterationEvidence } from '../../common/locator';
import type { RecordingNode } from '../../common/recording';
import { maySubmit } from '../../common/skill/actions';
import { afterToggleSettles, checkedStateOf, isToggle, roleOf, tagOf, toggleControlOf, uiSnapshot } from '../locator';
import type { Layers } from '../overlay/layers';
import type { AuxiliaryPick } from './auxiliaryPick';
import type { Bar } from './bar';
import { createDuplicates } from './duplicates';
import { replayClick } from './heldClick';
import { DEFAULT_HOVER_DURATION_MS } from './hoverReplay';
import type { Hovers } from './hovers';
import type { Inputs } from './inputs';
import type { NodeContext } from './nodeContext';
import type { MenuChoice } from './nodeMenu';
import type { Notice } from './notice';
import type { PageFocus } from './pageFocus';
import { iterationContinuationEvidence, type RecorderSession } from './session';
import { transferActionOf } from './surfaces';
import { clearTextSelection } from './textSelection';
import { type FormAnnotation, withDecision } from './valueSteps';

export interface AnnotationParts {
  session: RecorderSession;
  layers: Layers;
  focus: PageFocus;
  bar: Bar;
  hovers: Hovers;
  inputs: Inputs;
  picking: AuxiliaryPick;
  notice: Notice;
}

const pageExtract = {
  type: 'click',
  ui: null,
  nodeAction: 'extract',
  nodeLabel: '采集本页数据',
  annotationSource: 'generic',
  sourceMode: 'page',
} as const;

/** Records the step that the user has chosen for a click or a text selection, and only then passes the click to the page. */
export function createAnnotatedSteps({ session, layers, focus, bar, hovers, inputs, picking, notice }: AnnotationParts) {
  const { state, locate, report } = session;
  const duplicates = createDuplicates({ session, layers, focus, picking, onDropped: leavePage });
  /** Fields about whose duplicates the user has been asked. */
  const reviewedFields = new WeakSet<Element>();
  let settle = () => {};

  /** Restores the page after the step has been recorded or dropped. */
  function leavePage() {
    focus.restoreRecordingPageFocus(true);
    hovers.forget();
  }

  function setBatch(batch: typeof state.activeIterationCapture) {
    state.activeIterationCapture = batch;
    bar.updateHudMode();
  }
  const beginBatch = (decision: IterationEvidence | null) => decision?.requested && setBatch({ overCss: decision.over.css });

  function choose(context: NodeContext, choice: MenuChoice, continuesBatch: boolean) {
    notice.hide();
    context.iterationCapture = iterationContinuationEvidence(state, !continuesBatch);
    if (!continuesBatch) setBatch(null);
    if (context.kind === 'selection') clearTextSelection();
    if (choice === 'cancel-selection') return leavePage();
    if (choice === 'page-extract') {
      const element = locate(document.body ?? document.documentElement);
      report({ ...pageExtract, element, ...(context.iterationCapture && { iteration: context.iterationCapture }) });
      return leavePage();
    }
    recordAnnotatedChoice(context, choice === 'auto' ? automaticChoice(context) : choice);
  }

  /** Drops the step if the page has drawn its element anew and its replacement can't be told from others. */
  function isStillThere(context: NodeContext): boolean {
    const found = context.identity?.find();
    if (found) context.el = found;
    if (found || context.kind === 'selection') return true; // selected text is recorded as it was
    notice.show('网页刚刚更新，找不到你点击的元素了。这一步没有录制，请重新操作');
    leavePage();
    return false;
  }

  function recordAnnotatedChoice(context: NodeContext, action: RecordingNode['action']) {
    if (!isStillThere(context)) return;
    duplicates.reviewRepeatedElement(context, action, decision => {
      if (!isStillThere(context)) return;
      beginBatch(decision);
      const merged = { ...decision, ...context.iterationCapture };
      const iteration = Object.keys(merged).length ? merged : undefined;
      record(context, action, { ...named(action), annotationSource: context.kind, ...(iteration && { iteration }) });
    });
  }

  const named = (action: RecordingNode['action']) => ({
    nodeAction: action,
    nodeLabel: state.recordingNodeCatalog.find(node => node.action === action)?.label ?? action,
  });

  function record(context: NodeContext, action: RecordingNode['action'], annotation: FormAnnotation) {
    const { el } = context;
    const clickPage = () => replayClick(context, state, hovers);
    if (action === 'input' || action === 'select') {
      inputs.annotate(el, annotation); // attached to the value that is typed next
      clickPage();
      return leavePage();
    }
    // The recorded state is the one that the click leads to.
    if (action === 'check' || (action === 'click' && isToggle(el))) {
      const before = checkedStateOf(el);
      settle = afterToggleSettles(el, () => {
        const step = recordOf(context, annotation, session, true);
        // The page asks first, or takes its time: only a later step shows the new state.
        const isPending = before !== null && step.element?.checked === before && !(before && isRadio(el));
        report(isPending ? { ...step, ...named('click'), element: toggled(step.element) } : step);
      });
      clickPage();
      return leavePage();
    }
    report(recordOf(context, annotation, session));
    if (action === 'upload' || action === 'download') notice.showHeldBack(action);
    // A popup kept open by a held hover closes only after the page has received the click.
    if (action === 'click' || action === 'visualClick') clickPage();
    leavePage();
    if (action === 'hover') hovers.replayRecordedHover(el);
  }

  return {
    choose,
    /** Asks about the duplicates of a field whose value has just been chosen; the click that led to it was not held back. */
    beforeValue(el: Element, recordValue: () => void) {
      if (reviewedFields.has(el)) return recordValue();
      duplicates.reviewRepeatedElement({ el }, 'select', decision => {
        reviewedFields.add(el);
        beginBatch(decision);
        if (decision) inputs.annotate(el, { iteration: decision });
        recordValue();
      });
    },
    /** Reports a toggle whose new state is still being waited for: the next step must come after it. */
    settle: () => settle(),
    isAsking: () => duplicates.isOpen() || picking.isActive(),
    close() {
      duplicates.closeDuplicateReview();
      picking.close();
    },
  };
}

/** What is recorded of an annotated element. */
function recordOf(context: NodeContext, annotation: FormAnnotation, session: RecorderSession, isToggled = false) {
  const { locate } = session;
  const { selectionText = '', region = null, point = null, isDoubleClick } = context;
  const { nodeAction, iteration } = annotation;
  const type = nodeAction === 'upload' || nodeAction === 'download' || nodeAction === 'visualClick' ? nodeAction : 'click';
  // The page may have replaced a toggle when it was clicked, or moved it elsewhere.
  const el = context.identity?.find();
  const ui = (el && uiSnapshot(el)) || context.ui || null;
  // Where the user wasn't asked which element is meant, what a step acts on is told by its record. What it reads is told by its place.
  const isInRecord = maySubmit(nodeAction ?? '') && !iteration;
  const own = el && (isInRecord ? session.describe(el).element : locate(el));
  const locator = own ?? (isToggled ? toggled(context.locator) : context.locator);
  return {
    type,
    element: locator && withDecision(locator, iteration),
    ui: ui && isDoubleClick ? { ...ui, doubleClick: true as const } : ui,
    selectionText,
    region,
    point,
    loadingBaseline: context.loadingBaseline,
    ...(nodeAction === 'hover' && { durationMs: DEFAULT_HOVER_DURATION_MS }),
    ...annotation,
  } as const;
}

/** A click on a radio button that is chosen already changes nothing. */
function isRadio(element: Element): boolean {
  const control = toggleControlOf(element);
  return control !== null && roleOf(control) === 'radio';
}

/** The locator of a toggle whose new state can't be read. */
const toggled = (locator: NodeContext['locator']) =>
  locator && {
    ...locator,
    checked: !locator.checked,
    ...(locator.checkedAfter !== undefined && { checkedAfter: !locator.checkedAfter }),
  };

function automaticChoice({ kind, el }: NodeContext): RecordingNode['action'] {
  if (kind === 'selection') return 'extract';
  return transferActionOf(el) || (tagOf(el) === 'canvas' ? 'visualClick' : isToggle(el) && checkedStateOf(el) !== null ? 'check' : 'click');
}
