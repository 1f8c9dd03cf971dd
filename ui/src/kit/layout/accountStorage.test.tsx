/*
 * Checks that stored values are kept apart by account, by switching between two accounts and
 * reading the same keys from both.
 */
import { expect, test } from 'vitest';
import { accountStorage, openAccountStorage } from './accountStorage';

test('each account finds only its own values; those of older versions belong to the first one', () => {
  // Keys without an account, as an older version left them: JSON, plain text and a stored `null`,
  // which reads as missing.
  localStorage.setItem('json', '{"name":"上次的方案"}');
  localStorage.setItem('word', 'sales');
  localStorage.setItem('nothing', 'null');
  openAccountStorage('lin tea');
  const lin = accountStorage();
  lin.set('own', 1);

  openAccountStorage('chen tea');
  const chen = accountStorage();
  expect(['json', 'word', 'own'].map(key => chen.get(key, 'nothing'))).toEqual(['nothing', 'nothing', 'nothing']);
  chen.set('json', '陈的方案');
  chen.set('own', 2);
  // A storage obtained before the switch still writes for its own account.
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
