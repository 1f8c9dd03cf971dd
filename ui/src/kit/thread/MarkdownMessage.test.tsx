/*
 * Renders one message that mixes a heading, bold text, a table, raw HTML, links and an image, then
 * checks the DOM for what became an element and what did not.
 */
import { expect, test } from 'vitest';
import { eventually, render } from '../../testing/render';
import { MarkdownMessage } from './MarkdownMessage';

test('markup is drawn, foreign HTML, scripts and images are not', async () => {
  const content = `## 结论
**可以签** <img src=x onerror=alert(1)> <b>粗</b>

| 条款 | 风险 |
| --- | --- |
| 验收 | 高 |

[条文](https://law.example/1) [坏](javascript:alert(1)) ![图](https://far.example/a.png)`;
  const { box } = render(<MarkdownMessage content={content} />);
  await eventually(() => expect(box.querySelector('td')?.textContent).toBe('验收'));
  expect(box.querySelector('strong')?.textContent).toBe('可以签');
  expect(box.querySelectorAll('img, b')).toHaveLength(0);
  // The javascript: link must leave no anchor at all, so the list holds one entry and not a second
  // one with an empty href.
  expect([...box.querySelectorAll('a')].map(link => [link.textContent, link.getAttribute('href'), link.rel])).toEqual([
    ['条文', 'https://law.example/1', 'noopener noreferrer'],
  ]);
});
