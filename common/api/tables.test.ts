import { expect, test } from 'vitest';
import { fillPath, joinTables, operation } from './contract';
import { allOperations } from './operations';

test('no two operations share a method and path', () => {
  const owners = new Map<string, string[]>();
  for (const { name, route } of allOperations()) {
    const shape = route.replace(/[:*]\w+/g, ':');
    owners.set(shape, [...(owners.get(shape) ?? []), name]);
  }
  expect([...owners].filter(([, names]) => names.length > 1)).toEqual([]);
});

test('ids are encoded, unless the operation says otherwise, and never missing', () => {
  expect(fillPath('GET /a/:id/b/*other', { id: '一 /?', other: 'x:1' })).toBe('/a/%E4%B8%80%20%2F%3F/b/x:1');
  expect(() => fillPath('DELETE /a/:id', { id: '' })).toThrow('缺少参数');
});

test('arguments go in order: ids, then one record', () => {
  expect(operation('PATCH /a/:one/b/:two').pack(1, 'x', { name: '茶' })).toEqual({ path: { one: 1, two: 'x' }, body: { name: '茶' } });
  expect(operation('POST /a/:one').keyed().pack('x', { name: '茶' }, 'k')).toEqual({
    path: { one: 'x' },
    body: { name: '茶' },
    headers: { 'Idempotency-Key': 'k' },
  });
  const named = operation('POST /a/:id', (id: string, names: string[]) => ({ path: { id }, body: { names } })).keyed();
  expect(named.pack('x', ['茶'], 'k')).toEqual({ path: { id: 'x' }, body: { names: ['茶'] }, headers: { 'Idempotency-Key': 'k' } });
  expect(operation('GET /a/:one').pack('x', { page: 2 })).toEqual({ path: { one: 'x' }, query: { page: 2 } });
});

test('the key of an operation without a record is typed where it is read', () => {
  const { pack } = operation('POST /a/:one').takes<undefined>().keyed();
  expect(pack('x', undefined, 'k')).toEqual({ path: { one: 'x' }, headers: { 'Idempotency-Key': 'k' } });
  // @ts-expect-error: here the key would be sent as the body
  pack('x', 'k');
});

test('tables are joined only when no name occurs in two of them', () => {
  const [list, remove] = [operation('GET /a'), operation('DELETE /a/:id')];
  expect(joinTables({ list }, { remove })).toEqual({ list, remove });
  // @ts-expect-error: the type check refuses the second `list`
  joinTables({ list }, { remove }, { list: remove });
});
