/*
 * Keeps a session's request listeners and tells pages which addresses to intercept for them.
 * Setting or removing a listener calls `onChange`, so that interception can follow the rules. The
 * patterns given to Chromium can be broader than the listener's filter, so `ask` and `notify` test
 * each request again before calling it. `ask` waits for a verdict, while `notify` only reports.
 */
import type { WebRequest as Electron, WebRequestFilter } from 'electron';
import type { Protocol } from '../chromium/protocol';

export interface RequestDetails {
  id: number;
  url: string;
  method: string;
  resourceType: string;
  referrer: string;
  timestamp: number;
  webContentsId?: number;
  webContents?: unknown;
  frame?: unknown;
}
interface Verdict {
  cancel?: boolean;
  redirectURL?: string;
  requestHeaders?: Record<string, string | string[]>;
  responseHeaders?: Record<string, string | string[]>;
  statusLine?: string;
}

/** The stages of a request at which a listener can be called, in order. */
type Moment = 'onBeforeRequest' | 'onBeforeSendHeaders' | 'onHeadersReceived' | 'onCompleted' | 'onErrorOccurred';
/**
 * `never` lets listeners with different detail types share one map; the calls cast accordingly.
 */
type Listener = (details: never, callback: (verdict: Verdict) => void) => void;
interface Rule {
  matches(details: RequestDetails): boolean;
  urls: string[];
  listener: Listener;
}

/** A session's request rules: one listener per stage, as in Electron. */
export class WebRequest {
  readonly #rules = new Map<Moment, Rule>();

  constructor(private readonly onChange: () => void) {}

  onBeforeRequest = this.#setter('onBeforeRequest') as Electron['onBeforeRequest'];
  onBeforeSendHeaders = this.#setter('onBeforeSendHeaders') as Electron['onBeforeSendHeaders'];
  onHeadersReceived = this.#setter('onHeadersReceived') as Electron['onHeadersReceived'];
  onCompleted = this.#setter('onCompleted') as Electron['onCompleted'];
  onErrorOccurred = this.#setter('onErrorOccurred') as Electron['onErrorOccurred'];

  has = (moment: Moment) => this.#rules.has(moment);

  /** The patterns that pages must intercept for the listeners to be called. */
  patterns(): Protocol.Fetch.RequestPattern[] {
    // The last two moments are missing because their listeners only observe and needn't pause a
    // request.
    const stages = [
      ['onBeforeRequest', 'Request'],
      ['onBeforeSendHeaders', 'Request'],
      ['onHeadersReceived', 'Response'],
    ] as const;
    return stages.flatMap(([moment, requestStage]) =>
      (this.#rules.get(moment)?.urls ?? []).map(urlPattern => ({ urlPattern: interceptable(urlPattern), requestStage })),
    );
  }

  /**
   * Without a matching rule the verdict is empty, which asks for no change. Otherwise the promise
   * stays pending until the listener calls back, so a listener that never does holds up whoever
   * awaits it.
   */
  ask(moment: Moment, details: RequestDetails & Partial<Verdict>): Promise<Verdict> {
    const rule = this.#rules.get(moment);
    if (!rule?.matches(details)) return Promise.resolve({});
    return new Promise(resolve => rule.listener(details as never, (verdict = {}) => resolve(verdict)));
  }
  notify(moment: Moment, details: RequestDetails & { statusCode?: number; statusLine?: string; fromCache?: boolean; error?: string }) {
    const rule = this.#rules.get(moment);
    if (rule?.matches(details)) rule.listener(details as never, () => {});
  }

  #setter(moment: Moment) {
    // Accepts a listener alone or a filter followed by a listener. Null in the listener's place
    // removes the rule, and a new listener replaces the previous one for that moment.
    return (first: WebRequestFilter | Listener | null, second?: Listener | null) => {
      const listener = typeof first === 'function' ? first : second;
      const { urls = ['<all_urls>'], types } = typeof first === 'function' || !first ? ({} as Partial<WebRequestFilter>) : first;
      if (listener) {
        const tests = urls.map(toTest);
        // An empty list of addresses or types restricts nothing, just like a missing one.
        const matches = ({ url, resourceType }: RequestDetails) =>
          (tests.length === 0 || tests.some(test => test.test(url))) && (!types?.length || types.includes(resourceType as 'xhr'));
        this.#rules.set(moment, { matches, urls: urls.length ? urls : ['<all_urls>'], listener });
      } else this.#rules.delete(moment);
      this.onChange();
    };
  }
}

/** Electron's address patterns: `<all_urls>`, or scheme, host and path with `*` for any text; `*` as scheme is the web's. */
function toTest(pattern: string): RegExp {
  if (pattern === '<all_urls>') return /^/;
  const [, scheme = '*', rest = ''] = /^([^:]+):\/\/(.*)$/.exec(pattern) ?? [];
  const escaped = rest
    .replace(/[.+?^${}()|[\]\\]/g, '\\$&')
    .replace(/^\*\\\./, '(?:[^/]+\\.)?')
    .replace(/\*/g, '.*');
  return new RegExp(`^${scheme === '*' ? '(?:https?|wss?|ftp)' : scheme}://${escaped}$`, 'i');
}

/** Converts a pattern for Chromium's interception; the result may match more than the original. */
function interceptable(pattern: string): string {
  if (pattern === '<all_urls>') return '*';
  return pattern
    .replace(/^\*:\/\//, '*://')
    .replace('://*.', '://*')
    .replaceAll('?', '\\?');
}
