import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { codeBridge } from '../../common/bridge/code';
import type { CodeTaskProgressEvent, CodeTaskResult } from '../../common/codeTask';
import { createTestIpc } from '../../tests/support/ipc';
import { createEngine, type EngineDeps } from '../engine';
import { createEnv } from '../env';
import { appRoot } from '../paths';
import { createCodeRunner } from './codeRunner';

/** Code tasks on the stand-in engine, whose scenes need no model. */
function open(times: EngineDeps['times'] = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'code-engine-'));
  // A loopback address, so the tests don't contact a server outside this computer.
  const env = createEnv({ QIWU_API_DEV: 'http://127.0.0.1:9' });
  env.ZARU.BIN = join(appRoot, 'standins/engine/bin/zaru');
  const noBridge = { url: '', token: '', end() {} };
  const log = vi.fn();
  const engine = createEngine({
    store: { getState: () => ({}), saveState() {} },
    skillLibrary: { syncSkillsForUsage() {}, mcpServersForUsage: () => [] },
    bridges: { computerUse: () => noBridge, mediaCapture: () => noBridge },
    marketplacePreparation: '',
    homeDir: folder,
    log,
    env,
    times,
  });
  const { ipc, ask, main } = createTestIpc();
  const code = createCodeRunner({
    ipc,
    log,
    engine,
    userDataDir: join(folder, 'data'),
    confirmUrl: () => '',
    getDeviceToken: () => 'device-token',
    getDeviceId: () => 'd',
    codeMediaLlmProxyBaseUrl: () => '',
    openPath: async () => '',
    reportFailure() {},
  });
  vi.stubEnv('HOME', folder);
  // Runs even if the test fails. The folder is removed last, after the processes and the runner
  // that may still use it have been stopped.
  onTestFinished(async () => {
    engine.stopAllZaruProcesses();
    await code.dispose();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  // The execution id is derived from the session id, so "a" gives "a1". The identity scene answers
  // with it, which shows whose settings a task received.
  const run = (scene: string, id = 's') => {
    const cwd = join(folder, id);
    mkdirSync(cwd, { recursive: true });
    return ask(codeBridge.runTask, { cwd, task: `zaru-scene:${scene}`, sessionId: id, executionId: `${id}1` }) as Promise<CodeTaskResult>;
  };
  const events = () =>
    main.sender.send.mock.calls.flatMap(([channel, event]) => (channel === 'code:task-progress' ? [event as CodeTaskProgressEvent] : []));
  return { folder, run, events, config: () => readFileSync(join(folder, '.zaru/config.toml'), 'utf8') };
}

test('a question that nobody answers leaves the decision to the AI, however long the engine was silent', async () => {
  // The question below may wait 21 seconds, one longer than this limit for the start. If the limit
  // went on counting during the question, the task would end before the answer "timeout" arrived.
  const startupMs = 20_000; // enough for a start on a busy machine
  vi.stubEnv('QIWU_CODE_INTERACTION_TIMEOUT_MS', String(startupMs + 1000));
  const { run } = open({ startupMs });
  expect(JSON.parse((await run('question')).content)).toMatchObject({ answer: { decision: 'delegate', reason: 'timeout' } });
});

test('two tasks that start together on a slow computer keep their own identity, and their secrets end with them', async () => {
  vi.stubEnv('ZARU_START_DELAY_MS', '3500');
  const { run, config } = open();
  const both = Promise.all([run('identity', 'a'), run('identity', 'b')]);
  // Proves that the token is really in the file while the tasks run. Without this, the check for
  // its absence further down would also pass if it had never been written.
  await expect.poll(() => config()).toContain('device-token');
  expect((await both).map(({ content }) => content)).toEqual(['a1', 'b1']);
  expect(config()).not.toMatch(/device-token|SECRET/);
  // The section itself remains after the secrets are gone, so cleaning up must not mean emptying
  // the whole file.
  expect(config()).toContain('[mcp_servers.qiwu-media]');
});

test('an engine that floods its output neither blocks the application nor fills its state file', async () => {
  const { run, events, folder } = open();
  // Counted in computing time, which a busy computer doesn't lengthen.
  const computedMs = () => (process.cpuUsage().user + process.cpuUsage().system) / 1000;
  let longestMs = 0;
  let isRunning = true;
  // Measures the longest stretch of work between two turns of the event loop. While the
  // application is busy, the 1 ms sleep can't end, and the computing time spent until then appears
  // as one large difference. The engine runs as a process of its own, so its work isn't counted.
  const watch = (async () => {
    for (let before = computedMs(); isRunning; ) {
      await sleep(1);
      longestMs = Math.max(longestMs, computedMs() - before);
      before = computedMs();
    }
  })();
  expect(await run('noise')).toMatchObject({ content: '完成' });
  // Ends the loop, and waiting for it lets the last stretch be counted before the result is
  // checked.
  isRunning = false;
  await watch;
  const output = events().filter(({ stream }) => stream === 'stdout' || stream === 'stderr');
  // However much output is shortened, its end must survive, since the last line often tells what
  // went wrong.
  expect(output.findLast(({ stream }) => stream === 'stderr')).toMatchObject({ text: expect.stringMatching(/last line$/) });
  expect(Math.max(...output.map(({ text }) => String(text).length))).toBeLessThanOrEqual(2000);
  expect(statSync(join(folder, 'data/code-task-state-v1.json')).size).toBeLessThan(1_000_000);
  // Far above the usual time; it took seconds before.
  expect(longestMs).toBeLessThan(1000);
});

// Writing to /dev/full fails as on a full disk. The device exists on Linux; where it is missing,
// the test is skipped.
test.runIf(existsSync('/dev/full'))('a full disk is reported in words that a user can act on', async () => {
  await expect(open().run('full-disk')).rejects.toThrow('AI 执行引擎异常退出（1）：磁盘已满');
});
