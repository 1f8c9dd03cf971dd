import { type BridgeApi, invoke, listen, send } from '../bridge/contract';
import type { RecordEvent } from './format';
import type { RecordingNode } from './nodeCatalog';

/** The recording state that a page needs. */
export interface RecordToggle {
  /** A recording is on: the page shows the recording bar. */
  active: boolean;
  /** Whether this page is being recorded; defaults to true. */
  capture?: boolean;
  /** Steps so far, over all pages. */
  count: number;
  /** Whether this page's frames ask the user to annotate clicks. Always true for a new page. */
  annotates: boolean;
  nodes: readonly RecordingNode[];
  /** What the user has typed so far that can name a record. */
  searched: readonly string[];
  /** The batch whose steps are being recorded. */
  iterationCapture: { overCss: string } | null;
}

/** Requests that an element be kept hovered (`hold`), released (`hold` false), or hovered by the real pointer. */
export interface HoverPreview {
  x: number;
  y: number;
  durationMs?: number;
  hold?: boolean;
  selector?: string;
  inFrame: boolean;
}

/** Why a recording can't end yet. */
export const stepUnanswered = '刚才的操作还在等你选择。请先选好或取消这一步，再完成录制';

const from = ['page'] as const;

/** Between the recorder in a page and in the main process. One page's messages arrive in the order in which it sent them. */
export const recorderPageBridge = {
  query: invoke('browser:recordQuery', { from }).returns<RecordToggle>(),
  event: send('browser:recordEvent', (event: RecordEvent) => [event], from),
  /** A mouse button goes down in a frame of another site, of which the runtime reports no input. */
  pressed: send('browser:recordPressed', () => [], from),
  hoverPreview: send('browser:recordHoverPreview', (preview: HoverPreview) => [preview], from),
  /** `isAsking`: the user hasn't said yet what the last step is, so it is neither recorded nor done. */
  flushed: send('browser:recordFlushed', (token: string, isAsking: boolean): [string, boolean] => [token, isAsking], from),
  /** Set from the top page's bar; it also applies to the page's frames. */
  annotationMode: send('browser:recordAnnotationMode', (on: boolean) => [on], from),
  /** A frame asks the user about a step. It identifies itself, so that the page's other frames can close their menus. */
  menuOpened: send('browser:recordMenuOpened', (menuId: string) => [menuId], from),
  stop: send('browser:recordStop', () => [], from),
  cancel: send('browser:recordCancel', () => [], from),
  onToggle: listen<RecordToggle>('browser:recordToggle'),
  onAnnotationMode: listen<boolean>('browser:recordAnnotationMode'),
  /** The steps so far, for the bar of the top page. */
  onCount: listen<number>('browser:recordCount'),
  onMenuOpened: listen<string>('browser:recordMenuOpened'),
  onFlush: listen<string>('browser:recordFlush'),
};
export type RecorderPageApi = BridgeApi<typeof recorderPageBridge>;
