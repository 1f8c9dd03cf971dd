/*
 * Runs the `set-build-env` command of `packaging.mjs` with the command line's arguments.
 */
import { runCommand } from './packaging.mjs';

await runCommand('set-build-env', process.argv.slice(2));
