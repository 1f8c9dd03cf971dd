import { expect, test } from 'vitest';
import { createConnection } from './connection';

test('a server that does not respond is unreachable; one that rejects the request is not', async () => {
  const connection = createConnection({ timeoutMs: 20 });
  await expect(connection.watch(new Promise(() => {}))).rejects.toThrow(TypeError);
  expect(connection.isOnline()).toBe(false);
  await expect(connection.watch(Promise.reject(new Error('没有权限')))).rejects.toThrow('没有权限');
  expect([connection.isOnline(), connection.countRecoveries()]).toEqual([true, 1]);
});
