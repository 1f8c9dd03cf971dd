import type { Rectangle } from 'electron';
import { namedKey, pressKey } from '../page/input';
import type { WebContents } from '../page/webContents';
import { clipboard } from '../system/clipboard';
import type { BrowserWindow } from '../window/browserWindow';
import { focusedPage, focusPage } from '../window/focus';
import { offerToPaste, shareClipboard } from './clipboardSync';
import type { KeyMessage, MouseMessage, ToViewer } from './deskMessages';
import { Pointer } from './pointer';

type Mouse = Omit<MouseMessage, 'do' | 'window' | 'page'>;

/** What a press hit, if the desktop must handle it because the page can't. */
interface Pressed {
  drag?: boolean;
  select?: Pick<Extract<ToViewer, { do: 'choose' }>, 'at' | 'options' | 'selected'>;
}

const pointers = new WeakMap<WebContents, Pointer>();
function pointerOver(page: WebContents): Pointer {
  let pointer = pointers.get(page);
  if (!pointer) pointers.set(page, (pointer = new Pointer(page)));
  return pointer;
}

/** Input is delivered in order, even though some events first need a query to the page. */
let turn: Promise<unknown> = Promise.resolve();
function inTurn<Result>(act: () => Promise<Result>): Promise<Result> {
  const done = turn.then(act);
  turn = done.catch(() => {});
  return done;
}

/** Asks the page's frames what is under the mouse; returns nothing while they are changing. */
const lookUnder = <Answer>(page: WebContents, question: 'pressed' | 'cursorAt', { x, y }: Mouse) =>
  page.lookAt<Answer>(question, x / page.getZoomFactor(), y / page.getZoomFactor()).catch(() => undefined);

/** Delivers the user's mouse event to a page of a window. */
export const moveMouse = (window: BrowserWindow, page: WebContents, mouse: Mouse): Promise<Pressed> =>
  inTurn(async () => {
    let found: Pressed = {};
    if (mouse.kind === 'press') {
      window.focus();
      focusPage(page);
      const under = mouse.button === 'left' ? await lookUnder<Pressed>(page, 'pressed', mouse) : undefined;
      found = under?.answer ?? {};
      if (found.drag && window.isMovable()) return found;
      if (found.select) found.select.at = inView(page, found.select.at, under!);
    }
    pointerOver(page).push(mouse);
    return found;
  });

function inView(page: WebContents, { x, y, width, height }: Rectangle, { left, top }: { left: number; top: number }): Rectangle {
  const zoom = page.getZoomFactor();
  return { x: (x + left) * zoom, y: (y + top) * zoom, width: width * zoom, height: height * zoom };
}

let lastLook = 0;
/** The cursor shape over a page; the query is throttled. */
export async function cursorOver(page: WebContents, mouse: Mouse): Promise<string | undefined> {
  if (Date.now() - lastLook < 80) return undefined;
  lastLook = Date.now();
  return (await lookUnder<string>(page, 'cursorAt', mouse))?.answer;
}

/** Sends a key to the focused page. A paste uses the shared clipboard, or this picture. */
export const typeKey = (key: Omit<KeyMessage, 'do'>, picture?: string): Promise<void> =>
  inTurn(async () => {
    const page = focusedPage();
    if (!page) return;
    await pointerOver(page).idle;
    const command = key.type === 'keyDown' && (key.modifiers.includes('control') || key.modifiers.includes('meta'));
    if (command && /^[cx]$/i.test(key.key)) await shareClipboard(page);
    if (command && key.key.toLowerCase() === 'v') await offerToPaste(page, picture);
    pressKey(page, key);
  });

/** Selects an option in the page's own drop-down list, which is open but doesn't appear in its picture. */
export const chooseOption = (page: WebContents, steps?: number): Promise<void> =>
  inTurn(async () => {
    await pointerOver(page).idle;
    const press = (name: string) => {
      for (const type of ['keyDown', 'keyUp'] as const) pressKey(page, { ...namedKey(name), type, modifiers: [] });
    };
    for (let step = 0; step < Math.abs(steps ?? 0); step++) press(steps! > 0 ? 'Down' : 'Up');
    press(steps ? 'Enter' : 'Escape');
  });

/** Sends text from an input method, both during composition and when it is committed. */
export const writeText = (text: string, composing: boolean): Promise<void> =>
  inTurn(async () => {
    const page = focusedPage();
    if (!page) return;
    await pointerOver(page).idle;
    if (composing) page.trySend('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    else page.trySend('Input.insertText', { text });
  });

/** Pastes what the user has copied outside the desktop. */
export async function paste(text: string, picture?: string) {
  if (!picture && text !== clipboard.readText()) clipboard.writeText(text);
  const key = { key: 'v', code: 'KeyV', keyCode: 86, location: 0, repeat: false, modifiers: ['control' as const] };
  await typeKey({ ...key, type: 'keyDown' }, picture);
  await typeKey({ ...key, type: 'keyUp' });
}

/** Drops files at a point in a page. */
export async function dropFiles(page: WebContents, at: Pick<Mouse, 'x' | 'y'>, files: string[]) {
  const x = at.x / page.getZoomFactor();
  const y = at.y / page.getZoomFactor();
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) await page.command('Input.dispatchDragEvent', { type, x, y, data });
}
