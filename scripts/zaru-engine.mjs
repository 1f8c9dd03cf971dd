/*
 * Runs the `zaru-engine` command of `packaging.mjs` with the command line's arguments.
 */
import { runCommand } from './packaging.mjs';

await runCommand('zaru-engine', process.argv.slice(2));
