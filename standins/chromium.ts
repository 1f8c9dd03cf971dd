import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** The Chromium that the stand-ins and the tests use: `QIWU_CHROMIUM`, else the first one found on PATH. */
export function findChromium(): string {
  const set = process.env.QIWU_CHROMIUM;
  if (set) return set;
  for (const folder of (process.env.PATH ?? '').split(delimiter))
    for (const name of ['chromium', 'chromium-browser', 'google-chrome']) {
      const path = join(folder, name);
      try {
        accessSync(path, constants.X_OK);
        return path;
      } catch {
        // not in this folder
      }
    }
  throw new Error('Chromium was not found. Install it, or set QIWU_CHROMIUM to its path.');
}
