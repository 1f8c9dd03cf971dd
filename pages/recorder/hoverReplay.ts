import type { RecorderPageApi } from '../../common/recording';
import { cssPath } from '../locator';

const hoverEvents = ['pointerover', 'pointerenter', 'mouseover', 'mouseenter', 'mousemove'];
/** How long a step keeps the pointer on its target. */
export const DEFAULT_HOVER_DURATION_MS = 2000;
const replayEveryMs = 80;

/** Repeats a recorded hover, so that the popup that it opened stays open while the user is asked about a click on it. */
export function createHoverReplay(api: RecorderPageApi) {
  let recordedHoverElement: Element | null = null;
  let holdTimer: ReturnType<typeof setInterval> | undefined;

  function dispatchHoverEvents(element: Element): { x: number; y: number } | undefined {
    const { left, top, width, height } = element.getBoundingClientRect();
    if (!element.isConnected || !width || !height) return undefined;
    const x = Math.round(left + width / 2);
    const y = Math.round(top + height / 2);
    for (const name of hoverEvents) {
      const Kind = name.startsWith('pointer') ? PointerEvent : MouseEvent;
      const bubbles = !name.endsWith('enter');
      try {
        element.dispatchEvent(new Kind(name, { bubbles, cancelable: true, composed: true, clientX: x, clientY: y }));
      } catch {
        // skip this event type; the others still reach the page
      }
    }
    return { x, y };
  }

  /** Hovers an element, or holds it hovered, including for the page's `:hover` rules. */
  function replayHover(element: Element, hold: boolean) {
    const centre = dispatchHoverEvents(element);
    if (!centre) return;
    const more = { durationMs: DEFAULT_HOVER_DURATION_MS, selector: cssPath(element), inFrame: window.top !== window };
    api.hoverPreview({ ...centre, ...more, ...(hold && { hold }) });
  }

  function releaseRecordedHoverHold() {
    if (!holdTimer) return;
    clearInterval(holdTimer);
    holdTimer = undefined;
    const { left, top, width, height } = recordedHoverElement?.getBoundingClientRect() ?? new DOMRect();
    api.hoverPreview({ x: Math.round(left + width / 2), y: Math.round(top + height / 2), hold: false, inFrame: window.top !== window });
  }

  return {
    remember(element: Element) {
      recordedHoverElement = element;
    },
    isRecorded: (element: Element) => element === recordedHoverElement,
    /** Replays a hover step that the user has chosen, so that the page sees it. */
    replayRecordedHover(element: Element) {
      recordedHoverElement = element;
      replayHover(element, false);
    },

    /** Keeps the recorded hover's popup open while the user annotates the click on it. */
    holdRecordedHover(clicked: Element) {
      const element = recordedHoverElement;
      if (!element?.isConnected || element === clicked || holdTimer) return;
      replayHover(element, true);
      holdTimer = setInterval(() => {
        if (element.isConnected) dispatchHoverEvents(element);
        else releaseRecordedHoverHold();
      }, replayEveryMs);
    },
    releaseRecordedHoverHold,

    /** Releases all hovers after the step has been recorded or dropped. */
    forget() {
      releaseRecordedHoverHold();
      recordedHoverElement = null;
    },
  };
}
