import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { startServer } from '../../standins/server/index';
import { type Call, Refusal } from '../../standins/server/kit';
import { createEnv } from '../env';
import { createBinding } from './binding';
import { buildDeviceName } from './deviceInfo';
import { testStore } from './testing/context';

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

type Answers = Record<string, (call: Call) => unknown>;

/** A server whose responses the test controls, and a binding whose connection only records its calls. */
async function start(answers: Answers) {
  const server = await startServer({
    data: mkdtempSync(join(tmpdir(), 'server-')),
    port: 0,
    areas: [
      kit => {
        const base = '/api/desktop-agent';
        kit.on(`POST ${base}/binding/self`, call => answers.bind(call));
        kit.on(`GET ${base}/binding/qr`, call => answers.poll(call));
        kit.on(`GET ${base}/me`, call => answers.me?.(call) ?? { userId: call.token.replace('device-', '') });
        kit.on('GET /api/enterprise/auth/me', call => answers.owner(call));
      },
    ],
  });
  let isStopped = false;
  const stopServer = async () => {
    if (!isStopped) await server.close();
    isStopped = true;
  };
  ends.push(stopServer);
  const events: string[] = [];
  const logged: string[] = [];
  const note = (event: string) => () => void events.push(event);
  const store = testStore();
  const binding = createBinding({
    env: createEnv({ QIWU_API_DEV: server.origin }),
    store,
    connection: {
      isOpen: () => false,
      open: address => void events.push(`open ${new URL(address).searchParams.get('token')}`),
      disconnect: note('disconnect'),
      resetDelay() {},
    },
    account: { end: note('account ended') },
    stopTasks() {},
    sendReady() {},
    pushStatus() {},
    log: (_level, message) => void logged.push(message),
  });
  return { binding, store, events, logged, stopServer };
}

const settings = {
  allowedDirs: ['/own'],
  allowShell: true,
  allowNetwork: true,
  allowSubagents: true,
  allowOpenApps: false,
  allowComputerUse: true,
};
const bound = (user: string) => ({ deviceToken: `device-${user}`, deviceId: 'd', userId: user });
const userOf = ({ token }: Call) => token.split(' ')[0];

test('each user keeps their own settings, and a slow response to an earlier sign-in changes nothing', async () => {
  /** Anna's pending requests, which the test releases one by one. */
  const waiting: (() => void)[] = [];
  const { binding, store } = await start({
    bind(call) {
      if (userOf(call) !== 'anna') return bound(userOf(call));
      return new Promise(done => waiting.push(() => done(bound('anna'))));
    },
  });
  store.activateSecurityUser('anna');
  store.saveState({ security: settings });
  const first = binding.syncAuth('anna');
  await expect.poll(() => waiting.length).toBe(1);
  expect(await binding.syncAuth('bert')).toMatchObject({ ok: true, bound: true });
  waiting[0]();
  expect(await first).toEqual({ ok: false, superseded: true });
  expect(store.getState()).toMatchObject({ securityUserId: 'bert', deviceToken: 'device-bert' });
  expect(store.getState().security).toBeUndefined();

  const second = binding.syncAuth('anna');
  await expect.poll(() => waiting.length).toBe(2);
  await binding.syncAuth('');
  waiting[1]();
  expect(await second).toEqual({ ok: false, superseded: true });
  expect(store.getState().deviceToken).toBeUndefined();
  expect(store.getState().securityUserId).toBeUndefined();
  const third = binding.syncAuth('anna');
  await expect.poll(() => waiting.length).toBe(3);
  waiting[2]();
  expect(await third).toMatchObject({ ok: true });
  expect(store.getState().security).toEqual(settings);
});

test('a page load without a network keeps the binding, and the sign-in is tried again until the server decides', async () => {
  const { binding, store, events, stopServer } = await start({ bind: call => bound(userOf(call)) });
  await binding.syncAuth('anna');
  await stopServer();
  events.length = 0;
  expect(await binding.syncAuth('anna')).toMatchObject({ ok: false, error: expect.any(String) });
  expect(store.getState()).toMatchObject({ deviceToken: 'device-anna', securityUserId: 'anna' });
  expect(events).toEqual(['disconnect', 'open device-anna']);
  binding.retry();
  await expect.poll(() => events.slice(2)).toEqual(['disconnect', 'open device-anna']);
});

test('another account’s sign-in drops the old token before the request, even if the server doesn’t respond', async () => {
  const tokens: (string | undefined)[] = [];
  const { binding, store, events, stopServer } = await start({
    bind(call) {
      tokens.push(store.getState().deviceToken);
      return bound(userOf(call));
    },
  });
  await binding.syncAuth('anna');
  await binding.syncAuth('bert');
  expect(tokens).toEqual([undefined, undefined]);
  expect(events.filter(event => event === 'account ended')).toHaveLength(2);

  await stopServer();
  await binding.syncAuth('carl');
  expect(store.getState().deviceToken).toBeUndefined();
  expect(events.filter(event => event === 'account ended')).toHaveLength(3);
});

