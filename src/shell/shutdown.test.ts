import { app } from 'electron';
import { expect, test, vi } from 'vitest';
import { pictureOf } from '../pagePicture';
import { createShutdown } from './shutdown';

test('quitting waits for a screenshot under way while its page is still open', async () => {
  const stop = vi.fn();
  const shutdown = createShutdown(() => {});
  shutdown.prepare({ mayQuit: () => true, stops: [['服务', stop]] });
  shutdown.handleQuit();
  const quit = () => {
    const event = { preventDefault: vi.fn() };
    app.emit('before-quit', event);
    return event.preventDefault.mock.calls.length === 0;
  };
  const again = vi.spyOn(app, 'quit').mockImplementation(() => {});
  let deliver!: (image: Electron.NativeImage) => void;
  const picture = pictureOf({ capturePage: () => new Promise(done => (deliver = done)) });

  expect(quit()).toBe(false);
  expect(again).not.toHaveBeenCalled();
  deliver({} as Electron.NativeImage);
  await picture;
  await expect.poll(() => again).toHaveBeenCalledOnce();
  expect(quit()).toBe(true);
  expect(stop).toHaveBeenCalledOnce();
});
