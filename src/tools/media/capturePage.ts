import { setTimeout as wait } from 'node:timers/promises';
import type { WebContents } from 'electron';

export interface CaptureSize {
  width?: number;
  height?: number;
  mobile?: boolean;
  fullPage?: boolean;
}

/** Time for a page's scripts to redo its layout after a resize. */
const layOutMs = 300;
const longestPage = 16_000;

/** Takes a screenshot of a page, optionally as it would look at another window size. The page's own size is restored afterwards. */
export async function capturePage(contents: WebContents, size: CaptureSize): Promise<{ png: Buffer; width: number; height: number }> {
  if (!size.width && !size.height && !size.fullPage) {
    const picture = await contents.capturePage();
    if (picture.isEmpty()) throw new Error('预览页面没有画面，请打开当前应用预览后重试');
    return { png: picture.toPNG(), ...picture.getSize() };
  }
  const { debugger: protocol } = contents;
  const isOurs = !protocol.isAttached();
  if (isOurs) protocol.attach('1.3');
  try {
    const shown = (await protocol.sendCommand('Page.getLayoutMetrics')).cssLayoutViewport;
    const width = size.width ?? shown.clientWidth;
    const height = size.height ?? shown.clientHeight;
    await protocol.sendCommand('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: size.mobile === true });
    await wait(layOutMs);
    const { cssContentSize, cssLayoutViewport } = await protocol.sendCommand('Page.getLayoutMetrics');
    // A phone lays out a non-mobile page wider than its screen and scales it down.
    const laidOut = size.mobile ? cssLayoutViewport.clientWidth : width;
    const scale = width / laidOut;
    const whole = size.fullPage ? Math.min(longestPage, Math.max(height, Math.ceil(cssContentSize.height * scale))) : height;
    const { data } = await protocol.sendCommand('Page.captureScreenshot', {
      format: 'png',
      ...(size.fullPage && { captureBeyondViewport: true, clip: { x: 0, y: 0, width: laidOut, height: whole / scale, scale } }),
    });
    return { png: Buffer.from(data, 'base64'), width, height: whole };
  } finally {
    if (!contents.isDestroyed()) {
      await protocol.sendCommand('Emulation.clearDeviceMetricsOverride').catch(() => {}); // the page was closed meanwhile
      if (isOurs && protocol.isAttached()) protocol.detach();
    }
  }
}
