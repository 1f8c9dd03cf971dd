import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

/** Removes a folder into which programs that are just ending may still write for a moment. */
export async function removeFolder(folder: string) {
  for (let tries = 1; ; tries++)
    try {
      return rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      if (tries === 150) throw error;
      await wait(100);
    }
}
