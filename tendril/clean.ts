/**
 * The browser's native functions, captured when the script is loaded. A page may have replaced the timers, the clock or JSON serialization,
 * and the agent's timing and requests must not be affected.
 */
const timerNames = ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'requestAnimationFrame', 'cancelAnimationFrame'] as const;
type TimerName = (typeof timerNames)[number];
type Timers = { [K in TimerName]: (typeof globalThis)[K] };

const isNative = (value: unknown, name: string) =>
  typeof value === 'function' && Function.prototype.toString.call(value).replace(/\s+/g, ' ') === `function ${name}() { [native code] }`;

/** The functions of a fresh frame that the page's scripts have never seen; the frame is removed before this returns. */
function untouched(): (Timers & { Date: DateConstructor }) | undefined {
  const frame = document.createElement('iframe');
  frame.style.display = 'none';
  document.documentElement.appendChild(frame);
  const inner = frame.contentWindow as (Window & typeof globalThis) | null;
  const found = inner && { ...pick(inner), Date: inner.Date };
  frame.parentNode?.removeChild(frame);
  return found ?? undefined;
}

function pick(source: typeof globalThis): Timers {
  const timers = {} as Record<TimerName, unknown>;
  for (const name of timerNames) timers[name] = source[name];
  return timers as Timers;
}

function findBrowserFunctions(): Timers & { now: () => number } {
  const found = { ...pick(globalThis), now: Date.now };
  const replaced = typeof document === 'object' && (!isNative(Date.now, 'now') || timerNames.some(name => !isNative(found[name], name)));
  if (!replaced) return found;
  try {
    const clean = untouched();
    if (clean) return { ...clean, now: clean.Date.now };
  } catch (error) {
    console.warn("[Tendril] The page's own timers are used:", error);
  }
  return found;
}

const browser = findBrowserFunctions();

export const now = () => browser.now();
export const startTimer = (work: () => void, ms: number) => browser.setTimeout.call(globalThis, work, ms) as unknown as number;
export const stopTimer = (timer: number | undefined) => browser.clearTimeout.call(globalThis, timer);
export const repeat = (work: () => void, ms: number) => browser.setInterval.call(globalThis, work, ms) as unknown as number;
export const stopRepeating = (timer: number | undefined) => browser.clearInterval.call(globalThis, timer);
export const nextFrame = (work: () => void) => browser.requestAnimationFrame.call(globalThis, work);

/** Resolves after the seconds; with a signal it rejects with the abort as soon as that fires. */
export function sleep(seconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      stopTimer(timer);
      reject(signal!.reason);
    };
    const timer = startTimer(() => {
      signal?.removeEventListener('abort', stop);
      resolve();
    }, seconds * 1000);
    if (signal?.aborted) stop();
    else signal?.addEventListener('abort', stop, { once: true });
  });
}

/** The promise's outcome, or the abort when that comes first. */
export function orAbort<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason);
    if (signal.aborted) stop();
    signal.addEventListener('abort', stop, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop));
  });
}

export const isAbort = (error: unknown) => (error as { name?: unknown } | null | undefined)?.name === 'AbortError';

/** JSON text that no `toJSON` of the page (older script libraries give arrays one) can change. */
export function toJsonText(value: unknown): string {
  if (value === null || typeof value !== 'object') return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) {
    const items: string[] = [];
    for (const item of value) items.push(toJsonText(item));
    return `[${items.join(',')}]`;
  }
  if (value instanceof Date) return JSON.stringify(value.toISOString());
  const members: string[] = [];
  for (const key of Object.keys(value)) {
    const member = (value as Record<string, unknown>)[key];
    if (member !== undefined && typeof member !== 'function') members.push(`${JSON.stringify(key)}:${toJsonText(member)}`);
  }
  return `{${members.join(',')}}`;
}
