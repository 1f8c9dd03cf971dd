/*
 * Installs the application into a temporary folder, starts it and an empty window in turns, and
 * compares the medians of the time until each is usable and of the main process's memory. Each
 * start runs `watchedStart.cjs`, which is told through `BENCH_` variables what to load and which
 * elements to wait for. Both programs keep their data folders between starts, so one uncounted
 * start of each comes first.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildForServer } from '../build.mjs';
import { startApplication, startDevelopmentServer } from '../programs.mjs';
import { root } from '../setup.mjs';

export const title = 'From the start of the process to a usable chat, for a user who is still signed in';
const rounds = 9;
const patienceMs = 120_000;

/** Compared with an empty window on the same desktop. Both are timed by `watchedStart.cjs`, in turns, and keep their profiles. */
export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-start-'));
  const server = await startDevelopmentServer({ data: join(folder, 'server'), env: process.env });
  try {
    const env = { ...process.env, QIWU_API_DEV: server.origin, QIWU_APP_DEV: '', QIWU_APP_DEV_URL: '' };
    const empty = { data: join(folder, 'empty'), env, main: join(root, 'scripts/bench/emptyApp.cjs'), loads: 1, selectors: ['body'] };
    const chat = {
      data: join(folder, 'chat'),
      env,
      main: await install(join(folder, 'application'), server.origin),
      loads: 2, // the main window reloads its page once
      selectors: ['[data-conversation-composer] textarea:enabled', '[data-chat-session-row]'],
    };
    // Not counted: these create the profiles. The development server accepts this token as its company's owner.
    await start(empty);
    // Only this start gets the token; the counted ones find the user signed in through the profile
    // it leaves behind.
    await start({ ...chat, token: 'development-sign-in' });
    const emptyStarts = [];
    const chatStarts = [];
    // Taking turns spreads a change in the machine's load over both programs.
    for (let round = 0; round < rounds; round++) {
      emptyStarts.push(await start(empty));
      chatStarts.push(await start(chat));
    }
    return report(summarize(emptyStarts), summarize(chatStarts));
  } finally {
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The application as a package holds it: minified, without source maps, its UI in files that know the server. Returns its main script. */
async function install(folder, origin) {
  await buildForServer(origin, join(folder, 'build'));
  rmSync(join(folder, 'build/main.js.map'));
  for (const name of ['package.json', 'assets', 'resources']) cpSync(join(root, name), join(folder, name), { recursive: true });
  // A link spares copying the modules. The type matters only on Windows, where a junction needs no
  // special rights.
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction');
  return join(folder, 'build/main.js');
}

async function start({ data, env, main, loads, selectors, token = '' }) {
  const watched = { BENCH_MAIN: main, BENCH_LOADS: String(loads), BENCH_SELECTORS: JSON.stringify(selectors), BENCH_TOKEN: token };
  const started = performance.now();
  // The watched variables come last and so win over inherited ones of the same name.
  const program = startApplication({ data, env: { ...env, ...watched }, main: join(root, 'scripts/bench/watchedStart.cjs') });
  // Stops a program that never becomes usable, so the benchmark doesn't hang on it.
  const giveUp = setTimeout(program.stop, patienceMs);
  try {
    await program.untilLine(/^The window is usable$/m);
    // The memory is read while the process still runs, before `finally` stops it.
    return { ms: performance.now() - started, mb: residentMb(program.child.pid) };
  } finally {
    clearTimeout(giveUp);
    await program.stop();
  }
}

function summarize(starts) {
  const sorted = name => starts.map(result => Math.round(result[name])).sort((a, b) => a - b);
  const middle = Math.floor(starts.length / 2);
  const times = sorted('ms');
  // Nine starts put the median at index 4. Time and memory are sorted separately, so the two
  // medians may come from different starts.
  return { ms: times[middle], range: `${times[0]} to ${times.at(-1)}`, mb: sorted('mb')[middle] };
}

function report(empty, chat) {
  // Uses the rounded medians: 900 ms against 500 ms gives 1.80, which misses the aim.
  const ratio = chat.ms / empty.ms;
  return [
    `medians of ${rounds} starts: empty window ${empty.ms} ms (${empty.range}), usable chat ${chat.ms} ms (${chat.range})`,
    `${ratio.toFixed(2)} times (aim: at most 1.5${ratio > 1.5 ? ', MISSED' : ''})`,
    `main process: empty ${empty.mb} MB, application ${chat.mb} MB: ${chat.mb - empty.mb} MB more (aim: at most 80)`,
  ];
}

function residentMb(pid) {
  // Both sources give kilobytes, so 204800 becomes 200 MB. Linux has the figure in `/proc`;
  // elsewhere `ps` prints it without a heading.
  const kilobytes =
    process.platform === 'linux'
      ? /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]
      : execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' });
  return Math.round(Number(kilobytes) / 1024);
}
