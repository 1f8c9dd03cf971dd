import { existsSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { WebContents } from 'electron';
import type { BrowserSession } from '../../browser';
import type { DownloadOutcome } from '../records/artifacts';
import { renamedDownloadFileName } from '../records/fileNames';

const longestStartMs = 15_000;

interface DownloadPlace {
  directory: string;
  fileName: string;
  /** `overwrite`, `skip`, or anything else for a free name. */
  collision?: string;
}

/** Assigns names and folders to the downloads that steps wait for. */
export function createDownloads({ takeDownloads }: Pick<BrowserSession, 'takeDownloads'>) {
  /** Two runs may save the same name at the same time, before either file exists. */
  const reserved = new Set<string>();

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

  return {
    /** Takes the next download that this page starts. `end` stops waiting if none has started. */
    observeNextDownload(page: WebContents, timeoutMs: number, { directory, fileName: configured, collision }: DownloadPlace) {
      let end = () => {};
      const outcome = new Promise<DownloadOutcome>(settle => {
        let stopListening = () => {};
        const notStarted = () => {
          end();
          settle({ state: 'not-started' });
        };
        const startTimer = setTimeout(notStarted, Math.min(timeoutMs, longestStartMs));
        end = () => {
          clearTimeout(startTimer);
          stopListening();
        };
        stopListening = takeDownloads((item, from) => {
          if (from !== page) return false;
          end();
          const offered = item.getFilename();
          const url = item.getURL();
          const fileName = renamedDownloadFileName(configured, offered);
          const path = availableDownloadPath(directory, fileName, collision);
          if (!path) {
            item.cancel();
            settle({ state: 'skipped', path: '', fileName, url });
            return true;
          }
          reserved.add(path);
          item.setSavePath(path);
          const endTimer = setTimeout(() => settle({ state: 'timeout', path, fileName: offered }), timeoutMs);
          item.once('done', (_event, state) => {
            clearTimeout(endTimer);
            reserved.delete(path);
            settle({ state, path, fileName: offered, url });
          });
          return true;
        });
      });
      return { outcome, end: () => end() };
    },
  };
}
export type Downloads = ReturnType<typeof createDownloads>;
