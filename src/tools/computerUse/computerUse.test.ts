/*
 * Tests computer use from the tools down to the key names. The tool tests run the real server and
 * the real confirmation request against a fake desktop that records its actions, so they can prove
 * that a refused action did nothing. The bridge tests send real requests over the loopback address
 * and replace single facilities where a failure is needed. Helpers put their clean-up into one
 * shared list, which is emptied after each test.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Key } from '@nut-tree-fork/nut-js';
import { ClipboardItem, clipboard, desktopCapturer, screen } from 'electron';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { computerUseTools } from '../../engine';
import { askBridge } from '../askBridge';
import { connectClient } from '../testing/client';
import { createComputerUseBridge } from './computerUseBridge';
import { confirmAction } from './confirmation';
import { createDesktop, type Desktop } from './desktop';
import { createInput } from './input';
import { toKey } from './keys';
import { createComputerUseServer } from './server';

const ends: (() => unknown)[] = [];
afterEach(async () => {
  // Taking everything out of the list keeps a later test from ending the same things again. What
  // was opened last is ended first.
  for (const end of ends.splice(0).reverse()) await end();
  vi.unstubAllEnvs();
});

/** The tools on a fake desktop that only records the actions. */
async function open({ confirmUrl = '', readOnly = false } = {}) {
  const done: unknown[][] = [];
  // Makes an action that records its name and arguments: note('click')('right', true) adds
  // ['click', 'right', true].
  const note =
    (name: string) =>
    async (...input: unknown[]) =>
      void done.push([name, ...input]);
  // Only actions that change something are recorded; size and screenshot leave no trace in the
  // list.
  const desktop: Desktop = {
    size: async () => ({ width: 800, height: 600 }),
    screenshot: async () => ({ width: 800, height: 600, base64: 'AA==' }),
    moveTo: note('move'),
    click: note('click'),
    type: note('type'),
    press: note('press'),
    scroll: note('scroll'),
  };
  // With the default empty address confirmAction returns at once, so tests that don't pass one act
  // without asking.
  const confirm = (action: string, detail: string, signal: AbortSignal) => confirmAction(confirmUrl, action, detail, signal);
  return { done, ...(await connectClient(createComputerUseServer({ desktop, confirm, readOnly }))) };
}

/**
 * Starts a confirmation service that gives the same answer to every request and keeps what it was
 * asked.
 */
