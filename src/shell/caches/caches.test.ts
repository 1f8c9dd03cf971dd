import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createConversationCache, MAX_ENTRIES } from './conversationCache';
import { createImageCache } from './imageCache';

let userDataDir: string;
let log = vi.fn();
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'caches-'));
  log = vi.fn(); // a new mock, because a download from the previous test may still log to the old one
});
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

const png = Buffer.from('\x89PNG\r\n\x1a\nsome more', 'latin1');
const digest = '0123456789abcdef0123456789abcdef01234567';

test('a picture comes from the network once and from the disk afterwards', async () => {
  const fetch = vi.fn(async () => new Response(png));
  const cache = createImageCache({ userDataDir, log, fetch });
  const url = 'https://host/a.png?sign=1';
  expect(cache.resolveMany([url, 'HTTP://host/b', 'data:,x', '', 5])).toEqual({
    [url]: url,
    'HTTP://host/b': 'HTTP://host/b',
    'data:,x': 'data:,x',
  });
  cache.resolveMany([url]);
  await expect.poll(() => cache.resolveMany([url])[url]).toMatch(/^qiwu-cache:\/\/c\/[0-9a-f]{40}$/);
  expect(fetch.mock.calls).toEqual([[url], ['HTTP://host/b']]);

  const answer = await cache.serve({ url: cache.resolveMany([url])[url] });
  expect([answer.headers.get('content-type'), Buffer.from(await answer.arrayBuffer())]).toEqual(['image/png', png]);
  await expect.poll(() => cache.size()).toEqual({ count: 2, bytes: 2 * png.length });
  expect(cache.clear()).toEqual({ count: 2, bytes: 2 * png.length });
  expect(cache.resolveMany([url])).toEqual({ [url]: url });
});

test.each([
  ['a refusal', () => new Response('no', { status: 404 }), 'HTTP 404'],
  ['an empty answer', () => new Response(''), '空响应'],
  [
    'a broken connection',
    () => {
      throw new Error('no way to https://host/a.png?sign=secret#part');
    },
    'no way to https://host/a.png',
  ],
])('%s leaves nothing behind, and no signed link in the log', async (_case, answer, reason) => {
  const cache = createImageCache({ userDataDir, log, fetch: async () => answer() });
  const url = 'https://host/a.png?sign=secret#part';
  cache.resolveMany([url]);
  await expect.poll(() => log.mock.calls).toEqual([['info', `[image-cache] 下载失败：${reason} https://host/a.png`]]);
  await expect.poll(() => readdirSync(join(userDataDir, 'image-cache'))).toEqual([]);
});

test.each([
  ['an endless answer', { maxBytes: 100_000, stalledMs: 60_000 }, (body: ReadableStreamDefaultController) => body.enqueue(png), '文件过大'],
  [
    'an answer that stops half-way',
    { maxBytes: 100_000, stalledMs: 100 },
    (_body: ReadableStreamDefaultController) => new Promise<void>(() => {}),
    '传输中断',
  ],
])('%s is given up, and not requested again', async (_case, limits, pull, reason) => {
  const fetch = vi.fn(async () => new Response(new ReadableStream({ pull })));
  const cache = createImageCache({ userDataDir, log, fetch, limits });
  cache.resolveMany(['https://host/a.png']);
  await expect.poll(() => log.mock.calls).toEqual([['info', `[image-cache] 下载失败：${reason} https://host/a.png`]]);
  await expect.poll(() => readdirSync(join(userDataDir, 'image-cache'))).toEqual([]);
  cache.resolveMany(['https://host/a.png']);
  expect(fetch).toHaveBeenCalledTimes(1);
});

