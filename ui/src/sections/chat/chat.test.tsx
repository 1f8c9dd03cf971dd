/*
 * Drives the chat through its visible controls: drafts, queued messages, files, groups, deleted
 * sessions, video cards and questions from the assistant. Most tests render the same section for
 * some user and place, act as that user would, and then look at the thread, the composer or the
 * stored data. Races and failures are made on purpose, by holding an answer back, losing it or
 * rejecting a call, and the test then checks that nothing typed is lost or sent twice. Such a
 * replacement has to be in place before the step that triggers the call.
 */
import { expect, test, vi } from 'vitest';
import { ApiError, enterpriseApi } from '../../api';
import { automationApi } from '../../api/browser';
import { assistantApi } from '../../api/chat';
import { AssistantChatWorkspace } from '../../shared/chat';
import { VideoTaskCard } from '../../shared/media/VideoTaskCard';
import { drop, enterWhileComposing, picture } from '../../testing/files';
import { failOnce, holdBack, holdUploads, loseAnswer, mayBeSaved } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, eventually, page, render, see, userEvent } from '../../testing/render';
import { renderSignedIn, signInAs } from '../../testing/signedIn';
import ChatSection from './wubao.section';

/**
 * The element and the two locators can be shared by the tests, because a locator looks its element
 * up anew at each use.
 */
const section = <ChatSection section="wubao" shown />;
const composer = page.getByRole('textbox', { name: /发消息|问梧宝/ });
const thread = page.getByRole('log');

async function chooseFromMenu(name: string) {
  await button('会话操作').click();
  await page.getByRole('menuitem', { name, exact: true }).click();
}

/**
 * Makes a session with one colleague in it, opens it as the member and returns its id. The heading
 * counts the user as well, hence （2） for one invited person.
 */
async function openGroup() {
  await signInAs('member');
  const chats = prepared(assistantApi);
  const { session } = await chats.createSession();
  const { members } = await enterpriseApi.listMembers();
  await chats.createGroupSession(session.id, [members.find(({ displayName }) => displayName === '周远')!.userId]);
  await renderSignedIn(section, { as: 'member', at: { section: 'wubao', sessionId: session.id } });
  await expect.element(page.getByRole('heading', { name: '（2）' })).toBeVisible();
  return session.id;
}

// The second starter replaces the first but leaves the user's own line alone. What is typed next
// lands inside the starter, at the place meant for the topic, so 新品 ends up in the middle of the
// sentence.
test('a newcomer fills in a starter prompt, and the Enter of an input method sends nothing', async () => {
  const createSession = vi.spyOn(assistantApi, 'createSession');
  await renderSignedIn(section, { as: 'newcomer' });
  await userEvent.type(composer, '周五前要');
  await button('写一段文案').click();
  await button('制定工作计划').click();
  await expect.element(composer).toHaveFocus();
  await userEvent.keyboard('新品');
  // This Enter only confirms a word of the input method. If it were taken for a real one,
  // createSession would have been called by the check below.
  enterWhileComposing(composer);
  await expect.element(composer).toHaveValue('周五前要\n帮我为新品制定一个计划');
  expect(createSession).not.toHaveBeenCalled();

  await userEvent.keyboard('{Enter}');
  await expect.element(button('批准计划')).toBeVisible();
  // The reply is still open here, so this message is queued instead of sent. Stopping the reply
  // releases the queue, and the answer must quote the edited text, 改过了.
  await userEvent.keyboard('先别发{Enter}');
  await button('编辑待发送消息').click();
  await page.getByRole('textbox', { name: '消息内容' }).fill('改过了');
  await button('保存').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await button('停止回复').click();
  await expect.element(thread.getByText('已暂停')).toBeVisible();
  await expect.element(thread.getByText(/收到：“改过了”/)).toBeVisible();
});

test('a queued message that is being delivered elsewhere stays in sight and can’t be changed', async () => {
  const sessionId = 'chat-autumn-launch';
  await signInAs('owner');
  const queue = prepared(assistantApi);
  const { message } = await queue.createPendingMessage(sessionId, { content: '再补一份报价' });
  // Claiming the message through the API plays another client that has begun to deliver it. From
  // then on a delete button here would promise something that can no longer be kept.
  await queue.claimPendingMessage(sessionId, message.id);
  await renderSignedIn(section, { at: { section: 'wubao', sessionId } });
  await expect.element(page.getByText('再补一份报价')).toBeVisible();
  await expect.element(page.getByText('正在发送…')).toBeVisible();
  expect(button('删除待发送消息').elements()).toEqual([]);
});

