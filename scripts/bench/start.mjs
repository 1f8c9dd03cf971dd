import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startApplication, startDevelopmentServer } from '../programs.mjs';
import { root } from '../setup.mjs';

export const title = 'Start to usable window, and memory of the main process';
const rounds = 3;

/** Compares with an empty page in the same runtime. */
export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-start-'));
  const server = await startDevelopmentServer({ data: join(folder, 'server'), env: process.env });
  // Load the product UI from files, as in production; a development address would also open the developer tools.
  const env = { ...process.env, QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: '' };
  /** @type {Record<string, { ms: number, mb: number }[]>} */
  const results = { empty: [], application: [] };
  try {
    for (let round = 0; round < rounds; round++) {
      results.empty.push(await start({ data: join(folder, `empty-${round}`), env, main: join(root, 'scripts/bench/emptyApp.cjs') }));
      results.application.push(await start({ data: join(folder, `application-${round}`), env }));
    }
  } finally {
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
  }
  const middle = (name, value) => results[name].map(result => result[value]).sort((a, b) => a - b)[Math.floor(rounds / 2)];
  const [emptyMs, ms] = [middle('empty', 'ms'), middle('application', 'ms')];
  const [emptyMb, mb] = [middle('empty', 'mb'), middle('application', 'mb')];
  return [
    `empty page ${(emptyMs / 1000).toFixed(1)} s, application ${(ms / 1000).toFixed(1)} s: ${(ms / emptyMs).toFixed(2)} times (aim: below 2)`,
    `empty process ${emptyMb} MB, application ${mb} MB: ${mb - emptyMb} MB more (aim: at most 80)`,
  ];
}

async function start(options) {
  const started = Date.now();
  const program = startApplication(options);
  try {
    await program.usable;
    return { ms: Date.now() - started, mb: residentMb(program.child.pid) };
  } finally {
    await program.stop();
  }
}

function residentMb(pid) {
  const kilobytes =
    process.platform === 'linux'
      ? /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]
      : execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' });
  return Math.round(Number(kilobytes) / 1024);
}