test('only complete digests are served, with a content type detected from the first bytes', async () => {
  const cache = createImageCache({ userDataDir, log, fetch });
  const status = async (name: string) => (await cache.serve({ url: `qiwu-cache://c/${name}` })).status;
  expect(await Promise.all([digest, digest.toUpperCase(), digest.slice(1), '..%2Fdesktop-agent-state.json'].map(status))).toEqual([
    404, 400, 400, 400,
  ]);

  const typeOf = async (bytes: string) => {
    writeFileSync(join(userDataDir, 'image-cache', digest), bytes, 'latin1');
    return (await cache.serve({ url: `qiwu-cache://c/${digest}` })).headers.get('content-type');
  };
  const unknown = 'application/octet-stream';
  for (const [bytes, type] of [
    ['\x89PNG\r\n\x1a\n123', unknown], // 11 bytes
    ['RIFF1234WEBP', 'image/webp'],
    ['RIFF1234WAVE', unknown],
    ['1234ftypisom', 'video/mp4'],
    ['%PDF-1.7 etc', 'application/pdf'],
    ['<svg xmlns="http://www.w3.org/2000/svg"/>', 'image/svg+xml'],
    ['<?xml version="1.0"?>\n<!-- made by hand -->\n<svg>', 'image/svg+xml'],
    ['<html><svg></svg></html>', unknown],
  ])
    expect(await typeOf(bytes), bytes).toBe(type);
});

const key = { scope: 'team', sessionId: 's1' };
const messages = [{ id: 'm1', text: '你好' }];
const snapshotFiles = () => readdirSync(join(userDataDir, 'conversation-cache'));

test('a conversation is read back under its own key, unless its file has another version', async () => {
  const cache = createConversationCache({ userDataDir, log });
  expect(await cache.write({ ...key, scope: 'a'.repeat(170), messages })).toEqual({ written: true });
  expect(await cache.read({ ...key, scope: `${'a'.repeat(160)}b`, scene: 'assistant' })).toMatchObject({ messages });
  for (const other of [{ ...key, scope: 'b' }, { ...key, scope: '' }, { scope: 'team' }, undefined])
    expect(await cache.read(other)).toBeNull();
  expect(await cache.write({ ...key, sessionId: ' ', messages })).toEqual({ written: false });

  const [name] = snapshotFiles();
  const path = join(userDataDir, 'conversation-cache', name);
  writeFileSync(path, readFileSync(path, 'utf8').replace('"version":2', '"version":1'));
  expect(await cache.read({ ...key, scope: 'a'.repeat(160) })).toBeNull();
});

test('removing and clearing override writes requested earlier', async () => {
  const cache = createConversationCache({ userDataDir, log });
  const [, removed] = await Promise.all([cache.write({ ...key, messages }), cache.remove(key)]);
  expect([removed, snapshotFiles()]).toEqual([{ removed: true }, []]);

  const writes = [cache.write({ ...key, messages }), cache.write({ ...key, messages })];
  cache.clear();
  expect(await Promise.all(writes)).toEqual([{ written: false }, { written: false }]);
  expect(snapshotFiles()).toEqual([]);
  expect(await cache.write({ ...key, messages })).toEqual({ written: true });
});

test('the newest hundred conversations stay', async () => {
  const cache = createConversationCache({ userDataDir, log });
  for (let index = 0; index <= MAX_ENTRIES; index++) await cache.write({ ...key, sessionId: `s${index}`, messages });
  expect(cache.size().count).toBe(MAX_ENTRIES);
  expect(await cache.read({ ...key, sessionId: `s${MAX_ENTRIES}` })).toMatchObject({ messages });
});

test('a conversation that is too long keeps its newest messages', async () => {
  const cache = createConversationCache({ userDataDir, log });
  const long = (id: number) => ({ id, text: 'x'.repeat(6_000_000) });
  expect(await cache.write({ ...key, messages: [1, 2, 3, 4].map(long) })).toEqual({ written: true });
  expect((await cache.read(key))?.messages.map(message => (message as { id: number }).id)).toEqual([3, 4]);
  expect(await cache.write({ ...key, sessionId: 's2', messages: ['x'.repeat(17_000_000)] })).toEqual({ written: false });
  expect(snapshotFiles()).toHaveLength(1);
});
