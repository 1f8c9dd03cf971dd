import type { ElementLocator, UiSnapshot } from '../../common/locator';
import { type LoopBoundary, type RecordEvent, type RecorderPageApi, type RecordingNode, searchedText } from '../../common/recording';
import { createSecrets, fingerprint, partsOfItemAround, readOnce, uiSnapshot } from '../locator';
import { cellOfRecord, distinctionOf } from './distinction';
import { anchorInFoundRecord } from './foundRecord';
import { twinsOf } from './twins';

/** The recording state of one document; each navigation starts with a new one. */
export interface RecorderState {
  /** A recording is on. */
  active: boolean;
  /** This page is being recorded; an active page that isn't is on standby. */
  captureEnabled: boolean;
  stepCount: number;
  /** Clicks and selections are held back until the user has annotated them. */
  annotationMode: boolean;
  recordingNodeCatalog: readonly RecordingNode[];
  /** What the user has typed that can name a record, in this order: before this page was opened, and here, by the field's selector. */
  searchedBefore: readonly string[];
  searchedHere: Map<string, string>;
  /** The batch whose steps are being recorded. */
  activeIterationCapture: { overCss: string } | null;
  /** The recorder itself is clicking in the page. */
  replayingClick: boolean;
}

/** What the parts of the recorder share in one document. */
export interface RecorderSession {
  readonly state: RecorderState;
  readonly api: RecorderPageApi;
  /** Sends one action. While a batch is being recorded, each one belongs to it. */
  report(event: Omit<RecordEvent, 'ts' | 'url'>): void;
  /**
   * The duplicates among which an element must be distinguished, itself included: those in its own item of the batch being recorded, else all.
   * Empty if there are no others.
   */
  rivalsOf(element: Element): Element[];
  /** The locator of an element, without anything typed into a secret field. */
  locate(element: unknown): ElementLocator | null;
  /** Describes an element without asking the user: its locator, distinguished from duplicates, and the page around it. */
  describe(element: Element): { element: ElementLocator | null; ui: UiSnapshot | null };
  /** Whether the user has typed a text by which a record is known. */
  isSearched(text: string): boolean;
  /** Whether a field is secret, even after the page starts showing its content. */
  isSecret(element: Element): boolean;
}

export function createRecorderState(): RecorderState {
  return {
    active: false,
    captureEnabled: false,
    stepCount: 0,
    annotationMode: true,
    recordingNodeCatalog: [],
    searchedBefore: [],
    searchedHere: new Map(),
    activeIterationCapture: null,
    replayingClick: false,
  };
}

export function createSession(state: RecorderState, api: RecorderPageApi): RecorderSession {
  const isSearched = (text: string) => text !== '' && [...state.searchedBefore, ...state.searchedHere.values()].includes(text);
  const { isSecret, withoutSecret } = createSecrets();
  const locate = (element: unknown) => withoutSecret(element, fingerprint(element));
  function rivalsAmong(twins: Element[], element: Element) {
    const { overCss } = state.activeIterationCapture ?? {};
    const item = overCss ? partsOfItemAround(element, overCss) : [];
    const rivals = item.length ? twins.filter(twin => item.some(part => part.contains(twin))) : twins;
    return rivals.length > 1 ? rivals : [];
  }
  const reader = { locate, isSearched };
  return {
    state,
    api,
    isSecret,
    ...reader,
    rivalsOf: element => rivalsAmong(twinsOf(element, locate(element)), element),
    describe: element =>
      readOnce(() => {
        const locator = locate(element);
        const twins = twinsOf(element, locator);
        const rivals = rivalsAmong(twins, element);
        const told = rivals.length ? distinctionOf(element, rivals, reader) : cellOfRecord(element, reader);
        const isTold = told?.anchors !== undefined || state.activeIterationCapture !== null;
        const anchor = isTold ? undefined : anchorInFoundRecord(element, rivals, { locate, state });
        return { element: locator && { ...locator, ...told, ...(anchor && { anchors: [anchor] }) }, ui: uiSnapshot(element, twins) };
      }),
    report(event) {
      const iteration = event.iteration ?? iterationContinuationEvidence(state);
      const sent = { ts: Date.now(), url: location.href, ...event, ...(iteration && { iteration }) };
      if (event.type === 'input') {
        const path = event.element?.cssSelector ?? '';
        state.searchedHere.delete(path); // what was typed last comes last
        state.searchedHere.set(path, searchedText(sent));
      }
      api.event(sent);
    },
  };
}

/** Marks a step as belonging to the batch being recorded, or the batch as ending before it. */
export function iterationContinuationEvidence({ activeIterationCapture }: RecorderState, endBefore = false): LoopBoundary | undefined {
  if (!activeIterationCapture) return undefined;
  const over = { css: activeIterationCapture.overCss };
  return { ...(endBefore ? { endBefore: true } : { continuation: true }), over, source: 'recording-loop-boundary' };
}
