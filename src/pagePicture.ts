import type { NativeImage, Rectangle, WebContents } from 'electron';

const underWay = new Set<Promise<unknown>>();
let isExiting = false;
/** Open pages deliver their screenshots well within this time, also on a busy computer. */
const deliveryMs = 2_000;

/** Takes a screenshot of a page. The runtime crashes if it exits before one is delivered, so there are none during the exit. */
export async function pictureOf(page: Pick<WebContents, 'capturePage'>, area?: Rectangle): Promise<NativeImage> {
  if (isExiting) throw new Error('应用正在退出');
  const picture = page.capturePage(area);
  underWay.add(picture);
  try {
    return await picture;
  } finally {
    underWay.delete(picture);
  }
}

/** Refuses new screenshots, and calls `exit` when those under way are delivered. Returns false, without a call, if there are none. */
export function afterPictures(exit: () => void): boolean {
  isExiting = true;
  if (underWay.size === 0) return false;
  const limit = new Promise(done => setTimeout(done, deliveryMs));
  void Promise.race([Promise.allSettled(underWay), limit]).then(() => {
    underWay.clear();
    exit();
  });
  return true;
}
