/*
 * Offers a page's protocol to the application through `attach`, `sendCommand` and `detach`, and
 * passes the session's events on as `message`. The promise of the session is the only state: while
 * it is set, the debugger counts as attached, and all ways of ending go through `#ended`.
 */
import { EventEmitter } from 'node:events';
import type { Debugger } from 'electron';
import { createEvent } from '../app/event';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import type { WebContents } from './webContents';

/** `webContents.debugger`. It has its own protocol session, so that detaching resets its settings but not the stand-in's. */
export class PageDebugger extends EventEmitter {
  #session?: Promise<DevtoolsSession>;

  constructor(private readonly page: WebContents) {
    super();
    page.once('destroyed', () => this.#ended('target closed'));
  }

  isAttached = () => this.#session !== undefined;
  attach(_protocolVersion?: string) {
    if (this.#session) throw new Error('Debugger is already attached to the target');
    const session = this.page.openSession();
    // Stored before the session is open, so a second `attach` is refused at once and early
    // commands wait for the opening.
    this.#session = session;
    session.then(
      opened => {
        opened.onAny = (method, params) => this.emit('message', createEvent(), method, params, '');
      },
      () => this.#ended('target closed'),
    );
  }
  detach() {
    const session = this.#session;
    // The state is cleared first, so commands are refused from here on even if the session is
    // still opening; it is closed once it has opened.
    this.#ended('canceled by user');
    session?.then(({ id }) => this.page.closeSession(id!)).catch(() => {});
  }
  async sendCommand(method: string, params: object = {}, sessionId?: string): ReturnType<Debugger['sendCommand']> {
    if (!this.#session) throw new Error('No target available');
    if (sessionId === '') throw new Error('Empty session id is not allowed'); // although the page's own session is reported so
    const session = await this.#session;
    try {
      return await session.send(method as keyof Protocol.CommandParameters, params as never);
    } catch (error) {
      // The method name in front is removed, leaving the browser's own message.
      throw new Error((error as Error).message.replace(`${method}: `, ''));
    }
  }

  #ended(reason: string) {
    // Detaching and the later destruction of the page both come here; this check keeps `detach`
    // from being emitted twice.
    if (!this.#session) return;
    this.#session = undefined;
    this.emit('detach', createEvent(), reason);
  }
}
