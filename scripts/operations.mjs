// Lists the client operations that the development server doesn't implement yet.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from './build.mjs';
import { root } from './setup.mjs';

await build({ ui: false });
const data = mkdtempSync(join(tmpdir(), 'operations-'));
/**
 * The server gets an empty temporary data folder, and its output goes straight to this terminal.
 */
const { status } = spawnSync(process.execPath, [join(root, 'build/standins/server.js'), '--missing', '--data', data], { stdio: 'inherit' });
rmSync(data, { recursive: true, force: true });
// `status` is null if the server was ended by a signal or couldn't start; that counts as failure.
process.exit(status ?? 1);
