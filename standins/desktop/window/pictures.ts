/*
 * Turns windows and the screen into images and offers them as capture sources with thumbnails. A
 * window's picture is composed by capturing each page it shows and drawing the captures over one
 * another at their places. The screen's picture is read from the real display if there is one, and
 * otherwise composed the same way for each visible window on a plain background.
 */
import type { Canvas, SKRSContext2D } from '@napi-rs/canvas';
import type { DesktopCapturerSource, SourcesOptions } from 'electron';
import { canvases } from '../system/canvases';
import { NativeImage } from '../system/nativeImage';
import { type BrowserWindow, stackedWindows } from './browserWindow';
import { realDisplay, screenSize } from './display';
import { surfacesOf } from './surfaces';

async function paint(paper: SKRSContext2D, window: BrowserWindow, left: number, top: number) {
  const surfaces = surfacesOf(window);
  // The captures run together but keep the order of the surfaces, lowest first. A failed one
  // becomes undefined and is left out instead of spoiling the whole picture.
  const pictures = await Promise.all(surfaces.map(({ page }) => page.capturePage().catch(() => undefined)));
  for (const [at, { bounds, radius }] of surfaces.entries()) {
    const picture = pictures[at];
    if (!picture || picture.isEmpty()) continue;
    // The rounded clip must be undone after each surface, or the next one would be cut to the
    // overlap of both.
    paper.save();
    paper.beginPath();
    paper.roundRect(left + bounds.x, top + bounds.y, bounds.width, bounds.height, radius);
    paper.clip();
    paper.drawImage(picture.toCanvas()!, left + bounds.x, top + bounds.y);
    paper.restore();
  }
}

/** A window's content as the user sees it. */
export async function windowPicture(window: BrowserWindow): Promise<NativeImage> {
  const { width, height } = window.getContentBounds();
  const canvas = canvases().createCanvas(width, height);
  await paint(canvas.getContext('2d'), window, 0, 0);
  return NativeImage.of(canvas);
}

/** The real display, or the drawn desktop with its windows. */
async function screenPicture(): Promise<NativeImage> {
  if (realDisplay) {
    const { width, height, image } = realDisplay.screen.capture();
    return NativeImage.of(fromBgra(width, height, image));
  }
  const { width, height } = screenSize();
  const canvas = canvases().createCanvas(width, height);
  const paper = canvas.getContext('2d');
  paper.fillStyle = '#3b4252';
  paper.fillRect(0, 0, width, height);
  // Windows are painted one after another, each awaited, so that a later one in the stack covers
  // an earlier one.
  for (const window of stackedWindows()) {
    if (!window.isVisible()) continue;
    const { x, y } = window.getContentBounds();
    await paint(paper, window, x, y);
  }
  return NativeImage.of(canvas);
}

/**
 * Swaps the first and third byte of each pixel, since the canvas expects red first, and makes
 * every pixel opaque whatever its fourth byte holds.
 */
function fromBgra(width: number, height: number, pixels: Buffer): Canvas {
  const canvas = canvases().createCanvas(width, height);
  const paper = canvas.getContext('2d');
  const data = paper.createImageData(width, height);
  for (let at = 0; at < pixels.length; at += 4) {
    data.data[at] = pixels[at + 2];
    data.data[at + 1] = pixels[at + 1];
    data.data[at + 2] = pixels[at];
    data.data[at + 3] = 255;
  }
  paper.putImageData(data, 0, 0);
  return canvas;
}

export const desktopCapturer = {
  async getSources({ types, thumbnailSize = { width: 150, height: 150 } }: SourcesOptions): Promise<DesktopCapturerSource[]> {
    const sources: { id: string; name: string; picture: NativeImage; display_id: string }[] = [];
    if (types.includes('screen'))
      sources.push({ id: 'screen:1:0', name: 'Entire screen', picture: await screenPicture(), display_id: '1' });
    if (types.includes('window'))
      for (const window of stackedWindows().filter(window => window.isVisible()))
        sources.push({ id: `window:${window.id}:0`, name: window.getTitle(), picture: await windowPicture(window), display_id: '' });
    return sources.map(({ picture, ...source }) => {
      const { width, height } = picture.getSize();
      // The smaller ratio keeps the proportions, and the 1 prevents enlarging. A 1440 by 900
      // picture for a 150 by 150 thumbnail gives about 0.104, hence 150 by 93.75.
      const scale = Math.min(thumbnailSize.width / width, thumbnailSize.height / height, 1);
      const thumbnail = scale < 1 ? picture.resize({ width: width * scale, height: height * scale }) : picture;
      return { ...source, thumbnail, appIcon: null } as unknown as DesktopCapturerSource;
    });
  },
};
