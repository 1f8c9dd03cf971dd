/*
 * Renders KnowledgeContentViewer in a browser page and checks what the reader gets from HTML,
 * Markdown and plain text. The cases settle which text counts as markup, what remains of cleaned
 * HTML and when a picture from another host may appear. The excerpt test calls withoutTags
 * directly, without rendering.
 */
import { expect, test } from 'vitest';
import { page, render, until } from '../../../testing/render';
import { withoutTags } from './foreignContent';
import { KnowledgeContentViewer } from './KnowledgeContentViewer';

/**
 * The content must not be blank, since the viewer renders the data-selectable box only when there
 * is text.
 */
async function show(content: string) {
  const { box } = render(<KnowledgeContentViewer content={content} />);
  return (await until(() => box.querySelector('[data-selectable]'))) as HTMLElement;
}

test('HTML keeps only what shows something, and its links open elsewhere', async () => {
  const view = await show(`<b style="position:fixed" onclick="alert(1)">价格</b><script>alert(1)</script><style>*{display:none}</style>
    <form action="https://a.cn"><input name="x"><button>发送</button></form><iframe src="https://a.cn"></iframe><svg><a href="https://a.cn"></a></svg>
    <meta http-equiv="refresh" content="0;url=https://a.cn"><base href="https://a.cn"><img src="data:," onerror="alert(1)">
    <a href="https://a.cn/" target="_top">外</a><a href="javascript:alert(1)">脚本</a><a href="?app=x">本页</a><TABLE><tr><td>1</td></tr></TABLE>`);
  // Attribute names are listed with each element, so a surviving style or onclick fails the test
  // just as an extra element would.
  const elements = [...view.querySelectorAll('*')].map(element => [element.localName, ...element.getAttributeNames()].join(' '));
  // Of the three anchors only the web address keeps its href. The div is the scroll wrapper of the
  // table, and the HTML parser adds the tbody.
  expect(elements).toEqual(['b', 'img src referrerpolicy', 'a href target rel', 'a', 'a', 'div class', 'table', 'tbody', 'tr', 'td']);
  expect(view.querySelector('a')).toMatchObject({ target: '_blank', rel: 'noopener noreferrer' });
});

test('plain text keeps its lines, and a bare address leaves out its trailing Chinese punctuation', async () => {
  const view = await show('第一行\n第二行  \n详见 https://a.cn/tea。');
  // Two trailing spaces are a hard break in Markdown. The style hides the br and keeps the newline
  // after it, so one break shows, not two.
  expect(view.innerText).toBe('第一行\n第二行\n详见 https://a.cn/tea。');
  expect(view.querySelector('a')?.href).toBe('https://a.cn/tea');
  // List numbers are drawn as markers and are therefore absent from innerText.
  expect((await show('1. 报价\n含运费\n2. 交期')).innerText).toBe('报价\n含运费\n交期');
});

// Both ends of each pattern are anchored, so lost text fails. The first row makes the brackets
// optional, because Markdown turns an address in angle brackets into a link.
test.each([
  ['采购：林晓 <lin@qinglan.com>\n物流：周远 <zhou@qinglan.com>', /^采购：林晓 <?lin@qinglan.com>?\n物流：周远 <?zhou@qinglan.com>?$/],
  ['库存<a 时提醒；若 b>3 则加急', /^库存<a 时提醒；若 b>3 则加急$/],
  ['<p>采购：林晓 <lin@qinglan.com></p><p>库存<a 时提醒；若 b>3</p>', /^采购：林晓 <lin@qinglan.com>\s+库存<a 时提醒；若 b>3$/],
])('nothing after a "<" disappears that is no tag: %s', async (content, shown) => {
  expect((await show(content)).innerText.trim()).toMatch(shown);
});

// URL parsing removes tabs, so the last two rows also point to another host.
test.each([
  ['Markdown', '![图](https://attacker.example/a.png)'],
  ['HTML', '<p><a href="https://attacker.example/"><img src="//attacker.example/a.png"></a></p>'],
  ['HTML with a tab in its scheme', '<img src="ht&#9;tps://attacker.example/a.png">'],
  ['HTML with a tab between its slashes', '<img src="/&#9;/attacker.example/a.png">'],
])('a picture on another host in %s waits for the reader', async (_kind, content) => {
  const view = await show(content);
  expect(view.querySelector('img')).toBeNull();
  await page.getByRole('button', { name: /显示图片/ }).click();
  await expect.poll(() => view.querySelector('img')?.src).toMatch('attacker.example/a.png');
});

test('an excerpt loses its tags, also one that is cut off, and nothing else', () => {
  // Each complete tag becomes one space, hence the double space between the paragraphs.
  expect(withoutTags('<p>林晓 <lin@qinglan.com></p><p>库存<a 时提醒</p><td class="价')).toBe(' 林晓 <lin@qinglan.com>  库存<a 时提醒 ');
});

test('Markdown shows documents as attachments and opens pictures large', async () => {
  const view = await show(
    '[📎](https://a.cn/%E8%8C%B6.pdf?v=1) [首页](https://a.cn/) [坏](javascript:alert) ![茶园](/favicon.ico) ![空]()',
  );
  // The first link has only a paperclip as its label, so its text comes from the decoded file name
  // in the address.
  expect([...view.querySelectorAll('a')].map(link => [link.textContent, link.hasAttribute('data-attachment'), link.target])).toEqual([
    ['茶.pdf', true, '_blank'],
    ['首页', false, '_blank'],
    ['坏', false, ''],
  ]);
  const [image, ...others] = view.querySelectorAll('img');
  expect(others).toEqual([]);
  image.click();
  await expect.element(page.getByRole('dialog').getByAltText('茶园')).toBeInTheDocument();
});
