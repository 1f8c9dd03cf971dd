/// <reference types="vite/client" />
// Tests the chat store with the real client against a development server; the test controls only the network between them.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { assistantTable } from '../common/api/chat';
import { chat as chatArea } from '../standins/server/areas/chat';
import { developmentToken } from '../standins/server/company';
import * as client from '../ui/src/api/chat';
import { type Chat, createChat, waitingMessages } from '../ui/src/shared/chat/store/chatState';
import { createDrafts } from '../ui/src/shared/chat/store/drafts';
import { createChatNotices } from '../ui/src/shared/chat/store/notices';
import { guideQueuedMessage, mayClaim } from '../ui/src/shared/chat/store/queue';
import { reloadMessages, stopReply } from '../ui/src/shared/chat/store/replies';
import { continueReply, retryMessage, sendChatMessage } from '../ui/src/shared/chat/store/sending';
import { refreshSessions, viewSession } from '../ui/src/shared/chat/store/sessions';
import { runChat } from '../ui/src/shared/chat/store/watching';
import { removeFolder } from './support/removeFolder';
import { openServer } from './support/server';

/**
 * Taken before openWorld replaces the global; the replacement calls this one, as calling fetch by
 * name would call itself.
 */
const realFetch = fetch;

/**
 * Starts a server on an empty folder and puts a fetch before it that can lose, block or cut
 * requests. It has to run before openPage, whose client gets its answers through that fetch.
 */
