/*
 * Pins down the text handling behind messages: removing model markup, classifying links, naming
 * linked files and cutting a growing text. The functions are called directly on strings, without
 * rendering.
 */
import { expect, test } from 'vitest';
import { classifyMessageLink, fileNameFromLink } from './messageLinks';
import { cleanMessageMarkup } from './messageMarkup';
import { splitStreamingText } from './splitStreamingText';

test.each([
  ['thinking before an answer', '<think>想</think>答', '答'],
  ['nothing but thinking', '<thinking>想</thinking>', '想'],
  ['prefixed and marked tool calls', '前<x:invoke name="a">内</x:invoke><｜｜DSML｜｜tool_calls>内</｜｜DSML｜｜tool_calls>后', '前后'],
  ['an unclosed tag', '答<tool_call>\n\n\n\n续', '答\n\n续'],
  ['markup in code', '`<think>a</think>`\n```\n<invoke>b</invoke>\n```', '`<think>a</think>`\n```\n<invoke>b</invoke>\n```'],
  ['a tag that only begins like one', '<thinker>名</thinker>', '<thinker>名</thinker>'],
])('cleaning %s', (_case, text, cleaned) => expect(cleanMessageMarkup(text)).toBe(cleaned));

test.each([
  ['network', ['https://a.example/x', '//a.example/x', '/api/files/1', 'todo/a.png', 'data:image/png;base64,AA']],
  ['local', ['out/a.pdf', '/home/a.pdf', 'C:\\a.pdf', 'file:///a.pdf', 'qiwu-project://file/?path=a']],
  ['unsupported', ['', 'http://usr/a.pdf', 'JavaScript:alert(1)//a.pdf', 'ftp://a/b.pdf']],
])('%s links', (kind, urls) => expect(urls.map(classifyMessageLink)).toEqual(urls.map(() => kind)));

// "100%.pdf" can't be decoded, so it keeps its raw name. In the last case the text merely repeats
// the address and the path is empty, which leaves the generic name.
test.each([
  ['https://a.example/d?id=1', '报表.xlsx', '报表.xlsx'],
  ['https://a.example/%E8%8C%B6.pdf?x=1', '点这里', '茶.pdf'],
  ['out/100%.pdf', '', '100%.pdf'],
  ['https://a.example/', 'https://a.example/', '文件'],
])('the file behind %s', (address, text, name) => expect(fileNameFromLink(address, text)).toBe(name));

test('a growing text is cut only between top-level blocks, and always at the same places', () => {
  const long = '茶'.repeat(700);
  const blocks = [`${long}\n\n`, `\`\`\`\n${long}\n\n代码\n\`\`\`\n\n`, `列表\n\n1. ${long}\n\n2. 二\n\n   续\n\n`, '结尾'];
  expect(splitStreamingText(blocks.join(''))).toEqual(blocks);
  // The first block has 702 characters, so a cut at 1411 falls just before the closing fence of
  // the second. The open fence must not move the first boundary.
  expect(splitStreamingText(blocks.join('').slice(0, 1411))[0]).toBe(blocks[0]);
});
