/*
 * Tests the shell's bridge handlers through a test IPC channel, with a real store in a temporary
 * folder and mocks for the rest. They cover who may change the security settings, what happens
 * when the disk refuses them, how page logs are graded and how server addresses are resolved. The
 * last test leaves the handlers aside and checks in which order a stop request reaches the
 * runners.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { qiwuBridge, type SecuritySettings } from '../../common/bridge/index';
import { createTestIpc } from '../../tests/support/ipc';
import { registerShellHandlers, resolveServerUrl } from './handlers';
import { createStopAnyBrowserTask } from './stopAnyBrowserTask';
import { createStore } from './store';

let userDataDir: string;
// Each test gets a folder of its own, because the store writes real files and would otherwise
// carry a signed-in user into the next test.
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'handlers-'));
});
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

/**
 * Registers all handlers and returns the channel with the mocks. The engine's settings are fixed
 * at `allowShell: true`, whatever is saved.
 */
function setUp() {
  const channel = createTestIpc();
  const store = createStore({
    userDataDir,
    onFailure: () => {},
    protection: { isEncryptionAvailable: () => false, encryptString: text => Buffer.from(text), decryptString: String },
  });
  const saveSecuritySettings = vi.fn();
  const publishReadyContext = vi.fn();
  const log = vi.fn();
  registerShellHandlers({
    ipc: channel.ipc,
    log,
    store,
    device: { publishReadyContext } as never,
    engine: { getSecuritySettings: () => ({ allowShell: true }) as SecuritySettings, saveSecuritySettings },
    telemetry: { syncAuth: () => {} },
    mainWindow: { get: () => undefined } as never,
    tray: () => undefined,
    openLogs: () => {},
    notifyUser: () => {},
    stopAnyBrowserTask: () => false,
    restart: () => {},
  });
  return { ...channel, store, saveSecuritySettings, publishReadyContext, log };
}

test('only the signed-in user can change the security settings', async () => {
  const { ask, store, saveSecuritySettings, publishReadyContext } = setUp();
  const change = (securityUserId?: string) => ask(qiwuBridge.setSecurity, { allowShell: false, securityUserId });
  const refusal = '登录用户已变化，请刷新后重新设置';
  // Nobody is signed in yet, so even an empty user id is refused.
  await expect(change('')).rejects.toThrow(refusal);
  store.activateSecurityUser('ann');
  for (const other of ['bob', undefined]) await expect(change(other)).rejects.toThrow(refusal);
  await expect(ask(qiwuBridge.setSecurity)).rejects.toThrow(refusal);
  // A refusal must come before both the save and the publishing.
  expect([saveSecuritySettings, publishReadyContext].map(mock => mock.mock.calls.length)).toEqual([0, 0]);

  // The patch asked for `allowShell: false`, yet the answer says true: it is read back from the
  // engine, not copied from the patch.
  await expect(change('ann')).resolves.toMatchObject({ securityUserId: 'ann', allowShell: true });
  expect([saveSecuritySettings, publishReadyContext].map(mock => mock.mock.calls.length)).toEqual([1, 1]);
});

test('settings that the disk doesn’t take are not called saved', async () => {
  const { ask, store } = setUp();
  // Its place is taken, so that the state can't be written.
  mkdirSync(join(userDataDir, 'desktop-agent-state.json.new'));
  store.activateSecurityUser('ann');
  const change = () => ask(qiwuBridge.setSecurity, { allowShell: true, securityUserId: 'ann' });
  await expect(change()).resolves.toMatchObject({ allowShell: true, warning: expect.stringContaining('没能写入磁盘') });
  rmSync(join(userDataDir, 'desktop-agent-state.json.new'), { recursive: true });
  // The engine's save is a mock and the handler only reads the store, so this call is what gets
  // the state written once the obstacle is gone.
  store.activateSecurityUser('ann');
  await expect(change()).resolves.not.toHaveProperty('warning');
});

test('errors of pages reach the log as errors', () => {
  const { main, sendFrom, log } = setUp();
  sendFrom(main, qiwuBridge.log, 'error', 'a');
  sendFrom(main, qiwuBridge.log, 'debug', 'b');
  expect(log.mock.calls).toEqual([
    ['error', '[renderer] a'],
    ['info', '[renderer] b'],
  ]);
});

// Spaces are trimmed before the leading slash is looked for; a value that isn't a string becomes
// empty.
test.each([
  [' /a/b ', 'http://127.0.0.1:5555/a/b'],
  ['HTTPS://host/x', 'HTTPS://host/x'],
  ['a/b', 'a/b'],
  [5, ''],
])('the server address of %s is %s', (url, expected) => expect(resolveServerUrl(url)).toBe(expected));

test('a stop reaches one task, or everything that works in a browser', () => {
  const calls: string[] = [];
  const call =
    <Answer>(name: string, answer: Answer) =>
    (value?: unknown) => {
      // A call without an argument is recorded as the bare name, while 0 is kept, as in “zoom 0”.
      calls.push(`${name} ${value ?? ''}`.trim());
      return answer;
    };
  const stop = createStopAnyBrowserTask({
    device: { stopCurrentTask: taskId => call('task', taskId === 'own')(taskId), isKnownTask: taskId => taskId === 'ended' },
    skills: { browserSkillRunner: { stop: call('skill', false) } },
    agent: { browserAgent: { stopTask: call('agent', false) }, scrapeRunner: { stopAll: call('scrapes', 2) } },
    browser: { browserView: { lockFitWidth: call('zoom', undefined) } },
  });
  // “t1” is unknown to the device and goes on to the skill runner. “own” is stopped by the device,
  // and “ended” is known there, so neither goes further.
  expect([stop('t1'), stop('own'), stop('ended')]).toEqual([false, true, false]);
  // Without an id, every runner is asked even after one has answered; the true comes from the two
  // scrapes. The zoom lock is then reset with 0.
  expect(stop()).toBe(true);
  expect(calls).toEqual(['task t1', 'skill t1', 'task own', 'task ended', 'task', 'skill', 'agent', 'scrapes', 'zoom 0']);
});
