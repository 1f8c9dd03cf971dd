/*
 * Collects failures of the main process, strips secrets from them and posts them to the server in
 * small batches. `report` puts an event in a short queue in memory; a timer, or a direct call of
 * `flush`, sends the oldest ones and removes them only once the server has accepted them. A failed
 * delivery pauses sending for a minute. A change of token empties the queue.
 */
import { randomUUID } from 'node:crypto';

interface Options {
  /** The server's origin. */
  baseUrl: string;
  version: string;
  environment: string;
  fetchImpl?: typeof fetch;
}
interface DiagnosticEvent {
  eventId: string;
  platform: 'desktop';
  title: string;
  description: string;
  occurredAt: number;
  diagnostics: Record<'kind' | 'stack' | 'clientVersion' | 'environment' | 'os' | 'runtime', string>;
}

/**
 * `title` and `text` count characters, `queue` and `batch` events.
 */
const limits = { title: 300, text: 12_000, queue: 50, batch: 5 };
const repeatMs = 3_000;
const pauseMs = 60_000;

/** Removes secrets and personal data from text that is sent to the server. */
export function redact(text: unknown): string {
  // Bearer tokens go first: in “Authorization: Bearer abc” the next rule would replace only the
  // word “Bearer” and leave “abc”. The cut comes last, since a secret cut in half might no longer
  // match its rule.
  return String(text ?? '')
    .replace(/Bearer\s+[^\s"',;]+/gi, 'Bearer [redacted]')
    .replace(/((?:password|token|secret|cookie|authorization|api[_-]?key)["']?\s*[=:]\s*["']?)[^\s"',;]+/gi, '$1[redacted]')
    .replace(/https?:\/\/[^\s<>"']+/gi, url => url.replace(/[?#].*$/, ''))
    .replace(/(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi, '[email]')
    .replace(/(?<!\w)1[3-9]\d{9}(?!\w)/g, '[phone]')
    .replace(/(?:\/(?:Users|home)\/|[a-z]:\\Users\\)[^/\\\s]+/gi, '/users/[redacted]')
    .slice(0, limits.text);
}

/** Reports the main process's own failures to the server. Errors in the reporting itself are ignored. */
export function createIssueTelemetry({ baseUrl, version, environment, fetchImpl = globalThis.fetch }: Options) {
  let token = '';
  let queue: DiagnosticEvent[] = [];
  // The timer and a direct call can overlap; without this flag both would send the same batch.
  let delivering = false;
  let pausedUntil = 0;

  async function flush() {
    if (delivering || queue.length === 0 || Date.now() < pausedUntil || !fetchImpl) return;
    delivering = true;
    const events = queue.slice(0, limits.batch);
    try {
      const answer = await fetchImpl(`${baseUrl.replace(/\/$/, '')}/api/diagnostics/events`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
        body: JSON.stringify({ events }),
        signal: AbortSignal.timeout(10_000),
      });
      if (!answer.ok) throw new Error(`status ${answer.status}`);
      // Removes by identity, not position: during the request, `report` may have pushed out old
      // events or `syncAuth` replaced the queue.
      queue = queue.filter(event => !events.includes(event));
    } catch {
      pausedUntil = Date.now() + pauseMs; // the events stay queued
    } finally {
      delivering = false;
    }
  }

  const timer = setInterval(flush, 5_000);
  // Keeps the timer alone from holding the process open.
  timer.unref?.();

  return {
    report(failure: unknown, kind = 'main_process') {
      try {
        const { message, stack } = failure instanceof Error ? failure : { message: failure, stack: failure };
        const title = redact(message).slice(0, limits.title);
        const occurredAt = Date.now();
        // Compares only with events still queued: the same title is dropped after 2,999 ms and
        // accepted after 3,000, or at once if the earlier one has been delivered.
        if (!title || queue.some(event => event.title === title && occurredAt - event.occurredAt < repeatMs)) return;
        queue.push({
          eventId: randomUUID(),
          platform: 'desktop',
          title,
          description: title,
          occurredAt,
          diagnostics: {
            kind,
            stack: redact(stack ?? message),
            clientVersion: version,
            environment,
            os: process.platform,
            runtime: `electron ${process.versions.electron ?? ''}; node ${process.versions.node}`,
          },
        });
        // When full, the queue loses its oldest events.
        queue = queue.slice(-limits.queue);
      } catch {
        // a failure that can't be read is dropped
      }
    },
    flush,
    stop: () => clearInterval(timer),
    /** Events queued under one account are never sent with another account's token. */
    syncAuth(value: unknown) {
      // Anything but a string counts as signed out; an unchanged token keeps the queue.
      const next = typeof value === 'string' ? value : '';
      if (next === token) return;
      token = next;
      queue = [];
    },
  };
}
export type IssueTelemetry = ReturnType<typeof createIssueTelemetry>;

/** Also reports everything written to the error console. */
export function reportConsoleErrors(console: Pick<Console, 'error'>, report: (failure: unknown) => void) {
  // Keeps the original method, so messages still reach the console. `report` must not write to
  // `console.error` itself, or it would call itself endlessly.
  const write = console.error.bind(console);
  console.error = (...values: unknown[]) => {
    write(...values);
    // The first Error wins, as it carries a stack. Otherwise the strings are joined: ('failed', 5,
    // 'x') is reported as “failed x”.
    report(values.find(value => value instanceof Error) ?? values.filter(value => typeof value === 'string').join(' '));
  };
}
