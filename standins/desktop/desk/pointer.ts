import { createEvent } from '../app/event';
import type { Protocol } from '../chromium/protocol';
import type { WebContents } from '../page/webContents';
import type { MouseMessage } from './deskMessages';

type Turn = Pick<MouseMessage, 'kind' | 'x' | 'y' | 'button' | 'buttons' | 'clicks' | 'deltaX' | 'deltaY' | 'modifiers'>;

const electronTypes = { press: 'mouseDown', release: 'mouseUp', move: 'mouseMove', wheel: 'mouseWheel' } as const;
const types = { press: 'mousePressed', release: 'mouseReleased', move: 'mouseMoved', wheel: 'mouseWheel' } as const;

/**
 * Passes the user's mouse events to one page, in order. A slow page gets the latest move and the summed wheel deltas instead of a growing
 * queue.
 */
export class Pointer {
  #queue: Turn[] = [];
  #busy = false;
  /** Resolves when all events have been delivered. */
  idle: Promise<void> = Promise.resolve();

  /** The data of a drag started by the page; Chromium leaves the rest of such a drag to the sender of the mouse events. */
  #dragged?: Protocol.Input.DragData;

  constructor(private readonly page: WebContents) {
    page.opened().then(
      session => session.on('Input.dragIntercepted', ({ data }) => (this.#dragged = data)),
      () => {}, // closed before it opened
    );
  }

  push(turn: Turn) {
    const last = this.#queue.at(-1);
    if (last?.kind === turn.kind && (turn.kind === 'move' || turn.kind === 'wheel')) {
      this.#queue.pop();
      turn = { ...turn, deltaX: last.deltaX + turn.deltaX, deltaY: last.deltaY + turn.deltaY };
    }
    this.#queue.push(turn);
    if (!this.#busy) this.idle = this.#work();
  }

  async #work() {
    this.#busy = true;
    for (let turn = this.#queue.shift(); turn; turn = this.#queue.shift()) {
      // a page that shows its own dialog doesn't respond until the dialog is closed
      await Promise.race([this.#pass(turn).catch(() => {}), new Promise(done => setTimeout(done, 500).unref())]);
    }
    this.#busy = false;
  }
  async #pass({ kind, button, buttons, clicks, deltaX, deltaY, modifiers, ...at }: Turn) {
    const x = at.x / this.page.getZoomFactor();
    const y = at.y / this.page.getZoomFactor();
    if (kind === 'press' && button === 'left') this.page.trySend('Input.setInterceptDrags', { enabled: true });
    const data = this.#dragged;
    if (data && (kind === 'move' || kind === 'release')) {
      for (const type of kind === 'move' ? (['dragEnter', 'dragOver'] as const) : (['dragOver', 'drop'] as const))
        await this.page.command('Input.dispatchDragEvent', { type, x, y, data, modifiers });
      if (kind === 'move') return;
      this.#dragged = undefined;
    }
    this.page.emit('input-event', createEvent(), { type: electronTypes[kind], x: at.x, y: at.y });
    await this.page.command('Input.dispatchMouseEvent', {
      type: types[kind],
      x,
      y,
      button,
      buttons,
      modifiers,
      clickCount: clicks,
      ...(kind === 'wheel' && { deltaX, deltaY }),
    });
    if (kind === 'release') this.page.trySend('Input.setInterceptDrags', { enabled: false });
  }
}
