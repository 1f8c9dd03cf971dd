import { existsSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { DownloadItem, WebContents } from 'electron';
import type { BrowserSession, DownloadTaker } from '../../browser';
import { waitMs } from '../waitTimes';
import type { DownloadOutcome } from './artifacts';
import { renamedDownloadFileName } from './fileNames';

/** What the user reads about a download that has not been completed. */
export const downloadErrors: Record<string, string> = {
  'not-started': '点击后没有开始下载',
  timeout: '下载没有在限定时间内完成',
  cancelled: '下载被取消了',
  interrupted: '下载中断了，可能是网络不稳定或磁盘已满',
  skipped: '同名文件已存在，已按设置跳过',
};

interface DownloadPlace {
  directory: string;
  fileName: string;
  /** `overwrite`, `skip`, or anything else for a free name. */
  collision?: string;
}

/** Downloads that no step waited for, which a click has started. */
export interface KeptDownloads {
  /** Whether one has begun since the last `finish`. */
  readonly hasBegun: boolean;
  /** The outcomes since the last call, once all of them have ended. */
  finish(): Promise<DownloadOutcome[]>;
  dispose(): void;
}

/** Assigns names and folders to the downloads of runs. */
export function createDownloads({ takeDownloads }: Pick<BrowserSession, 'takeDownloads'>) {
  /** Two runs may save the same name at the same time, before either file exists. */
  const reserved = new Set<string>();
  /** A step that waits for a download comes before the run that keeps all others. */
  const [waiting, keeping] = [new Set<DownloadTaker>(), new Set<DownloadTaker>()];
  let stopTaking: (() => void) | undefined;
  function offer(to: Set<DownloadTaker>, take: DownloadTaker) {
    to.add(take);
    stopTaking ??= takeDownloads((item, page) => [...waiting, ...keeping].some(one => one(item, page)));
    return () => {
      to.delete(take);
      if (waiting.size + keeping.size > 0) return;
      stopTaking?.();
      stopTaking = undefined;
    };
  }

  /** Empty if the name is taken and the collision policy is to skip. */
  function availableDownloadPath(directory: string, fileName: string, collision?: string): string {
    const isFree = (path: string) => !existsSync(path) && !reserved.has(path);
    const wanted = join(directory, basename(fileName) || 'download');
    if (collision === 'overwrite' || isFree(wanted)) return wanted;
    if (collision === 'skip') return '';
    const { name, ext } = parse(wanted);
    for (let number = 1; number <= 9999; number++) {
      const path = join(directory, `${name} (${number})${ext}`);
      if (isFree(path)) return path;
    }
    return '';
  }

  /** Saves a download in the given place, and reports its end. */
  function save(item: DownloadItem, { directory, fileName: configured, collision }: DownloadPlace, timeoutMs: number) {
    return new Promise<DownloadOutcome>(settle => {
      const offered = item.getFilename();
      const url = item.getURL();
      const fileName = renamedDownloadFileName(configured, offered);
      const path = availableDownloadPath(directory, fileName, collision);
      if (!path) {
        item.cancel();
        return settle({ state: 'skipped', path: '', fileName, url });
      }
      reserved.add(path);
      item.setSavePath(path);
      const endTimer = setTimeout(() => settle({ state: 'timeout', path, fileName: offered }), timeoutMs);
      item.once('done', (_event, state) => {
        clearTimeout(endTimer);
        reserved.delete(path);
        settle({ state, path, fileName: offered, url });
      });
    });
  }

  return {
    /** Saves what these pages download without a step that waits for it: nobody may be there to answer the system's dialog. */
    keepOthers(isOfRun: (page: WebContents) => boolean, directory: string): KeptDownloads {
      let begun: Promise<DownloadOutcome>[] = [];
      const dispose = offer(keeping, (item, page) => {
        if (!isOfRun(page)) return false;
        begun.push(save(item, { directory, fileName: '' }, waitMs.transfer));
        return true;
      });
      return {
        get hasBegun() {
          return begun.length > 0;
        },
        async finish() {
          const ending = begun;
          begun = [];
          return Promise.all(ending);
        },
        dispose,
      };
    },

    /** Takes the next download that this page starts. `end` stops waiting for one. */
    observeNextDownload(page: WebContents, timeoutMs: number, place: DownloadPlace) {
      let hasBegun = false;
      let end = () => {};
      const outcome = new Promise<DownloadOutcome>(settle => {
        const stopListening = offer(waiting, (item, from) => {
          if (from !== page) return false;
          hasBegun = true;
          stopListening();
          void save(item, place, timeoutMs).then(settle);
          return true;
        });
        end = () => {
          stopListening();
          if (!hasBegun) settle({ state: 'not-started' });
        };
      });
      return { outcome, end, hasBegun: () => hasBegun };
    },
  };
}
export type Downloads = ReturnType<typeof createDownloads>;
