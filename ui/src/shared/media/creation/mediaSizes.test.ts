/*
 * Checks the pure size functions on fixed inputs, from reading a ratio to fitting content into a
 * box.
 */
import { expect, test } from 'vitest';
import { fitContainSize, normalizeAspectRatio, sizeForAspectRatio, sizeOptionRatio, templateSizeOptions } from './mediaSizes';

// A ratio stays as written while pixels are reduced, so 32:18 is kept. For 21:9 the height is 1200
// * 9 / 21 = 514.3, rounded to 514. A zero side counts as 1, which turns 0:5 into 240x1200.
test.each([
  ['1920 X 1080', '16:9', '1200x675'],
  ['32:18', '32:18', '1200x675'],
  ['1:3', '1:3', '400x1200'],
  ['21:9', '21:9', '1200x514'],
  ['0:5', '0:5', '240x1200'],
  ['0x5', '', '800x800'],
  ['16/9', '', '800x800'],
])('%s is the ratio "%s" with the default size %s', (text, ratio, size) => {
  expect([normalizeAspectRatio(text), sizeForAspectRatio(text)]).toEqual([ratio, size]);
});

test('a size is named by its ratio, else its pixels, else its name', () => {
  const options = [{ id: '1200x800', ratio: '6:4' }, { id: '1200x800' }, { id: 'auto', name: '自动' }, { id: '0x5' }];
  expect(options.map(sizeOptionRatio)).toEqual(['6:4', '3:2', '自动', '0x5']);
});

test("a template's ratios take the server's sizes where it has them", () => {
  const sizes = [{ id: '1600x900', name: '宽屏' }];
  const template = { id: 't', name: '' };
  // 1920x1080 reduces to 16:9 and merges with the first entry, so three ratios give two sizes.
  expect(templateSizeOptions({ ...template, allowedAspectRatios: ['16:9', '1920x1080', '3:4'] }, sizes)).toEqual([
    { id: '1600x900', name: '宽屏', ratio: '16:9' },
    { id: '900x1200', name: '3:4', ratio: '3:4' },
  ]);
  // The unreadable entry drops out, and the template's own ratio steps in.
  expect(templateSizeOptions({ ...template, allowedAspectRatios: ['?'], aspectRatio: '1:1' }, sizes)).toMatchObject([{ id: '800x800' }]);
  // `toBe` demands the same array, not a copy.
  expect(templateSizeOptions(template, sizes)).toBe(sizes);
});

test('content fits a box in its own shape', () => {
  expect(fitContainSize({ width: 400, height: 400 }, { width: 1920, height: 1080 })).toEqual({ width: 400, height: 225 });
  expect(fitContainSize({ width: 0, height: 400 }, { width: 1920, height: 1080 })).toBeNull();
});
