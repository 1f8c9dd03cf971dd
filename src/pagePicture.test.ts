/*
 * Shows that an exit is held back until a running screenshot is delivered, while new ones are
 * refused.
 */
import { expect, test, vi } from 'vitest';
import { afterPictures, pictureOf } from './pagePicture';

test('an exit waits for the screenshot under way, and none is taken any more', async () => {
  let deliver!: (image: Electron.NativeImage) => void;
  const page = { capturePage: vi.fn(() => new Promise<Electron.NativeImage>(done => (deliver = done))) };
  const exit = vi.fn();
  // Not awaited: the call registers its picture before it first waits, so `afterPictures` already
  // finds one under way.
  const picture = pictureOf(page);
  expect(afterPictures(exit)).toBe(true);
  await expect(pictureOf(page)).rejects.toThrow('应用正在退出');
  expect(page.capturePage).toHaveBeenCalledOnce();
  expect(exit).not.toHaveBeenCalled();

  deliver({} as Electron.NativeImage);
  await picture;
  await expect.poll(() => exit).toHaveBeenCalledOnce();
  expect(afterPictures(exit)).toBe(false);
});
