import type { IterationEvidence } from '../../common/locator';
import type { RecordingNode } from '../../common/recording';
import { afterToggleSettles, checkedStateOf, clickTargetOf, isToggle, readOnce, recordedElement, tagOf, uiSnapshot } from '../locator';
import type { Layer, Layers } from '../overlay/layers';
import type { Bar } from './bar';
import { clearTextSelection, type NodeContext } from './context';
import { identityOf } from './distinction';
import type { Duplicates } from './duplicates';
import { DEFAULT_HOVER_DURATION_MS, type Hovers } from './hovers';
import { type FormAnnotation, type Inputs, withDecision } from './inputs';
import { type MenuChoice, showNodeMenu } from './nodeMenu';
import type { Notice } from './notice';
import type { PageFocus } from './pageFocus';
import { iterationContinuationEvidence, type RecorderSession } from './session';
import { transferActionOf } from './surfaces';

const takesFocus = 'input, textarea, select, [contenteditable=""], [contenteditable="true"], [role="textbox"]';

interface Options {
  session: RecorderSession;
  layers: Layers;
  focus: PageFocus;
  bar: Bar;
  hovers: Hovers;
  inputs: Inputs;
  duplicates: Duplicates;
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

/** Asks the user what kind of step a click or a text selection is, records it, and only then passes the click to the page. */
export function createAnnotations({ session, layers, focus, bar, hovers, inputs, duplicates, notice }: Options) {
  const { state, api, locate, report } = session;
  const menuId = String(Math.random()); // `crypto.randomUUID` exists only on https pages
  let nodeMenu: Layer | null = null;
  /** Fields about whose duplicates the user has been asked. */
  const reviewedFields = new WeakSet<Element>();
  let settle = () => {};

  /** Restores the page after the step has been recorded or dropped. */
  function leavePage() {
    focus.restoreRecordingPageFocus(true);
    hovers.forget();
  }

  function closeNodeMenu(releaseHover = true, clearFocus = false) {
    if (!nodeMenu) return;
    nodeMenu.remove();
    nodeMenu = null;
    focus.restoreRecordingPageFocus(clearFocus);
    if (releaseHover) hovers.releaseRecordedHoverHold();
  }

  function openNodeMenu(context: NodeContext) {
    closeNodeMenu();
    const { el, kind } = context;
    focus.rememberRecordingPageFocus(el);
    context.locator ??= locate(el);
    readOnce(() => {
      context.identity = identityOf(el, locate);
      context.ui ??= uiSnapshot(el, context.identity.twins);
    });
    context.loadingBaseline ??= inputs.baselineFor(el);
    api.menuOpened(menuId);
    nodeMenu = showNodeMenu(layers, {
      context,
      nodes: state.recordingNodeCatalog,
      inBatch: state.activeIterationCapture !== null,
      onChoose: (choice, continuesBatch) => choose(context, choice, continuesBatch),
    });
    if (kind === 'click') hovers.holdRecordedHover(el);
  }

  function choose(context: NodeContext, choice: MenuChoice, continuesBatch: boolean) {
    if (state.activeIterationCapture) {
      context.iterationCapture = iterationContinuationEvidence(state, !continuesBatch);
      if (!continuesBatch) state.activeIterationCapture = null;
      bar.updateHudMode();
    }
    closeNodeMenu(false);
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

  function beginBatch({ over }: IterationEvidence) {
    state.activeIterationCapture = { overCss: over.css };
    bar.updateHudMode();
  }

  function recordAnnotatedChoice(context: NodeContext, action: RecordingNode['action']) {
    if (!isStillThere(context)) return;
    duplicates.reviewRepeatedElement(context, action, decision => {
      if (!isStillThere(context)) return;
      const { el } = context;
      if (decision?.requested) beginBatch(decision);
      const merged = { ...decision, ...context.iterationCapture };
      const iteration = Object.keys(merged).length ? merged : undefined;
      const nodeLabel = state.recordingNodeCatalog.find(node => node.action === action)?.label ?? action;
      const annotation: FormAnnotation = { nodeAction: action, nodeLabel, annotationSource: context.kind, ...(iteration && { iteration }) };
      if (action === 'input' || action === 'select') {
        inputs.annotate(el, annotation); // attached to the value that is typed next
        replayClick(context);
        return leavePage();
      }
      // The recorded state is the one that the click leads to.
      if (action === 'check' || (action === 'click' && isToggle(el))) {
        settle = afterToggleSettles(el, () => report(recordOf(context, annotation, locate, true)));
        replayClick(context);
        return leavePage();
      }
      report(recordOf(context, annotation, locate));
      if (action === 'upload' || action === 'download') notice.showHeldBack(action);
      // A popup kept open by a held hover closes only after the page has received the click.
      if (action === 'click' || action === 'visualClick') replayClick(context);
      leavePage();
      if (action === 'hover') hovers.replayRecordedHover(el);
    });
  }

  /** Replays the held-back click at its original position. */
  function replayClick(context: NodeContext) {
    const { el } = context;
    if (!el.isConnected || el.matches(':disabled')) return; // the page would take a click that no user can make
    state.replayingClick = true;
    try {
      if (el.matches(takesFocus)) (el as HTMLElement).focus({ preventScroll: true });
      hovers.pageClicked(el);
      sendClick(context);
    } finally {
      state.replayingClick = false;
    }
  }

  /** Drops the held-back click or the selected text. */
  function cancel() {
    closeNodeMenu(true, true);
    clearTextSelection();
    hovers.forget();
  }

  return {
    openNodeMenu,
    closeNodeMenu,
    isMenuOpen: () => nodeMenu !== null,
    /** A menu has opened in one of the page's frames; only one is open at a time. */
    onMenuOpened(id: string) {
      if (id !== menuId && nodeMenu) cancel();
    },
    cancel,
    leavePage,
    /** Reports a toggle whose new state is still being waited for: the next step must come after it. */
    settle: () => settle(),
    /** Asks about the duplicates of a field whose value has just been chosen; the click that led to it was not held back. */
    beforeValue(el: Element, record: () => void) {
      if (reviewedFields.has(el)) return record();
      duplicates.reviewRepeatedElement({ kind: 'click', el, x: 0, y: 0 }, 'select', decision => {
        reviewedFields.add(el);
        if (decision?.requested) beginBatch(decision);
        if (decision) inputs.annotate(el, { iteration: decision });
        record();
      });
    },
  };
}
export type Annotations = ReturnType<typeof createAnnotations>;

/** What is recorded of an annotated element. */
function recordOf(context: NodeContext, annotation: FormAnnotation, locate: RecorderSession['locate'], isToggled = false) {
  const { selectionText = '', region = null, point = null } = context;
  const { nodeAction, iteration } = annotation;
  const type = nodeAction === 'upload' || nodeAction === 'download' || nodeAction === 'visualClick' ? nodeAction : 'click';
  // The page may have replaced a toggle when it was clicked, or moved it elsewhere.
  const el = context.identity?.find();
  const locator = (el && locate(el)) ?? (isToggled ? toggled(context.locator) : context.locator);
  return {
    type,
    element: locator && withDecision(locator, iteration),
    ui: (el && uiSnapshot(el)) || context.ui || null,
    selectionText,
    region,
    point,
    loadingBaseline: context.loadingBaseline,
    ...(nodeAction === 'hover' && { durationMs: DEFAULT_HOVER_DURATION_MS }),
    ...annotation,
  } as const;
}

function sendClick({ el, point, isInComponent }: NodeContext) {
  const { left, top, width, height } = el.getBoundingClientRect();
  const clientX = Math.round(left + width * (point?.xRatio ?? 0.5));
  const clientY = Math.round(top + height * (point?.yRatio ?? 0.5));
  const click = { bubbles: true, cancelable: true, composed: true, view: window, detail: 1, clientX, clientY };
  const target = isInComponent ? (clickTargetOf(el) ?? el) : innermostAt(el, clientX, clientY);
  target.dispatchEvent(new PointerEvent('click', { ...click, pointerId: 1, pointerType: 'mouse' }));
}

/** The part of an element that a click at this point reaches, such as an icon in a button. */
function innermostAt(el: Element, x: number, y: number): Element {
  const inner = el.ownerDocument.elementFromPoint(x, y);
  return inner && recordedElement(inner) === el ? inner : el;
}

/** The locator of a toggle that has disappeared with the click on it. */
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
