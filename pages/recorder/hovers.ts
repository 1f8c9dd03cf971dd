import { captureLoadingBaseline, isElement } from '../locator';
import { createHoverReplay, DEFAULT_HOVER_DURATION_MS } from './hoverReplay';
import type { RecorderSession } from './session';
import { isInteractive, shownSurfaces, surfacesOf } from './surfaces';

const hoverable = 'a, button, input, select, textarea, label, summary, div, span, [role], [tabindex]';
const shortestMs = 160;
const memoryMs = 5000;
const maxHovers = 12;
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

/** Tracks the pointer, so that a hover that opened a popup becomes a step of its own. */
export function createHovers(session: RecorderSession) {
  const replay = createHoverReplay(session.api);
  /**
   * The element under the pointer. `enteredAt` is set only once the pointer moves on it, so an element uncovered by a closing menu doesn't
   * count.
   */
  let current: { element: Element; enteredAt?: number; restedSince?: number; before: Set<Element> } | undefined;
  let surfaces = new Set<Element>();
  let nextNoteAt = 0;
  let recent: Hover[] = [];
  let pointer = { x: 0, y: 0 };
  let lastPageAction: { element: Element; at: number } | undefined;

  /** A hover opens its surface at once, so only a note from before it tells what it opened. */
  function noteSurfaces() {
    const now = performance.now();
    surfaces = shownSurfaces();
    nextNoteAt = now + Math.max(noteEveryMs, noteFactor * (performance.now() - now));
  }

  /** `until` is when the pointer left. A busy page hears of it later, so the events' own times tell how long the pointer rested. */
  function finalizeCurrentPageHover(until = performance.now()) {
    const hover = current;
    current = undefined;
    if (!hover?.enteredAt || !hover.restedSince || !hover.element.isConnected) return;
    const { enteredAt, restedSince } = hover;
    const leftAt = Date.now();
    if (until - restedSince >= shortestMs) recent = [...recent, { ...hover, enteredAt, leftAt }].slice(-maxHovers);
  }

  /** The last hover before a time that can have opened a named surface of the target, or else the given one. */
  function openerOf(target: Element, time: number, floating?: Element): Hover | undefined {
    const { named } = surfacesOf(target);
    const clicked = lastPageAction && time - lastPageAction.at <= memoryMs ? lastPageAction.element : undefined;
    return recent.findLast(({ element, enteredAt, leftAt, before }) => {
      if (leftAt > time || time - leftAt > memoryMs || !element.isConnected) return false;
      const opened = named.findLast(surface => !before.has(surface)) ?? floating;
      if (!opened || opened.contains(element) || element.contains(target)) return false;
      // A hover from before a click can't have opened something that appeared after it.
      if (lastPageAction && enteredAt <= lastPageAction.at) return false;
      if (clicked && (element.contains(clicked) || clicked.contains(element))) return false;
      return isInteractive(element);
    });
  }

  return {
    ...replay,
    onPagePointerOver({ target, timeStamp }: PointerEvent) {
      const element = isElement(target) ? target.closest(hoverable) : null;
      if (!element || element === current?.element) return;
      // An entry opens its menu as soon as the pointer reaches its edge, on the way to its text.
      const isOnTheWay = current?.restedSince && timeStamp - current.restedSince < shortestMs && current.element.contains(element);
      const entry = isOnTheWay ? current : undefined;
      if (!nextNoteAt) noteSurfaces();
      // A menu that opens may push its entry away from the pointer, however soon.
      const hasEntryMoved = !current?.element.contains(document.elementFromPoint(pointer.x, pointer.y));
      finalizeCurrentPageHover(hasEntryMoved ? Number.POSITIVE_INFINITY : timeStamp);
      current = { before: surfaces, ...entry, element };
    },
    onPagePointerMove({ clientX, clientY, timeStamp }: PointerEvent) {
      pointer = { x: clientX, y: clientY };
      if (current) {
        current.enteredAt ??= Date.now();
        current.restedSince ??= timeStamp;
      }
      if (performance.now() > nextNoteAt) noteSurfaces();
    },

    /** The hovers that opened the menu or the panel in which a target is, one for each level. */
    automaticHoverPreconditions(target: Element): Element[] {
      finalizeCurrentPageHover();
      const { positioned } = surfacesOf(target);
      const floats = positioned && positioned !== target && areaOf(positioned) >= surfaceFactor * areaOf(target);
      const openers: Hover[] = [];
      let opener = openerOf(target, Date.now(), floats ? positioned : undefined);
      for (; opener; opener = openerOf(opener.element, opener.enteredAt)) openers.unshift(opener);
      return openers.map(({ element }) => element);
    },

    recordAutomaticHover(element: Element) {
      if (!element.isConnected || replay.isRecorded(element)) return;
      session.report({
        type: 'click',
        ...session.describe(element),
        nodeAction: 'hover',
        nodeLabel: '鼠标悬停',
        annotationSource: 'automatic-precondition',
        durationMs: DEFAULT_HOVER_DURATION_MS,
        loadingBaseline: captureLoadingBaseline(element),
      });
      replay.remember(element);
    },

    pageClicked(element: Element) {
      lastPageAction = { element, at: Date.now() };
      nextNoteAt = 0; // what it opens must be noted before the next hover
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