async function answerConfirmations(status: number, answer: object) {
  const asked: object[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    asked.push(JSON.parse(body));
    response.writeHead(status).end(JSON.stringify(answer));
  }).listen(0, '127.0.0.1');
  // The port is known only once the server listens.
  await new Promise(listening => server.once('listening', listening));
  ends.push(() => server.close());
  return { asked, confirmUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/confirm?token=t` };
}

/**
 * Each row holds the tool, the action's name as the user sees it, the input, the detail shown to
 * the user, and the recorded effect. The scroll row leaves out the amount and the place, so it
 * also covers the defaults: 3 notches at the current position.
 */
const actions: [string, string, Record<string, unknown>, string, unknown[][]][] = [
  ['mouse_move', '移动鼠标', { x: 10, y: 20 }, '坐标 (10, 20)', [['move', { x: 10, y: 20 }]]],
  [
    'click',
    '点击',
    { x: 1, y: 2, button: 'right', double: true },
    '坐标 (1, 2)，双击右键',
    [
      ['move', { x: 1, y: 2 }],
      ['click', 'right', true],
    ],
  ],
  ['type_text', '输入文字', { text: '你好' }, '你好', [['type', '你好']]],
  ['press_keys', '按键', { keys: ['ctrl', 's'] }, 'ctrl + s', [['press', ['ctrl', 's']]]],
  ['scroll', '滚动', { direction: 'up' }, '当前鼠标位置，向上 3 格', [['scroll', 'up', 3]]],
];
describe.each(actions)('%s', (tool, action, input, detail, effect) => {
  // Each tool goes through all three outcomes. An undefined refusal means that the action must
  // take place.
  test.each<[string, number, object, string | undefined]>([
    ['the user allows', 200, { approved: true }, undefined],
    ['the user refuses', 200, { approved: false }, `用户拒绝了「${action}」操作`],
    ['nobody answers properly', 403, {}, `确认通道不可用，已阻止「${action}」：HTTP 403`],
  ])('when %s', async (_when, status, answer, refusal) => {
    const { asked, confirmUrl } = await answerConfirmations(status, answer);
    const { call, done } = await open({ confirmUrl });
    const called = call(tool, input);
    if (refusal) await expect(called).rejects.toThrow(refusal);
    else await called;
    // The user is asked exactly once, with the details of this action, whatever the answer is.
    expect(asked).toEqual([{ action, detail }]);
    // After a refusal even the mouse movement that precedes a click must be absent.
    expect(done).toEqual(refusal ? [] : effect);
  });
});

test('an unreachable confirmation blocks the action, and viewing never needs confirmation', async () => {
  const { call, done } = await open({ confirmUrl: 'http://127.0.0.1:9/confirm' });
  // toThrow looks for a part of the message, so the cause after the colon may differ between
  // systems.
  await expect(call('click')).rejects.toThrow('确认通道不可用，已阻止「点击」：');
  expect(await call('screenshot')).toEqual({ width: 800, height: 600 });
  expect(done).toEqual([]);
});

test('off-screen or out-of-range input is rejected before anything happens', async () => {
  const { call, done } = await open();
  // The first column outside the screen: with a width of 800, x may be 0 to 799.
  await expect(call('click', { x: 800, y: 10 })).rejects.toThrow('坐标 (800, 10) 不在屏幕内，屏幕大小为 800×600');
  await expect(call('click', { x: 5 })).rejects.toThrow('x 和 y 必须同时提供');
  // These break the tools' input schemas, so they are rejected before a tool's own code runs.
  for (const [tool, input] of Object.entries({
    mouse_move: { x: -1, y: 0 },
    scroll: { amount: 1000 },
    press_keys: { keys: [] },
    type_text: {},
  }))
    await expect(call(tool, input)).rejects.toThrow('Input validation error');
  expect(done).toEqual([]);
});

test('a read-only run can only look', async () => {
  expect(await (await open({ readOnly: true })).toolNames()).toEqual(['screenshot']);
});

test('the engine knows every tool by name, to withhold them from a run that may not use the computer', async () => {
  // The imported list is shared, so toSorted sorts a copy of it.
  expect((await (await open()).toolNames()).sort()).toEqual(computerUseTools.toSorted());
});

/**
 * The given facilities replace the default ones of the same name.
 */
async function openBridge(facilities: object = {}) {
  const reportFailure = vi.fn();
  const bridge = createComputerUseBridge({ desktopCapturer, screen, clipboard, ClipboardItem, reportFailure, ...facilities });
  // Registered before the start, so a bridge that fails to start is stopped too.
  ends.push(bridge.stop);
  return { bridge, reportFailure, connection: await bridge.start() };
}

test('the bridge refuses requests without its token, and all requests once it has stopped', async () => {
  const { bridge, connection } = await openBridge();
  // Starting again returns the same connection object, so a token already handed out stays valid.
  expect(await bridge.start()).toBe(connection);
  expect(connection.token).toMatch(/^[0-9a-f]{64}$/);
  const ask = async (init: RequestInit, path = '') => {
    const response = await fetch(connection.url + path, init);
    return [response.status, await response.text()];
  };
  const right = { authorization: `Bearer ${connection.token}` };
  expect(await ask({ method: 'POST', body: '{"action":"screenshot"}' })).toEqual([401, '']);
  // This token has the right length and form, so only its value can be the reason for the refusal.
  expect(await ask({ method: 'POST', headers: { authorization: `Bearer ${'0'.repeat(64)}` } })).toEqual([401, '']);
  expect(await ask({ headers: right })).toEqual([405, '']);
  expect(await ask({ method: 'POST', headers: right }, '/other')).toEqual([404, '']);
  expect((await ask({ method: 'POST', headers: right, body: '{"action":"display"}' }))[0]).toBe(200);
  // A run gets a token of its own, which is accepted until the run ends.
  const run = bridge.admitRun();
  const asRun = async () =>
    (await ask({ method: 'POST', headers: { authorization: `Bearer ${run.token}` }, body: '{"action":"display"}' }))[0];
  expect(await asRun()).toBe(200);
  run.end();
  expect(await asRun()).toBe(401);
  // The clean-up stops this bridge a second time, so stopping must be repeatable.
  await bridge.stop();
  expect(bridge.connection()).toEqual({ url: '', token: '' });
  await expect(fetch(connection.url)).rejects.toThrow();
});

test('a failed screenshot is returned to the caller as an error, and reported', async () => {
  // With no sources there is no picture, so the bridge throws its own error. The message has to
  // survive the way through the HTTP answer to the caller.
  const { bridge, reportFailure } = await openBridge({ desktopCapturer: { getSources: async () => [] } });
  await expect(createInput(bridge).screenshotPng()).rejects.toThrow('请在系统设置中允许电脑助手录制屏幕');
  expect(reportFailure).toHaveBeenCalledWith(expect.any(Error), 'computer_use_bridge');
});

test('the clipboard is restored with all its content, unless the user has copied something else', async () => {
  const { connection } = await openBridge();
  // Two forms of the same content: restoring only the plain text would lose the HTML.
  const before = new ClipboardItem({ 'text/plain': '原文', 'text/html': '<b>原文</b>' });
  await clipboard.write([before]);
  await askBridge(connection, { action: 'lend-clipboard', text: '借用' });
  expect(await clipboard.readText()).toBe('借用');
  await askBridge(connection, { action: 'return-clipboard' });
  const [item] = await clipboard.read();
  expect(await ((await item.getType('text/html')) as Blob).text()).toBe('<b>原文</b>');
  expect(await clipboard.readText()).toBe('原文');

  await askBridge(connection, { action: 'lend-clipboard', text: '借用' });
  // The clipboard no longer holds the lent text, so returning it must leave the new content alone.
  await clipboard.writeText('用户新复制的');
  await askBridge(connection, { action: 'return-clipboard' });
  expect(await clipboard.readText()).toBe('用户新复制的');
});

test.each([
  ['no display', ''],
  ['a display without a server', ':4321'],
])('mouse and keyboard are unavailable with %s, and requesting them is harmless', async (_what, name) => {
  // On Linux an empty name fails at once, while ':4321' fails only in the child process that tries
  // the display.
  vi.stubEnv('DISPLAY', name);
  const { bridge, connection } = await openBridge();
  const input = createInput(bridge);
  await input.ready();
  expect(input.capabilities()).toEqual({ screenshot: true, input: false });
  await expect(createDesktop(connection).moveTo({ x: 1, y: 1 })).rejects.toThrow('鼠标键盘组件不可用');
  // An empty connection is refused before any request is sent.
  await expect(createDesktop({ url: '', token: '' }).size()).rejects.toThrow('桌面操作组件尚未连接，请从桌面端启动电脑助手');
});

// Covers aliases, different letter case, digits, and a space, which trimming must not lose.
test.each<[string, keyof typeof Key]>([
  ['ctrl', 'LeftControl'],
  ['Enter', 'Return'],
  ['PageDown', 'PageDown'],
  ['7', 'Num7'],
  ['s', 'S'],
  ['/', 'Slash'],
  [' ', 'Space'],
  ['F11', 'F11'],
])('the key %j', (name, key) => expect(toKey(Key, name)).toBe(Key[key]));
test('an unknown key', () => expect(() => toKey(Key, 'any')).toThrow('不支持的按键「any」'));
