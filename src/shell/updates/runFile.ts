import { execFile, spawn } from 'node:child_process';

/** Runs a system tool to completion and returns its output; rejects if it fails. */
export function runFile(command: string, args: string[], env?: NodeJS.ProcessEnv): Promise<string> {
  return new Promise((done, fail) => {
    execFile(command, args, { env, maxBuffer: 1024 * 1024, windowsHide: true }, (error, stdout) => (error ? fail(error) : done(stdout)));
  });
}

/** Starts a program that outlives this one. Resolves once it runs. */
export function startDetached(command: string, args: string[], env?: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((done, fail) => {
    const child = spawn(command, args, { env, detached: true, stdio: 'ignore' });
    child.once('error', fail);
    child.once('spawn', () => {
      child.unref();
      done();
    });
  });
}
export type StartDetached = typeof startDetached;

// This variable makes the application's executable run a script instead of the application.
const plainScript = 'ELECTRON_RUN_AS_NODE';
export const scriptEnvironment = (): NodeJS.ProcessEnv => ({ ...process.env, [plainScript]: '1' });
export function applicationEnvironment(): NodeJS.ProcessEnv {
  const { [plainScript]: _, ...env } = process.env;
  return env;
}