test('an automation and at most six files go with a message, and the draft survives a reload', async () => {
  const at = { section: 'wubao', sessionId: 'chat-autumn-launch' } as const;
  const first = await renderSignedIn(section, { at });
  await expect.element(thread.getByRole('table')).toBeVisible();
  // Of 图0 to 图7 the first six are kept, up to 图5. Removing 图5 leaves five, the number of pictures
  // expected in the thread at the end.
  drop(composer, ...Array.from({ length: 8 }, (_, index) => picture(`图${index}.png`)));
  await see('最多添加 6 个附件');
  await button('移除附件 图5.png').click();
  // Unmounting and rendering again stands in for the reload. The files have to come back from the
  // stored draft, as they are not added a second time.
  first.unmount();

  const { opened } = await renderSignedIn(section, { at });
  // The list of automations is held back, so the Enter comes before there is anything to choose.
  // It has to take effect once the list arrives.
  const listed = holdBack(automationApi, 'listBrowserSkills');
  await userEvent.type(composer, '/导出{Enter}');
  listed.resolve();
  await expect.element(composer).toHaveValue('技能「导出订单列表」 ');
  await button('发送').click();
  await button('执行导出订单列表').click();
  expect(opened).toMatchObject([{ section: 'browser' }]);
  await expect.poll(() => thread.getByRole('img', { name: /^图\d/ }).elements()).toHaveLength(5);
  await expect.element(composer).toHaveValue('');
});

test('an Enter that is quicker than the members of a group waits for them, and then mentions or sends', async () => {
  for (const [typed, kept, sent] of [
    ['@周', '@周远 ', 0],
    ['@所有人', '', 1],
  ] as const) {
    const listed = holdBack(assistantApi, 'listSessionMembers');
    const { unmount } = await renderSignedIn(section, { at: { section: 'wubao', sessionId: 'chat-gift-boxes' } });
    await expect.element(thread.getByText('首批备货 4000 盒')).toBeVisible();
    await userEvent.type(composer, `${typed}{Enter}`);
    // While the members are unknown, Enter may neither send the text nor drop it.
    await expect.element(composer).toHaveValue(typed);
    listed.resolve();
    await expect.element(composer).toHaveValue(kept);
    await expect.poll(() => thread.getByText(typed, { exact: true }).elements()).toHaveLength(sent);
    await composer.fill('');
    unmount();
  }
});

test('a message waits for its file, and a session that couldn’t be loaded says so', async () => {
  // The rejection lasts until mockRestore, so attempts by the page to load again fail as well and
  // the alert stays.
  const load = vi.spyOn(assistantApi, 'listMessages').mockRejectedValue(new Error());
  await renderSignedIn(section, { at: { section: 'wubao', sessionId: 'chat-autumn-launch' } });
  await expect.element(page.getByRole('alert')).toHaveTextContent('加载消息失败');
  // Any earlier, the page could recover by itself before the click.
  const restore = ({ target }: MouseEvent) => (target as Element).textContent === '重试' && load.mockRestore();
  // A capturing listener on the document runs before the button's own handler, so the load that
  // this click starts already reaches the real method.
  document.addEventListener('click', restore, { capture: true });
  await button('重试').click();
  document.removeEventListener('click', restore, { capture: true });
  await expect.element(thread.getByRole('table')).toBeVisible();

  // With the upload held, Enter must leave both text and file in the composer. The second Enter,
  // after the upload, sends them together.
  const finishUploads = holdUploads();
  drop(composer, picture('报价.png'));
  await userEvent.type(composer, '请看附件{Enter}');
  await expect.element(button('发送')).toBeDisabled();
  await expect.element(composer).toHaveValue('请看附件');
  finishUploads();
  await expect.element(button('移除附件 报价.png')).toBeVisible();
  await userEvent.type(composer, '{Enter}');
  await expect.element(thread.getByRole('img', { name: '报价.png' })).toBeVisible();
});

