import { expect, test } from 'vitest';
import { amountLike } from './amounts';

test.each([
  ['3000', '￥1,350.50', '1350.50'],
  ['3,000', '￥1,350.50', '1,350.50'],
  ['-5', '-¥80元', '-80'],
  ['三千', '￥80', '￥80'],
  ['13800000000', '138 0013 8000', '138 0013 8000'],
  ['3000', '10 20', '10 20'],
  ['3000', '两千', '两千'],
])('taught with %s, a field gets %s as %s', (sample, value, written) => {
  expect(amountLike(sample, value)).toBe(written);
});
