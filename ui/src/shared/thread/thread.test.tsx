import '../../testing/desktop';
import { createRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { desktop } from '../../testing/desktop';
import { button, eventually, page, render, userEvent } from '../../testing/render';
import {
  ConversationComposer,
  type ConversationEntry,
  ConversationList,
  InteractionCard,
  MarkdownMessage,
  MessageAttachments,
  OwnAddresses,
  PendingMessageQueue,
  ProcessHistory,
  toolStep,
} from '.';
import { rememberHeight } from './list/threadScroller';

// Scripts, event handlers, odd link schemes, a broken table and an unclosed code block all go
// through one message, so a failure in one part would also show in the rest.
test('a hostile reply runs nothing and breaks nothing', async () => {
  // The desktop reports the file as unavailable, so its link has to end up as a disabled button.
  desktop.answer({ conversationLocalResource: () => ({ available: false }), cacheResolveMany: () => ({}) });
  const content = [
    '<script>window.hit = 1</script>\n\n文 <img src=x onerror="window.hit = 1"> <b>粗</b>',
    '[坏](javascript:alert(1)) [更坏](JaVaScRiPt:alert(1)//a.pdf) [页](data:text/html,x) ![图](javascript:alert(1))',
    '[密钥](../../secret.txt) [沙箱](http://usr/a.pdf) [条文](https://law.example/1)',
    '| 甲 | 乙 |\n| --- |\n| 1 | 2 | 3',
    '```js\n没有结束',
  ].join('\n\n');
  const { box } = render(<MarkdownMessage content={content} projectRoot="/project" />);
  // Waiting is needed because the desktop answers asynchronously.
  await eventually(() =>
    expect([...box.querySelectorAll('button:disabled')].map(each => each.textContent)).toEqual(Array(4).fill('不支持打开')),
  );
  // Raw HTML has to stay visible as text and must not become elements, which the next check
  // confirms for the bold tag.
  expect(box.querySelectorAll('script, img, b')).toHaveLength(0);
  expect(box.textContent).toContain('<b>粗</b>');
  // The ordinary https address is the sole anchor left, and it opens a new window without access
  // to this one.
  expect([...box.querySelectorAll('a')].map(link => [link.href, link.target, link.rel])).toEqual([
    ['https://law.example/1', '_blank', 'noopener noreferrer'],
  ]);
  // A code fence without an end still gives a block that runs to the end of the message.
  expect(box.querySelector('pre')?.textContent).toBe('没有结束\n');
  // Of all these targets, only the relative path may reach the desktop as a local file.
  expect(desktop.callsOf('conversationLocalResource')).toEqual([[{ url: '../../secret.txt', projectRoot: '/project' }]]);
});

// Each row holds the message, the address expected in the link and the full visible text. Chinese
// punctuation and a character after a port end an address, while Chinese letters inside a path
// belong to it. Brackets depend on what precedes them: "茶（绿）" is kept whole, but "a.html（新版）" ends
// at the extension.
test.each([
  ['见 https://a.example/x。，', 'https://a.example/x', '见 https://a.example/x。，'],
  ['详见 https://a.example/x，谢谢', 'https://a.example/x', '详见 https://a.example/x，谢谢'],
  ['https://a.example/报告。后面还有（一句）', 'https://a.example/报告', 'https://a.example/报告。后面还有（一句）'],
  ['www.a.example，好', 'http://www.a.example', 'www.a.example，好'],
  ['（见 https://a.example/x）', 'https://a.example/x', '（见 https://a.example/x）'],
  ['https://a.example/茶（绿）', 'https://a.example/茶（绿）', 'https://a.example/茶（绿）'],
  ['https://a.example/a.html（新版）', 'https://a.example/a.html', 'https://a.example/a.html（新版）'],
  ['地址：**https://a.example/x**请查看', 'https://a.example/x', '地址：https://a.example/x请查看'],
  ['www.a.example，', 'http://www.a.example', 'www.a.example，'],
  ['已收到你在http://127.0.0.1:18571上的 3 步演示', 'http://127.0.0.1:18571', '已收到你在http://127.0.0.1:18571上的 3 步演示'],
  ['官网：www.a.example，欢迎下单。电话见：1', 'http://www.a.example', '官网：www.a.example，欢迎下单。电话见：1'],
  ['（www.a.example）或官网', 'http://www.a.example', '（www.a.example）或官网'],
  ['见https://a.example/files/12月报告 末页', 'https://a.example/files/12月报告', '见https://a.example/files/12月报告 末页'],
])('the link in %s ends where its address does', async (content, address, text) => {
  const { box } = render(<MarkdownMessage content={content} />);
  // The href may hold Chinese characters in percent-encoded form, so it is decoded before the
  // comparison. Comparing the text as well makes sure that nothing is lost around the link.
  await eventually(() => expect([decodeURI(box.querySelector('a')!.getAttribute('href')!), box.textContent]).toEqual([address, text]));
});

// Bold marks, an enumeration comma and a conjunction directly before an address must neither join
// two links nor swallow one.
test('each of several addresses in a Chinese sentence is a link', async () => {
  const { box } = render(<MarkdownMessage content="**https://a.example/1**、https://a.example/2，或http://b.example/3。**注意**" />);
  await eventually(() =>
    expect([...box.querySelectorAll('a')].map(link => link.href)).toEqual([
      'https://a.example/1',
      'https://a.example/2',
      'http://b.example/3',
    ]),
  );
  expect(box.textContent).toBe('https://a.example/1、https://a.example/2，或http://b.example/3。注意');
});

test('a reply requests nothing from other hosts by itself, neither for a picture nor for a file', async () => {
  desktop.answer({ cacheResolveMany: () => ({}) });
  // The second address is percent-encoded here but listed with the plain character in OwnAddresses
  // below, so the two spellings have to be recognised as the same.
  const [leak, own] = ['https://attacker.example/px.png?leak=1', 'https://files.example/%E8%8C%B6.png'];
  const content = `![图](${leak}) ![图](${own}) ![图](/api/files/1.png) [合同.pdf](https://attacker.example/a.pdf?leak=1)`;
  const { box } = render(
    <OwnAddresses value='[{"url":"https://files.example/茶.png"}]'>
      <MarkdownMessage content={content} />
    </OwnAddresses>,
  );
  const sources = () => [...box.querySelectorAll('img')].map(image => image.getAttribute('src'));
  // The foreign picture is represented by its description and host until the reader asks for it.
  await expect.element(page.getByText('图 · attacker.example')).toBeVisible();
  await eventually(() => expect(sources()).toEqual([own, '/api/files/1.png']));
  // Resolving addresses through the desktop cache would be a request too, so neither the foreign
  // picture nor the foreign file may appear there.
  expect(JSON.stringify(desktop.callsOf('cacheResolveMany'))).not.toContain('attacker');
  // After the click the picture loads in its original place, ahead of the other two.
  await button('显示图片').click();
  await eventually(() => expect(sources()).toEqual([leak, own, '/api/files/1.png']));
});

// The name contains a right-to-left override, which would make the browser draw the rest
// backwards, so ".exe" would no longer stand at the end. The expected text is the same name
// without that character.
test('a file name can’t hide its extension behind reading marks', async () => {
  render(<MessageAttachments attachments={[{ type: 'file', url: '/api/files/1', name: '工资表\u202Excslx.exe' }]} />);
  await expect.element(page.getByText('工资表xcslx.exe', { exact: true })).toBeVisible();
});

test('a local file is shown in its folder, until it is gone', async () => {
  desktop.answer({
    // The file exists when it is looked up but is gone when its folder is to be opened, as if it
    // had been deleted in between.
    conversationLocalResource: ({ reveal }) =>
      reveal ? { available: false } : { available: true, path: '/a', previewUrl: 'qiwu-project://file/' },
  });
  // A JSX attribute keeps backslashes literally, so the message really contains doubled ones, and
  // Markdown reduces each pair to one.
  render(<MarkdownMessage content="[报表.xlsx](C:\\out\\a.xlsx)" />);
  await button('打开文件夹').click();
  // The failed attempt must explain itself and also turn the button into its disabled form.
  await expect.element(page.getByText('不支持打开：文件不在当前设备上')).toBeVisible();
  await expect.element(button('不支持打开')).toBeDisabled();
});

test('only a finished message above 6000 characters is folded, and it stays as the reader left it', async () => {
  // The messages share one key, and the text is a single repeated character, so counting that
  // character tells how much is shown.
  const message = (length: number, completed = true) => (
    <MarkdownMessage content={'茶'.repeat(length)} messageKey="s:long" completed={completed} />
  );
  const { box, rerender } = render(
    [message(6000), message(6001, false), message(6001)].map((each, index) => <div key={index}>{each}</div>),
  );
  // Exactly 6000 characters stay whole, 6001 stay whole while unfinished, and 6001 in a finished
  // message are cut to 2600.
  await eventually(() =>
    expect([...box.querySelectorAll('[data-selectable]')].map(each => each.textContent.match(/茶/g)!.length)).toEqual([6000, 6001, 2600]),
  );
  await button('展开全部').click();
  // The single message replaces the three wrapped ones and is mounted anew, so its unfolded state
  // cannot come from the old component.
  rerender(message(6001));
  await expect.element(button('收起全文')).toBeVisible();
  expect(localStorage.getItem('qiwu-expanded-long-messages-v1')).toBe('["s:long"]');
});

test('the list opens at its end, follows it, and keeps the reader’s place once they scroll away', async () => {
  const scrollRef = createRef<HTMLDivElement>();
  // Builds rows for a half-open range of numbers: from 50 to 80 gives rows 50 to 79. The numbers
  // serve as keys, so a row keeps its identity when older ones are added before it.
  const rows = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index): ConversationEntry => {
      const number = from + index;
      // Heights differ and are fractional: row 63 is 121.3 px high, row 65 only 61.3. A list that
      // assumed equal or whole heights would drift.
      return { key: `${number}`, version: '1', render: () => <div id={`row${number}`} style={{ height: 61.3 + (number % 5) * 20 }} /> };
    });
  // The fixed height makes the list scroll, and later props override the conversation given first.
  const list = (entries: ConversationEntry[], props = {}) => (
    <div style={{ display: 'flex', flexDirection: 'column', height: 400 }}>
      <ConversationList conversationId="a" threadKind="assistant" entries={entries} scrollRef={scrollRef} {...props} />
    </div>
  );
  // The distance from the lower edge of the view to the end of the content, 0 at the very bottom.
  const below = () => scrollRef.current!.scrollHeight - scrollRef.current!.scrollTop - scrollRef.current!.clientHeight;
  // A row that is not rendered yet makes the callback throw, so this retries until the row exists
  // and then returns its top edge.
  const shows = (number: number) => eventually(() => document.getElementById(`row${number}`)!.getBoundingClientRect().top);
  const { rerender, box } = render(list(rows(50, 80)));
  // One row is appended after the first render, so the list must follow its end and not just open
  // there.
  rerender(list(rows(50, 81)));
  await shows(80);
  // Fractional heights can leave a remainder below 2 px even at the end.
  expect(below()).toBeLessThan(2);

  // The same scroll and growth are checked with all rows rendered and with only those near the
  // view.
  for (const [conversationId, mode] of [
    ['a', 'stable'],
    ['b', 'virtual'],
  ]) {
    if (mode === 'virtual') {
      // A conversation whose row heights are all known before it is first shown.
      for (const { key, version } of rows(50, 81)) rememberHeight('b', key, version, 61.3 + (Number(key) % 5) * 20);
      rerender(list(rows(50, 81), { conversationId }));
      await eventually(() => expect(box.querySelectorAll('[data-virtual-conversation-key]').length).toBeGreaterThan(0));
      // The first row is far above the view, so its absence shows that rows are really being left
      // out.
      expect(document.getElementById('row50')).toBeNull();
    }
    await userEvent.wheel(scrollRef.current!, { delta: { y: -1500 } });
    // Besides the distance, the scrolling mark must be gone; a position measured during the
    // movement would not be a fair starting point.
    await eventually(() => expect([below() > 1400, scrollRef.current!.hasAttribute('data-user-scrolling')]).toEqual([true, false]));
    const before = await shows(63);
    // Adds 30 older rows above and one below and reserves space at the top, all in one render,
    // which is the hardest case for keeping the place.
    rerender(list(rows(20, 82), { conversationId, topInset: 64 }));
    // The 31 rows so far add up to about 3100 px and all 62 to about 6220, so passing 6000 means
    // the older rows have taken their space.
    await eventually(() => expect(scrollRef.current!.scrollHeight).toBeGreaterThan(6000));
    // Row 63 was in view before, so it may move by no more than a rounding pixel.
    expect(Math.abs((await shows(63)) - before)).toBeLessThanOrEqual(1);
    // A new token brings the list back to its end although the reader had scrolled away.
    rerender(list(rows(20, 82), { conversationId, pinToBottomToken: 1 }));
    await eventually(() => expect(below()).toBeLessThan(2));
  }
});

