import { isElement, noteIcons } from '../locator';
import { type CaptureParts, swallow } from './captureParts';
import { createClickCapture } from './clicks';
import { chosenByPointer } from './fields';
import { createFormatting } from './formatting';
import { createKeyCapture } from './keys';
import { notRecordable } from './notice';
import { createPressedChoices } from './pressedChoices';
import { createDragCapture, createScrollCapture } from './scrollAndDrag';
import { createTextSelection } from './textSelection';

const severalValues = '这个列表选了好几项，录制只能记下第一项，执行时其余的不会选上';

/** Passes each event of the page to the part of the recorder that it concerns. */
export function createUserEvents(parts: CaptureParts) {
  const { session, layers, hovers, inputs, picking, annotations, notice } = parts;
  const { state } = session;
  const clicks = createClickCapture(parts);
  const choices = createPressedChoices(session, inputs);
  const keys = createKeyCapture(parts);
  const scrolling = createScrollCapture(session);
  const dragging = createDragCapture(session);
  const selection = createTextSelection();
  const formatting = createFormatting(notice);
  // Events dispatched by the page's scripts are not user actions.
  const isUserEvent = (event: Event) => state.active && event.isTrusted && !layers.recorderUiEvent(event);

  function onClick(event: MouseEvent) {
    if (state.replayingClick) return formatting.beforeAction();
    if (!isUserEvent(event)) return;
    choices.forget();
    clicks.onClick(event);
    formatting.onClick();
  }

  function onPointerDown(event: PointerEvent) {
    if (!isUserEvent(event) || annotations.isMenuOpen()) return;
    if (window.top !== window) session.api.pressed();
    annotations.settle();
    formatting.beforePress();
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

  const inDocument: Record<string, (event: never) => void> = {
    change(event: Event) {
      const { target } = event;
      const isAskedAbout = state.annotationMode && isUserEvent(event) && isElement(target) && target.matches(chosenByPointer);
      if (isAskedAbout) annotations.beforeValue(target, () => inputs.onChange(event));
      else inputs.onChange(event);
      const chosen = isUserEvent(event) && isElement(target) ? (target as HTMLSelectElement).selectedOptions : undefined;
      if (chosen && chosen.length > 1) setTimeout(() => notice.show(severalValues)); // the click that chose the last one would hide it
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
      if (event.ctrlKey || event.metaKey) formatting.beforeAction();
    },
    keyup: inputs.afterKey,
    pointerover: (event: PointerEvent) => {
      if (!isUserEvent(event)) return;
      noteIcons(event);
      hovers.onPagePointerOver(event);
    },
    pointermove: (event: PointerEvent) => {
      if (!isUserEvent(event)) return;
      hovers.onPagePointerMove(event);
      picking.onPointerMove(event);
    },
    pointerdown: onPointerDown,
    pointerup: onPointerUp,
  };
  const inWindow: Record<string, (event: Event) => void> = {
    scroll() {
      picking.redraw();
      scrolling.onScroll();
    },
    resize: picking.redraw,
    // A press in another frame or outside the page isn't seen here, but it ends the typing just as well.
    blur: ({ target }) => target === window && inputs.beforeChoice(),
    // The page has tried to open the system's file dialog.
    'qiwu-file-chooser-blocked': () => navigator.userActivation.isActive && notice.showHeldBack('upload'),
  };

  return {
    inDocument,
    inWindow,
    onClick,
    /** The click before it is held back, so the page must not get the double click either. */
    onDoubleClick: (event: MouseEvent) => event.isTrusted && (annotations.isMenuOpen() || picking.isActive()) && swallow(event),
    begin() {
      inputs.focused(document.activeElement);
      scrolling.reset();
      hovers.watch();
    },
    /** Reports the user's actions that haven't been reported yet. */
    flush() {
      annotations.settle();
      choices.flush();
      keys.flush();
      inputs.flushFocusedInput();
    },
    end() {
      choices.forget();
      scrolling.reset();
      dragging.reset();
      annotations.close();
      notice.hide();
      hovers.reset();
    },
  };
}
