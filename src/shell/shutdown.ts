import { app, dialog } from 'electron';
import { afterPictures } from '../pagePicture';
import type { Log } from './log';

type Stop = [what: string, stop: () => unknown];

/** Every way in which the application ends. */
export function createShutdown(log: Log) {
  let quitting = false;
  let stops: Stop[] = [];
  /** Returns false if the user is asked first whether running work and edits may be given up; `quit` then starts again. */
  let mayQuit = (_quit: () => void) => true;

  /** Runs the stops without waiting for them. Called before every exit. */
  function stopEverything() {
    quitting = true;
    for (const [what, stop] of stops.splice(0)) {
      try {
        Promise.resolve(stop()).catch(error => log('error', `${what}没有正常停止：${error.message}`));
      } catch (error) {
        log('error', `${what}没有正常停止：${(error as Error).message}`);
      }
    }
  }

  return {
    isQuitting: () => quitting,
    /** What was started, in the order in which it stops, and who is asked before. */
    prepare(given: { mayQuit: typeof mayQuit; stops: Stop[] }) {
      ({ mayQuit, stops } = given);
    },
    handleQuit() {
      app.on('window-all-closed', () => {}); // the application keeps running in the tray
      app.on('before-quit', event => {
        if (!mayQuit(() => app.quit())) return event.preventDefault();
        stopEverything();
        // Before the windows close: a closed page may never deliver its screenshot.
        if (afterPictures(() => app.quit())) event.preventDefault();
      });
    },
    restart: function restart() {
      if (!mayQuit(restart)) return;
      app.relaunch();
      stopEverything();
      if (!afterPictures(() => app.exit(0))) app.exit(0);
    },
    /** Exits after a failed start-up, which would otherwise leave a process without a window. */
    giveUp(error: Error) {
      log('error', `启动失败：${error?.stack ?? error}`);
      stopEverything();
      dialog.showErrorBox('栖梧AI 无法启动', String(error?.message ?? error));
      app.exit(1);
    },
  };
}
