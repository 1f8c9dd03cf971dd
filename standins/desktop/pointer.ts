import type { MouseMessage } from './deskMessages';
import type { WebContents } from './webContents';

type Turn = Pick<MouseMessage, 'kind' | 'x' | 'y' | 'button' | 'buttons' | 'clicks' | 'deltaX' | 'deltaY' | 'modifiers'>;

const types = { press: 'mousePressed', release: 'mouseReleased', move: 'mouseMoved', wheel: 'mouseWheel' } as const;

/**
 * Passes a person's mouse to one page, in order. A page that is slow gets the newest move and the sum of the
 * wheel's turns, never a growing queue.
 */
export class Pointer {
  #queue: Turn[] = [];
  #busy = false;
  /** Settles when the page has got everything. */
  idle: Promise<void> = Promise.resolve();

  constructor(private readonly page: WebContents) {}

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
      const { kind, x, y, button, buttons, clicks, deltaX, deltaY, modifiers } = turn;
      const scale = 1 / this.page.getZoomFactor();
      const sent = this.page.command('Input.dispatchMouseEvent', {
        type: types[kind],
        x: x * scale,
        y: y * scale,
        button,
        buttons,
        modifiers,
        clickCount: clicks,
        ...(kind === 'wheel' && { deltaX, deltaY }),
      });
      // a page that shows a dialog of its own answers only when that is closed
      await Promise.race([sent.catch(() => {}), new Promise(done => setTimeout(done, 500).unref())]);
    }
    this.#busy = false;
  }
}
