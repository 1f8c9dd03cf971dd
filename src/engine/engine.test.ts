import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isAlive } from '../../tests/support/processes';
import { createEnv } from '../env';
import { appRoot } from '../paths';
import { createEngine, type EngineDeps, type ZaruProgressEvent, type ZaruTaskOptions } from '.';
import { zaruSessionFolder } from './zaruSessionUpdateFollower';

const token = 'device-token-that-nobody-may-see';
const noBridge = { url: '', token: '', end() {} };
let folder: string;
let server: Server;
let origin: string;
/**
 * What the engine's store reads and writes. The store looks the variable up at each call, so a
 * test may change it after `start`, as if the user had changed a setting between two tasks.
 */
let state: { security?: object; zaruSessions?: Record<string, unknown> };
const savedSession = () => state.zaruSessions?.talk as { id: string };
let logged: string[];
/**
 * Processes that tests have learned of; `afterEach` kills those still alive, so that a failed test
 * leaves none running.
 */
const leftovers: number[] = [];

// The server has no cloud skills and no model: the stand-in engine's scenes need neither.
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is read back once the server listens.
  server = createServer((_request, response) => response.writeHead(404).end()).listen(0, '127.0.0.1');
  await new Promise(resolve => server.once('listening', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'engine-test-'));
  mkdirSync(join(folder, 'tmp'));
  // Sends the temporary files of the code under test into this test's folder, where they can be
  // listed. It has to come after `mkdtempSync`, which needs the system's own temporary folder.
  vi.stubEnv('TMPDIR', join(folder, 'tmp'));
  state = {};
  logged = [];
});
afterEach(() => {
  // `splice(0)` empties the list as it is read, so the next test starts without old ids. The check
  // comes first because `process.kill` throws for a process that is gone.
  for (const pid of leftovers.splice(0)) if (isAlive(pid)) process.kill(pid, 'SIGKILL');
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Entries in `deps` replace the defaults whole, since they are spread last. The store clones in
 * both directions, as a store on disk would, so the engine can't change the saved state by keeping
 * a reference.
 */
function start(deps: Partial<EngineDeps> = {}) {
  const env = createEnv({ QIWU_API_DEV: origin });
  env.ZARU.BIN = join(appRoot, 'standins/engine/bin/zaru');
  const engine = createEngine({
    store: { getState: () => structuredClone(state), saveState: patch => Object.assign(state, structuredClone(patch)) },
    skillLibrary: { syncSkillsForUsage() {}, mcpServersForUsage: () => [] },
    bridges: { computerUse: () => noBridge, mediaCapture: () => noBridge },
    marketplacePreparation: '---\nname: marketplace-preparation\n---\n',
    log: (_level, message) => void logged.push(message),
    env,
    homeDir: folder,
    ...deps,
  });
  const events: ZaruProgressEvent[] = [];
  const options = (more: Partial<ZaruTaskOptions> = {}) => ({
    deviceToken: token,
    userDataDir: join(folder, 'data'),
    conversationId: 'talk',
    environment: { HOME: folder },
    onProgress: (event: ZaruProgressEvent) => void events.push(event),
    ...more,
  });
  // The scene's name is the task's whole text: `run('answer')` sends `zaru-scene:answer`. `more`
  // overrides single options of that task.
  return { engine, events, options, run: (scene: string, more = {}) => engine.runZaruTask(`zaru-scene:${scene}`, options(more)) };
}

/** The process ids that a scene prints. */
async function pidsOf(events: ZaruProgressEvent[]) {
  // `waitFor` repeats the callback until it stops throwing, so the exception below means "try
  // again". The scene must therefore print its ids in its first text event.
  const text = await vi.waitFor(
    () => {
      const event = events.find(each => each.stream === 'text');
      if (event?.stream !== 'text') throw new Error('not yet');
      return event.text;
    },
    { timeout: 60_000 },
  );
  // Every run of digits counts as an id: `pids 12 34` gives 12 and 34. A scene that printed other
  // numbers would put them on the list of processes to kill.
  const pids = text.match(/\d+/g)!.map(Number);
  leftovers.push(...pids);
  return pids;
}

test('a conversation continues in its session until the sandbox changes', async () => {
  const { run, engine } = start();
  // An entry that isn't an object must be replaced, not resumed and not cause a failure.
  state.zaruSessions = { talk: 'an entry of an older version' };
  expect(await run('answer')).toBe('完成');
  const first = savedSession().id;
  expect(state.zaruSessions).toEqual({ talk: { id: expect.stringMatching(/^[0-9a-f-]{36}$/), sandbox: 'qiwu-desktop' } });
  await run('answer');
  expect(state.zaruSessions?.talk).toMatchObject({ id: first });

  // Changes the sandbox from `qiwu-desktop` to `off`, so the saved session no longer matches and a
  // new id is expected.
  state.security = { allowOpenApps: true };
  await run('answer');
  expect(state.zaruSessions?.talk).toMatchObject({ sandbox: 'off' });
  expect(state.zaruSessions?.talk).not.toMatchObject({ id: first });
  engine.discardZaruSession('talk');
  expect(state.zaruSessions).toEqual({});
});

test('sub-agents that appear only in the session file are reported, up to the last moment', async () => {
  const { run, events } = start();
  await run('subagent');
  expect(events).toContainEqual(expect.objectContaining({ stream: 'subagent', action: 'spawned', description: '查资料' }));
});

test('neither the task nor a secret shows on the command line, in the log or in a file that others can read', async () => {
  const { run, events, options, engine } = start();
  const stop = new AbortController();
  const running = run('stubborn-child', { signal: stop.signal });
  // Marks the promise as handled: it may reject before the `expect` further down is attached, and
  // that would count as an unhandled rejection.
  running.catch(() => {});
  const [pid] = await pidsOf(events);
  // Read from the process file system, so this test needs Linux. It has to happen while the engine
  // is still running.
  const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
  // The run's private folder is the first entry here, as the test's temporary folder starts out
  // empty.
  const [prompt] = readdirSync(join(folder, 'tmp'));
  const promptFile = join(folder, 'tmp', prompt, 'prompt.txt');
  expect([commandLine.includes('zaru-scene'), commandLine.includes(token)]).toEqual([false, false]);
  expect(readFileSync(promptFile, 'utf8')).toBe('zaru-scene:stubborn-child');
  expect(readFileSync(join(folder, '.zaru/config.toml'), 'utf8')).toContain(token);
  // The mask keeps the permission bits of group and others: `0o600` passes with 0, while `0o644`
  // would leave `0o044`.
  for (const file of [promptFile, join(folder, '.zaru/config.toml'), join(folder, '.zaru/sandbox.toml')])
    expect(statSync(file).mode & 0o077).toBe(0);
  stop.abort();
  await expect(running).rejects.toThrow('任务已被停止');
  expect(logged.join()).not.toContain(token);
  // The folder with the prompt has to be gone by the time the caller hears of the stop.
  expect(readdirSync(join(folder, 'tmp'))).toEqual([]);
  await expect(engine.runZaruTask('x', options({ deviceToken: '' }))).rejects.toThrow('设备未绑定');
});

test.each([
  ['an engine that stops at the soft signal, but not its child', 'stubborn-child'],
  ['an engine that ignores the soft signal', 'deaf'],
])('a stop ends the whole process tree: %s', async (_behaviour, scene) => {
  // The caller hears of the stop only once the engine has ended.
  const { run, events } = start({ times: { stopGiveUpMs: 3_600_000 } });
  const stop = new AbortController();
  const running = run(scene, { signal: stop.signal });
  running.catch(() => {});
  // The ids must be known before the stop; afterwards there would be nothing to check the process
  // tree against.
  const pids = await pidsOf(events);
  stop.abort();
  await expect(running).rejects.toThrow('任务已被停止');
  // Polled, because the end of a child may show slightly later than that of the engine.
  await expect.poll(() => pids.filter(isAlive)).toEqual([]);
});

test('quitting ends every engine with its children at once', async () => {
  const { run, events, engine } = start();
  const running = run('deaf');
  running.catch(() => {});
  const pids = await pidsOf(events);
  engine.stopAllZaruProcesses();
  // The exit code is null because a signal ended the process, and the task fails without the
  // wording of a user's stop.
  await expect(running).rejects.toThrow('AI 执行引擎异常退出（null）');
  await expect.poll(() => pids.filter(isAlive)).toEqual([]);
});

// The columns are the behaviour, the scene, the shortened times, the expected result and the
// session entry. `{}` in the last one means that a session with some id must be saved, `undefined`
// that none may be. The silence of 700 ms is reported to the user as about 1 second.
test.each([
  [
    'it is silent from the start',
    'silence',
    { startupMs: 700 },
    { status: 'failed', failureCode: 'code_task_stalled', text: expect.stringContaining('连续约 1 秒无任何输出') },
    undefined,
  ],
  [
    'it falls silent while working, and its child ignores the soft signal',
    'stubborn-child',
    { silenceMs: 300 },
    {
      status: 'failed',
      failureCode: 'code_task_stalled',
      text: expect.stringContaining('超时前最后活动：模型文本输出。\n常见原因：等待某个系统权限'),
    },
    undefined,
  ],
  ['it lingers after its answer', 'linger', { finishGraceMs: 100 }, { status: 'completed', text: '完成' }, {}],
  [
    'only the session file reports the turn limit',
    'turn-limit',
    { finishGraceMs: 300 },
    { status: 'loop_limit', maxTurns: 2, text: '（本轮尚未产生最终结果）' },
    {},
  ],
  [
    'the context is full',
    'overflow',
    {},
    { status: 'completed', text: expect.stringMatching(/^写到一半\n【注意：AI 编程上下文已满/) },
    undefined,
  ],
  ['a child holds its output open', 'child-stays', {}, { status: 'completed', text: expect.stringMatching(/^pids/) }, {}],
])('an engine that misbehaves still gives a result: %s', async (_behaviour, scene, times, result, entry) => {
  // Short kill delays keep the test quick; a row's own times are spread last and win.
  const { run, events } = start({ times: { stuckKillMs: 100, guardKillMs: 100, ...times } });
  // `structuredResult` turns failures into a returned status instead of an exception. The limit of
  // 2 turns comes back in the `turn-limit` row.
  expect(await run(scene, { structuredResult: true, maxTurns: 2 })).toEqual(result);
  const pids = scene.includes('child') ? await pidsOf(events) : [];
  // In `child-stays` the child may outlive the run, which has to finish nevertheless; `afterEach`
  // then kills it, as `pidsOf` has noted its id.
  if (scene !== 'child-stays') await expect.poll(() => pids.filter(isAlive)).toEqual([]);
  expect(state.zaruSessions?.talk).toEqual(entry && expect.objectContaining({ id: expect.any(String) }));
});

test('an engine that dies halfway fails the task with its own message, and the next task starts', async () => {
  const { run } = start();
  await expect(run('death')).rejects.toThrow('AI 执行引擎异常退出（null）：engine crashed');
  // The same engine object is used again, so a crash must not leave anything that blocks the next
  // start.
  expect(await run('answer')).toBe('完成');
});

test('100,000 events pass without piling up, and none carries what the tools read or wrote', async () => {
  const { run } = start();
  setFlagsFromString('--expose-gc');
  // The flag affects contexts created after it is set, so `gc` has to be fetched from a new one.
  const collectGarbage = runInNewContext('gc') as () => void;
  let count = 0;
  let leaked = 0;
  let baseline = 0;
  let highest = 0;
  await run('flood', {
    onProgress(event: ZaruProgressEvent) {
      count++;
      if (/xxx|yyy/.test(JSON.stringify(event))) leaked++;
      // Memory is measured at every 10,000th event, because a forced collection for each one would
      // take far too long.
      if (count % 10_000 !== 0) return;
      collectGarbage();
      const used = process.memoryUsage().heapUsed;
      // The first sample, taken at event 10,000, becomes the baseline, so memory needed for
      // starting up doesn't count as growth.
      baseline ||= used;
      highest = Math.max(highest, used);
    },
  });
  expect(count).toBeGreaterThanOrEqual(100_000);
  expect(leaked).toBe(0);
  // Compares the highest sample with the first: events that were kept instead of passed on would
  // push the difference over 5 MB.
  expect(highest - baseline).toBeLessThan(5_000_000);
});

test('a session that the engine no longer knows is replaced by a new one', async () => {
  const { run } = start();
  await run('unknown-session');
  // The first run saves a session; the second tries to resume it, is told that it is unknown and
  // has to finish under another one.
  const first = state.zaruSessions?.talk;
  expect(await run('unknown-session')).toBe('完成');
  expect(state.zaruSessions?.talk).not.toEqual(first);
});

test('a resumed session that stays silent is repaired once, then replaced', async () => {
  // One budget per engine start, in order: the first run, the resumed session, the same session
  // after its repair, and the new session. The two short ones make the silent starts fail quickly.
  const startBudgets = [60_000, 500, 500, 60_000];
  const times = {
    stuckKillMs: 100,
    // Each read uses up a budget, so the test relies on the value being read exactly once per
    // start. Reading it twice would shift the order.
    get startupMs() {
      return startBudgets.shift();
    },
  };
  const { run } = start({ times });
  const cwd = join(folder, 'project');
  mkdirSync(cwd);
  const code = { usage: 'code', codeMode: 'standard', cwd, workspacePaths: [cwd] };
  await run('silent-resume', code);
  const { id } = savedSession();
  const session = zaruSessionFolder({ cwd, sessionId: id, homeDir: folder });
  // Files like those of an earlier run: the repair has to move the old events to the backup, and
  // the lock must not stay in the session's folder.
  writeFileSync(join(session, 'events.jsonl'), 'old\n');
  writeFileSync(join(session, 'events.jsonl.lock'), '');
  expect(await run('silent-resume', code)).toBe('完成');

  expect(readdirSync(session)).toEqual(['summary.json']);
  const [backup] = readdirSync(join(folder, '.zaru/backup-sessions'));
  // The backup's name starts with the session's id, followed by a number and eight hexadecimal
  // digits, so repeated repairs get different names.
  expect(backup).toMatch(new RegExp(`^${id}-auto-repair-\\d+-[0-9a-f]{8}$`));
  expect(readFileSync(join(folder, '.zaru/backup-sessions', backup, 'events.jsonl'), 'utf8')).toBe('old\n');
  // Repairing didn't help, as the resumed session stayed silent again, so the conversation must
  // now point to a new id.
  expect(state.zaruSessions?.talk).not.toMatchObject({ id });
});

test('the next task does not rewrite the engine files until the previous engine has read them', async () => {
  // Grows by one each time a task prepares the engine's files, so its length tells how many tasks
  // have done so.
  const written: string[] = [];
  const { engine, options } = start({
    skillLibrary: {
      syncSkillsForUsage: usage => void written.push(usage),
      mcpServersForUsage: () => [],
    },
  });
  const events: string[] = [];
  // Notes the count at the moment of the event. `text after 2` as the first entry would mean that
  // the second task had rewritten the files too early.
  const note = (event: ZaruProgressEvent) => void events.push(`${event.stream} after ${written.length}`);
  const code = { usage: 'code', codeMode: 'standard', cwd: folder } as const;
  const first = engine.runZaruTask('zaru-scene:answer', options({ ...code, conversationId: '', onProgress: note }));
  const second = engine.runZaruTask('zaru-scene:answer', options({ conversationId: '' }));
  const stop = new AbortController();
  // Queued behind the two others and stopped at once: a waiting task has to end without waiting
  // for its turn.
  const stoppedWhileWaiting = engine.runZaruTask('zaru-scene:answer', options({ signal: stop.signal }));
  stop.abort();
  await expect(stoppedWhileWaiting).rejects.toThrow('任务已被停止');
  await Promise.all([first, second]);
  expect(events[0]).toBe('text after 1');
  // With an empty conversation id there is nothing to continue, so no session may be saved.
  expect(state.zaruSessions).toBeUndefined();
});

test('a silent engine holds up the next task until it has ended, but not its stop', async () => {
  // The silent engine gets 500 ms, the one after it a full minute. The stopped task must not use
  // up a budget, since it never starts an engine.
  const startBudgets = [500, 60_000];
  const times = {
    stuckKillMs: 100,
    get startupMs() {
      return startBudgets.shift();
    },
  };
  const { run } = start({ times });
  const silent = run('silence', { conversationId: '', structuredResult: true });
  const stop = new AbortController();
  // The rejection is turned into its message, so that the race below compares plain values and no
  // rejection goes unhandled.
  const stopped = run('answer', { conversationId: '', signal: stop.signal }).catch(error => error.message);
  const next = run('answer');
  stop.abort();
  // The stopped task must settle first: if it had to wait for the silent engine to end, the race
  // would give that engine's result instead.
  expect(await Promise.race([silent, stopped])).toBe('任务已被停止');
  expect(await silent).toMatchObject({ status: 'failed' });
  expect(await next).toBe('完成');
});

test('a failed start reports why, leaves nothing behind and does not block the next one', async () => {
  const env = createEnv({ QIWU_API_DEV: origin });
  env.ZARU.BIN = join(folder, 'missing');
  // The engine keeps this very `env` object, which is why the new `BIN` further down takes effect
  // without another `start`.
  const { engine, options } = start({ env });
  const failure = await engine.runZaruTask('x', options()).catch(error => error);
  expect(failure.message).toBe('AI 执行引擎启动失败：找不到引擎程序，请重新安装桌面端');
  expect(failure.cause).toMatchObject({ code: 'ENOENT' });
  expect(readdirSync(join(folder, 'tmp'))).toEqual([]);

  rmSync(join(folder, '.zaru/config.toml'));
  // A folder in the place of the configuration file makes writing fail with `EISDIR`, whatever
  // rights the test runs with. The user sees a general message, and the code goes to the log.
  mkdirSync(join(folder, '.zaru/config.toml'));
  await expect(engine.runZaruTask('x', options())).rejects.toThrow('无法写入引擎的文件夹：系统没有允许写入文件');
  expect(logged.join()).toContain('EISDIR');
  rmSync(join(folder, '.zaru/config.toml'), { recursive: true });
  env.ZARU.BIN = join(appRoot, 'standins/engine/bin/zaru');
  expect(await engine.runZaruTask('zaru-scene:answer', options())).toBe('完成');
  expect(existsSync(join(folder, '.zaru/config.toml'))).toBe(true);
});
