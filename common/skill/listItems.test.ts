/*
 * Checks that a remembered list item is found again, or told from another, after its list has
 * changed. `rememberItems` gets the whole list first, since own words and twins come from
 * comparing all rows; its result is then held against later rows.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isAnother, lastingText, placeOfItem, rememberItems } from './listItems';

/**
 * Ids follow position, so a later call gives the same ids to other texts, like a page that reuses
 * its elements.
 */
const rows = (...texts: string[]) => texts.map((text, at) => ({ id: `row-${at}`, text }));
const [first] = rememberItems({}, rows('DD20260013 青岚茶业 13800000015 待发货', 'DD20260014 海丰茶行 13900000016 待发货'));

test('items that say the same, whose elements are used again once finished ones have gone', () => {
  const [, second, third] = rememberItems({}, rows('通过', '通过', '通过', '通过'));
  // With 3 of 4 twins left, rank 1 moves up by one to 0; with 2 left, rank 2 moves up by two.
  expect([placeOfItem(second, rows('通过', '通过', '通过')), placeOfItem(third, rows('通过', '通过'))]).toEqual([0, 0]);
});

// The new order keeps four of the five own words of `first`, enough for `isSameItem`, but lacks
// the code DD20260013, so `hasOtherCode` rules it out.
test.each([
  ['has another state', ['DD20260014 海丰茶行 待发货', 'DD20260013 青岚茶业 13800000015 已发货'], 1],
  ['is gone, and its customer has ordered again', ['DD20260099 青岚茶业 13800000015 待发货', 'DD20260014 海丰茶行 待发货'], -1],
])('an order that %s', (_change, now, place) => expect(placeOfItem(first, rows(...now))).toBe(place));

test('an item without a word of its own is found where the list is sorted anew', () => {
  const [item] = rememberItems({}, rows('张三 事假 2 天', '张三 病假 1 天', '李四 事假 1 天', '王五 调休 2 天'));
  // New ids leave only the whole text to match by.
  const now = ['张三 病假 1 天', '李四 事假 1 天', '王五 调休 2 天', '张三 事假 2 天'].map((text, at) => ({ id: `new-${at}`, text }));
  expect(placeOfItem(item, now)).toBe(3);
});

test.each([
  ['张三 剩余:04:59', '张三 剩余:'],
  ['张三 剩余 2 天 03:04:05 事假 1 天', '张三 剩余  事假 1 天'],
  ['剩余 1 小时 4 分 59 秒 张三', '剩余  张三'],
  ['张三 ¥1,200.00 04 : 59 事假', '张三 ¥1,200.00  事假'],
  ['张三 2026.03.02 09:15', '张三 2026.03.02 09:15'],
  ['张三 2026-03-02 09:15:22', '张三 2026-03-02 09:15:22'],
  ['张三 3月2日 09:15', '张三 3月2日 09:15'],
])('in a list whose time runs, %s says %s', (text, lasting) => {
  expect([lastingText({ hasClock: true }, text), lastingText({}, text)]).toEqual([lasting, text]);
});

afterEach(() => void vi.useRealTimers());

// What was finished since 10:20 looks like this at 10:30. Undefined: it can't be told.
test.each([
  ['张三 事假 2026-03-02 09:15', '张三 事假 2026-03-04 09:15', true],
  ['张三 事假 3月2日', '张三 事假 3月4日', true],
  ['张三 事假 2026-03-09 09:15', '张三 事假 2026-03-09 08:40', true],
  ['张三 事假 2026-03-02 更新 2026-03-08 17:00', '张三 事假 2026-03-02 更新 2026-03-09 10:25', false],
  ['张三 事假 2026-03-02', '张三 事假 2026-03-09', undefined],
  ['张三 年假 2026-04-01', '张三 年假 2026-05-01', undefined],
  ['张三 差旅费 350.00', '张三 差旅费 420.00', undefined],
])('%s, and then %s', (text, now, expected) => {
  // Months count from 0, so this is 9 March; `isAnother` reads this clock for the current year and
  // the latest plausible time.
  vi.useFakeTimers({ now: new Date(2026, 2, 9, 10, 30) });
  const [finished] = rememberItems({}, rows(text));
  // With five minutes' tolerance, 08:40 is before 10:15 and proves another item; 10:25 doesn't. A
  // bare 2026-03-09 counts as 23:59, still to come, so it tells nothing.
  expect(isAnother(finished, { text: now }, new Date(2026, 2, 9, 10, 20).getTime())).toBe(expected);
});
