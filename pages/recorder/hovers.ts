import { captureLoadingBaseline, cssPath, isElement } from '../locator';
import type { RecorderSession } from './session';
import { isInteractive, shownSurfaces, surfacesOf } from './surfaces';

const hoverable = 'a, button, input, select, textarea, label, summary, div, span, [role], [tabindex]';
const hoverEvents = ['pointerover', 'pointerenter', 'mouseover', 'mouseenter', 'mousemove'];
/** How long a step keeps the pointer on its target. */
export const DEFAULT_HOVER_DURATION_MS = 2000;
const shortestMs = 160;
const memoryMs = 5000;
const maxHovers = 12;
const replayEveryMs = 80;
/** The least time between two notes of the shown surfaces, and how much more than a note itself takes. */
const noteEveryMs = 250;
const noteFactor = 30;
/** A surface must be this much larger than the element on it. */
const surfaceFactor = 1.5;

interface Hover {
  element: Element;
  enteredAt: number;
  leftAt: number;
  /** The surfaces that were shown before it. */
  before: Set<Element>;
}

const areaOf = (element: Element) => {
  const { width, height } = element.getBoundingClientRect();
  return width * height;
};

function isInFrame(): boolean {
  try {
    return window.top !== window;
  } catch {
    return true;
  }
}

/** Tracks the pointer, so that a hover that opened a popup becomes its own step, and can keep that popup open. */
export function createHovers(session: RecorderSession) {
  const { api } = session;
  /**
   * The element under the pointer. `enteredAt` is set only once the pointer moves on it, so an element uncovered by a closing menu doesn't
   * count.
   */
  let current: { element: Element; enteredAt?: number; before: Set<Element> } | undefined;
  let surfaces = new Set<Element>();
  let nextNoteAt = 0;
  let recent: Hover[] = [];
  let lastPageAction: { element: Element; at: number } | undefined;
  let recordedHoverElement: Element | null = null;
  let holdTimer: ReturnType<typeof setInterval> | undefined;

  /** A hover opens its surface at once, so only a note from before it tells what it opened. */
  function noteSurfaces() {
    const now = performance.now();
    surfaces = shownSurfaces();
    nextNoteAt = now + Math.max(noteEveryMs, noteFactor * (performance.now() - now));
  }

  function finalizeCurrentPageHover() {
    const hover = current;
    current = undefined;
    if (!hover?.enteredAt || !hover.element.isConnected) return;
    const { enteredAt } = hover;
    const leftAt = Date.now();
    if (leftAt - enteredAt >= shortestMs) recent = [...recent, { ...hover, enteredAt, leftAt }].slice(-maxHovers);
  }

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
    const more = { durationMs: DEFAULT_HOVER_DURATION_MS, selector: cssPath(element), inFrame: isInFrame() };
    api.hoverPreview({ ...centre, ...more, ...(hold && { hold }) });
  }

  function releaseRecordedHoverHold() {
    if (!holdTimer) return;
    clearInterval(holdTimer);
    holdTimer = undefined;
    const { left, top, width, height } = recordedHoverElement?.getBoundingClientRect() ?? new DOMRect();
    api.hoverPreview({ x: Math.round(left + width / 2), y: Math.round(top + height / 2), hold: false, inFrame: isInFrame() });
  }

  return {
    onPagePointerOver({ target }: Event) {
      const element = isElement(target) ? target.closest(hoverable) : null;
      if (!element || element === current?.element) return;
      finalizeCurrentPageHover();
      current = { element, before: surfaces };
    },
    onPagePointerMove() {
      if (current) current.enteredAt ??= Date.now();
      if (performance.now() > nextNoteAt) noteSurfaces();
    },

    /** The hover that opened the menu or the panel in which a target is. */
    automaticHoverPrecondition(target: Element): Element | undefined {
      const { named, positioned } = surfacesOf(target);
      const floating = positioned && positioned !== target && areaOf(positioned) >= surfaceFactor * areaOf(target) ? positioned : undefined;
      finalizeCurrentPageHover();
      const now = Date.now();
      recent = recent.filter(hover => now - hover.leftAt <= memoryMs && hover.element.isConnected);
      const clicked = lastPageAction && now - lastPageAction.at <= memoryMs ? lastPageAction.element : undefined;
      return recent.findLast(({ element, enteredAt, before }) => {
        const opened = named.findLast(surface => !before.has(surface)) ?? floating;
        if (!opened || opened.contains(element) || element.contains(target)) return false;
        // A hover from before a click can't have opened something that appeared after it.
        if (lastPageAction && enteredAt <= lastPageAction.at) return false;
        if (clicked && (element.contains(clicked) || clicked.contains(element))) return false;
        return isInteractive(element);
      })?.element;
    },

    recordAutomaticHover(element: Element) {
      if (!element.isConnected || element === recordedHoverElement) return;
      session.report({
        type: 'click',
        ...session.describe(element),
        nodeAction: 'hover',
        nodeLabel: '鼠标悬停',
        annotationSource: 'automatic-precondition',
        durationMs: DEFAULT_HOVER_DURATION_MS,
        loadingBaseline: captureLoadingBaseline(element),
      });
      recordedHoverElement = element;
    },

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
    pageClicked(element: Element) {
      lastPageAction = { element, at: Date.now() };
    },
    watch() {
      if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', noteSurfaces, { once: true });
      else noteSurfaces();
    },
    reset() {
      current = undefined;
      recent = [];
      lastPageAction = undefined;
    },
  };
}
export type Hovers = ReturnType<typeof createHovers>;
