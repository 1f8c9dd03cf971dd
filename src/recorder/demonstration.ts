import type { WebContents } from 'electron';
import { RECORDING_NODE_CATALOG, type RecordEvent, type RecordedStep, type RecordingMeta, type RecordToggle } from '../../common/recording';
import { isBrowserHomeUrl } from '../browser';
import { isZoomFactor } from './assemble';
import { addEvent } from './steps';

/** One demonstration: everything in it goes with the next. */
interface Demonstration {
  startTs: number;
  steps: RecordedStep[];
  meta: RecordingMeta;
  pages: Set<WebContents>;
  captureStarted: boolean;
  /** Gave the recording its name before it had a title. */
  unnamedPage?: WebContents;
  iterationCapture: { overCss: string } | null;
  /** Pages on whose bar annotation is switched off. */
  unasked: Set<WebContents>;
}

const noMeta: RecordingMeta = { name: '', origin: '', startUrl: '', title: '', intent: '' };
export const begin = (): Demonstration => ({
  startTs: Date.now(),
  steps: [],
  meta: noMeta,
  pages: new Set(),
  captureStarted: false,
  iterationCapture: null,
  unasked: new Set(),
});

export const recordableUrl = (url: unknown) => {
  const address = String(url ?? '').trim();
  return address && !isBrowserHomeUrl(address) ? address : '';
};
const isAddress = (title: string, url: string) => url.includes(title);
const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin : '');

/** Makes a page part of the demonstration; the first one names it. False for a page that shows nothing to record. */
export function enroll(current: Demonstration, page: WebContents, fallbackUrl: string, title: string): boolean {
  const url = recordableUrl(page.getURL()) || recordableUrl(fallbackUrl);
  if (!url) return false;
  current.pages.add(page);
  if (!current.captureStarted) {
    const name = title || page.getTitle();
    current.unnamedPage = isAddress(name, url) ? page : undefined;
    const origin = originOf(url);
    current.captureStarted = true;
    current.startTs = Date.now();
    current.meta = { name: name || origin || '当前网页', origin, startUrl: url, title: name, intent: current.meta.intent };
  }
  return true;
}

/** A page that has just begun to load has its address for a title. */
export function learnTitle(current: Demonstration, page: WebContents) {
  const { meta, unnamedPage } = current;
  const title = page === unnamedPage ? page.getTitle() : '';
  if (!title || isAddress(title, page.getURL())) return;
  if (page.getURL() === meta.startUrl) Object.assign(meta, { name: title, title });
  current.unnamedPage = undefined;
}

/** What the user began with: the page, if there is one, and their own words. */
export function setOpening(current: Demonstration, { url, title, intent }: { url: string; title: string; intent: unknown }) {
  const origin = originOf(url);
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

/** Adds what a page reports. False when nothing changed. */
export function takeEvent(current: Demonstration, event: RecordEvent, page: WebContents, elapsedMs: number): boolean {
  const { viewport } = event.element ?? {};
  // The inner width alone doesn't tell the zoom, which a run has to restore exactly.
  if (viewport && !Number.isFinite(viewport.zoomFactor)) {
    const zoomFactor = page.getZoomFactor();
    if (isZoomFactor(zoomFactor)) viewport.zoomFactor = zoomFactor;
  }
  if (!addEvent(current.steps, event, elapsedMs)) return false;
  const { requested, endBefore, over } = event.iteration ?? {};
  if (requested === true) current.iterationCapture = { overCss: String(over?.css ?? '') };
  else if (endBefore === true) current.iterationCapture = null;
  return true;
}

/** What a page's script needs to know to take part, to stand by or to stop. */
export const toggleFor = (current: Demonstration, page: WebContents, active: boolean, capture: boolean): RecordToggle => ({
  active,
  capture,
  count: current.steps.length,
  annotates: !current.unasked.has(page),
  nodes: RECORDING_NODE_CATALOG,
  iterationCapture: current.iterationCapture,
});

/** Every frame captures for itself. */
export function pushToFrames(page: WebContents, { channel }: { channel: string }, payload: unknown) {
  for (const frame of page.mainFrame.framesInSubtree) {
    try {
      frame.send(channel, payload);
    } catch {
      // it has gone, and what comes in its place asks by itself
    }
  }
}
