import { isElement } from '../locator';
import { listenInBlankFrames } from '../tab/blankFrames';
import { type CaptureParts, swallow } from './captureParts';
import { createClickCapture } from './clicks';
import { chosenByPointer } from './fields';
import { createKeyCapture } from './keys';
import { notRecordable } from './notice';
import { createPressedChoices } from './pressedChoices';
import { createDragCapture, createScrollCapture } from './scrollAndDrag';
import { createTextSelection } from './textSelection';

/** Turns the user's actions in this document into recording events. Create it before the page's own scripts run. */
export function createCapture(parts: CaptureParts) {
  const { session, layers, hovers, inputs, picking, annotations, notice } = parts;
  const { state } = session;
  const clicks = createClickCapture(parts);
  const choices = createPressedChoices(session, inputs);
  const keys = createKeyCapture(parts);
  const scrolling = createScrollCapture(session);
  const dragging = createDragCapture(session);
  const selection = createTextSelection();
  /** Set while this page is recorded. */
  let listening: AbortController | undefined;
  // Events dispatched by the page's scripts are not user actions.
  const isUserEvent = (event: Event) => state.active && event.isTrusted && !layers.recorderUiEvent(event);

  function onClick(event: MouseEvent) {
    if (!listening || state.replayingClick || !isUserEvent(event)) return;
    choices.forget();
    clicks.onClick(event);
  }

  function onPointerDown(event: PointerEvent) {
    if (!isUserEvent(event) || annotations.isMenuOpen()) return;
    annotations.settle();
    clicks.onPress(event);
    selection.begin();
    if (!isElement(event.target)) return;
    inputs.beforeChoice(event.target);
    inputs.beforePress(event.target);
    if (event.button === 0 && !picking.isActive()) choices.onPress(event.target, event);
  }

  function onPointerUp(event: PointerEvent) {
    if (!isUserEvent(event)) return;
    choices.onRelease(event);
    if (!annotations.isMenuOpen() && !picking.isActive()) clicks.onRelease(event);
    if (!state.annotationMode || annotations.isMenuOpen() || picking.isActive()) return;
    const selected = selection.end();
    if (selected) annotations.openNodeMenu(selected);
  }

  /** A press in another frame or outside the page isn't seen here, but it ends the typing just as well. */
  const onWindowBlur = ({ target }: Event) => target === window && inputs.beforeChoice();

  /** The page has tried to open the system's file dialog. */
  const onFileChooser = () => navigator.userActivation.isActive && notice.showHeldBack('upload');

  function onScroll() {
    picking.redraw();
    scrolling.onScroll();
  }

  const documentListeners: Record<string, (event: never) => void> = {
    change(event: Event) {
      const { target } = event;
      const isAskedAbout = state.annotationMode && isUserEvent(event) && isElement(target) && target.matches(chosenByPointer);
      if (isAskedAbout) annotations.beforeValue(target, () => inputs.onChange(event));
      else inputs.onChange(event);
    },
    input(event: InputEvent) {
      // A field inside a component can't be found from outside.
      if (isUserEvent(event) && event.composedPath()[0] !== event.target) notice.show(notRecordable);
      else inputs.onInput(event);
    },
    compositionstart: inputs.onCompositionStart,
    compositionend: inputs.onCompositionEnd,
    focusin: ({ target }: Event) => {
      if (!isElement(target)) return;
      inputs.beforeFocus(target);
      inputs.focused(target);
    },
    dragstart: dragging.onDragStart,
    drop: dragging.onDrop,
    keydown(event: KeyboardEvent) {
      if (isUserEvent(event)) annotations.settle();
      keys.onKeyDown(event);
    },
    pointerover: (event: Event) => isUserEvent(event) && hovers.onPagePointerOver(event),
    pointermove: (event: Event) => {
      if (!isUserEvent(event)) return;
      hovers.onPagePointerMove();
      picking.onPointerMove(event);
    },
    pointerdown: onPointerDown,
    pointerup: onPointerUp,
  };

  // Registered before any of the page's listeners, or the page would act on a click that is held back.
  window.addEventListener('click', onClick, true);
  window.addEventListener(
    'dblclick',
    event => listening && event.isTrusted && (annotations.isMenuOpen() || picking.isActive()) && swallow(event),
    true,
  );

  return {
    /** Reports the user's actions that haven't been reported yet. */
    flush() {
      if (!listening) return;
      annotations.settle();
      choices.flush();
      keys.flush();
      inputs.flushFocusedInput();
    },
    attach() {
      if (listening) return;
      listening = new AbortController();
      const { signal } = listening;
      for (const [name, listener] of Object.entries(documentListeners))
        document.addEventListener(name, listener as EventListener, { capture: true, signal });
      window.addEventListener('scroll', onScroll, { capture: true, passive: true, signal });
      window.addEventListener('resize', picking.redraw, { signal });
      window.addEventListener('blur', onWindowBlur, { signal });
      window.addEventListener('qiwu-file-chooser-blocked', onFileChooser, { signal });
      listenInBlankFrames({ ...documentListeners, click: onClick }, signal);
      for (const field of document.querySelectorAll('input[type="password" i]')) session.isSecret(field);
      inputs.focused(document.activeElement);
      scrolling.reset();
      hovers.watch();
    },
    detach() {
      if (!listening) return;
      listening.abort();
      listening = undefined;
      choices.forget();
      scrolling.reset();
      dragging.reset();
      annotations.close();
      notice.hide();
      hovers.reset();
      state.activeIterationCapture = null;
    },
  };
}