test('no state of one account is left for the next', async () => {
  const { binding, store } = await start({
    bind: call => bound(userOf(call)),
    me: ({ token }) =>
      token === 'device-anna' ? { userId: 'anna', userDisplayName: '安娜', enterpriseName: '甲公司' } : new Promise(() => {}),
  });
  await binding.syncAuth('anna');
  await expect.poll(() => store.getState().userDisplayName).toBe('安娜');
  await binding.syncAuth('bert');
  expect(JSON.stringify(store.getState())).not.toMatch(/anna|安娜|甲公司/);
});

test('the response to a scanned code binds nothing if it arrives after the sign-out', async () => {
  let confirm: (() => void) | undefined;
  const { binding, store, events } = await start({
    poll: () => new Promise(done => (confirm = () => done({ binding: { status: 'confirmed', ...bound('anna') } }))),
  });
  const polling = binding.pollBinding('qr');
  await expect.poll(() => confirm).toBeDefined();
  await binding.syncAuth('');
  confirm!();
  expect(await polling).toMatchObject({ status: 'confirmed' });
  expect([store.getState().deviceToken, events.filter(event => event.startsWith('open'))]).toEqual([undefined, []]);
});

test.each([
  [401, undefined],
  [403, undefined],
  [500, 'device-anna'],
])('a binding that is refused with %i leaves the token %s', async (status, deviceToken) => {
  let refuses = false;
  const { binding, store } = await start({
    bind(call) {
      if (refuses) throw new Refusal(status, '');
      return bound(userOf(call));
    },
  });
  await binding.syncAuth('anna');
  refuses = true;
  expect(await binding.syncAuth('anna')).toEqual({ ok: false, status });
  expect(store.getState().deviceToken).toBe(deviceToken);
});

test.each([401, 403, 429, 502])('an identity request that is refused with %i changes nothing', async status => {
  let answered = 0;
  const { binding, store } = await start({
    bind: call => bound(userOf(call)),
    me() {
      answered++;
      throw new Refusal(status, '');
    },
  });
  await binding.syncAuth('anna');
  await binding.fetchMe();
  expect([answered > 0, store.getState().deviceToken]).toEqual([true, 'device-anna']);
});

test('a computer that the server no longer knows is bound again while its user is signed in, but not for ever', async () => {
  let isKnown = true;
  const { binding, store, logged } = await start({
    bind: call => bound(userOf(call)),
    me() {
      if (isKnown) return { userId: 'anna' };
      throw new Refusal(404, '');
    },
  });
  const token = () => store.getState().deviceToken;
  await binding.syncAuth('anna');
  await binding.fetchMe();
  isKnown = false;
  await binding.fetchMe();
  expect([token(), logged]).toEqual([undefined, [expect.stringMatching(/已解除绑定.*404/)]]);
  binding.retry();
  await expect.poll(() => logged.length).toBe(2); // bound, and forgotten again
  binding.retry();
  await binding.fetchMe();
  expect([token(), logged.length]).toEqual([undefined, 2]);

  isKnown = true;
  await binding.syncAuth('anna');
  await binding.fetchMe();
  isKnown = false;
  await binding.fetchMe();
  await binding.syncAuth('');
  binding.retry();
  await binding.fetchMe();
  expect(token()).toBeUndefined();
});

test('settings of an older version go to the user whose device token they came with', async () => {
  const { binding, store } = await start({ bind: call => bound(userOf(call)) });
  store.saveState({ legacySecurity: { deviceToken: 'device-anna', security: settings } });
  await binding.syncAuth('bert');
  expect(store.getState()).toMatchObject({ securityUserId: 'bert', securityProfiles: { anna: settings } });
});

test('if the server names no owner, it is asked who signed in', async () => {
  const { binding, store } = await start({
    bind: () => ({ deviceToken: 'device-anna', device: { id: 'd7', name: '办公室' } }),
    owner: call => ({ user: { id: userOf(call) } }),
  });
  expect(await binding.syncAuth(' anna ')).toEqual({ ok: true, bound: true, deviceId: 'd7' });
  expect(store.getState()).toMatchObject({ securityUserId: 'anna', deviceName: '办公室' });
});

test('a sign-in token appears in no message, even when it cannot be sent', async () => {
  const { binding } = await start({ bind: () => ({}) });
  expect(JSON.stringify(await binding.syncAuth('ge\nheim'))).not.toMatch(/heim/);
});

test.each([
  ['studio.local', 'darwin', 'studio · macOS'],
  ['', 'win32', '电脑 · Windows'],
  ['box', 'freebsd', 'box · freebsd'],
])('a computer "%s" on %s is called "%s"', (host, platform, name) => {
  expect(buildDeviceName(host, platform)).toBe(name);
});