test('a session is renamed, shared, made a group, handed over and left', async () => {
  await renderSignedIn(section, { as: 'member', initialSend: { text: '排班', nonce: 1 } });
  await expect.element(thread.getByText('共执行 1 轮')).toBeVisible();
  await chooseFromMenu('重命名');
  await expect.element(page.getByRole('textbox', { name: '会话名称' })).toHaveFocus();
  await userEvent.keyboard('门店排班{Enter}');
  await chooseFromMenu('分享会话');
  await expect.element(page.getByRole('img', { name: '分享二维码' })).toBeVisible();
  await userEvent.keyboard('{Escape}');

  await chooseFromMenu('拉人讨论');
  for (const name of ['周远', '袁梦']) {
    await page.getByPlaceholder('搜索成员').fill(name);
    await button(name).click();
  }
  // The button counts the two people picked, while the heading below counts the user too and shows
  // 3.
  await button('确定（2）').click();
  await expect.element(page.getByRole('heading', { name: '门店排班（3）' })).toBeVisible();
  await userEvent.type(composer, '@袁');
  await page.getByRole('option', { name: '袁梦' }).click();
  await expect.element(composer).toHaveValue('@袁梦 ');
  await composer.fill('@周');
  await expect.element(page.getByRole('option', { name: '周远' })).toBeVisible();
  await composer.fill('@周某');
  await expect.element(page.getByRole('option', { name: '周远' })).not.toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  await expect.element(composer).toHaveValue('');

  await userEvent.type(composer, '写 50000 字长文 @AI');
  await page.getByRole('option', { name: '梧宝' }).click();
  await userEvent.keyboard('{Enter}');
  await expect.element(thread.getByText(/第 1 节/)).toBeVisible();
  // In a group a message that doesn't mention the assistant goes straight to the thread, even
  // while a long reply is being written.
  await userEvent.type(composer, '大家先看这个{Enter}');
  await expect.element(thread.getByText('大家先看这个')).toBeVisible();
  await button('停止回复').click();
  await expect.element(thread.getByText('已暂停')).toBeVisible();
  // The `s` flag lets the dots cross line breaks. The text must show question, reply and later
  // message in this order, although the reply was still growing when the last one was sent.
  expect(thread.element().textContent).toMatch(/50000 字长文.*第 1 节.*大家先看这个/s);

  await chooseFromMenu('群成员');
  // The hand-over takes effect although its response is lost. The 移除 buttons vanish because the
  // user no longer owns the group, and leaving it is possible afterwards.
  loseAnswer(assistantApi, 'transferSessionOwnership');
  await button('转让').first().click();
  await see(mayBeSaved);
  await expect.element(button('移除').first()).not.toBeInTheDocument();
  await page.getByRole('dialog').getByText('关闭', { exact: true }).click();
  await chooseFromMenu('退出群聊');
  await button('退出').click();
  await expect.element(page.getByText('我是梧宝，很高兴见到你！')).toBeVisible();
});

test('a session whose delete response was lost is removed on the second try, and a new one is ready for typing', async () => {
  await renderSignedIn(section, { as: 'admin', initialSend: { text: '临时会话', nonce: 1 } });
  await expect.element(thread.getByText('共执行 1 轮')).toBeVisible();
  const row = button('会话操作：临时会话');
  await button('新建会话').click();
  await expect.element(composer).toHaveFocus();

  await row.click();
  await page.getByRole('menuitem', { name: '删除会话' }).click();
  // The first attempt deletes the session but looks uncertain to the user, so the dialog stays
  // open. The second one finds the session gone already and has to end like a success: dialog
  // closed, row removed.
  loseAnswer(assistantApi, 'deleteSession');
  await button('删除').click();
  await see(mayBeSaved);
  await button('删除').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(row).not.toBeInTheDocument();
});

test('what was typed in a session that somebody else deletes moves to the new conversation; drafts of another tab stay', async () => {
  const { session } = await renderSignedIn(section, { as: 'member', initialSend: { text: '临时会话', nonce: 1 } });
  await expect.element(thread.getByText('共执行 1 轮')).toBeVisible();
  const storageKey = `qiwu-chat-drafts:${session.user.id}:${session.enterpriseId}:assistant`;
  // Writing straight to the storage plays another tab. A window gets no storage event for its own
  // writes, so the page isn't told and must read the stored drafts again before it saves its own.
  localStorage.setItem(storageKey, JSON.stringify({ other: { text: '另一个标签页', attachments: [] } }));
  await composer.fill('还没写完的话');
  const [{ id }] = (await assistantApi.listSessions()).sessions;
  // Both entries have to be there: saving one draft must merge it into the stored object, not
  // overwrite the whole.
  expect(JSON.parse(localStorage.getItem(storageKey)!)).toMatchObject({ other: { text: '另一个标签页' }, [id]: { text: '还没写完的话' } });
  // The call bypasses the page, which has to notice by itself that its open session no longer
  // exists.
  await assistantApi.deleteSession(id);
  await see('会话已不存在，未发送的内容已移到新对话');
  await expect.element(composer).toHaveValue('还没写完的话');
  await expect.element(thread.getByText('共执行 1 轮')).not.toBeInTheDocument();
});

test('the browser’s panel forgets a session that is gone, keeps its own sessions, and lets its host draw run cards', async () => {
  // The value is stored as JSON, hence the quotes inside the string. It names a session that
  // doesn't exist and must be cleared, not kept as the current one.
  localStorage.setItem('remembered', '"deleted"');
  await renderSignedIn(
    <AssistantChatWorkspace compact scene="browser" sessionStorageKey="remembered" renderRunCard={(_id, card) => <i>{card.status}</i>} />,
  );
  await eventually(() => expect(localStorage.getItem('remembered')).toBeNull());
  await expect.element(button('会话操作')).toBeDisabled();
  await userEvent.type(composer, '执行导出订单列表{Enter}');
  await expect.element(thread.getByText('awaiting_confirmation')).toBeVisible();
  await button('会话列表').click();
  const { sessions } = await assistantApi.listSessions({ scene: 'browser' });
  expect([localStorage.getItem('remembered'), document.querySelectorAll('[data-chat-session-row]').length]).toEqual([
    expect.stringContaining(`"${sessions[0].id}"`),
    1,
  ]);
});

