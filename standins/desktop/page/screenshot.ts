import { setTimeout as sleep } from 'node:timers/promises';
import type { Rectangle } from 'electron';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import { NativeImage } from '../system/nativeImage';
import type { WebContents } from './webContents';

const maxAttempts = 50;
const retryMs = 100;

/** Captures the page, or its next document if it navigates meanwhile. The image is empty if no document stays long enough. */
export async function takeScreenshot(page: WebContents, area?: Rectangle): Promise<NativeImage> {
  const session = await page.opened();
  for (let attempt = 0; attempt < maxAttempts; attempt++) {
    const data = await captureDocument(session, area);
    if (data !== undefined) return new NativeImage(Buffer.from(data, 'base64'));
    await sleep(retryMs);
  }
  return new NativeImage();
}

/**
 * Returns undefined if the document is being replaced. Chromium refuses the command while a navigation commits, and never responds to
 * one that was still waiting for the old document to paint.
 */
function captureDocument(session: DevtoolsSession, area?: Rectangle): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const onNavigated = ({ frame }: Protocol.Page.frameNavigatedPayload) => {
      if (!frame.parentId) end(() => resolve(undefined));
    };
    const onCrashed = () => end(() => reject(new Error('The page crashed while it was being captured')));
    function end(settle: () => void) {
      session.off('Page.frameNavigated', onNavigated).off('Inspector.targetCrashed', onCrashed);
      settle();
    }
    session.on('Page.frameNavigated', onNavigated).on('Inspector.targetCrashed', onCrashed);
    session.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true, ...(area && { clip: { ...area, scale: 1 } }) }).then(
      ({ data }) => end(() => resolve(data)),
      (error: Error) => end(() => (error.message.includes('Not attached to an active page') ? resolve(undefined) : reject(error))),
    );
  });
}
