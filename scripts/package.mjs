/*
 * Runs the `package` command with the arguments of the command line.
 */
import { runCommand } from './packaging.mjs';

await runCommand('package', process.argv.slice(2));
