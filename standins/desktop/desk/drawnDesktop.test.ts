/*
 * Tests the drawn desktop from both ends: Playwright acts as the user in a browser tab, while the
 * test process calls the Electron API and asks the pages what arrived. One server and one tab
 * serve the whole file, so tests that open a window destroy it at the end, and canvas positions
 * and focus start afresh. Effects cross several processes, so most results are polled rather than
 * read once. Mouse positions are desktop coordinates, written as window position plus position in
 * the page.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, clipboard, dialog, shell, WebContentsView } from 'electron';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { newPage } from '../../../tests/support/page';
import { WebContents } from '../page/webContents';
import { nativeImage } from '../system/nativeImage';
import { Casting } from './casting';
import { type DeskServer, startDeskServer } from './deskServer';

const folder = mkdtempSync(join(tmpdir(), 'desktop-test-'));
let server: DeskServer;
/** The user's browser. */
let person: Page;
beforeAll(async () => {
  server = await startDeskServer();
  person = await newPage({ viewport: { width: 1440, height: 900 }, permissions: ['clipboard-read', 'clipboard-write'] });
  await person.goto(server.address);
});
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Opens a frameless window, so the page's origin is the window's corner, by default (100, 50). It
 * waits until a canvas exists in the user's tab, because clicks before that would hit nothing. The
 * ask function evaluates code in the window's page.
 */
