import type { ElementLocator, IterationEvidence, LoaderDescription, LoadingBaseline, RegionRatios, UiSnapshot } from '../locator';

/** A point inside an element, as fractions of its size. */
export interface PointRatios {
  xRatio: number;
  yRatio: number;
}
interface ScrollPosition {
  x: number;
  y: number;
}
interface ChosenFile {
  name: string;
  size: number;
  type: string;
}

/** Where a typed value came from. For a secret value only the length is kept. */
export type ValueSource =
  { kind: 'literal'; originalLength: number; truncated: boolean } | { kind: 'secret'; redacted: true; originalLength: number };

/** Marks a step as still belonging to the batch being recorded, or the batch as ending before it. */
export interface LoopBoundary {
  continuation?: true;
  endBefore?: true;
  over: { css: string };
  source: 'recording-loop-boundary';
}
export type SentIteration = Partial<Omit<IterationEvidence, 'source'> & Omit<LoopBoundary, 'source'>> & { source?: string };

/** A step's data beyond the action itself: the node that the user chose, and the page's state at that moment. */
export interface SentAnnotation {
  nodeAction?: string;
  nodeLabel?: string;
  annotationSource?: string;
  sourceMode?: string;
  selectionText?: string;
  region?: RegionRatios | null;
  loadingBaseline?: LoadingBaseline | null;
  durationMs?: number;
  iteration?: SentIteration;
}

/** A click on the same element within this time is no step of its own. */
export const repeatedClickMs = 300;

type RecordedType = 'click' | 'visualClick' | 'input' | 'select' | 'upload' | 'download' | 'key' | 'scroll' | 'drag';

/** One user action, as reported by a page. */
export interface RecordEvent extends SentAnnotation {
  type: RecordedType;
  ts: number;
  url: string;
  element?: ElementLocator | null;
  ui?: UiSnapshot | null;
  point?: PointRatios | null;
  value?: string;
  valueSource?: ValueSource;
  optionText?: string;
  files?: ChosenFile[];
  from?: ElementLocator | ScrollPosition | null;
  to?: ElementLocator | ScrollPosition | null;
  deltaY?: number;
  key?: string;
  metaKey?: boolean;
  ctrlKey?: boolean;
  altKey?: boolean;
  shiftKey?: boolean;
}

/** The decision about duplicates, as it is stored. */
export interface RecordedIteration {
  requested?: boolean;
  decision?: 'all' | 'single';
  continuation?: true;
  endBefore?: true;
  over: { css?: string };
  count: number;
  matchedIndex: number;
  source: 'recording-review';
}

export interface RecordedAnnotation {
  nodeAction?: string;
  nodeLabel?: string;
  annotationSource?: string;
  sourceMode?: string;
  selectionText?: string;
  region?: RegionRatios;
  loadingBaseline?: { readyState: string; loaders: LoaderDescription[] };
  durationMs?: number;
  iteration?: RecordedIteration;
}

export interface RecordedStep extends RecordedAnnotation {
  type: RecordedType | 'navigate' | 'tab';
  /** Milliseconds since capture began. */
  ts: number;
  url: string;
  title?: string;
  /** The navigation was caused by the previous step. */
  navigationEffect?: true;
  element?: ElementLocator | null;
  ui?: UiSnapshot | null;
  point?: PointRatios;
  value?: string;
  valueSource?: ValueSource;
  optionText?: string;
  files?: ChosenFile[];
  downloadUrl?: string;
  from?: ElementLocator | ScrollPosition;
  to?: ElementLocator | ScrollPosition;
  deltaY?: number;
  key?: string;
  metaKey?: boolean;
  ctrlKey?: boolean;
  altKey?: boolean;
  shiftKey?: boolean;
  command?: 'wait-new';
}

/** What the page showed when the user finished. */
export interface RecordingOutcome {
  url: string;
  title: string;
  notices: string[];
  counts: string[];
  bodyText: string;
}

/** A demonstration, as sent to the server. */
export interface Recording {
  version: 2;
  site: { name: string; origin: string; startUrl: string };
  intent: string;
  recordedAt: string;
  durationMs: number;
  viewport: { w: number; h: number; zoomFactor?: number };
  steps: RecordedStep[];
  outcome: RecordingOutcome | null;
}

export interface RecordingMeta {
  name: string;
  origin: string;
  startUrl: string;
  title: string;
  intent: string;
}