async function openWorld() {
  const data = mkdtempSync(join(tmpdir(), 'chat-'));
  // Vitest runs these hooks in reverse order, so the folder, registered first, is removed after
  // the later registered cleanups.
  onTestFinished(() => removeFolder(data));
  // Each start uses the same folder, so a restarted server finds what the previous one stored.
  const startServer = () => openServer({ data, areas: [chatArea] });
  let connections = new AbortController();
  const world = {
    server: await startServer(),
    /** Requests whose path matches never reach the server. */
    blocked: undefined as RegExp | undefined,
    /** The next request whose path matches takes effect, but its response is lost. */
    lost: undefined as RegExp | undefined,
    // The error is passed as the reason, so requests fail as on a broken network and not as if the
    // client had cancelled them. A fresh controller follows, because an aborted signal would also
    // end every later request.
    cutConnections() {
      connections.abort(new TypeError('network error'));
      connections = new AbortController();
    },
    // The fetch below reads world.server at each request, so pages reach the new server without
    // being told. A test that destructured server would still hold the old one.
    async restartServer() {
      await world.server.close();
      world.server = await startServer();
    },
  };
  vi.stubGlobal('window', {});
  vi.stubGlobal('localStorage', { getItem: developmentToken });
  vi.stubGlobal('fetch', async (path: string, { signal, ...request }: RequestInit) => {
    // Requests with a full address skip all the faults below, and their signal is dropped.
    if (path.startsWith('http')) return realFetch(path, request);
    // Stays in force until the test resets it, whereas lost applies to a single request.
    if (world.blocked?.test(path)) throw new TypeError('Failed to fetch');
    const isLost = world.lost?.test(path);
    // Cleared before the request is sent, so that a repeated attempt gets through, and a test can
    // wait for undefined to know that the loss has been used up.
    if (isLost) world.lost = undefined;
    // Either the client's own signal or cutConnections ends the request, also while its response
    // is still being streamed.
    const response = await realFetch(world.server.origin + path, {
      ...request,
      signal: AbortSignal.any([connections.signal, ...(signal ? [signal] : [])]),
    });
    // Thrown only after the server has answered: the client sees the same error as for a blocked
    // request, although the request took effect.
    if (isLost) throw new TypeError('Failed to fetch');
    return response;
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  return world;
}

/** A freshly loaded page, on a new conversation unless it remembers a session. */
async function openPage(sessionId = '') {
  // One mock receives both kinds of toast, so an assertion on its calls covers infos and errors
  // together, in order.
  const [told, addNotice] = [vi.fn(), vi.fn()];
  const chat = createChat({
    client,
    drafts: createDrafts(),
    notices: createChatNotices(addNotice, () => true),
    toast: { info: told, error: told },
    sentenceOf: (error, fallback) => (error instanceof client.AssistantError ? error.message : fallback),
    remembered: { get: () => sessionId, set() {} },
    isInView: () => true,
  });
  const close = runChat(chat);
  onTestFinished(close);
  // Until then the sessions or the thread may still be empty, and a test that compares with the
  // initial state would read too early.
  await expect.poll(() => chat.get().ready && !chat.get().loadingMessages).toBe(true);
  return { chat, close, told, addNotice };
}

const messagesOf = (chat: Chat) => chat.get().messages[chat.get().viewedId] ?? [];
const liveOf = (chat: Chat) => chat.get().live[chat.get().viewedId];
const queueOf = (chat: Chat) => waitingMessages(chat.get().queue[chat.get().viewedId]);
/** The thread as a list: what the user wrote, and how each reply ended. */
const outline = (chat: Chat) =>
  messagesOf(chat).map(({ role, content, metadata }) =>
    role === 'user' ? content + (metadata?.localDeliveryStatus ? ' ✗' : '') : metadata?.replyStatus,
  );
/**
 * While a reply is live, the value is a plain word that equals no list, so a half-written thread
 * can't match. Afterwards a message that wasn't delivered reads as '在吗 ✗', and a reply as its
 * status, such as 'completed'.
 */
const settlesAs = (chat: Chat, expected: string[]) => expect.poll(() => (liveOf(chat) ? 'replying' : outline(chat))).toEqual(expected);

/** Starts a reply that waits for the approval of its plan. */
async function startPlan(chat: Chat) {
  // Not awaited, because the reply stays open until its plan is decided; openPlan waits for the
  // plan instead.
  void sendChatMessage(chat, { text: '计划' });
  return openPlan(chat);
}
async function openPlan(chat: Chat) {
  // The viewed id is read anew at each attempt, since the first message moves the page from the
  // new conversation to a session.
  const plan = await vi.waitUntil(() => chat.get().interaction[chat.get().viewedId], { timeout: 60_000 });
  // Fixed here, so that approve still reaches this session after the page has gone to another one.
  const sessionId = chat.get().viewedId;
  return { sessionId, approve: () => chat.api.resolveInteraction(sessionId, plan.requestId, { decision: 'approve' }) };
}

test('the first message makes one session, however often Enter is pressed, and text typed meanwhile stays', async () => {
  await openWorld();
  const { chat } = await openPage();
  const listed = chat.get().sessions.length;
  // '__new__' is the key of the draft as long as the conversation has no session.
  chat.drafts.change('__new__', { text: '你好' });
  const sent = [sendChatMessage(chat, { text: '你好' }), sendChatMessage(chat, { text: '你好' })];
  chat.drafts.change('__new__', { text: '你好，还有' });
  // Sent while the first message is still on its way. It must not become a message of its own: its
  // additional text has to stay in the draft.
  sent.push(sendChatMessage(chat, { text: '你好，还有' }));
  await Promise.all(sent);
  await settlesAs(chat, ['你好', 'completed']);
  const { sessions, viewedId } = chat.get();
  // Exactly one session was added. The draft has moved to its id, and of '你好，还有' the sent '你好' is
  // gone, which leaves '，还有'.
  expect([sessions.length, sessions[0].title, chat.drafts.of(viewedId).text]).toEqual([listed + 1, '你好', '，还有']);
});

// In the first case the draft grows to '你好，帮', and taking out the sent '你好' leaves '，帮'. In the
// second it is emptied first, so the new text is kept whole although it begins with the same
// words.
test.each([
  ['is taken out of', ['你好，帮'], '，帮'],
  ['leaves alone what was typed in its place into', ['', '你好，帮我'], '你好，帮我'],
])('a sent text %s the draft', (_what, typed, left) => {
  const drafts = createDrafts();
  drafts.change('s', { text: '你好' });
  drafts.startSending('你好');
  for (const text of typed) drafts.change('s', { text });
  drafts.clearSent('s', { text: '你好', attachments: [] }, []);
  expect(drafts.of('s').text).toBe(left);
});

test('what an input method is composing is not replaced when the text before it has been sent', () => {
  const drafts = createDrafts();
  const typed = (text: string) => drafts.change('s', { text });
  drafts.setComposing(true);
  typed('你好ni');
  // Changing the text during a composition would disturb the input method, so the removal is put
  // off. It happens when the composition ends: '你好您' becomes '您'.
  drafts.clearSent('s', { text: '你好', attachments: [] }, []);
  expect(drafts.of('s').text).toBe('你好ni');
  typed('你好您');
  drafts.setComposing(false);
  expect(drafts.of('s').text).toBe('您');
});

test('the draft and a running upload follow the conversation into the session where it continues', async () => {
  await openWorld();
  const { chat } = await openPage();
  const switchedTo = 'chat-autumn-launch';
  chat.client = {
    ...client,
    // Plays a server that moves the conversation elsewhere. Text is typed under the first
    // session's id just before the switch, so the draft has to move a second time.
    async streamAssistantMessage(sessionId, _request, { onEvent }) {
      chat.drafts.change(sessionId, { text: '还没写完' });
      onEvent({ type: 'session_switched', sessionId: switchedTo });
    },
  };
  const attachments = [{ type: 'image' as const, url: '/api/files/1.png' }];
  const sent = sendChatMessage(chat, { text: '你好' });
  // The upload begins under '__new__' and ends only after sending has finished, when the
  // conversation has already changed its id twice.
  await chat.drafts.addUploaded(
    '__new__',
    1,
    sent.then(() => attachments),
  );
  // The whole map is compared, so a draft left behind under '__new__' or the first session would
  // fail the test.
  expect([chat.get().viewedId, chat.drafts.get().drafts]).toEqual([switchedTo, { [switchedTo]: { text: '还没写完', attachments } }]);
});

test('queued messages wait for the plan, one is sent as guidance, and each is sent once although the confirmations are lost', async () => {
  const world = await openWorld();
  const { chat, told } = await openPage();
  const { sessionId } = await startPlan(chat);
  // Awaited one by one, so that their order in the queue is certain.
  for (const text of ['甲', '乙', '丙']) await sendChatMessage(chat, { text });
  expect(queueOf(chat).map(({ content }) => content)).toEqual(['甲', '乙', '丙']);
  await openPage(sessionId); // a second window competes for the queue
  // Never lifted, so no confirmation arrives from either page; the queue must become empty and
  // free of repeats all the same.
  world.blocked = /finish$/;
  await guideQueuedMessage(chat, queueOf(chat)[1].id);
  // Guidance ends the open plan, hence 'stopped', and puts 乙 ahead; 甲 and 丙 then follow in their
  // old order.
  await settlesAs(chat, ['计划', 'stopped', '乙', 'completed', '甲', 'completed', '丙', 'completed']);
  expect(told).toHaveBeenCalledWith('消息已发送，但队列确认失败，将在本轮结束时重试');
  expect(await chat.api.listPendingMessages(sessionId)).toEqual({ messages: [] });
});

test.each([
  ['guided', /guide$/],
  ['claimed', /claim-next$/],
])('a queued message is delivered at once, although the response was lost when it was %s', async (how, lost) => {
  const world = await openWorld();
  const { chat } = await openPage();
  const { approve } = await startPlan(chat);
  for (const text of ['甲', '乙']) await sendChatMessage(chat, { text });
  // The server has already guided or claimed 甲 when the response disappears, so the page has to
  // find out by itself that 甲 is due. It must appear once, and before 乙.
  world.lost = lost;
  if (how === 'guided') void guideQueuedMessage(chat, queueOf(chat)[0].id);
  else await approve();
  // Guiding interrupts the plan's reply, while approving lets it finish, so its status differs
  // between the two cases.
  await settlesAs(chat, ['计划', how === 'guided' ? 'stopped' : 'completed', '甲', 'completed', '乙', 'completed']);
});

test('a group message counts as failed only once the server can be reached and doesn’t have it', async () => {
  const world = await openWorld();
  const colleague = world.server.signedIn('周远').client(assistantTable);
  const { session } = await colleague.createSession('评审');
  await colleague.createGroupSession(session.id, [world.server.people.accounts[0].id]);
  const { chat, told } = await openPage(session.id);
  // Both members must be loaded before anything is sent.
  await expect.poll(() => chat.get().members.length).toBe(2);

  world.lost = /messages$/;
  const arrived = sendChatMessage(chat, { text: '大家好' });
  // The loss is used up as soon as the request has passed the check for blocked, so the block that
  // follows can't stop this message; it stops only the attempts to confirm it.
  await expect.poll(() => world.lost).toBeUndefined();
  world.blocked = /./;
  await expect.poll(() => told.mock.calls.flat()).toEqual(['没有收到服务器的答复，正在确认消息是否已发送…']);
  // While nobody can tell whether the message arrived, it must not be marked as failed.
  expect(outline(chat)).toEqual(['大家好']);
  world.blocked = undefined;
  await arrived;
  expect(outline(chat)).toEqual(['大家好']);

  world.blocked = /./;
  // This time the request itself is blocked. Once the server can be reached again it doesn't know
  // the message, so the mark ✗ is right.
  const missing = sendChatMessage(chat, { text: '在吗' });
  await expect.poll(() => told.mock.calls.length).toBe(2);
  world.blocked = undefined;
  await missing;
  expect(outline(chat)).toEqual(['大家好', '在吗 ✗']);
});

test('a reloaded page resumes the reply with its open plan, and the closed page receives nothing more', async () => {
  await openWorld();
  const first = await openPage();
  const { sessionId } = await startPlan(first.chat);
  first.close();
  const { chat } = await openPage(sessionId);
  await (await openPlan(chat)).approve();
  await settlesAs(chat, ['计划', 'completed']);
  // The pattern spans the reply from its first words to its last, so a resumed text with a missing
  // beginning or end would not match.
  expect(messagesOf(chat)[1].content).toMatch(/^计划已确认.*时间。$/);
  // The closed page's thread must not show the end of the reply, and it must not announce it
  // either.
  expect([outline(first.chat).includes('completed'), first.addNotice.mock.calls]).toEqual([false, []]);
});

test('a reply survives a lost connection, complete and without duplicates', async () => {
  const world = await openWorld();
  const { chat } = await openPage();
  void sendChatMessage(chat, { text: '800 字长文' });
  // Looks every 10 ms, to catch the reply after its first text and before its end.
  await expect.poll(() => liveOf(chat)?.reply.content, { interval: 10 }).toBeTruthy();
  // Blocked before the cut; the other way round, a quick new attempt could get through and
  // recovering might never be seen.
  world.blocked = /./;
  world.cutConnections();
  await expect.poll(() => liveOf(chat)?.recovering).toBe(true);
  // What had arrived stays visible while the connection is being restored.
  expect(liveOf(chat)?.reply.content).toBeTruthy();
  world.blocked = undefined;
  await settlesAs(chat, ['800 字长文', 'completed']);
  const sections = messagesOf(chat)[1].content.match(/第 \d+ 节/g)!;
  // Nine sections, each once and in order: a gap or a part received twice would change the list.
  expect(sections).toEqual(Array.from({ length: 9 }, (_, index) => `第 ${index + 1} 节`));
});

test('a running reply that keeps being disconnected is attached again after growing pauses, until its session is left', async () => {
  await openWorld();
  // Another page starts the reply, so that a running one exists while the page under test still
  // shows a different session.
  const { sessionId } = await startPlan((await openPage()).chat);
  const { chat } = await openPage('chat-autumn-launch');
  const running = await chat.api.listMessages(sessionId, { limit: 30 });
  const attachedAt: number[] = [];
  // Answers with the same running reply each time, so the store keeps seeing it as unfinished, and
  // no real request has to complete under fake timers.
  chat.api = { ...chat.api, listMessages: async () => running };
  chat.client = {
    ...client,
    // Each attachment notes its time and reports a disconnection after 10 ms. The returned
    // function cancels that report, as a detached stream must stay silent.
    attachAssistantStream(_sessionId, _traceId, _afterSeq, { onEvent }) {
      attachedAt.push(Date.now());
      const answer = setTimeout(() => onEvent({ type: 'disconnected' }), 10);
      return () => clearTimeout(answer);
    },
  };
  // Switched on only now, because the pages above need real time for their requests.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  chat.set({ viewedId: sessionId });
  await reloadMessages(chat, sessionId);
  await vi.advanceTimersByTimeAsync(25_000);
  viewSession(chat, '');
  await vi.advanceTimersByTimeAsync(10_000);
  // The pauses are about 0, 1, 2, 4, 8 and 8 seconds. The next attempt would come at 31 s, within
  // the 35 s that pass in total, so its absence shows that leaving the session at 25 s ended the
  // attempts.
  expect(attachedAt.map(at => Math.round((at - attachedAt[0]) / 1000))).toEqual([0, 0, 1, 3, 7, 15, 23]);
});

test('a restarted server leaves the reply marked as broken, and the queue continues', async () => {
  const world = await openWorld();
  const { chat } = await openPage();
  await startPlan(chat);
  await sendChatMessage(chat, { text: '甲' });
  // The reply breaks off with the old server, but 甲 is still waiting in the data folder, which the
  // new one shares.
  await world.restartServer();
  await settlesAs(chat, ['计划', 'failed', '甲', 'completed']);
  expect(messagesOf(chat)[1].metadata?.errorMessage).toBe('服务已重启，本次回复已中断');
});

test.each([
  ['only the send fails', /stream$/],
  ['the server is unreachable for a while', /./],
])('a message that never arrived can be resent in its place when %s', async (_case, blocked) => {
  const world = await openWorld();
  const { chat } = await openPage('chat-autumn-launch');
  // The opened session already has a thread; comparing with it shows that the resent message
  // neither moves nor appears twice.
  const earlier = outline(chat) as string[];
  world.blocked = blocked;
  await sendChatMessage(chat, { text: '在吗' });
  world.blocked = undefined;
  await settlesAs(chat, [...earlier, '在吗 ✗']);
  await retryMessage(chat, messagesOf(chat).at(-1)!);
  await settlesAs(chat, [...earlier, '在吗', 'completed']);
});

test('a message that is sent between a reply and the next queued message doesn’t overtake the queue', async () => {
  await openWorld();
  const { chat } = await openPage();
  const { approve } = await startPlan(chat);
  await sendChatMessage(chat, { text: '甲' });
  await approve();
  // Matches in the moment when the plan's reply has ended and 甲 has not yet been taken from the
  // queue.
  await settlesAs(chat, ['计划', 'completed']);
  // Nothing is running at this point, but 甲 is still queued, so 乙 has to line up behind it.
  await sendChatMessage(chat, { text: '乙' });
  await settlesAs(chat, ['计划', 'completed', '甲', 'completed', '乙', 'completed']);
});

test('a queued message waits until its text has been edited', async () => {
  await openWorld();
  const { chat } = await openPage();
  const { sessionId, approve } = await startPlan(chat);
  await sendChatMessage(chat, { text: '甲' });
  const [{ id }] = queueOf(chat);
  // Marks the message as being edited, which keeps the queue from being claimed although the
  // plan's reply ends.
  chat.set({ editedId: id });
  await approve();
  await settlesAs(chat, ['计划', 'completed']);
  expect(mayClaim(chat.get())).toBe(false);
  // Saved before the mark is removed; in the opposite order the old text 甲 could be sent.
  await chat.api.updatePendingMessage(sessionId, id, { content: '乙' });
  chat.set({ editedId: '' });
  await settlesAs(chat, ['计划', 'completed', '乙', 'completed']);
});

test('a message sent during a stop waits for it; a reply at its step limit continues on request', async () => {
  await openWorld();
  const { chat, told } = await openPage();
  await startPlan(chat);
  // Not awaited, so that the next message is sent while the stop is still under way.
  void stopReply(chat);
  await sendChatMessage(chat, { text: '多步' });
  await settlesAs(chat, ['计划', 'stopped', '多步', 'loop_limit']);
  expect(told.mock.calls).toEqual([['正在停止上一条回复，稍后自动发送…']]);
  // Index 3 is the reply that reached its limit, after 计划, its stopped reply and 多步. Continuing
  // adds a message '继续' and marks the old reply as continued.
  await continueReply(chat, messagesOf(chat)[3]);
  await settlesAs(chat, ['计划', 'stopped', '多步', 'loop_limit', '继续', 'completed']);
  expect(messagesOf(chat)[3].metadata).toMatchObject({ continued: true, maxTurns: 3 });
});

test('a reply in another session ends there and is announced', async () => {
  await openWorld();
  const { chat, addNotice } = await openPage();
  const { sessionId, approve } = await startPlan(chat);
  viewSession(chat, 'chat-autumn-launch');
  await approve();
  await expect.poll(() => addNotice.mock.calls.flat()).toMatchObject([{ title: '梧宝 回复完成', target: { sessionId } }]);
  expect(chat.get().unseen[sessionId]).toBe(true);
  // The session now on view keeps its own thread; nothing of the other reply may leak into it.
  expect(outline(chat)).toEqual(['帮我排一下新品桂花乌龙的上市节奏', 'completed']);
});

test('in a group only a mention is answered; others’ messages arrive, and a disbanded group is removed', async () => {
  const { server } = await openWorld();
  const colleague = server.signedIn('周远').client(assistantTable);
  const { session } = await colleague.createSession('评审');
  await colleague.createGroupSession(session.id, [server.people.accounts[0].id]);
  const { chat, addNotice } = await openPage(session.id);
  // Makes the page count as out of view, so a mention is announced even though its group is open.
  chat.isInView = () => false;
  await expect.poll(() => chat.get().members.length).toBe(2);
  await sendChatMessage(chat, { text: '大家好' });
  await colleague.sendMessage(session.id, { content: '@林晓 请看' });
  await expect.poll(() => addNotice.mock.calls.flat()).toMatchObject([{ title: '评审 · 有人@你', body: '周远：@林晓 请看', system: true }]);
  await sendChatMessage(chat, { text: '发到 lin@ai.com' });
  await sendChatMessage(chat, { text: '请@AI总结' });
  await settlesAs(chat, ['大家好', '@林晓 请看', '发到 lin@ai.com', '请@AI总结', 'completed']);
  await colleague.disbandGroupSession(session.id);
  // The page returns to a new conversation, because the session it showed no longer exists.
  await expect.poll(() => [chat.get().viewedId, chat.sessionOf(session.id)]).toEqual(['', undefined]);
});

test('a group that is not open announces who wrote what, and mentions even among many messages', async () => {
  const { server } = await openWorld();
  const colleague = server.signedIn('周远').client(assistantTable);
  const id = 'chat-gift-boxes';
  const { chat, addNotice } = await openPage('chat-autumn-launch');
  // Resolves to a poll that has not started yet, which is why callers await twice: first the
  // sending, then the comparison.
  async function arrives(...texts: string[]) {
    // Forgets earlier notices, so each comparison sees only those of its own batch.
    addNotice.mockClear();
    for (const content of texts) await colleague.sendMessage(id, { content });
    await refreshSessions(chat);
    return expect.poll(() => addNotice.mock.calls.map(([{ title, body, system }]) => [title, body, system]));
  }
  await (await arrives('@韩东升 看一下', '@林晓 客户三点来访')).toEqual([
    ['礼盒备货讨论', '周远：@韩东升 看一下', false],
    ['礼盒备货讨论 · 有人@你', '周远：@林晓 客户三点来访', true],
  ]);
  const others = ['甲', '乙', '丙', '丁'];
  // Five messages arrive. The mention gets its own notice, and the other four are counted together
  // in one.
  await (await arrives(...others, '@林晓 在吗')).toEqual([
    ['礼盒备货讨论 · 有人@你', '周远：@林晓 在吗', true],
    ['礼盒备货讨论', '有 4 条新消息', false],
  ]);
  // 2 messages from the first batch and 5 from the second make 7.
  expect([chat.get().unseen[id], chat.sessionOf(id)?.unreadCount]).toEqual([true, 7]);
  viewSession(chat, id);
  // Asks the server again, which shows that viewing marked the messages as read there and not just
  // in this page.
  await expect.poll(async () => (await chat.api.listSessions()).sessions.find(session => session.id === id)?.unreadCount).toBe(0);
});
