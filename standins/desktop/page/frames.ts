/*
 * Mirrors the frames of a page and their script contexts from protocol events, and uses that
 * picture to run code and deliver messages. `attach` must come first: it connects the session
 * whose events fill the maps. `evaluate` looks up a frame's context and races the browser's answer
 * against the end of that context, so a call into an unloaded document is rejected instead of
 * hanging. `deliver` goes the same way to the preload world but expects no answer.
 */
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import { preloadWorld } from './scripts';
import type { WebContents } from './webContents';
import { encode } from './wire';

/**
 * A call in progress, kept so that the end of its context can reject it.
 */
interface Evaluation {
  contextId: number;
  reject(error: Error): void;
}

/** The document of an evaluation was unloaded before or during it. */
export class LostEvaluation extends Error {}
/**
 * Protocol errors with these texts mean that the document went away, not that the script failed;
 * `evaluate` turns them into `LostEvaluation`.
 */
const lostByProtocol = /context was destroyed|navigated or closed|Cannot find context|has been closed|Target crashed/i;

let lastRoutingId = 0;

/** A frame of a page, as `WebFrameMain` shows it. */
export class WebFrame {
  /**
   * The counter is shared by the frames of all pages, so an id is not used twice in a process.
   */
  readonly routingId = ++lastRoutingId;
  readonly processId = 1;
  readonly frameTreeNodeId = this.routingId;
  name = '';
  url = '';
  /** A blank document has that of the page around it. */
  origin: string;
  detached = false;
  /** Distinguishes the frame's successive documents. */
  loaderId = '';
  /** The script contexts of the frame's present document, by world; empty between two documents. */
  readonly contexts = new Map<string, number>();

  constructor(
    private readonly tree: FrameTree,
    readonly id: string,
    readonly parent: WebFrame | null,
  ) {
    this.origin = parent?.origin ?? 'null';
  }

  get frames(): WebFrame[] {
    return this.tree.all().filter(frame => frame.parent === this);
  }
  get framesInSubtree(): WebFrame[] {
    // The frame itself comes first, then each child followed by its own descendants.
    return [this, ...this.frames.flatMap(frame => frame.framesInSubtree)];
  }
  get top(): WebFrame {
    return this.parent?.top ?? this;
  }
  get webContents(): WebContents {
    return this.tree.owner;
  }

  isDestroyed = () => this.detached;
  executeJavaScript = (code: string, userGesture = false) => this.tree.evaluate(this, code, userGesture);
  send = (channel: string, ...values: unknown[]) => this.tree.deliver(this, ['message', channel, ...values]);
  postMessage = (channel: string, message: unknown) => this.send(channel, message);
  reload = () => {
    // The result is not awaited, since the reload ends the very document that runs the script.
    void this.executeJavaScript('location.reload()');
    return true;
  };
}

/** The frames of one page with their script contexts: evaluation in them and messages to their preload scripts. */
export class FrameTree {
  readonly #frames = new Map<string, WebFrame>();
  readonly #byContext = new Map<number, WebFrame>();
  readonly #open = new Set<Evaluation>();
  /**
   * Callbacks of `worldReady` calls that wait for the next context.
   */
  readonly #waitingForContext: (() => void)[] = [];
  #session?: DevtoolsSession;
  main: WebFrame;

  constructor(readonly owner: WebContents) {
    // Until `attach`, this frame has an empty id and no contexts, so evaluations are rejected as
    // lost while its URL can already be read.
    this.main = new WebFrame(this, '', null);
  }

