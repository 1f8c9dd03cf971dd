import type { IncomingMessage } from 'node:http';
import type { WebSocket } from 'ws';
import type { ApiTable, Operation } from '../../common/api/contract';
import type { Records } from './records';

/** One request, as an area's handler sees it. */
export interface Call {
  method: string;
  path: string;
  /** The `:name` segments of the route. */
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
  /** Aborted when the client disconnects. */
  signal: AbortSignal;
}

/** A response other than plain JSON with status 200. */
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

/** A call of a table's operation: its body and filters have the types that the client sends. */
export type OperationCall<Input> = Omit<Call, 'body'> & {
  body: Input extends { body: infer Body } ? Body : undefined;
  /** The first value of each query parameter; what was not sent is absent. */
  filters: Input extends { query: infer Query } ? Partial<Record<keyof NonNullable<Query> & string, string>> : Record<string, never>;
};

type Answered<Answer, Kind> = Kind extends 'file'
  ? Reply | Promise<Reply>
  : Kind extends 'events'
    ? AsyncIterable<Answer>
    : Answer | Reply | Promise<Answer | Reply>;

/** An area's handlers for a table; operations without a handler respond with 501. */
export type Handlers<Table> = {
  [Name in keyof Table]?: Table[Name] extends Operation<infer _Args, infer Input, infer Answer, infer Kind>
    ? (call: OperationCall<Input>) => Answered<Answer, Kind>
    : never;
};

/** What an area of the server builds on. */
export interface ServerKit {
  /** Handles `METHOD /path/:id`. A plain return value is sent as JSON. */
  on(route: string, handler: Handler): void;
  /** Handles the operations of a table from `common/api`. */
  serve<Table extends ApiTable>(table: Table, handlers: Handlers<Table>): void;
  /** Accepts WebSockets on a path; throwing a `Refusal` refuses the upgrade. */
  socket(path: string, accept: (socket: WebSocket, call: Omit<Call, 'body' | 'form' | 'raw'>) => void): void;
  records: Records;
  /** Puts a line with a button or form on the operator page. */
  operator: OperatorPage;
  /** Registers clean-up for when the server stops: timers, processes. */
  onClose(dispose: () => void): void;
  origin(): string;
}

export interface OperatorPage {
  /**
   * Adds a section to the operator page, as HTML; its forms post to actions or to the area's routes under `/operator/`. A live section is
   * redrawn every two seconds, unless the user is typing in it.
   */
  section(title: string, draw: () => string | Html, options?: { live?: boolean }): void;
  /** Handles the forms that post to `/operator/<path>`, and shows the returned message on the page. */
  action(path: string, run: (form: Record<string, string>) => string | undefined | Promise<string | undefined>): void;
}

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

class Html {
  constructor(readonly text: string) {}
  toString() {
    return this.text;
  }
}

/** An HTML template whose values are escaped, except for nested `html` templates. */
export function html(pieces: TemplateStringsArray, ...values: unknown[]): Html {
  const draw = (value: unknown): string => {
    if (Array.isArray(value)) return value.map(draw).join('');
    if (value instanceof Html) return value.text;
    return value === undefined || value === null || value === false ? '' : String(value).replace(/[&<>"']/g, sign => entities[sign]);
  };
  return new Html(pieces.reduce((text, piece, index) => text + draw(values[index - 1]) + piece));
}

/** An area registers its routes once, when the server starts. */
export type Area = (kit: ServerKit) => void;
