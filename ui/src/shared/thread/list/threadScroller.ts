/** The row heights that were measured, by conversation, key and version; the newest measurement comes last. */
const heights = new Map<string, number>();
const maxHeights = 5000;

export const knownHeight = (conversationId: string, key: string, version: string) => heights.get(`${conversationId}:${key}:${version}`);

export function rememberHeight(conversationId: string, key: string, version: string, height: number): void {
  const name = `${conversationId}:${key}:${version}`;
  heights.delete(name);
  heights.set(name, height);
  if (heights.size > maxHeights) heights.delete(heights.keys().next().value!);
}

export const distanceToBottom = (box: Element) => box.scrollHeight - box.scrollTop - box.clientHeight;

interface ScrollerEvents {
  /** At most once in an animation frame. */
  onScroll(): void;
  onScrollingChange(active: boolean): void;
  onStabilizingChange(active: boolean): void;
}

const bottomTolerancePx = 4;
const intentMs = 240;
const quietMs = 150;

/**
 * Keeps the reader's place in a thread: at the bottom while they follow it, else at the row they are reading.
 * `rows` is the element whose children are the rows.
 */
export function createThreadScroller(box: HTMLElement, rows: HTMLElement, events: ScrollerEvents) {
  let pinned = true;
  // The row's place is measured from the top of the content, so scrolling between two layouts doesn't change it.
  let anchor: { row: Element; top: number } | undefined;
  let userWindow: ReturnType<typeof setTimeout> | undefined;
  let stabilizing: ReturnType<typeof setTimeout> | undefined;
  let userScrolling = false;
  let frame = 0;

  const isAtBottom = () => distanceToBottom(box) <= bottomTolerancePx;
  const contentTopOf = (row: Element) => row.getBoundingClientRect().top - box.getBoundingClientRect().top + box.scrollTop;

  function recordAnchor() {
    const edge = box.getBoundingClientRect().top;
    const row = [...rows.children].find(child => child.getBoundingClientRect().bottom >= edge);
    anchor = row && { row, top: contentTopOf(row) };
  }

  /** Call it after anything that may have moved rows, before the page is painted. */
  function keepPlace() {
    if (box.clientHeight === 0) {
      anchor = undefined; // hidden: nothing can be measured
      return;
    }
    if (pinned && !userWindow) box.scrollTop = box.scrollHeight;
    else if (anchor?.row.isConnected) {
      const drift = contentTopOf(anchor.row) - anchor.top;
      if (Math.abs(drift) > 0.5) box.scrollTop += drift;
    }
    recordAnchor();
    if (stabilizing) settleAfterQuiet();
  }

  function settleAfterQuiet() {
    clearTimeout(stabilizing);
    stabilizing = setTimeout(() => {
      stabilizing = undefined;
      events.onStabilizingChange(false);
    }, quietMs);
  }

  function keepWindowOpen(forMs: number) {
    clearTimeout(userWindow);
    userWindow = setTimeout(closeWindow, forMs);
  }

  function closeWindow() {
    clearTimeout(userWindow);
    userWindow = undefined;
    pinned ||= isAtBottom();
    keepPlace();
    markUserScrolling(false);
  }

  function markUserScrolling(active: boolean) {
    if (userScrolling === active) return;
    userScrolling = active;
    box.toggleAttribute('data-user-scrolling', active);
    events.onScrollingChange(active);
  }

  return {
    keepPlace,
    isPinned: () => pinned,

    pinToBottom() {
      pinned = true;
      closeWindow();
    },

    /** The user is about to scroll; only scrolling after this call can stop the list from following the bottom. */
    noteIntent(leavesBottom: boolean) {
      if (leavesBottom) pinned = false;
      keepWindowOpen(intentMs);
    },

    notePrepend() {
      if (!stabilizing) events.onStabilizingChange(true);
      settleAfterQuiet();
    },

    noteScroll() {
      if (userWindow) {
        pinned = isAtBottom();
        markUserScrolling(true);
        keepWindowOpen(quietMs);
      }
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        pinned ||= box.clientHeight > 0 && isAtBottom();
        if (!pinned) keepPlace();
        events.onScroll();
      });
    },

    dispose() {
      clearTimeout(userWindow);
      clearTimeout(stabilizing);
      cancelAnimationFrame(frame);
    },
  };
}
export type ThreadScroller = ReturnType<typeof createThreadScroller>;
