/*
 * Checks that Markdown becomes one plain line, while minus signs and pipes within a sentence
 * survive.
 */
import { expect, test } from 'vitest';
import { summaryLine } from './summaryLine';

test.each([
  ['## 结论\n\n- 备货 **4000 盒**\n- 见 `清单`', '结论 备货 4000 盒 见 清单'],
  ['分两步：\n\n| 阶段 | 时间 |\n| --- | :---: |\n| 预热 | 7 天 |', '分两步： 阶段 时间 预热 7 天'],
  ['详见[周报](https://example.com/a) ![走势](/a.png)', '详见周报 走势'],
  ['毛利 -3%，A|B 两款持平', '毛利 -3%，A|B 两款持平'],
])('%j reads %j', (markdown, line) => {
  expect(summaryLine(markdown)).toBe(line);
});
