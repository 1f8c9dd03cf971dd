import type { WebContents } from 'electron';
import { expect, vi } from 'vitest';
import type { BrowserViewFacade } from '../../browser';
import { callInPage } from '../../callInPage';

type Seen = Awaited<ReturnType<WebContents['executeJavaScript']>>;

const centreOf = `(element => { const { x, y, width, height } = element.getBoundingClientRect(); return { x: x + width / 2, y: y + height / 2 }; })`;

/** Operates the shown page with real mouse and key events, as a user does when teaching. */
export function createHand({ browserView }: { browserView: Pick<BrowserViewFacade, 'getActiveWebContents'> }) {
  const active = () => browserView.getActiveWebContents() as WebContents;
  const see = (code: string, page = active()) => callInPage<Seen>(page, code).catch(() => undefined);
  const press = (point: { x: number; y: number }, page = active(), times = 1) => {
    const at = { x: Math.round(point.x), y: Math.round(point.y), button: 'left' } as const;
    for (let clickCount = 1; clickCount <= times; clickCount++)
      for (const type of ['mouseMove', 'mouseDown', 'mouseUp'] as const) page.sendInputEvent({ type, ...at, clickCount });
  };
  const bar = (label: string) =>
    see(`${centreOf}(Array.from(document.querySelector('#__qiwu_rec_hud').shadowRoot.querySelectorAll('button, .status'))
      .find(one => one.textContent.includes('${label}')))`);
  const capturing = async () => {
    await expect.poll(() => see(`document.querySelector('#__qiwu_rec_hud')?.shadowRoot.textContent`)).toContain('录制中');
    // What is pressed in a document before it has been drawn, the browser drops. On a busy machine it doesn't always report that drawing.
    await expect.poll(() => see(`performance.getEntriesByType('paint').length > 0 || performance.now() > 15_000`)).toBe(true);
  };

  return {
    active,
    see,
    press,
    bar,
    capturing,
    pressOn: async (selector: string, page = active()) =>
      press(await vi.waitUntil(() => see(`${centreOf}(document.querySelector('${selector}'))`, page), { timeout: 60_000 }), page),
    type(text: string, page = active()) {
      for (const keyCode of text) page.sendInputEvent({ type: 'char', keyCode });
    },
    key(keyCode: string, page = active()) {
      for (const type of ['keyDown', 'keyUp'] as const) page.sendInputEvent({ type, keyCode });
    },
    async withoutQuestions() {
      await capturing();
      press(await bar('节点标注'));
      await expect.poll(() => bar('节点标注：关')).toBeTruthy();
    },
  };
}
