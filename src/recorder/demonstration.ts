import type { WebContents } from 'electron';
import { originOf } from '../../common/originOf';
import {
  RECORDING_NODE_CATALOG,
  type RecordEvent,
  type RecordedStep,
  type RecordingMeta,
  type RecordToggle,
  searchedText,
} from '../../common/recording';
import { isBrowserHomeUrl } from '../browser';
import { isZoomFactor } from './assemble';
import { addEvent } from './eventsToSteps';

/** The state of one demonstration; it is discarded when the next one starts. */
interface Demonstration {
  startTs: number;
  steps: RecordedStep[];
  meta: RecordingMeta;
  pages: Set<WebContents>;
  captureStarted: boolean;
  /** The page that the user is leaving by the address field, a bookmark or ←. */
  leavingPageId?: number;
  /** The page that the recording was named after before the page had a title. */
  unnamedPage?: WebContents;
  iterationCapture: { overCss: string } | null;
  /** Pages whose bar has annotation switched off. */
  annotationOff: Set<WebContents>;
}

const noMeta: RecordingMeta = { name: '', origin: '', startUrl: '', title: '', intent: '' };
export const begin = (): Demonstration => ({
  startTs: Date.now(),
  steps: [],
  meta: noMeta,
  pages: new Set(),
  captureStarted: false,
  iterationCapture: null,
  annotationOff: new Set(),
});

export const recordableUrl = (url: unknown) => {
  const address = String(url ?? '').trim();
  return address && !isBrowserHomeUrl(address) ? address : '';
};
const isAddress = (title: string, url: string) => url.includes(title);

/** Adds a page to the demonstration; the first page names it. Returns false for a page with nothing to record. */
export function enroll(current: Demonstration, page: WebContents, fallbackUrl: string, title: string): boolean {
  const url = recordableUrl(page.getURL()) || recordableUrl(fallbackUrl);
  if (!url) return false;
  current.pages.add(page);
  if (!current.captureStarted) {
    const name = title || page.getTitle();
    current.unnamedPage = isAddress(name, url) ? page : undefined;
    const origin = originOf(url) ?? '';
    current.captureStarted = true;
    current.startTs = Date.now();
    current.meta = { name: name || origin || '当前网页', origin, startUrl: url, title: name, intent: current.meta.intent };
  }
  return true;
}

/** Updates the name later, because a page that has just started loading reports its address as its title. */
export function learnTitle(current: Demonstration, page: WebContents) {
  const { meta, unnamedPage } = current;
  const title = page === unnamedPage ? page.getTitle() : '';
  if (!title || isAddress(title, page.getURL())) return;
  if (page.getURL() === meta.startUrl) Object.assign(meta, { name: title, title });
  current.unnamedPage = undefined;
}

/** Records the starting page, if any, and the user's stated intent. */
export function setOpening(current: Demonstration, { url, title, intent }: { url: string; title: string; intent: unknown }) {
  const origin = originOf(url) ?? '';
  current.unnamedPage = undefined;
  current.meta = {
    name: title || origin || '当前网页',
    origin,
    startUrl: url,
    title,
    intent: typeof intent === 'string' ? intent.trim().slice(0, 500) : '',
  };
  if (url) current.steps.push({ type: 'navigate', ts: 0, url, title });
}

/** What happens before the first action: pages are opened, and looked at. */
const isPreliminary = ({ type }: RecordedStep) => type === 'navigate' || type === 'tab' || type === 'scroll';
const redirectMs = 3000;

/** The demonstration begins on the first page on which something is done, and is named after it. The page that was open before may be any. */
function beginOn(current: Demonstration, page: WebContents) {
  const { steps, meta } = current;
  const url = recordableUrl(page.getURL());
  if (!url) return;
  const isHere = (step?: RecordedStep) => step?.type === 'navigate' && originOf(step.url) === originOf(url);
  let first = steps.findLastIndex(isHere);
  // A page that redirects is opened by its first address.
  while (steps[first - 1]?.type === 'navigate' && steps[first - 1].ts > 0 && steps[first].ts - steps[first - 1].ts < redirectMs) first--;
  const title = page.getTitle();
  const opening: RecordedStep = steps[first] ?? { type: 'navigate', ts: 0, url, title };
  steps.splice(0, first < 0 ? steps.length : first + 1, opening);
  current.unnamedPage = isAddress(title, url) ? page : undefined;
  const origin = originOf(url) ?? '';
  current.meta = { ...meta, name: title || origin || '当前网页', origin, startUrl: opening.url, title };
}

/** Adds an event reported by a page. Returns false if nothing changed. */
export function takeEvent(current: Demonstration, event: RecordEvent, page: WebContents, elapsedMs: number): boolean {
  const { viewport } = event.element ?? {};
  // The zoom can't be derived from the inner width, and a run must restore it exactly.
  if (viewport && !Number.isFinite(viewport.zoomFactor)) {
    const zoomFactor = page.getZoomFactor();
    if (isZoomFactor(zoomFactor)) viewport.zoomFactor = zoomFactor;
  }
  if (event.type !== 'scroll' && current.steps.every(isPreliminary)) beginOn(current, page);
  if (!addEvent(current.steps, event, elapsedMs)) return false;
  const { requested, endBefore, over } = event.iteration ?? {};
  if (requested === true) current.iterationCapture = { overCss: String(over?.css ?? '') };
  else if (endBefore === true) current.iterationCapture = null;
  return true;
}

/** The message that tells a page's script to record, stand by or stop. */
export const toggleFor = (current: Demonstration, page: WebContents, active: boolean, capture: boolean): RecordToggle => ({
  active,
  capture,
  count: current.steps.length,
  annotates: !current.annotationOff.has(page),
  nodes: RECORDING_NODE_CATALOG,
  searched: current.steps.map(searchedText).filter(Boolean),
  iterationCapture: current.iterationCapture,
});

/** Sends to every frame, because each frame captures its own events. */
export function pushToFrames(page: WebContents, { channel }: { channel: string }, payload: unknown) {
  for (const frame of page.mainFrame.framesInSubtree) {
    try {
      frame.send(channel, payload);
    } catch {
      // the frame is gone; its replacement requests the state itself
    }
  }
}
