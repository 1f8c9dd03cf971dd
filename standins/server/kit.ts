import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { dirname, join } from 'node:path';
import type { WebSocket } from 'ws';

/** One request, as an area's handler sees it. */
export interface Call {
  method: string;
  path: string;
  /** The `:name` pieces of the route. */
  params: Record<string, string>;
  query: URLSearchParams;
  /** JSON bodies come parsed, forms as `form`; `raw` always holds the bytes. */
  // biome-ignore lint/suspicious/noExplicitAny: each handler reads its own body
  body: any;
  form?: FormData;
  raw: Buffer;
  request: IncomingMessage;
  /** The bearer token, or the empty text. */
  token: string;
  /** Aborted when the caller has gone. */
  signal: AbortSignal;
}

/** An answer that is not plain JSON with status 200. */
export class Reply {
  constructor(
    readonly body: string | Buffer | AsyncIterable<string | Buffer>,
    readonly options: { status?: number; headers?: Record<string, string> } = {},
  ) {}
}

/** Thrown by a handler: the caller gets the status with `error`, `code` and `requestId`. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly code?: string,
    readonly extra: Record<string, unknown> = {},
  ) {
    super(message);
  }
}

export type Handler = (call: Call) => unknown;

/** What an area of the server builds on. */
export interface ServerKit {
  /** Answers `METHOD /path/:id`. A plain value becomes JSON. */
  on(route: string, handler: Handler): void;
  /** Accepts WebSockets on a path; throwing a `Refusal` refuses the upgrade. */
  socket(path: string, accept: (socket: WebSocket, call: Omit<Call, 'body' | 'form' | 'raw'>) => void): void;
  records: Records;
  /** Puts a line with a button or form on the operator page. */
  operator: OperatorPage;
  /** Ends with the server: timers, processes. */
  onClose(dispose: () => void): void;
  origin(): string;
}

export interface OperatorPage {
  /** A section of the operator page, as HTML; its forms post to routes of the area below `/operator/`. */
  section(title: string, html: () => string): void;
}

/** An area registers its routes once, when the server starts. */
export type Area = (kit: ServerKit) => void;

/** Named collections of plain records in one file, there again after a restart. */
export class Records {
  private readonly data: Record<string, unknown[]>;
  private timer?: NodeJS.Timeout;

  constructor(private readonly file: string) {
    this.data = readJson(file) ?? {};
  }

  /** The live list of a collection, filled with `start` the first time. Call `save` after changing it. */
  list<Item>(name: string, start: () => Item[] = () => []): Item[] {
    this.data[name] ??= start();
    return this.data[name] as Item[];
  }

  save(): void {
    this.timer ??= setTimeout(() => this.flush(), 50);
  }

  flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    mkdirSync(dirname(this.file), { recursive: true });
    writeFileSync(`${this.file}.new`, JSON.stringify(this.data));
    renameSync(`${this.file}.new`, this.file);
  }

  /** A folder beside the records, for stored files. */
  folder(name: string): string {
    const path = join(dirname(this.file), name);
    mkdirSync(path, { recursive: true });
    return path;
  }
}

function readJson(file: string) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined; // a first start, or a file that cannot be used: the company starts anew
  }
}
