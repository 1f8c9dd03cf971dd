/*
 * Feeds countdown texts to the clocks at chosen moments and checks which items keep their
 * identity. `compare` has to come first, since it finds out which time runs. Only then can
 * `tellApart` replace running times with lasting numbers, which the tests compare across calls.
 */
import { expect, test } from 'vitest';
import { createListClocks } from './clocks';

const show = (...texts: string[]) => texts.map((text, at) => ({ id: `${at}`, text }));

test('items that only their running times tell apart keep what they are known by', () => {
  const clocks = createListClocks();
  clocks.compare('张三 09:30 剩余 50:00', '张三 09:30 剩余 49:59');
  const textsAt = (second: number, ...texts: string[]) => clocks.tellApart(show(...texts), 1000 * second).map(({ text }) => text);
  const [first, second, third] = textsAt(0, '张三 09:30 剩余 49:59', '张三 09:31 剩余 49:59', '张三 09:30 剩余 47 : 42');
  expect(new Set([first, second, third]).size).toBe(3);
  // The first one is done. Then the page is busy, and shows the others' times late.
  expect(textsAt(10, '张三 09:31 剩余 49:49', '张三 09:30 剩余 47:32')).toEqual([second, third]);
  // 49:49 shown again 5 seconds later is beyond the tolerance of 2, but equals the last time
  // shown, so it counts as a stopped clock at distance 1.
  expect(textsAt(15, '张三 09:31 剩余 49:49', '张三 09:30 剩余 47:32')).toEqual([second, third]);
  expect(textsAt(16, '张三 09:31 剩余 49:43', '张三 09:30 剩余 47:26')).toEqual([second, third]);
  // 49:59 after 137 seconds ends at 2999 + 137 = 3136 instead of 2999: a new item.
  const [next, ...known] = textsAt(137, '张三 09:30 剩余 49:59', '张三 09:31 剩余 47:42', '张三 09:30 剩余 45:25');
  expect(known).toEqual([second, third]);
  expect([first, second, third]).not.toContain(next);
});

test('items whose times are seconds apart, or shown late, aren’t mistaken for each other: only their order tells them apart', () => {
  const clocks = createListClocks();
  clocks.compare('张三 剩余 50:00', '张三 剩余 49:59');
  const textsAt = (second: number, ...texts: string[]) => clocks.tellApart(show(...texts), 1000 * second).map(({ text }) => text);
  const [first, second] = textsAt(0.9, '张三 剩余 49:59', '张三 剩余 49:58');
  expect(first).toBe(second);
  expect(textsAt(5, '张三 剩余 49:54', '张三 剩余 49:53')).toEqual([first, second]);
});