test('the composer ignores a late echo of its host, but takes a text from outside', async () => {
  // The change handler does nothing, so the host's value moves only when the test renders again.
  const composer = (value: string, valueRevision = 0) => (
    <ConversationComposer placeholder="消息" value={value} valueRevision={valueRevision} onChange={() => {}} onSend={onSend} />
  );
  const onSend = vi.fn();
  const { rerender } = render(composer(''));
  await userEvent.type(page.getByRole('textbox'), 'abc');
  // The host reports "a" after "abc" has been typed, with the same revision. Taking it over would
  // lose two characters.
  rerender(composer('a'));
  await button('发送').click();
  expect(onSend.mock.calls).toEqual([['abc']]);
  // The value is the same as before; the higher revision alone marks it as a text to take over.
  rerender(composer('a', 1));
  await expect.element(page.getByRole('textbox')).toHaveValue('a');
});

test('questions are answered one by one; every choice outlives a failed submission and a look elsewhere', async () => {
  const options = [{ label: '甲' }, { label: '乙' }];
  const questions = [
    { id: 'one', question: '单选', options },
    { id: 'many', question: '多选', multiSelect: true, options },
    { id: 'optional', question: '可选', required: false },
    { id: 'last', question: '最后' },
  ];
  // The first submission fails as a lost connection would, and the following ones succeed.
  const onSubmit = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch')).mockResolvedValue(undefined);
  const card = <InteractionCard interaction={{ requestId: 'r', kind: 'questions', questions }} onSubmit={onSubmit} />;
  const first = render(card);
  await page.getByText('甲').click();
  // The second click on the same option takes the choice back, so this required question is
  // unanswered again.
  await page.getByText('甲').click();
  await expect.element(button('下一个')).toBeDisabled();
  // Leaving the decision to the assistant moves on to the next question, hence the step back. The
  // option chosen afterwards has to replace that decision.
  await button('AI 来判断').click();
  await button('上一个').click();
  await page.getByText('乙').click();
  await button('下一个').click();
  await page.getByRole('checkbox', { name: '乙' }).click();
  // The user has a look at another conversation.
  first.unmount();
  // A new instance with the same request must open at the second question with its first tick
  // still set.
  render(card);
  await page.getByRole('checkbox', { name: '甲' }).click();
  // The spaces around the free text must be missing from the submitted answer.
  await page.getByRole('textbox').fill(' 丙 ');
  await button('下一个').click();
  // The optional question is passed without an answer and has to be reported as skipped.
  await button('下一个').click();
  // On the last question this choice submits straight away, which triggers the prepared failure.
  await button('AI 来判断').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('提交失败，请重试');
  await button('提交回答').click();
  await expect.element(button('提交中…')).toBeDisabled();
  // Looks at the repeated submission, which must carry all the answers without asking for them
  // again. The selected options appear in the order they were ticked, so "乙" comes before "甲".
  expect(onSubmit.mock.lastCall![0].answers).toEqual([
    { questionId: 'one', selected: ['乙'] },
    { questionId: 'many', selected: ['乙', '甲'], custom: '丙' },
    { questionId: 'optional', skipped: true },
    { questionId: 'last', decision: 'delegate', instruction: '请根据当前上下文自行决定该问题。' },
  ]);
});

