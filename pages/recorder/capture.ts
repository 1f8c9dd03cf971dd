import { isElement, recordedElement, tagOf } from '../locator';
import type { Layers } from '../overlay/layers';
import { listenInBlankFrames } from '../tab/blankFrames';
import type { Annotations } from './annotations';
import { clickContext, pointIn, selectionContext } from './context';
import type { Duplicates } from './duplicates';
import { createDragCapture, createScrollCapture } from './gestures';
import type { Hovers } from './hovers';
import { type Inputs, isTextInputElement } from './inputs';
import { createPressedChoices } from './pressedChoices';
import type { RecorderSession } from './session';
import { floatingSurfaceOf, transferActionOf } from './surfaces';

const recordedKeys = new Set(['Enter', 'Tab', 'Escape', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']);
const choosingKeys = new Set(['Enter', 'ArrowUp', 'ArrowDown']);
const modifierKeys = new Set(['Control', 'Alt', 'AltGraph', 'Meta', 'Shift']);
const transferLabels = { upload: '上传文件', download: '下载文件' };

interface Options {
  session: RecorderSession;
  layers: Layers;
  hovers: Hovers;
  inputs: Inputs;
  duplicates: Duplicates;
  annotations: Annotations;
}

function swallow(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}

const selectedRange = () => {
  const selection = getSelection();
  const range = selection?.isCollapsed === false && selection.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && ([range.startContainer, range.startOffset, range.endContainer, range.endOffset] as const);
};

/** Turns what a person does in this document into events of the recording. Made before the page's own scripts run. */
export function createCapture({ session, layers, hovers, inputs, duplicates, annotations }: Options) {
  const { state, report, locate } = session;
  const choices = createPressedChoices(session, inputs);
  const scrolling = createScrollCapture(session);
  const dragging = createDragCapture(session);
  let isAttached = false;
  let oldSelection: ReturnType<typeof selectedRange>;
  let lastClick: { at: number; target: EventTarget | null } | undefined;
  let press: { target: EventTarget | null; x: number; y: number } | undefined;
  let leaveBlankFrames = () => {};
  // What the page's scripts dispatch is no action of a person.
  const hears = (event: Event) => state.active && event.isTrusted && !layers.recorderUiEvent(event);

  /** A click on a label makes the browser click its control, and Enter in a form its button. Nobody else clicked there. */
  function isConsequence(event: MouseEvent): boolean {
    const { target, timeStamp: at } = event;
    const before = lastClick;
    lastClick = { at, target };
    if (before?.at === at && before.target !== target) return true;
    const { activeElement } = document;
    const { form } = target as HTMLButtonElement;
    return event.detail === 0 && !!form && activeElement !== target && isTextInputElement(activeElement) && activeElement.form === form;
  }

  /** What opens under the pointer on the press takes the release, and the click goes to whatever holds them both. */
  function clickedElement({ target, clientX, clientY }: MouseEvent): EventTarget | null {
    if (!press || Math.hypot(press.x - clientX, press.y - clientY) > 4) return target;
    return isElement(target) && target.contains(press.target as Node) ? press.target : target;
  }

  function onClick(event: MouseEvent) {
    if (!isAttached || state.replayingClick || !hears(event)) return;
    choices.forget();
    if (duplicates.isPicking()) {
      swallow(event);
      return duplicates.pickAuxiliary(event);
    }
    if (annotations.isMenuOpen()) return swallow(event);
    if (isConsequence(event)) return;
    const el = recordedElement(clickedElement(event));
    if (!el) return;
    if (state.annotationMode) {
      swallow(event);
      return askAbout(el, event);
    }
    const transfer = transferActionOf(el);
    if (transfer) swallow(event);
    else recordOpener(el);
    const type = transfer || (tagOf(el) === 'canvas' ? 'visualClick' : 'click');
    report({
      type,
      ...session.describe(el),
      loadingBaseline: inputs.baselineFor(el),
      ...(type === 'visualClick' && { point: pointIn(el, event.clientX, event.clientY) }),
      ...(transfer && { nodeAction: transfer, nodeLabel: transferLabels[transfer], annotationSource: 'automatic' }),
    });
    // What opens from now on was opened by this click.
    hovers.forget();
    if (!transfer) hovers.pageClicked(el);
  }

  /** The hover that opened the surface which an element lies on comes before the click on it. */
  function recordOpener(el: Element) {
    const opener = hovers.automaticHoverPrecondition(el, floatingSurfaceOf(el));
    if (opener) hovers.recordAutomaticHover(opener);
  }

  function askAbout(el: Element, event: MouseEvent) {
    if (!transferActionOf(el)) recordOpener(el);
    annotations.openNodeMenu(clickContext(el, event));
  }

  function onPointerDown(event: PointerEvent) {
    if (!hears(event) || annotations.isMenuOpen()) return;
    press = { target: event.target, x: event.clientX, y: event.clientY };
    // A selection that was there before opens no menu again.
    oldSelection = selectedRange();
    if (!isElement(event.target)) return;
    inputs.beforeChoice(event.target);
    inputs.beforePress(event.target);
    if (event.button === 0 && !duplicates.isPicking()) choices.onPress(event.target);
  }

  function onPointerUp(event: Event) {
    if (!hears(event)) return;
    choices.onRelease();
    if (!state.annotationMode || annotations.isMenuOpen() || duplicates.isPicking()) return;
    const selected = selectedRange();
    if (!selected || selected.every((value, index) => value === oldSelection?.[index])) return;
    const context = selectionContext();
    if (context) annotations.openNodeMenu(context);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.isComposing || !event.isTrusted) return;
    const { key, metaKey, ctrlKey, altKey, shiftKey, target } = event;
    if (key === 'Escape' && (duplicates.isPicking() || annotations.isMenuOpen())) {
      swallow(event);
      return duplicates.isPicking() ? duplicates.cancelPick() : annotations.cancel();
    }
    if (layers.recorderUiEvent(event)) return;
    if (choosingKeys.has(key)) inputs.beforeChoice();
    else if (isElement(target) && !recordedKeys.has(key) && !modifierKeys.has(key)) inputs.beforeTyping(target);
    const isTyped = key.length === 1 && (event.getModifierState('AltGraph') || (isElement(target) && session.isSecret(target)));
    if (isTyped || modifierKeys.has(key) || !(recordedKeys.has(key) || metaKey || ctrlKey || altKey)) return;
    report({ type: 'key', key, metaKey, ctrlKey, altKey, shiftKey, element: locate(target) });
  }

  function onScroll() {
    if (duplicates.isPicking()) duplicates.redraw();
    scrolling.onScroll();
  }

  const documentListeners: Record<string, (event: never) => void> = {
    change: inputs.onChange,
    input: inputs.onInput,
    compositionstart: inputs.onCompositionStart,
    compositionend: inputs.onCompositionEnd,
    focusin: ({ target }: Event) => {
      if (!isElement(target)) return;
      inputs.beforeFocus(target);
      inputs.focused(target);
    },
    dragstart: dragging.onDragStart,
    drop: dragging.onDrop,
    keydown: onKeyDown,
    pointerover: (event: Event) => hears(event) && hovers.onPagePointerOver(event),
    pointermove: (event: Event) => {
      if (!hears(event)) return;
      hovers.onPagePointerMove();
      if (duplicates.isPicking()) duplicates.showCandidate(event);
    },
    pointerdown: onPointerDown,
    pointerup: onPointerUp,
  };

  // Before any listener of the page, or the page would act on a click that is held back.
  window.addEventListener('click', onClick, true);
  window.addEventListener(
    'dblclick',
    event => isAttached && event.isTrusted && (annotations.isMenuOpen() || duplicates.isPicking()) && swallow(event),
    true,
  );

  return {
    /** Reports what a person has done and is not reported yet. */
    flush() {
      if (!isAttached) return;
      choices.flush();
      inputs.flushFocusedInput();
    },
    attach() {
      if (isAttached) return;
      isAttached = true;
      for (const [name, listener] of Object.entries(documentListeners)) document.addEventListener(name, listener as EventListener, true);
      window.addEventListener('scroll', onScroll, { capture: true, passive: true });
      window.addEventListener('resize', duplicates.redraw);
      leaveBlankFrames = listenInBlankFrames({ ...documentListeners, click: onClick });
      for (const field of document.querySelectorAll('input[type="password" i]')) session.isSecret(field);
      inputs.focused(document.activeElement);
      scrolling.reset();
    },
    detach() {
      if (!isAttached) return;
      isAttached = false;
      for (const [name, listener] of Object.entries(documentListeners)) document.removeEventListener(name, listener as EventListener, true);
      window.removeEventListener('scroll', onScroll, true);
      window.removeEventListener('resize', duplicates.redraw);
      leaveBlankFrames();
      choices.forget();
      scrolling.reset();
      dragging.reset();
      duplicates.close();
      annotations.closeNodeMenu(true, true);
      hovers.reset();
      state.activeIterationCapture = null;
    },
  };
}
