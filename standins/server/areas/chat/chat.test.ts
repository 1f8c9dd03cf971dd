/*
 * Runs the chat against servers opened in the test, partly through the client API and partly
 * through `askAssistant`, as the server itself sends messages. The cases cover access to groups,
 * paging, the order of replies in a session, recovery after a crash and a computer that loses its
 * connection. They rely on sample accounts and sessions, and on scripted replies that certain
 * words in a message set off.
 */
import { EventEmitter } from 'node:events';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { assistantTable } from '../../../../common/api/chat';
import { openServer } from '../../../../tests/support/server';
import { developmentToken } from '../../company';
import { deviceHub } from '../device/hub';
import { askAssistant } from './askAssistant';

const refused = (status: number) => ({ answer: { status } });

test('a session is closed to outsiders, and only its owner manages a group', async () => {
  const { signedIn, people } = await openServer();
  const [owner, member, outsider] = ['林晓', '周远', '袁梦'].map(name => signedIn(name).client(assistantTable));
  // Relies on the accounts of 林晓 and 周远 being the first two, in that order.
  const [ownerId, memberId] = people.accounts.map(({ id }) => id);
  const id = 'chat-gift-boxes';
  // Reading as an outsider yields an empty stale page instead of an error, because the client may
  // still hold a session that is gone; sending is refused.
  expect(await outsider.listMessages(id)).toEqual({ messages: [], sessionStale: true });
  await expect(outsider.sendMessage(id, { content: '好' })).rejects.toMatchObject(refused(404));
  // Removing the owner as a plain member also gives 403, since the owner check runs before the 409
  // for removing an owner.
  for (const manage of [
    () => member.disbandGroupSession(id),
    () => member.deleteSession(id),
    () => member.removeSessionMember(id, ownerId),
  ])
    await expect(manage()).rejects.toMatchObject(refused(403));
  await expect(owner.addSessionMembers(id, ['stranger'])).rejects.toMatchObject(refused(400));
  await expect(owner.removeSessionMember(id, ownerId)).rejects.toMatchObject(refused(409));

  await owner.sendMessage(id, { content: '开会' });
  // Checked before the member lists the messages, because loading them is noted in the store and
  // could clear the count.
  expect((await member.listSessions()).sessions).toMatchObject([{ id, unreadCount: 1, viewerRole: 'member' }]);
  expect((await member.listMessages(id, { limit: 1 })).messages).toMatchObject([{ isOwnMessage: false, senderName: '林晓' }]);
  await owner.removeSessionMember(id, memberId);
  expect((await member.listSessions()).sessions).toEqual([]);
});

test('pages of sessions and of messages leave nothing out and repeat nothing', async () => {
  const api = (await openServer()).signedIn('袁梦').client(assistantTable);
  // Sessions made together can share an `updatedAt`, in which case only the id in the cursor keeps
  // the pages apart.
  const made = await Promise.all(['一', '二', '三', '四'].map(async title => (await api.createSession(title)).session.id));
  await api.pinSession(made[0], true);
  // The pinned session comes on top of the limit: the first page holds 1 pinned and 2 others, the
  // second the remaining 1.
  const first = await api.listSessions({ limit: 2 });
  const last = first.sessions.at(-1)!;
  const second = await api.listSessions({ limit: 2, beforeUpdatedAt: last.updatedAt, beforeId: last.id });
  // Comparing whole sorted lists catches a repeated session as well as an absent one.
  expect([...first.sessions, ...second.sessions].map(({ id }) => id).sort()).toEqual(made.toSorted());
  expect([first.hasMore, second.hasMore]).toEqual([true, false]);

  await Promise.all(['甲', '乙', '丙'].map(content => api.sendMessage(made[0], { content })));
  const newest = await api.listMessages(made[0], { limit: 2 });
  // The cursor is the oldest message of the newer page and is compared strictly, so this also
  // requires messages sent together to have different times.
  const older = await api.listMessages(made[0], { limit: 2, beforeCreatedAt: newest.messages[0].createdAt });
  expect([...older.messages, ...newest.messages].map(({ content }) => content).sort()).toEqual(['甲', '乙', '丙'].sort());
});

test('messages that the server sends for a user run one at a time in their session, and omitted steps can be fetched', async () => {
  const { kit, people, signedIn } = await openServer();
  const caller = people.caller({ token: developmentToken() });
  const ask = (text: string) => askAssistant(kit, caller, { sessionId: 'chat-autumn-launch', title: '日报', text }).ended;
  // Both calls are made at once, so the second has to wait for the first. A failed reply must
  // release the session too, or the second would never start.
  expect(await Promise.all([ask('模拟失败'), ask('汇总')])).toMatchObject([{ status: 'failed' }, { status: 'completed' }]);

  const api = signedIn('林晓').client(assistantTable);
  const [{ id, sessionId, metadata }] = (await api.listMessages('chat-autumn-launch', { limit: 1 })).messages;
  expect([metadata?.processDetailsDeferred, metadata?.processSteps?.[0].detail]).toEqual([true, undefined]);
  expect((await api.getMessageProcessDetails(sessionId, id)).processSteps[0].detail).toContain('先弄清问题');
});

test('a reply that a crash cut off is failed at the next start', async () => {
  const data = mkdtempSync(join(tmpdir(), 'chat-crash-'));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const { kit, people } = await openServer();
  const { sessionId } = askAssistant(kit, people.caller({ token: developmentToken() }), { title: '日报', text: '计划' });
  // Nothing is awaited between `askAssistant` and the copy, so the reply cannot finish in between.
  // The flush brings the records to disk, where `cpSync` picks them up.
  kit.records.flush();
  cpSync(kit.records.folder('.'), data, { recursive: true });
  const restarted = (await openServer({ data })).signedIn('林晓').client(assistantTable);
  expect(await restarted.listMessages(sessionId)).toMatchObject({ session: { replying: false }, run: { status: 'failed' } });
});

test('what the computer has done without a connection is reported once it is back', async () => {
  const { kit, people } = await openServer();
  const caller = people.caller({ token: developmentToken() });
  const hub = deviceHub(kit);
  const device = hub.addDevice({ userId: caller.user.id, teamId: '', clientId: 'office', name: '办公电脑', platform: 'linux' });
  const connect = () => {
    // A bare emitter stands for the connection: the test plays the computer by emitting `message`
    // and `close`.
    const socket = Object.assign(new EventEmitter(), { send() {}, close() {} });
    hub.attach(device, socket as never);
    return socket;
  };
  const socket = connect();
  const { ended } = askAssistant(kit, caller, { title: '文件', text: '在电脑上写一个文件 notes.txt' });
  // Closing before the task reaches the hub would leave no online device, and the reply would fail
  // at once.
  await expect.poll(() => hub.tasks).toHaveLength(1);
  socket.emit('close');
  const result = { type: 'result', taskId: hub.tasks[0].taskId, success: true, data: '文件已经写好' };
  // The result arrives on a new socket but carries the old `taskId`, which is what ties it to the
  // waiting reply.
  connect().emit('message', JSON.stringify(result));
  expect(await ended).toMatchObject({ status: 'completed', content: '文件已经写好' });
});
