/*
 * Tests storage by account and the plain JSON storage beneath it, both on the browser's real
 * `localStorage`. The first test switches accounts in a fixed order, because the first one opened
 * inherits the older values.
 */
import { expect, test, vi } from 'vitest';
import { accountStorage, openAccountStorage } from './accountStorage';
import { jsonStorage } from './jsonStorage';

test('each account finds only its own values; those of older versions belong to the first one', () => {
  // Three kinds of older values: JSON, a bare word that JSON cannot parse, and a stored null,
  // which counts as no value.
  localStorage.setItem('json', '{"name":"上次的方案"}');
  localStorage.setItem('word', 'sales');
  localStorage.setItem('nothing', 'null');
  openAccountStorage('lin tea');
  const lin = accountStorage();
  lin.set('own', 1);

  openAccountStorage('chen tea');
  const chen = accountStorage();
  expect(['json', 'word', 'own'].map(key => chen.get(key, 'nothing'))).toEqual(['nothing', 'nothing', 'nothing']);
  // The older value under this key is Lin's. Chen's write must move it under Lin's account and not
  // replace it.
  chen.set('json', '陈的方案');
  chen.set('own', 2);
  // `lin` was bound to its account when it was created, so this lands with Lin although Chen is
  // signed in.
  lin.set('late', '写在退出之后');
  expect(chen.get('late', 'nothing')).toBe('nothing');
  chen.remove('own');

  openAccountStorage('lin tea');
  expect(['json', 'word', 'own', 'late', 'nothing'].map(key => accountStorage().get(key, 'fallback'))).toEqual([
    { name: '上次的方案' },
    'sales',
    1,
    '写在退出之后',
    'fallback',
  ]);
});

test('page storage is read and written without ever failing', () => {
  localStorage.setItem('broken', '{');
  localStorage.setItem('nothing', 'null');
  expect([jsonStorage.get('broken', 1), jsonStorage.get('nothing', 1), jsonStorage.get('missing', 1)]).toEqual([1, null, 1]);
  // `JSON.stringify` throws on a cycle, and `set` must swallow that.
  const loop: { self?: unknown } = {};
  loop.self = loop;
  jsonStorage.set('loop', loop);
  jsonStorage.set('list', [1]);
  expect(jsonStorage.get('list', [])).toEqual([1]);
  jsonStorage.remove('list');
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
    throw new DOMException('', 'SecurityError');
  });
  expect(jsonStorage.get('list', '没有')).toBe('没有');
});
