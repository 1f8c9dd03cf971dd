import { expect, test } from 'vitest';
import { fillPath, joinTables, operation, withKey } from './contract';
import { allOperations } from './operations';
import { RequestKey } from './requestKey';

test('no two operations share a method and path', () => {
  const owners = new Map<string, string[]>();
  for (const { name, route } of allOperations()) {
    // Parameter names are erased, since `/a/:id` and `/a/:userId` match the same requests; both
    // become `/a/:`.
    const shape = route.replace(/[:*]\w+/g, ':');
    owners.set(shape, [...(owners.get(shape) ?? []), name]);
  }
  expect([...owners].filter(([, names]) => names.length > 1)).toEqual([]);
});

test('ids are encoded, unless the operation says otherwise, and never missing', () => {
  // The slash in `:id` is encoded so that an id can't add a segment, while `*other` goes in as it
  // is.
  expect(fillPath('GET /a/:id/b/*other', { id: '一 /?', other: 'x:1' })).toBe('/a/%E4%B8%80%20%2F%3F/b/x:1');
  expect(() => fillPath('DELETE /a/:id', { id: '' })).toThrow('缺少参数');
});

test('arguments go in order: ids, then one record', () => {
  expect(operation('PATCH /a/:one/b/:two').pack(1, 'x', { name: '茶' })).toEqual({ path: { one: 1, two: 'x' }, body: { name: '茶' } });
  expect(operation('GET /a/:one').pack('x', { page: 2 })).toEqual({ path: { one: 'x' }, query: { page: 2 } });
});

test('the key comes last and goes to its place, as a header or in the body', () => {
  const key = new RequestKey('k');
  const { pack, ...keyed } = operation('POST /a/:one').takes<{ name: string }>().keyed();
  expect(withKey(keyed, pack('x', { name: '茶' }, key))).toEqual({
    path: { one: 'x' },
    body: { name: '茶' },
    headers: { 'Idempotency-Key': 'k' },
  });
  const inBody = operation('POST /a/:id', (id: string, name = '茶') => ({ path: { id }, body: { name } })).keyedIn({
    field: 'requestId',
    prefix: 'page-',
  });
  // The `undefined` holds the place of `name`, so the default applies and the key still comes
  // last.
  expect(withKey(inBody, inBody.pack('x', undefined, key))).toEqual({ path: { id: 'x' }, body: { name: '茶', requestId: 'page-k' } });
  expect(operation('POST /a/:one').takes<undefined>().keyed().pack('x', key)).toEqual({ path: { one: 'x' }, key });
});

test('a booking doesn’t compile without its key, its record or its check', () => {
  const order = operation('POST /orders/:id/payments').takes<{ amount: number }>().books();
  const payment = operation('POST /payments').takes<{ orderId: string; amount: number }>();
  expect(payment.books({ record: ['orderId'] }).key).toEqual({ record: ['orderId'] });
  // Never called, because only the type checker has to see these lines.
  const refused = () => {
    // @ts-expect-error: no key
    order.pack('x', { amount: 1 });
    // @ts-expect-error: a key without the comparison of the figures
    order.pack('x', { amount: 1 }, new RequestKey('k'));
    // @ts-expect-error: neither the path nor a field says which order is paid
    payment.books();
    // @ts-expect-error: no field of the payment
    payment.books({ record: ['order'] });
    // @ts-expect-error: a POST that says nothing about its repetition
    payment.returns();
  };
  expect(refused).toBeTypeOf('function');
});

test('tables are joined only when no name occurs in two of them', () => {
  const [list, remove] = [operation('GET /a'), operation('DELETE /a/:id')];
  expect(joinTables({ list }, { remove })).toEqual({ list, remove });
  // @ts-expect-error: the type check refuses the second `list`
  joinTables({ list }, { remove }, { list: remove });
});
