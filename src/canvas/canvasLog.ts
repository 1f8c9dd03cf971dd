import { type CanvasLogEntry, type LogLevel, maxLogEntries } from '../../common/canvas';
import { publicText } from '../engine';

export interface LogInput {
  level?: string;
  source?: string;
  message: unknown;
  detail?: unknown;
  url?: string;
  method?: string;
  status?: unknown;
  tabTitle?: string;
}

/** Replaces a development token in logged text. */
const tokenMark = '[已托管开发凭证]';
export const withoutToken = (text: string, token: string) => (token ? text.replaceAll(token, tokenMark) : text);

const levels: readonly string[] = ['error', 'warning', 'info', 'debug'];
const maxLength = 6000;

/** Creates a log entry; returns undefined if the input is empty. */
export function createLogEntry(id: () => string, input: LogInput, token: string): CanvasLogEntry | undefined {
  const text = (value: unknown) => withoutToken(canvasLogText(value), token).trim().slice(0, maxLength);
  const message = text(input.message);
  if (!message) return undefined;
  const status = input.status === undefined || input.status === null || input.status === '' ? Number.NaN : Number(input.status);
  return {
    id: id(),
    timestamp: Date.now(),
    level: levels.includes(input.level ?? '') ? (input.level as LogLevel) : 'info',
    source: String(input.source || 'browser').slice(0, 40),
    message,
    detail: text(input.detail),
    url: withoutToken(safeCanvasLogUrl(input.url), token),
    method: String(input.method ?? '').slice(0, 16),
    ...(Number.isFinite(status) && { status }),
    tabTitle: String(input.tabTitle ?? '').slice(0, 100),
  };
}

export const appendEntry = (logs: readonly CanvasLogEntry[], entry: CanvasLogEntry) => [...logs, entry].slice(-maxLogEntries);

/** Removes engine names and the escape sequences for window titles and colours. */
function canvasLogText(value: unknown): string {
  return withoutSystemCommands(publicText(value))
    .replace(/\x1b\[[0-?]*[ -/]*[@-~]/g, '')
    .replace(/\r(?!\n)/g, '\n');
}

/** An operating system command sequence ends at the next bell or, if there is none, at the last string terminator. */
function withoutSystemCommands(text: string) {
  let result = '';
  for (let at = 0; ; ) {
    const start = text.indexOf('\x1b]', at);
    if (start < 0) return result + text.slice(at);
    const bell = text.indexOf('\x07', start);
    const end = bell >= 0 ? bell + 1 : text.lastIndexOf('\x1b\\') + 2;
    if (end < start + 2) return result + text.slice(at);
    result += text.slice(at, start);
    at = end;
  }
}

/** Removes the parts of an address that may hold secrets. */
export function safeCanvasLogUrl(value: unknown): string {
  const text = String(value ?? '');
  if (!URL.canParse(text)) return text.slice(0, 600);
  const { origin, protocol, host, pathname } = new URL(text);
  return (origin === 'null' ? `${protocol}//${host}` : origin) + pathname;
}