// In both cases the server has accepted the retry; they differ in whether the answer gets back.
// The card must therefore rely on the task's status and not on the response alone.
test.each([
  ['arrives', async () => ({ task: { id: 'v', status: 'pending' } })],
  ['is lost', () => Promise.reject(new TypeError('Failed to fetch'))],
])('a failed video is generated again and then followed when the response %s', async (_outcome, retry) => {
  const read = vi
    .spyOn(enterpriseApi, 'getVideoGenerationTask')
    .mockResolvedValue({ task: { id: 'v', status: 'failed', retryable: true } } as never);
  vi.spyOn(enterpriseApi, 'retryVideoGenerationTask').mockImplementation(() => {
    // The status changes before the response is settled, so even after the lost response the next
    // read finds the task running at 40 percent.
    read.mockResolvedValue({ task: { id: 'v', status: 'running', progress: 40 } } as never);
    return retry() as never;
  });
  render(<VideoTaskCard task={{ taskId: 'v', mediaType: 'video', source: 'qiwu' }} />);
  await expect.element(page.getByText('生成失败')).toBeVisible();
  await button('重新生成').click();
  await expect.element(page.getByText('生成中 · 40%')).toBeVisible();
});

// Outside a group the question takes the place of the composer. The next test covers groups, where
// the composer has to stay for the others.
test('a reply with an open question says that it waits for the answer, which replaces the composer', async () => {
  await renderSignedIn(section, { as: 'newcomer', initialSend: { text: '问我', nonce: 1 } });
  await expect.element(thread.getByText('等待你的回答')).toBeVisible();
  await expect.element(page.getByText('AI 需要你的回答')).toBeVisible();
  await expect.element(composer).not.toBeInTheDocument();
});

test('in a group everybody goes on writing while the assistant has a question', async () => {
  await openGroup();
  await userEvent.type(composer, '@');
  await expect.element(page.getByRole('option', { name: '梧宝' })).toBeVisible();
  // A quick typist sends the message before the list has followed the text.
  document.execCommand('insertText', false, 'AI 问我');
  composer.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  await expect.element(page.getByText('AI 需要你的回答')).toBeVisible();
  await userEvent.type(composer, '我先去开会{Enter}');
  await expect.element(thread.getByText('我先去开会')).toBeVisible();
});

test('a message to a group that didn’t reach the server never looks sent', async () => {
  const sessionId = await openGroup();
  // Reading fails along with sending, so the page can't find out whether the message arrived. It
  // must go on showing it as unsent instead of guessing.
  const away = (['sendMessage', 'listMessages'] as const).map(name =>
    vi.spyOn(assistantApi, name).mockRejectedValue(new TypeError('Failed to fetch')),
  );
  await userEvent.type(composer, '大家先看这个{Enter}');
  await expect.element(thread.getByText('正在发送…')).toBeVisible();
  for (const operation of away) operation.mockRestore();
  await button('发送失败，点击重发').click();
  await expect.element(button('发送失败，点击重发')).not.toBeInTheDocument();
  await expect.element(thread.getByText('正在发送…')).not.toBeInTheDocument();
  // The server holds the message exactly once after the resend, so the failed attempt has left no
  // duplicate.
  expect((await assistantApi.listMessages(sessionId)).messages.map(({ content }) => content)).toEqual(['大家先看这个']);
});

test('a guided message that the server fails to send leaves the queue usable', async () => {
  await renderSignedIn(section, { as: 'newcomer', initialSend: { text: '写 50000 字长文', nonce: 1 } });
  await expect.element(thread.getByText(/第 1 节/)).toBeVisible();
  await userEvent.type(composer, '再补一份报价{Enter}');
  // Only the first call fails. Being called once shows that the page doesn't repeat it by itself,
  // and the second click succeeds because the message is still in the queue.
  const guide = failOnce(assistantApi, 'guidePendingMessage', new ApiError({ error: '服务器出错了' }, 500));
  await button('引导：暂停当前回复并立即发送').click();
  await see('服务器出错了');
  expect(guide).toHaveBeenCalledOnce();
  await button('引导：暂停当前回复并立即发送').click();
  await expect.element(thread.getByText(/收到：“再补一份报价”/)).toBeVisible();
});
