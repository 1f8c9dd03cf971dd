// The runtime runs no preload script in a frame that stays on about:blank, as most rich-text editors do. The parent frame's script listens
// in it instead.

/** Set on each window that has the script, in the script's own world. */
const mark = Symbol.for('qiwu.hasPageScript');
const searchMs = 250;

export function markOwnFrame() {
  Reflect.set(window, mark, true);
}

/** Whether a frame has no script of its own and can be reached from here. */
export function isBlankFrame(view: Window): boolean {
  try {
    return !Reflect.get(view, mark) && !!view.document;
  } catch {
    return false; // cross-origin
  }
}

function blankFramesIn(view: Window): Window[] {
  const frames = Array.from({ length: view.length }, (_, index) => view[index]).filter(isBlankFrame);
  return frames.flatMap(frame => [frame, ...blankFramesIn(frame)]);
}

/** Captures these events in all current and future blank frames below this one, until the signal ends it. */
export function listenInBlankFrames(listeners: Record<string, (event: never) => void>, signal?: AbortSignal): void {
  function dispatch(event: Event) {
    // A frame keeps its window when it navigates to a same-origin page, which has its own script.
    if (isBlankFrame(event.currentTarget as Window)) listeners[event.type](event as never);
  }
  // Called repeatedly, because `document.open()` silently removes all listeners. An existing listener isn't added twice.
  function attach() {
    for (const frame of blankFramesIn(window))
      for (const name of Object.keys(listeners)) frame.addEventListener(name, dispatch, { capture: true, signal });
  }
  const timer = setInterval(attach, searchMs);
  // The user enters a frame with the pointer, or by moving the focus out of this window.
  for (const name of ['pointerover', 'blur']) window.addEventListener(name, attach, { capture: true, signal });
  attach();
  signal?.addEventListener('abort', () => clearInterval(timer));
}

/** Converts a point from an element's own window to this script's window. */
export function toOwnWindow(element: Element, x: number, y: number): { x: number; y: number } {
  const frame = element.ownerDocument === document ? null : element.ownerDocument.defaultView?.frameElement;
  if (!frame) return { x, y };
  const { left, top } = frame.getBoundingClientRect();
  return toOwnWindow(frame, x + left, y + top);
}