async function open(html: string, options: Electron.BrowserWindowConstructorOptions = {}) {
  const window = new BrowserWindow({ x: 100, y: 50, width: 600, height: 400, frame: false, ...options });
  await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(`<body style="margin:0">${html}`)}`);
  await person.locator('canvas').first().waitFor();
  return { window, ask: (code: string) => window.webContents.executeJavaScript(code) };
}

test('clicks reach the view under them, keys and Chinese input the field that has the focus', async () => {
  const { window, ask } = await open('<input style="position:absolute;left:0;top:0;width:200px;height:40px">');
  const view = new WebContentsView();
  window.contentView.addChildView(view);
  view.setBounds({ x: 300, y: 100, width: 200, height: 200 });
  await view.webContents.loadURL('data:text/html,<body onclick="title = event.clientX + String.fromCharCode(32) + event.clientY">');
  // The view is drawn on a canvas of its own, the second one after the window's.
  await person.locator('canvas').nth(1).waitFor();
  // The sums are window, view and point in the view: (420, 180) on the desktop must arrive as (20,
  // 30) in the view.
  await person.mouse.click(100 + 300 + 20, 50 + 100 + 30);
  await expect.poll(() => view.webContents.executeJavaScript('document.body.title')).toBe('20 30');

  // This point is (50, 20) in the window's page, inside the input, and takes the focus back from
  // the view.
  await person.mouse.click(150, 70);
  await person.keyboard.type('ab');
  const input = await person.context().newCDPSession(person);
  // Composes as an input method does: the committed text replaces the provisional "nihao", giving
  // "ab你好", and Backspace then removes one character.
  await input.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  await input.send('Input.insertText', { text: '你好' });
  await person.keyboard.press('Backspace');
  await expect.poll(() => ask(`document.querySelector('input').value`)).toBe('ab你');
  window.destroy();
});

test('a choice in a drop-down list fires one trusted change event', async () => {
  // The list sits in a frame with an opaque origin, so the outer page can't read it and learns of
  // each change through postMessage.
  const list = `<body style="margin:0"><select style="width:200px;height:40px"><option>甲</option><option disabled>乙</option>
    <option>丙</option><option>丁</option></select>
    <script>onchange = event => parent.postMessage([event.isTrusted, event.target.value], '*')</script>`;
  const { window, ask } = await open(`<script>heard = []; onmessage = ({ data }) => heard.push(data)</script>
    <iframe src="data:text/html;charset=utf-8,${encodeURIComponent(list)}" style="position:absolute;left:50px;top:100px;border:0"></iframe>`);
  // The first choice goes down the list past the disabled option, the second goes back up, so both
  // key directions of chooseOption are used.
  for (const name of ['丁', '丙']) {
    // Window, frame and point in the frame add up to (180, 170), which is on the select.
    await person.mouse.click(100 + 50 + 30, 50 + 100 + 20);
    await person.getByRole('button', { name, exact: true }).click();
    await expect.poll(() => ask('heard.at(-1)')).toEqual([true, name]);
  }
  // Two choices, two events: stepping over options with the arrow keys must not fire extra ones.
  expect(await ask('heard.length')).toBe(2);
  window.destroy();
});

test('a window moves by its drag region, and what is draggable in it stays in it', async () => {
  const { window, ask } = await open(`
    <header style="-webkit-app-region:drag;height:40px">标题 <button style="-webkit-app-region:no-drag">钮</button></header>
    <div draggable="true" ondragstart="event.dataTransfer.setData('text/plain', '卡片')" style="height:60px;background:#fc0"></div>
    <div ondragover="event.preventDefault(); this.className = 'reached'" ondrop="title = event.dataTransfer.getData('text/plain')" style="height:200px"></div>`);
  // Presses at one point and repeats the movement until isDragged confirms that the drag has
  // begun, then releases at the target.
  const drag = async (from: [number, number], to: [number, number], isDragged: () => Promise<boolean>) => {
    await person.mouse.move(...from);
    await person.mouse.down();
    // The page is asked first what is dragged. The hand goes on moving meanwhile.
    const reach = async () => {
      // Backing off by 20 pixels first makes each attempt produce real movement, even when the
      // mouse already rests on the target.
      await person.mouse.move(to[0], to[1] - 20);
      await person.mouse.move(...to, { steps: 5 });
      return isDragged();
    };
    await expect.poll(reach).toBe(true);
    await person.mouse.up();
  };
  // The press lands at (300, 20) in the page, in the header but away from its button. The hand
  // moves by (50, 60), so the window goes from (100, 50) to (150, 110).
  await drag([400, 70], [450, 130], async () => window.getPosition()[0] !== 100);
  await expect.poll(() => window.getPosition()).toEqual([150, 110]);
  // With the window now at (150, 110), the press is at (150, 70) in the page, on the draggable
  // box, and the release at (150, 190), in the drop area.
  await drag([300, 180], [300, 300], () => ask(`document.querySelector('.reached') !== null`));
  await expect.poll(() => ask(`document.querySelectorAll('div')[1].title`)).toBe('卡片');
  // The card's drag must not have moved the window as well.
  expect(window.getPosition()).toEqual([150, 110]);
  window.destroy();
});

test('the application, its pages and the user share one clipboard', async () => {
  const { window, ask } = await open('<textarea style="position:absolute;left:0;top:0;width:300px;height:200px"></textarea>');
  const text = () => ask(`document.querySelector('textarea').value`);
  await person.mouse.click(150, 100);
  await clipboard.writeText('来自程序');
  // The paste has to wait until the program's text has reached the browser's clipboard.
  await expect.poll(() => person.evaluate(() => navigator.clipboard.readText())).toBe('来自程序');
  await person.keyboard.press('Control+V');
  await expect.poll(text).toBe('来自程序');
  await person.keyboard.press('Control+A');
  await person.keyboard.type('页面');
  // Typing replaced the selected text, so the new text is selected again before it is copied.
  await person.keyboard.press('Control+A');
  await person.keyboard.press('Control+C');
  await expect.poll(() => clipboard.readText()).toBe('页面');
  window.destroy();
});

test('a dialog takes the keyboard focus and returns it, and closes when it is no longer needed', async () => {
  const { window, ask } = await open('<input style="position:absolute;left:0;top:0;width:200px;height:40px">');
  // Gives the input the focus. Nothing clicks it again, so the typing at the end proves that the
  // focus came back after both dialogs.
  await person.mouse.click(150, 70);
  const answer = dialog.showMessageBox({ message: '放弃修改？', buttons: ['放弃', '继续编辑'], cancelId: 1 });
  await person.getByText('放弃修改？').waitFor();
  await person.keyboard.press('Escape');
  expect((await answer).response).toBe(1);
  await person.getByText('放弃修改？').waitFor({ state: 'detached' });
  const reason = new AbortController();
  const withdrawn = dialog.showMessageBox({ message: '继续？', buttons: ['是', '否'], cancelId: 1, signal: reason.signal });
  // An aborted dialog resolves with cancelId, just as Escape does.
  reason.abort();
  expect((await withdrawn).response).toBe(1);
  await person.keyboard.type('ok');
  await expect.poll(() => ask(`document.querySelector('input').value`)).toBe('ok');
  window.destroy();
});

test('a person chooses a file that exists, and sees what the application opens', async () => {
  const path = join(folder, '报告.txt');
  writeFileSync(path, '正文');
  // A second file of another type shows that the filter works: the list must hold exactly one
  // entry.
  writeFileSync(join(folder, '图.png'), '');
  const choice = dialog.showOpenDialog({ defaultPath: folder, filters: [{ name: '文本', extensions: ['txt'] }] });
  await expect.poll(() => person.locator('li.file').allTextContents()).toEqual([expect.stringContaining('报告.txt')]);
  await person.getByText('报告.txt').click();
  await person.getByRole('button', { name: '打开' }).click();
  expect(await choice).toEqual({ canceled: false, filePaths: [path] });

  // The wait starts before openPath, or the new tab could appear unnoticed.
  const opened = person.context().waitForEvent('page');
  expect(await shell.openPath(path)).toBe('');
  const tab = await opened;
  await expect.poll(() => tab.textContent('body')).toBe('正文');
  // With its slash encoded, this isn't a parent segment to the URL parser, so it reaches the
  // server unresolved and becomes "../" only when decoded there.
  const outside = new URL('%2e%2e%2f', tab.url());
  expect((await fetch(outside)).status).toBe(404);
  expect((await fetch(new URL('/wrong-token/', server.address))).status).toBe(404);
});

/** The page encodes its counter in the green value of the first pixel. */
const count = (jpeg?: Buffer) => (jpeg ? nativeImage.createFromBuffer(jpeg).crop({ x: 5, y: 5, width: 1, height: 1 }).toBitmap()[1] : -1);

test('the last picture shows the last state, also when the main process was busy meanwhile', async () => {
  const window = new BrowserWindow({ width: 300, height: 200, frame: false });
  await window.loadURL('data:text/html,<body style="background:rgb(0,0,0)">');
  const casting = new Casting();
  let last: Buffer | undefined;
  casting.watch({ picture: (_page, jpeg) => (last = jpeg) });
  casting.show(new Set([WebContents.fromId(window.webContents.id)!]));
  // Black gives 0, while a missing picture gives -1, so this waits for a first picture.
  await expect.poll(() => count(last)).toBe(0);
  for (const goal of [100, 200]) {
    // Not awaited, because the page must go on painting while this process is blocked. It paints
    // 60 steps, from 41 to 100 and then from 141 to 200.
    void window.webContents.executeJavaScript(`new Promise(done => {
      let step = ${goal - 60};
      const paint = () => {
        document.body.style.background = 'rgb(0,' + ++step + ',0)';
        if (step < ${goal}) requestAnimationFrame(paint);
        else done();
      };
      paint();
    })`);
    await new Promise(done => setTimeout(done, 100));
    // Blocks the event loop for 1.5 seconds. At 60 frames a second the painting ends after about
    // one, so the last frame falls into the blocked time and no later change would bring a newer
    // picture.
    for (const end = Date.now() + 1500; Date.now() < end; ); // busy
    // JPEG is lossy, so the green value may be off by up to 2.
    await expect.poll(() => Math.abs(count(last) - goal)).toBeLessThan(3);
  }
  casting.show(new Set());
  window.destroy();
});

test('the desktop follows the size of the tab, and its windows stay visible', async () => {
  const { window } = await open('', { x: 20, y: 20, width: 1400, height: 800 });
  await person.setViewportSize({ width: 1300, height: 750 });
  // The tray strip takes 40 of the 750 pixels. The window is larger than the remaining 1300 by 710
  // in both directions, so it is moved to the corner and shrunk to fit.
  await expect.poll(() => window.getBounds()).toEqual({ x: 0, y: 0, width: 1300, height: 710 });
  await person.setViewportSize({ width: 1440, height: 900 });
  // The earlier bounds fit again, since 20 + 1400 is within 1440 and 20 + 800 within 860, and they
  // are restored.
  await expect.poll(() => window.getBounds()).toEqual({ x: 20, y: 20, width: 1400, height: 800 });
  window.destroy();
});
