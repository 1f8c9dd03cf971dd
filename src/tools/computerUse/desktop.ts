import { setTimeout as wait } from 'node:timers/promises';
import type { Size } from 'electron';
import { askBridge } from '../askBridge';
import type { BridgeConnection } from '../loopbackBridge';
import type { DisplayAnswer } from './computerUseBridge';
import { notConnected } from './input';
import { type InputLibrary, openInputLibrary } from './inputLibrary';
import { toKey } from './keys';

export interface Position {
  x: number;
  y: number;
}
type MouseButton = 'left' | 'right' | 'middle';
type Direction = 'up' | 'down' | 'left' | 'right';

/** Characters that can be typed on every keyboard layout. On Linux the library types shifted symbols without Shift. */
const typable = process.platform === 'linux' ? /^[a-zA-Z0-9 ,.-]*$/ : /^[\x20-\x7e]*$/;
/** A program reads the clipboard some time after the paste shortcut. On a slow computer, less would paste what the user had copied before. */
const pasteMs = 1500;
/** One notch of the mouse wheel, in the system's units. */
const notch = { win32: 120, darwin: 50 }[process.platform as string] ?? 1;

/** The user's desktop. Screenshots and the clipboard come from the main process; mouse and keyboard are controlled from this one. */
export function createDesktop(bridge: BridgeConnection) {
  let opened: Promise<InputLibrary> | undefined;

  async function ask<Answer>(action: string, more = {}) {
    if (!bridge.url || !bridge.token) throw new Error(notConnected);
    return askBridge<Answer>(bridge, { action, ...more });
  }

  function open(): Promise<InputLibrary> {
    opened ??= ask<DisplayAnswer>('display')
      .then(({ environment }) => {
        Object.assign(process.env, environment); // the engine may not have passed these variables on
        return openInputLibrary();
      })
      .catch(error => {
        opened = undefined;
        throw error;
      });
    return opened;
  }

  async function size(): Promise<Size> {
    const { width, height } = await ask<DisplayAnswer>('display');
    return { width, height };
  }

  async function moveTo({ x, y }: Position) {
    const { mouse, screen, Point } = await open();
    const { width, height } = await size();
    // On scaled displays, some systems use physical pixels for mouse coordinates.
    const across = (await screen.width()) / width;
    const down = (await screen.height()) / height;
    await mouse.setPosition(new Point(Math.round(x * across), Math.round(y * down)));
  }

  async function press(names: string[]) {
    const { keyboard, Key } = await open();
    const keys = names.map(name => toKey(Key, name));
    try {
      await keyboard.pressKey(...keys);
    } finally {
      await keyboard.releaseKey(...keys); // the last one is the key, those before it are held
    }
  }

  async function paste(text: string) {
    await open(); // fail before changing the clipboard if keys can't be sent
    await ask('lend-clipboard', { text });
    try {
      await press([process.platform === 'darwin' ? 'cmd' : 'ctrl', 'v']);
      await wait(pasteMs);
    } finally {
      await ask('return-clipboard');
    }
  }

  return {
    size,
    screenshot: () => ask<Size & { base64: string }>('screenshot'),
    moveTo,
    async click(button: MouseButton, isDouble: boolean) {
      const { mouse, Button } = await open();
      const which = { left: Button.LEFT, right: Button.RIGHT, middle: Button.MIDDLE }[button];
      await (isDouble ? mouse.doubleClick(which) : mouse.click(which));
    },
    async type(text: string) {
      if (typable.test(text)) await (await open()).keyboard.type(text);
      else await paste(text);
    },
    press,
    async scroll(direction: Direction, notches: number) {
      const { mouse } = await open();
      const way = { up: 'scrollUp', down: 'scrollDown', left: 'scrollLeft', right: 'scrollRight' } as const;
      await mouse[way[direction]](notches * notch);
    },
  };
}
export type Desktop = ReturnType<typeof createDesktop>;
