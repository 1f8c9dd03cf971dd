/*
 * Speaks the DevTools protocol over two pipes, as JSON messages that each end with a zero byte.
 * Sessions send through their connection, which numbers the commands and settles each promise when
 * the response with its number arrives. Everything else is an event and goes to the session it
 * names, or to the browser's. When a session ends, its pending commands are rejected, so no caller
 * waits for a closed page.
 */
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from './protocol';

type Method = keyof Protocol.CommandParameters;
interface Waiting {
  method: string;
  session: DevtoolsSession;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** One attached target, or the browser itself. Events are emitted in the order in which they arrive. */
export class DevtoolsSession extends EventEmitter<{ [Name in keyof Protocol.Events]: [Protocol.Events[Name]] } & { detached: [] }> {
  open = true;
  /** Called for every event, whatever its name. */
  onAny?: (method: string, params: unknown) => void;

  constructor(
    private readonly connection: DevtoolsConnection,
    readonly id?: string,
  ) {
    super();
    // Lifts the limit on listeners, past which Node prints a warning.
    this.setMaxListeners(0);
  }

  send<M extends Method>(method: M, params?: Protocol.CommandParameters[M]): Promise<Protocol.CommandReturnValues[M]> {
    return this.connection.send(this, method, params) as Promise<Protocol.CommandReturnValues[M]>;
  }

  /** The session of a target that this one has attached. */
  sibling = (id: string) => this.connection.session(id);

  /** Sends a command and ignores failure, for cases where the target may already be closing. */
  trySend<M extends Method>(method: M, params?: Protocol.CommandParameters[M]): void {
    this.send(method, params).catch(() => {});
  }
}

/** The DevTools protocol over a pair of pipes, with one session per target. */
export class DevtoolsConnection {
  /**
   * Has no id, so its commands carry no `sessionId` and address the browser itself.
   */
  readonly browser = new DevtoolsSession(this);
  readonly #sessions = new Map<string, DevtoolsSession>();
  readonly #waiting = new Map<number, Waiting>();
  /**
   * Counts across all sessions, so a response can be matched by its number alone.
   */
  #lastId = 0;
  /**
   * The bytes of a message whose closing zero hasn't arrived yet.
   */
  #partial: Buffer[] = [];

  constructor(
    incoming: Readable,
    private readonly outgoing: Writable,
  ) {
    incoming.on('data', (data: Buffer) => this.#read(data));
    // Several of these events may follow one another; ending a session twice does nothing.
    for (const pipe of [incoming, outgoing]) pipe.on('error', () => this.close());
    incoming.on('close', () => this.close());
  }

  send(session: DevtoolsSession, method: string, params: unknown = {}): Promise<unknown> {
    if (!session.open) return Promise.reject(new Error(`${method}: the page has been closed`));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      // Registered before writing, so that the response always finds its entry.
      this.#waiting.set(id, { method, session, resolve, reject });
      this.outgoing.write(`${JSON.stringify({ id, method, params, sessionId: session.id })}\0`);
    });
  }

  /** The session of an attached target, created when its first message arrives. */
  session(id: string): DevtoolsSession {
    let session = this.#sessions.get(id);
    if (!session) this.#sessions.set(id, (session = new DevtoolsSession(this, id)));
    return session;
  }

  close() {
    this.#end(this.browser);
    for (const session of this.#sessions.values()) this.#end(session);
    this.#sessions.clear();
  }

  #read(data: Buffer) {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      const piece = data.subarray(start, end);
      // Joined as bytes before decoding, since a chunk may end within a character. If `{"id":1}`,
      // a zero byte and `{"me` arrive together, the first message is handled and the last four
      // bytes wait for the next chunk.
      const text = this.#partial.length ? Buffer.concat([...this.#partial, piece]).toString() : piece.toString();
      this.#partial = [];
      start = end + 1;
      this.#receive(JSON.parse(text));
    }
    if (start < data.length) this.#partial.push(data.subarray(start));
  }

  #receive(message: { id?: number; result?: unknown; error?: { message: string }; method?: string; params?: unknown; sessionId?: string }) {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      // A response whose command was already rejected has no entry and is ignored.
      if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
      else waiting?.resolve(message.result);
      return;
    }
    const session = message.sessionId ? this.session(message.sessionId) : this.browser;
    if (message.method === 'Target.detachedFromTarget') {
      // The ended session is named in the parameters; the message's own `sessionId` is that of the
      // session reporting it.
      const { sessionId } = message.params as Protocol.Target.detachedFromTargetPayload;
      const gone = this.#sessions.get(sessionId);
      this.#sessions.delete(sessionId);
      if (gone) this.#end(gone);
    }
    session.onAny?.(message.method!, message.params);
    session.emit(message.method as 'Page.loadEventFired', message.params as Protocol.Page.loadEventFiredPayload);
  }

  #end(session: DevtoolsSession) {
    if (!session.open) return;
    // Marked closed first, so that a `send` from a `detached` listener is rejected at once.
    session.open = false;
    for (const [id, waiting] of this.#waiting) {
      if (waiting.session !== session) continue;
      this.#waiting.delete(id);
      waiting.reject(new Error(`${waiting.method}: the page has been closed`));
    }
    session.emit('detached');
  }
}
