import { setTimeout as wait } from 'node:timers/promises';
import { BrowserWindow, type WebContents, type WebContentsView } from 'electron';
import { pictureOf } from '../../pagePicture';
import { withDebugger } from '../../withDebugger';
import { withTimeout } from '../../withTimeout';

export interface CaptureSize {
  width?: number;
  height?: number;
  mobile?: boolean;
  fullPage?: boolean;
}

/** Time for a page's scripts to redo its layout after a resize. */
const layOutMs = 300;
const maxPageHeight = 16_000;

const probe = { tries: 3, limitMs: 500, pauseMs: 100 };

interface Picture {
  png: Buffer;
  width: number;
  height: number;
}

/** Takes a screenshot of a page, optionally as it would look at another window size. The page's own size is restored afterwards. */
export async function capturePage(contents: WebContents, size: CaptureSize): Promise<Picture> {
  const canDraw = (!hasOwnSize(size) || isOnScreen(contents)) && (await isDrawn(contents));
  return canDraw ? takePicture(contents, size) : onOffscreenCopy(contents, copy => takePicture(copy, size));
}

const hasOwnSize = ({ width, height, fullPage }: CaptureSize) => Boolean(width || height || fullPage);

/** Only a page on the screen is drawn at another size. */
const isOnScreen = (contents: WebContents) =>
  BrowserWindow.getAllWindows().some(
    window =>
      window.isVisible() &&
      !window.isMinimized() &&
      (window.webContents === contents || window.contentView.children.some(view => (view as WebContentsView).webContents === contents)),
  );

/** The runtime draws no page that was loaded while its window was minimised, hidden or covered. One that has just been shown needs a moment. */
async function isDrawn(contents: WebContents): Promise<boolean> {
  for (let tries = 0; tries < probe.tries; tries++) {
    if (tries > 0) await wait(probe.pauseMs);
    const picture = await withTimeout(pictureOf(contents), probe.limitMs).catch(() => undefined);
    if (picture && !picture.isEmpty()) return true;
  }
  return false;
}

/** Opens the page's address, with its sign-in, in a window that is drawn without being shown. */
async function onOffscreenCopy<Result>(contents: WebContents, work: (copy: WebContents) => Promise<Result>): Promise<Result> {
  const { cssLayoutViewport: shown } = await withDebugger(contents, protocol => protocol.sendCommand('Page.getLayoutMetrics'));
  const window = new BrowserWindow({
    width: shown.clientWidth,
    height: shown.clientHeight,
    useContentSize: true,
    frame: false,
    show: false,
    webPreferences: { session: contents.session, offscreen: true, contextIsolation: true, sandbox: true, nodeIntegration: false },
  });
  try {
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    await window.loadURL(contents.getURL());
    await wait(layOutMs);
    return await work(window.webContents);
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}

async function takePicture(contents: WebContents, size: CaptureSize): Promise<Picture> {
  if (!hasOwnSize(size)) {
    const picture = await pictureOf(contents);
    if (picture.isEmpty()) throw new Error('预览页面没有画面，请打开当前应用预览后重试');
    return { png: picture.toPNG(), ...picture.getSize() };
  }
  return withDebugger(contents, async protocol => {
    try {
      const shown = (await protocol.sendCommand('Page.getLayoutMetrics')).cssLayoutViewport;
      const width = size.width ?? shown.clientWidth;
      const height = size.height ?? shown.clientHeight;
      const metrics = { width, height, deviceScaleFactor: 1, mobile: size.mobile === true };
      await protocol.sendCommand('Emulation.setDeviceMetricsOverride', metrics);
      await wait(layOutMs);
      const { cssContentSize, cssLayoutViewport } = await protocol.sendCommand('Page.getLayoutMetrics');
      // A phone lays out a non-mobile page wider than its screen and scales it down.
      const laidOut = size.mobile ? cssLayoutViewport.clientWidth : width;
      const scale = width / laidOut;
      const whole = size.fullPage ? Math.min(maxPageHeight, Math.max(height, Math.ceil(cssContentSize.height * scale))) : height;
      const { data } = await protocol.sendCommand('Page.captureScreenshot', {
        format: 'png',
        ...(size.fullPage && { captureBeyondViewport: true, clip: { x: 0, y: 0, width: laidOut, height: whole / scale, scale } }),
      });
      return { png: Buffer.from(data, 'base64'), width, height: whole };
    } finally {
      if (!contents.isDestroyed()) await protocol.sendCommand('Emulation.clearDeviceMetricsOverride').catch(() => {}); // closed meanwhile
    }
  });
}
