/*
 * Pins down the text formats that the storyboard parser accepts, the one-line summary made from
 * them, and the folding of stream events into an arriving reply. The functions under test are
 * called directly with literal input, so no server or rendering is involved.
 */
import { expect, test } from 'vitest';
import { emptyReply, withEvent } from './scriptReply';
import { parseVideoStoryboard, promptSummary } from './storyboard';

test('a script is cut into its overview and shots', () => {
  // The lines are joined with carriage returns, which the headings must tolerate at their ends.
  // The text between the storyboard heading and the first shot belongs to no section and is
  // dropped.
  const lines = ['## 视频概述', '一段咖啡广告。', '## 视频分镜：', '开场白', '镜头1 · 0-3秒', '特写咖啡杯。', '镜头 2', '拉远。'];
  expect(parseVideoStoryboard(lines.join('\r\n'))).toEqual([
    { kind: 'overview', title: '视频概述', content: '一段咖啡广告。' },
    { kind: 'shot', title: '镜头 1 · 0–3 秒', content: '特写咖啡杯。', showStoryboardTitle: true },
    { kind: 'shot', title: '镜头 2', content: '拉远。', showStoryboardTitle: false },
  ]);
});

// The fourth row has 40 letters and a limit of 20: 19 are kept and the ellipsis is the twentieth.
test.each([
  ['## 视频概述\n\n一段咖啡\n广告。\n\n## 视频分镜\n\n镜头1', '一段咖啡 广告。'],
  ['## 视频概述\n## 视频分镜\n镜头1 特写', '视频概述 视频分镜 镜头1 特写'],
  ['# 龙井\n在杯中舒展 #春茶', '龙井 在杯中舒展 #春茶'],
  ['龙井'.repeat(20), `${'龙井'.repeat(9)}龙…`],
  [undefined, ''],
])('lists and notices show %j as %j', (prompt, summary) => expect(promptSummary(prompt, 20)).toBe(summary));

// Either heading alone, the two in reverse order, or further words on a heading's line leave the
// script uncut.
test.each(['视频分镜\n镜头1', '视频概述\n镜头1', '视频分镜\n视频概述', '视频概述如下\n视频分镜'])('%j stays whole', content => {
  expect(parseVideoStoryboard(` ${content}\n`)).toEqual([{ kind: 'plain', content }]);
});

// The last two rows aren't shot headings, so the whole body becomes one section under the general
// title.
test.each([
  ['  ### 镜头 3 · 2.5~5 秒 ', '镜头 3 · 2.5–5 秒'],
  ['镜头12：0 至 4秒', '镜头 12 · 0–4 秒'],
  ['镜头1：特写', '视频分镜'],
  ['镜头 3 2.5 秒', '视频分镜'],
])('below the storyboard heading, %j gives the section %s', (line, title) => {
  expect(parseVideoStoryboard(`视频概述,\n连续画面\n${line}\n画面`)).toMatchObject([{ content: '' }, { title, showStoryboardTitle: true }]);
});

test('the reply replaces the reasoning, and a replacement event restarts the text', () => {
  // The delta without text changes nothing, which is why the reasoning is still running
  // afterwards.
  const reasoned = [{ type: 'reasoning', text: '先' }, { type: 'reasoning', text: '想' }, { type: 'delta' }].reduce(withEvent, emptyReply);
  expect(reasoned).toMatchObject({ reasoning: '先想', reasoningRunning: true, reasoningSummary: '思考中' });
  const written = withEvent(reasoned, { type: 'delta', text: '初稿' });
  expect(written).toMatchObject({ content: '初稿', reasoning: '', reasoningRunning: false });
  const replaced = withEvent(written, { type: 'replace_start' });
  expect(replaced).toMatchObject({ content: '', statusText: '正在优化视频方案', reasoningRunning: true, reasoningCollapsed: false });
});
