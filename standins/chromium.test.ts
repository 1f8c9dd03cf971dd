import { expect } from 'vitest';
import { test } from '../tests/support/page';

test('pages of the test browser speak Chinese and keep Beijing time', async ({ page }) => {
  await page.setContent('<p>你好</p>');
  expect(await page.textContent('p')).toBe('你好');
  expect(await page.evaluate(() => [navigator.language, new Date(0).getHours()])).toEqual(['zh-CN', 8]);
});