test('omitted steps load when the process is expanded, and again after a failure, and it stays expanded', async () => {
  // The first request fails, so the panel has to stay closed and offer another attempt.
  const load = vi.fn().mockRejectedValueOnce(new Error()).mockResolvedValue(undefined);
  const steps = [{ ...toolStep('a', '查询', 'done'), detail: '细节' }];
  const panel = <ProcessHistory steps={steps} running={false} cacheKey="s:m" detailsDeferred onRequestDetails={load} />;
  const { unmount } = render(panel);
  await button('共执行 1 轮，展开执行过程').click();
  await page.getByText('共执行 1 轮 · 加载失败，点击重试').click();
  // Opening the panel unfolds every step with a detail, so no further click is needed to see it.
  await expect.element(page.getByText('细节')).toBeVisible();
  unmount();
  // The new instance finds the cache key and starts expanded, without a click or another request.
  render(panel);
  // Folding a single step must work even though the panel started with all of them unfolded.
  await button('收起步骤：查询').click();
  await expect.element(page.getByText('细节')).not.toBeInTheDocument();
});

test('a double click on a waiting message neither stops the reply that it now waits for nor reaches the message below', async () => {
  const done: string[] = [];
  // The queue keeps real state, so the first click of a pair changes the rows before the second
  // one lands.
  function Queue() {
    const [items, setItems] = useState(
      ['发布', '改颜色', '改标题'].map(id => ({ id, content: id, held: id === '发布' ? '已停止' : undefined })),
    );
    // Records the action before changing the items, so a second click that gets through shows up
    // as an extra entry.
    const note = (action: string, change: (id: string) => typeof items) => (id: string) => {
      done.push(`${action} ${id}`);
      setItems(change(id));
    };
    return (
      <PendingMessageQueue
        items={items}
        onGuide={note('send', id => items.map(item => (item.id === id ? { ...item, held: undefined } : item)))}
        onEdit={() => {}}
        onDelete={note('delete', id => items.filter(item => item.id !== id))}
      />
    );
  }
  render(<Queue />);
  // Sending releases the held message, which changes the controls in its row while the pointer is
  // still there.
  await button('继续发送').dblClick();
  // Once the first row is gone, the next one moves up under the pointer and must not be deleted by
  // the second click.
  await button('删除待发送消息').first().dblClick();
  expect(done).toEqual(['send 发布', 'delete 发布']);
});
