/*
 * Checks that casting a page ends with a picture of its final state, even if the main process
 * couldn't handle events while the page was painting. The page encodes its progress in the green
 * of its background, which is read back from the latest JPEG.
 */
import { BrowserWindow } from 'electron';
import { expect, test } from 'vitest';
import { Casting } from './casting';
import { nativeImage } from './nativeImage';
import { WebContents } from './webContents';

/** The green of the picture's first pixel: the page counts in it. */
const count = (jpeg?: Buffer) => (jpeg ? nativeImage.createFromBuffer(jpeg).crop({ x: 5, y: 5, width: 1, height: 1 }).toBitmap()[1] : -1);

test('the last picture shows the last state, also when the main process was busy meanwhile', async () => {
  const window = new BrowserWindow({ width: 300, height: 200, frame: false });
  await window.loadURL('data:text/html,<body style="background:rgb(0,0,0)">');
  const casting = new Casting();
  let last: Buffer | undefined;
  casting.watch({ picture: (_page, jpeg) => (last = jpeg) });
  casting.show(new Set([WebContents.fromId(window.webContents.id)!]));
  await expect.poll(() => count(last)).toBe(0);
  // The first round paints greens 41 to 100, the second 141 to 200, one per frame.
  for (const goal of [100, 200]) {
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
    // Blocks the event loop for 1.5 seconds, so pictures sent meanwhile have to wait.
    for (const end = Date.now() + 1500; Date.now() < end; ); // busy
    // JPEG is lossy, so a difference below 3 is accepted.
    await expect.poll(() => Math.abs(count(last) - goal), { timeout: 5000 }).toBeLessThan(3);
  }
  casting.show(new Set());
  window.destroy();
});
