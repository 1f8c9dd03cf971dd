/*
 * Starts a development server and the application under `floodedApp.cjs`, which does the measuring
 * and prints one line of JSON, and turns that line into a report. Server data, application data
 * and the engine's project share one temporary folder, which is deleted only after both programs
 * have stopped.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startApplication, startDevelopmentServer } from '../programs.mjs';
import { root } from '../setup.mjs';

export const title = 'How long the main process is busy without a break while an engine writes 20 MB of output';

/** Measured inside the application's main process, by `floodedApp.cjs`. */
export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-engine-'));
  const server = await startDevelopmentServer({ data: join(folder, 'server'), env: process.env });
  const env = {
    ...process.env,
    QIWU_API_DEV: server.origin,
    QIWU_APP_DEV_URL: server.origin,
    BENCH_MAIN: join(root, 'build/main.js'),
    BENCH_PROJECT: folder,
  };
  const program = startApplication({ data: join(folder, 'application'), env, main: join(root, 'scripts/bench/floodedApp.cjs') });
  try {
    // The first element is the whole match; the group after it is the JSON with the `idle` and
    // `flood` results.
    const [, result] = await program.untilLine(/^Longest blocks: (.*)$/m);
    const { idle, flood } = JSON.parse(result);
    // Exactly 50 ms still meets the aim.
    const missed = flood.longestMs > 50 ? ', MISSED' : '';
    return [
      `at most ${flood.longestMs.toFixed(0)} ms, within ${(flood.ms / 1000).toFixed(1)} s (aim: at most 50 ms${missed})`,
      `without output: at most ${idle.longestMs.toFixed(0)} ms, which is due to other programs`,
    ];
  } finally {
    await program.stop();
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
