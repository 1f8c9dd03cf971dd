import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../root';

const electron = JSON.parse(readFileSync(join(root, 'node_modules/electron/package.json'), 'utf8')) as { version: string };

/** `process.versions` as the application sees it; Chromium's own is known once one has started. */
export const versions: Record<string, string | undefined> = { ...process.versions, electron: electron.version, chrome: undefined };
