import { type BridgeApi, invoke, listen, send } from '../bridge/contract';
import type { RecordEvent } from './format';
import type { RecordingNode } from './nodeCatalog';

/** What a page has to know about a recording. */
export interface RecordToggle {
  /** A recording is on: the page shows the recording bar. */
  active: boolean;
  /** This page takes part; a missing value means that it does. */
  capture?: boolean;
  /** Steps so far, over all pages. */
  count: number;
  /** Whether a frame of this page asks about clicks. A new page always does. */
  annotates: boolean;
  nodes: readonly RecordingNode[];
  /** The batch whose steps are being recorded. */
  iterationCapture: { overCss: string } | null;
}

/** Asks for an element to be kept hovered (`hold`), let go (`hold` false), or hovered by the real pointer. */
export interface HoverPreview {
  x: number;
  y: number;
  durationMs?: number;
  hold?: boolean;
  selector?: string;
  inFrame: boolean;
}

const from = ['page'] as const;

/** Between the recorder in a page and in the main process. One page's messages arrive in the order in which it sent them. */
export const recorderPageBridge = {
  query: invoke('browser:recordQuery', { from }).returns<RecordToggle>(),
  event: send('browser:recordEvent', (event: RecordEvent) => [event], from),
  hoverPreview: send('browser:recordHoverPreview', (preview: HoverPreview) => [preview], from),
  flushed: send('browser:recordFlushed', (token: string) => [token], from),
  /** Switched on the bar of the top page; it holds for the frames in it too. */
  annotationMode: send('browser:recordAnnotationMode', (on: boolean) => [on], from),
  stop: send('browser:recordStop', () => [], from),
  cancel: send('browser:recordCancel', () => [], from),
  onToggle: listen<RecordToggle>('browser:recordToggle'),
  onAnnotationMode: listen<boolean>('browser:recordAnnotationMode'),
  /** The steps so far, for the bar of the top page when a frame has added one. */
  onCount: listen<number>('browser:recordCount'),
  onFlush: listen<string>('browser:recordFlush'),
};
export type RecorderPageApi = BridgeApi<typeof recorderPageBridge>;
