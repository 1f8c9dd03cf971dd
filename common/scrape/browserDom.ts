/** What the in-page extractor reads of a scrape job. */
export interface DomExtractPayload {
  action?: string;
  /** The region to read; the whole body when absent. */
  selector?: string;
  format?: string;
  /** Field name to CSS selector. */
  fields?: Record<string, string>;
  itemSelector?: string;
  paginate?: boolean;
  maxPages?: number;
  nextSelector?: string;
}

export interface DomExtractCall {
  payload: DomExtractPayload;
  textLimit: number;
  rowLimit: number;
}

interface DomResult {
  engine: 'browser-dom';
  readyState: DocumentReadyStateName;
  url: string;
  title: string;
}
type DocumentReadyStateName = 'loading' | 'interactive' | 'complete';

interface BrowserDomPageResult extends DomResult {
  format: string;
  content: string;
}

/** Set where a limit has cut the data. */
export interface CutData {
  isCut?: true;
  /** The number of entries left out, if it can be known. */
  leftOut?: number;
}

export interface BrowserDomExtractResult extends DomResult, CutData {
  mode: 'fields' | 'fallback-page';
  count: number;
  rows: Record<string, string>[];
  tables: { rows: string[][] }[];
  lists: string[][];
  text: string;
}

export type BrowserDomResult = BrowserDomPageResult | BrowserDomExtractResult;

export interface BrowserDomPagesResult extends CutData {
  engine: 'browser-dom';
  mode: 'pages';
  url: string;
  pages: number;
  count: number;
  rows: Record<string, string>[];
  pageData: BrowserDomResult[];
}