  all = () => [...this.#frames.values()];
  get = (id: string) => this.#frames.get(id);
  ofContext = (contextId: number) => this.#byContext.get(contextId);

  attach(session: DevtoolsSession, mainFrameId: string) {
    this.#session = session;
    // A frame's id is fixed, so a new object replaces the first one and takes over its URL.
    this.main = Object.assign(new WebFrame(this, mainFrameId, null), { url: this.main.url });
    this.#frames.set(mainFrameId, this.main);
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      // A frame that is already known keeps its object and contexts; one with an unknown parent is
      // placed under the main frame.
      if (!this.#frames.has(frameId)) this.#frames.set(frameId, new WebFrame(this, frameId, this.#frames.get(parentFrameId) ?? this.main));
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // At a `swap` the frame moves to another process and lives on, so it must stay in the tree.
      if (reason !== 'swap') this.#forget(this.#frames.get(frameId));
    });
    session.on('Page.frameNavigated', ({ frame }) => this.#navigated(frame));
    // The document and its contexts remain; only the address changes, for instance its fragment.
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.#frames.get(frameId);
      if (frame) frame.url = url;
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as unknown as { frameId: string; isDefault: boolean };
      const frame = this.#frames.get(frameId);
      if (!frame) return;
      // The main world is stored under the empty name, whatever the context is called, and
      // isolated worlds under their own.
      frame.contexts.set(isDefault ? '' : context.name, context.id);
      this.#byContext.set(context.id, frame);
      // `splice(0)` empties the list before the callbacks run, so a caller that finds the wrong
      // world can queue again for the next context.
      for (const done of this.#waitingForContext.splice(0)) done();
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => this.#endContext(executionContextId));
    session.on('Runtime.executionContextsCleared', () => this.#endContexts());
    session.on('Inspector.targetCrashed', () => this.#endContexts());
    session.on('detached', () => {
      this.#endContexts();
      for (const frame of this.#frames.values()) frame.detached = true;
    });
  }

  /** Evaluates in the page's main world and returns a copy of the value; rejects if the document is unloaded meanwhile. */
  async evaluate(frame: WebFrame, code: string, userGesture: boolean, world = ''): Promise<unknown> {
    // The context is fixed at the call, so the code never runs in a document that replaces this
    // one.
    const contextId = frame.contexts.get(world);
    if (!this.#session || contextId === undefined) throw new LostEvaluation('Render frame was disposed before it could be accessed');
    const asked = this.#session.send('Runtime.evaluate', {
      expression: code,
      contextId,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
      allowUnsafeEvalBlockedByCSP: true,
    });
    let evaluation!: Evaluation;
    // The entry is made in the same synchronous run as the request, so the context cannot end
    // unnoticed in between. The executor runs at once, which is why `evaluation` is set when
    // `finally` needs it.
    const gone = new Promise<never>((_, reject) => this.#open.add((evaluation = { contextId, reject })));
    try {
      const { result, exceptionDetails } = await Promise.race([asked, gone]);
      if (exceptionDetails) throw toError(exceptionDetails);
      // JSON has no form for values such as `NaN`, `-0` or `10n`; they arrive as text.
      return result.unserializableValue === undefined ? result.value : fromUnserializable(result.unserializableValue);
    } catch (error) {
      throw lostByProtocol.test((error as Error).message) ? new LostEvaluation((error as Error).message) : error;
    } finally {
      // A request that lost the race may still fail later, and the empty `catch` keeps that from
      // becoming an unhandled rejection.
      this.#open.delete(evaluation);
      asked.catch(() => {});
    }
  }

  /** Settles once the main frame's document has this world: a call between two documents goes to the next one. */
  async worldReady(world = '') {
    // Any new context wakes all waiting calls, so each checks again for its own world.
    while (!this.main.contexts.has(world)) await new Promise<void>(done => this.#waitingForContext.push(done));
  }

  /** Delivers a message to the frame's preload script; as in Electron, it is dropped if there is no listener. */
  deliver(frame: WebFrame, message: unknown[]) {
    const executionContextId = frame.contexts.get(preloadWorld.name);
    // Encoding comes before the check, so an error it throws reaches the sender even if the
    // message would be dropped.
    const value = encode(message);
    if (executionContextId === undefined) return;
    this.#session?.trySend('Runtime.callFunctionOn', {
      executionContextId,
      functionDeclaration: `text => globalThis.${preloadWorld.receive}?.(text)`,
      arguments: [{ value }],
    });
  }

  #navigated({ id, parentId, loaderId, url, urlFragment = '', name = '', securityOrigin, unreachableUrl }: Protocol.Page.Frame) {
    let frame = this.#frames.get(id);
    // A frame can be seen here first, as a navigation may arrive without an earlier attachment.
    // Without a parent id it gets no parent.
    if (!frame) this.#frames.set(id, (frame = new WebFrame(this, id, parentId ? (this.#frames.get(parentId) ?? this.main) : null)));
    // The new document replaces the old one together with its child frames.
    for (const child of frame.frames) this.#forget(child);
    // For a failed load this is the address that was asked for, not that of the error page.
    // Otherwise the fragment, which comes separately, is added again.
    frame.url = unreachableUrl ?? url + urlFragment;
    frame.name = name;
    frame.loaderId = loaderId;
    // `://` stands for a document without an origin of its own; it takes that of its parent, or
    // `null` at the top.
    frame.origin = securityOrigin === '://' ? (frame.parent?.origin ?? 'null') : securityOrigin;
  }

  #forget(frame?: WebFrame) {
    if (!frame) return;
    // Descendants go first, while they can still be found through the tree.
    for (const child of frame.frames) this.#forget(child);
    frame.detached = true;
    for (const id of frame.contexts.values()) this.#endContext(id);
    this.#frames.delete(frame.id);
  }

  #endContexts() {
    for (const id of [...this.#byContext.keys()]) this.#endContext(id);
  }
  /**
   * Removes the context from both maps and rejects the evaluations still running in it. An id that
   * is already gone changes nothing, so overlapping events do no harm.
   */
  #endContext(id: number) {
    const frame = this.#byContext.get(id);
    this.#byContext.delete(id);
    for (const [world, contextId] of frame?.contexts ?? []) if (contextId === id) frame?.contexts.delete(world);
    for (const evaluation of this.#open)
      if (evaluation.contextId === id)
        evaluation.reject(new LostEvaluation('Script failed to execute: the document was replaced or closed'));
  }
}

/**
 * Rebuilds an error from its description: `TypeError: x is null` followed by stack lines gives the
 * name `TypeError` and the message `x is null`. A thrown string becomes the message as it is, and
 * without description and value the browser's text is used.
 */
function toError({ exception, text }: Protocol.Runtime.ExceptionDetails): Error {
  const description = exception?.description ?? (exception?.value === undefined ? text : String(exception.value));
  const [, name, message] = /^(\w*Error): ([\s\S]*?)(?=\n {4}at |$)/.exec(description) ?? [];
  const error = new Error(message ?? description);
  if (name) error.name = name;
  return error;
}

/**
 * `12n` loses its last letter and becomes a BigInt; `-0`, `NaN` and `-Infinity` are read by
 * `Number`.
 */
function fromUnserializable(text: string): unknown {
  return text.endsWith('n') && text !== 'NaN' ? BigInt(text.slice(0, -1)) : Number(text);
}
