import { expect, test } from 'vitest';
import { mainWindowSize } from './windowSize';

test.each([
  // work area, window, smallest size
  [1280, 680, 1280, 600, 1280, 600],
  [1366, 900, 1286, 820, 1280, 600],
  [1440, 1200, 1360, 1000, 1280, 600],
  [1920, 600, 1500, 560, 1280, 560],
  [2560, 500, 1500, 500, 1280, 500],
  [800, 680, 800, 600, 800, 600],
])('on %i × %i the window is %i × %i', (areaWidth, areaHeight, width, height, minWidth, minHeight) => {
  expect(mainWindowSize({ width: areaWidth, height: areaHeight })).toEqual({ width, height, minWidth, minHeight });
});
