/*
 * Drives the store that sends, queues, stops and stores messages of the assistant, against a
 * scripted runner and an API whose calls a test can fail, hang or hold back. Each test calls
 * openProject, which scripts the runner, opens a page through openPage and gives it one
 * application with a session. The test then sends text, takes the run this caused and emits to it,
 * completes it or fails it by hand. Results are read from the stored messages, the messages on
 * screen, the session's queue and the runner's unacknowledged runs. Ending a page with kill and
 * calling openPage again plays a reload, in which API, runner and localStorage carry over. Because
 * replies are stored after a run ends, outcomes are often polled for.
 */
import type { PullAnswer } from '../../../../../common/bridge/code';
import { prepared } from '../../../testing/prepared';
import '../../../testing/desktop';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type CodeRelease, enterpriseApi, getAuthToken, newRequestKey } from '../../../api';
import { noticeStore } from '../../../host/notices/store';
import { toast } from '../../../kit';
import { desktop } from '../../../testing/desktop';
import { picture } from '../../../testing/files';
import { failOnce, holdBack, loseAnswer } from '../../../testing/network';
import { scriptCodeRuns } from '../../../testing/scriptedCode';
import { signInAs } from '../../../testing/signedIn';
import { orderCodeMessages } from '../model/messageOrder';
import { normalizeProjectWorkspaces } from '../model/workspaces';
import { addComposerAttachments } from './attachments';
import { syncToCloud } from './cloudCode';
import { joinProject, openNewProject } from './creation';
import { lastPublishedPaths, submittedReleases } from './localState';
import { settleOpenRuns } from './openRuns';
import { openPreview } from './preview';
import { linkProject, loadCodeProjects, setAutoContinue } from './projects';
import { continueRelease, sendMarketplaceTask, sendPublishTask } from './publishing';
import { reportReleaseOutcomes } from './releaseOutcomes';
import { deleteCodeSession, forgetDeletedProject, removeProjectFromList } from './removal';
import { continueCodeReply, deleteQueuedMessage, sendCodeMessage } from './sending';
import { createCodeSessionFor, openProject as openLatest, queueAssistantTask, select } from './sessions';
import { startWorkspace } from './start';
import { editQueuedMessage, guideQueuedMessage, stopCodeReply } from './steering';
import { createWorkspace, findSession, isReplying, isWorkingOn, type Workspace } from './workspace';

/**
 * `as const` keeps effectiveMode at the literal 'standard' instead of widening it to string. Both
 * kinds of publishing are allowed here because several tests send publications and template
 * submissions.
 */
const access = { effectiveMode: 'standard', publishingEnabled: true, templatePublishingEnabled: true, canPublish: true } as const;
/**
 * Makes a promise that never settles. Code that awaits it stays suspended for good, so neither its
 * catch nor its finally runs, unlike with a rejected request.
 */
const never = () => new Promise<never>(() => {});

beforeEach(async () => {
  // Clears what the page of an earlier test kept on this computer, such as waiting messages. It
  // comes before signing in, so that anything the sign-in stores there is still present when the
  // test begins.
  localStorage.clear();
  await signInAs('owner');
});

/** A freshly loaded page. After `kill` none of its requests is sent or answered any more. */
async function openPage() {
  // One switch for the whole page: the proxies around the API and the bridge close over this
  // variable, so setting it to false cuts them off together.
  let alive = true;
  // Wraps objects lazily: reading `code` on the bridge gives another proxy, and reading `stopTask`
  // on that gives the guarded function. The member is looked up at each access, so a spy installed
  // after the page was opened still takes effect. A member has to be a function or an object,
  // because the Proxy constructor throws for anything else.
  const mortal = <Target extends object>(target: Target): Target =>
    new Proxy(target, {
      get(_, name) {
        const member = Reflect.get(target, name) as (...args: unknown[]) => unknown;
        if (typeof member !== 'function') return mortal(member);
        // Members whose names start with `on` are handed out unwrapped. Their result comes back
        // directly instead of inside a promise, and `alive` doesn't cut them off.
        if (String(name).startsWith('on')) return member;
        // `alive` is tested twice. Before the call, a dead page sends nothing. After it, `finally`
        // waits for the promise it is given, so an answer or an error that arrives after the kill
        // never reaches the caller. A request that left before the kill still has its effect on
        // the server. The member is called without its object, so it can't rely on `this`.
        return (...args: unknown[]) => (alive ? Promise.resolve(member(...args)).finally(() => alive || never()) : never());
      },
    });
  const environment = { api: mortal(enterpriseApi), bridge: mortal(desktop.qiwu), authToken: getAuthToken, access: () => access };
  const ws = createWorkspace({ ...environment, onProjectCreated() {} });
  const stop = startWorkspace(ws);
  function kill() {
    // The switch goes first, so that a wrapped request made in the course of stopping is not sent
    // either.
    alive = false;
    stop();
  }
  // Registered before the wait below, so a page that never becomes ready is ended too. A test that
  // calls kill itself has it run a second time at its end, so stopping has to bear being repeated.
  onTestFinished(kill);
  await expect.poll(() => ws.get().ready).toBe(true);
  return { ws, kill };
}

async function openProject(code?: Parameters<typeof scriptCodeRuns>[0]) {
  // The runner is scripted before the page opens, so that whatever the page asks of it while
  // starting already meets the scripted answers.
  const runner = scriptCodeRuns(code);
  const { ws, kill } = await openPage();
  const { project } = await prepared(enterpriseApi).createCodeProject({ name: '排班' });
  await openNewProject(ws, project, '/apps/shifts', { withSession: true });
  // Taken once, right after the session was made. It keeps naming this first session, while
  // ws.get().sessionId follows whatever the test selects later.
  const session = { projectId: project.id, sessionId: ws.get().sessionId };
  // Counts from one over all sessions and page loads of the test: run(2) waits for runs[1]. It
  // gives up after 50 seconds, which is how a run that never starts shows itself.
  const run = (count: number) => vi.waitUntil(() => runner.runs[count - 1], 50_000);
  // Asks the API directly and not through the page's guarded copy, so it also works after kill.
  // The messages are put in conversation order, which can differ from the order in which they were
  // stored.
  const stored = async (sessionId = session.sessionId) =>
    orderCodeMessages((await enterpriseApi.listCodeSessionMessages(project.id, sessionId)).messages).map(({ content }) => content);
  const start = (text: string) => {
    // The number of the expected run is fixed before the message is sent. Counted afterwards, a
    // run that had already begun would be skipped and the wait would be for the one after it. Use
    // this only while the session is free: otherwise the message is queued, and the promise gives
    // whichever run begins next.
    const started = run(runner.runs.length + 1);
    void sendCodeMessage(ws, text);
    return started;
  };
  // The project is the workspace's own entry and not the API's answer, because tests read
  // localPath from it, here '/apps/shifts'. Spreading the runner copies references, so `runs` goes
  // on growing after this return.
  return { ...runner, ws, kill, session, project: ws.projectOf(project.id)!, run, start, stored };
}
const shown = (ws: Workspace) => orderCodeMessages(ws.get().messages).map(({ content }) => content);
/**
 * Follows the session that is selected at the time of the call, so a test that changes the
 * selection reads a different queue.
 */
const queueOf = (ws: Workspace) => ws.runOf(ws.get().sessionId).queue;

test('three sessions run side by side, a fourth is refused, and a queue continues in the background', async () => {
  const { ws, project, session, start, run, stored, unacknowledged } = await openProject();
  const first = await start('一');
  // The session is already replying, so this waits in its queue. It reaches the runner only as the
  // fourth run, after those of the two other sessions.
  await sendCodeMessage(ws, '接着');
  const others = [];
  for (const text of ['二', '三']) {
    await createCodeSessionFor(ws, project.id);
    others.push(await start(text));
  }
  // Each run reports under its own text, while the live reply belongs to the selected session
  // alone: first that of '三', which was made last, then that of '一' once it is selected again.
  for (const each of [first, ...others]) each.emit({ stream: 'text', message: `进度${each.request.task}` });
  await expect.poll(() => ws.live.get().reply.content).toBe('进度三');
  select(ws, project.id, session.sessionId);
  await expect.poll(() => ws.live.get().reply.content).toBe('进度一');

  await createCodeSessionFor(ws, project.id);
  // Three runs are still going, so the message is stored together with the refusal, and nothing
  // reaches the runner. That is why the next run below is number four and not five.
  await sendCodeMessage(ws, '四');
  expect(await stored(ws.get().sessionId)).toEqual(['四', '同时最多运行 3 个 AI 编程任务，请等其中一个完成或先停止它']);

  // Ending the first run frees one of the three places, and its queue moves on although another
  // session is on screen. Once both answers are stored, the runner is left holding only the runs
  // of '二' and '三'.
  first.complete('答一');
  (await run(4)).complete('答接着');
  await expect.poll(() => stored()).toEqual(['一', '答一', '接着', '答接着']);
  await expect.poll(() => [...unacknowledged]).toEqual(others);
});

test('a reloaded page shows the run again with its question, and stores the answer once', async () => {
  const { kill, session, start, stored } = await openProject();
  const run = await start('做排班');
  run.emit({ stream: 'text', message: '先' });
  run.emit({ stream: 'interaction', interaction: { requestId: 'r', kind: 'plan' } });
  kill();
  const { ws } = await openPage();
  select(ws, session.projectId, session.sessionId);
  await expect.poll(() => ws.runOf(session.sessionId).interaction?.requestId).toBe('r');
  // The first part was emitted to the page that has ended, this part to the new one. Reading
  // '先问一下' proves that the earlier text was recovered and not just the rest streamed on. The final
  // answer '好了' then takes the place of the streamed text.
  run.emit({ stream: 'text', message: '问一下' });
  await expect.poll(() => ws.live.get().reply.content).toBe('先问一下');
  run.complete('好了');
  await expect.poll(() => stored()).toEqual(['做排班', '好了']);
  await expect.poll(() => [shown(ws), isReplying(ws, session.sessionId)]).toEqual([['做排班', '好了'], false]);
});

test('an application killed before or during a run leaves no session replying', async () => {
  const { ws, kill, project, session, start, stored } = await openProject();
  const run = await start('执行中');
  const early = (await createCodeSessionFor(ws, project.id))!;
  // Only the next call hangs, which is the one made for the second session. Waiting for that call
  // before the kill makes sure the page ends between storing the message and handing a task to the
  // runner.
  const asked = vi.spyOn(enterpriseApi, 'listCodeApiGroups').mockImplementationOnce(never);
  void sendCodeMessage(ws, '还没开始');
  await expect.poll(() => asked).toHaveBeenCalled();
  kill();
  // The page that started this run is already dead and can't store the failure, so the text found
  // below was written by the page opened next.
  run.fail('桌面应用退出，任务未能继续执行');
  await openPage();
  await expect.poll(() => stored(session.sessionId)).toEqual(['执行中', '桌面应用退出，任务未能继续执行']);
  await expect.poll(() => stored(early.id)).toEqual(['还没开始', '消息已保存，但任务未能开始执行，请重新发送']);
});

test('what was sent before the page ended is offered again, complete and in its order', async () => {
  const { kill, ws, session, start, run, runs } = await openProject();
  const first = await start('做排班');
  await addComposerAttachments(ws, [new File(['Anna'], '班次.csv')]);
  await sendCodeMessage(ws, '按附件改');
  queueAssistantTask(ws, session, { content: '写介绍页', taskContent: '介绍页的要求' });
  // The original is taken before the spy replaces it, since calling it through enterpriseApi
  // inside the mock would call the mock again. User messages hang while the assistant's answer is
  // still stored, so the queue gets as far as sending its first entry.
  const { appendCodeSessionMessage } = enterpriseApi;
  const append = vi
    .spyOn(enterpriseApi, 'appendCodeSessionMessage')
    .mockImplementation((...sent) => (sent[2].role === 'user' ? never() : appendCodeSessionMessage(...sent)));
  first.complete('好了');
  // At this point '按附件改' has left the queue but is not confirmed as stored. Killing the page now
  // tests the moment at which a message could fall between the two.
  await expect.poll(() => append.mock.calls.map(([, , { content }]) => content)).toContain('按附件改');
  kill();
  append.mockRestore();

  const { ws: reloaded } = await openPage();
  select(reloaded, session.projectId, session.sessionId);
  await expect.poll(() => [reloaded.runOf(session.sessionId).restored, reloaded.get().history.current]).toEqual([true, true]);
  await settleOpenRuns(reloaded);
  // Settling open runs must not send anything by itself: the runner still has one run, the
  // composer is empty, and both entries wait for the user in their old order.
  expect([runs.length, reloaded.drafts.of(session.sessionId).text, queueOf(reloaded)]).toMatchObject([
    1,
    '',
    [
      { content: '按附件改', held: 'reloaded' },
      { content: '写介绍页', held: 'reloaded' },
    ],
  ]);
  // Both are released without waiting for either. The first becomes run 2, and the second starts
  // only when that has completed, so the order of the queue holds.
  for (const { id } of queueOf(reloaded)) void guideQueuedMessage(reloaded, id);
  const second = await run(2);
  expect(second.request).toMatchObject({ task: '按附件改', attachments: [{ name: '班次.csv', base64: btoa('Anna') }] });
  second.complete('改好了');
  // The runner gets taskContent, whereas the queue showed the shorter content. Both survived the
  // reload.
  expect((await run(3)).request.task).toBe('介绍页的要求');
  // A workspace built from an existing one and never started shows what is kept on this computer.
  // An empty queue means that sent entries would not be offered again by another reload.
  expect(createWorkspace(reloaded).runOf(session.sessionId).queue).toEqual([]);
});

test('the first message of a session that was not made before the page ended is back in the composer', async () => {
  const { kill, ws, project, session } = await openProject();
  // Selecting the application without a session makes the next send create one first. That request
  // hangs, so there is no session yet to which the message could belong when the page ends. The
  // reload opens the earlier session and puts the text in its composer.
  select(ws, project.id);
  const create = vi.spyOn(enterpriseApi, 'createCodeSession').mockImplementation(never);
  void sendCodeMessage(ws, '做排班');
  await expect.poll(() => create).toHaveBeenCalled();
  kill();
  const { ws: reloaded } = await openPage();
  await expect.poll(() => reloaded.get().sessionId).toBe(session.sessionId);
  expect(reloaded.drafts.of(session.sessionId).text).toBe('做排班');
});

test('a continuation that was being sent when the page ended is only offered by its reply', async () => {
  const { kill, ws, session, start } = await openProject();
  const first = await start('做排班');
  first.complete('改了一半', { status: 'loop_limit', maxTurns: 40 });
  const unfinished = () =>
    ws.get().messages.find(({ metadata }) => metadata.executionStatus === 'loop_limit' && metadata.sourceExecutionId);
  await expect.poll(() => !isReplying(ws, session.sessionId) && unfinished()).toBeTruthy();
  const append = vi.spyOn(enterpriseApi, 'appendCodeSessionMessage').mockImplementation(never);
  void continueCodeReply(ws, unfinished()!.id);
  await expect.poll(() => append).toHaveBeenCalled();
  kill();
  // A continuation is not the user's own text, so it must not come back as a queued message. The
  // unfinished reply is stored and can be continued from there.
  expect(createWorkspace(ws).runOf(session.sessionId).queue).toEqual([]);
});

test('messages that waited in an application are gone when it is taken off the list, even before its sessions are listed', async () => {
  const { kill, ws, project, session, start } = await openProject();
  await start('做排班');
  await sendCodeMessage(ws, '加上评分');
  kill();
  // With the session list hanging, the new page can't learn from the server which sessions the
  // application has. The removal still has to find and drop the waiting message, which the check
  // of length 1 shows was restored.
  vi.spyOn(enterpriseApi, 'listCodeSessions').mockImplementation(never);
  const { ws: reloaded } = await openPage();
  expect(reloaded.runOf(session.sessionId).queue).toHaveLength(1);
  await removeProjectFromList(reloaded, project.id);
  expect(createWorkspace(reloaded).runOf(session.sessionId).queue).toEqual([]);
});

test('of messages that this computer has no room for, none comes back that was deleted', async () => {
  const { ws, session, start } = await openProject();
  await start('做排班');
  await sendCodeMessage(ws, '加上评分');
  // Six million characters don't fit in what this computer keeps, so the entry stays in the queue
  // in memory and is counted in `unkept`.
  queueAssistantTask(ws, session, { content: '长'.repeat(6_000_000) });
  const kept = () =>
    createWorkspace(ws)
      .runOf(session.sessionId)
      .queue.map(({ content }) => content);
  expect([kept(), ws.runOf(session.sessionId).unkept]).toEqual([['加上评分'], 1]);
  // The short message goes while the long one still can't be kept. The kept copy must become empty
  // all the same: if it were left as it was because the new queue doesn't fit, the deleted message
  // would return after a reload. Deleting the long one then brings `unkept` from 1 to 0.
  deleteQueuedMessage(ws, session.sessionId, queueOf(ws)[0].id);
  expect([kept(), ws.runOf(session.sessionId).unkept]).toEqual([[], 1]);
  deleteQueuedMessage(ws, session.sessionId, queueOf(ws)[0].id);
  expect(ws.runOf(session.sessionId).unkept).toBe(0);
});

test('lost server responses store neither the message nor the reply twice', async () => {
  const { ws, session, start, stored, unacknowledged } = await openProject();
  // To the page this looks like a failed send, so the text returns to the composer and nothing is
  // shown. Sending the same text again must lead to one stored message, as the last line of the
  // test checks.
  loseAnswer(enterpriseApi, 'appendCodeSessionMessage');
  await sendCodeMessage(ws, '做排班');
  expect([ws.drafts.of(session.sessionId).text, shown(ws)]).toEqual(['做排班', []]);

  const run = await start('做排班');
  const append = vi.spyOn(enterpriseApi, 'appendCodeSessionMessage').mockRejectedValue(new TypeError('Failed to fetch'));
  run.complete('好了');
  await expect.poll(() => ws.get().error).toContain('任务已完成，但最终结果同步失败');
  // The runner keeps a finished run until its answer has been stored. This is what allows the
  // later settling to deliver '好了' after two failures, and only then do the count and the error go
  // back to 0 and ''.
  expect(unacknowledged.size).toBe(1);
  await settleOpenRuns(ws); // fails as well
  expect(ws.get().error).toContain('任务已完成，但最终结果同步失败');
  append.mockRestore();
  await settleOpenRuns(ws);
  expect([await stored(), unacknowledged.size, ws.get().error]).toEqual([['做排班', '好了'], 0, '']);
});

test('an answer that could not be stored is kept while a later run of its session hides it', async () => {
  const { ws, kill, start, run, stored } = await openProject();
  const first = await start('一');
  await sendCodeMessage(ws, '二');
  const { appendCodeSessionMessage } = enterpriseApi;
  // Only messages that are not the user's are refused. The queued '二' can thus be stored and begin
  // its run while the answer to '一' still waits to be stored.
  const append = vi
    .spyOn(enterpriseApi, 'appendCodeSessionMessage')
    .mockImplementation((projectId, sessionId, message) =>
      message.role === 'user' ? appendCodeSessionMessage(projectId, sessionId, message) : Promise.reject(new TypeError('Failed to fetch')),
    );
  first.complete('答一');
  const second = await run(2);
  // The page ends before the API works again, so it can't store '答一' late. Both answers are left
  // to the next page, and '答一' has to appear before '二' although it is stored after it.
  kill();
  append.mockRestore();
  second.complete('答二');

  const reloaded = await openPage();
  await expect.poll(() => settleOpenRuns(reloaded.ws).then(() => stored())).toEqual(['一', '答一', '二', '答二']);
});

test('a failure that is stored late speaks only for its own message', async () => {
  const { ws, session, start, stored } = await openProject();
  // This makes the first send fail after its message was stored. The spy below also refuses system
  // messages, so the failure itself stays unstored until settleOpenRuns, by which time a later
  // message has been answered.
  failOnce(enterpriseApi, 'listCodeApiGroups');
  const { appendCodeSessionMessage } = enterpriseApi;
  const append = vi
    .spyOn(enterpriseApi, 'appendCodeSessionMessage')
    .mockImplementation((projectId, sessionId, message) =>
      message.role === 'system'
        ? Promise.reject(new TypeError('Failed to fetch'))
        : appendCodeSessionMessage(projectId, sessionId, message),
    );
  await sendCodeMessage(ws, '做排班');
  (await start('做排班表')).complete('好了');
  await expect.poll(() => stored()).toEqual(['做排班', '做排班表', '好了']);
  append.mockRestore();
  ws.set({ error: '' });
  await settleOpenRuns(ws);
  // The failure takes the second place, directly after its own message, although it was stored
  // last. The session stays 'completed' and no error appears, because its latest message
  // succeeded.
  const [, failure, ...later] = await stored();
  expect([later, shown(ws).slice(2), ws.get().error]).toEqual([['做排班表', '好了'], later, '']);
  expect([failure, findSession(ws.get(), session)?.replyStatus]).toEqual([expect.any(String), 'completed']);
});

test('a session that is selected while its failed start is being stored does not stay replying', async () => {
  const { ws, session, stored } = await openProject({ runTask: () => Promise.reject(new Error('应用路径不是目录')) });
  const { appendCodeSessionMessage } = enterpriseApi;
  vi.spyOn(enterpriseApi, 'appendCodeSessionMessage').mockImplementation((projectId, sessionId, message) => {
    // Leaves the session and returns to it at the very moment its failure is being stored, so the
    // session is selected afresh while the stored history doesn't yet contain the end of the
    // reply.
    if (message.role === 'system') for (const shownId of ['', session.sessionId]) select(ws, session.projectId, shownId);
    return appendCodeSessionMessage(projectId, sessionId, message);
  });
  await sendCodeMessage(ws, '做排班');
  expect([isReplying(ws, session.sessionId), await stored()]).toEqual([false, ['做排班', '应用路径不是目录']]);
});

test('a session that was deleted on another computer can be deleted from the list', async () => {
  const { ws, session } = await openProject();
  await enterpriseApi.deleteCodeSession(session.projectId, session.sessionId);
  // The session was deleted through the API directly, so the workspace still lists it. Its own
  // request concerns a session that is already gone, and the entry must leave the list regardless.
  await deleteCodeSession(ws, session);
  expect(ws.get().sessionLists[session.projectId]?.items).toEqual([]);
});

test('guidance stops the reply and sends a task with its instructions; after a failed stop the task stays queued', async () => {
  const { ws, project, session, start, run, stored } = await openProject();
  (await start('做排班')).emit({ stream: 'text', message: '写到一半' });
  const form = { description: '首版', publishPath: project.localPath, previousPublishPath: '', templateCategoryId: '', templateName: '' };
  await sendPublishTask(ws, project, { ...form, publishAsTemplate: false });
  const [entry] = queueOf(ws);

  failOnce(desktop.qiwu.code, 'stopTask');
  await guideQueuedMessage(ws, entry.id);
  // The stop failed, so nothing may have moved: the same entry is queued, no new message is shown,
  // and the reply goes on. Sending the task here would start it beside a run that is still
  // working.
  expect([queueOf(ws), shown(ws), isReplying(ws, session.sessionId)]).toEqual([[entry], ['做排班'], true]);

  void guideQueuedMessage(ws, entry.id);
  const guided = await run(2);
  expect(guided.request.task).toContain('发布目录：/apps/shifts');
  vi.spyOn(enterpriseApi, 'listCodeReleases').mockResolvedValue({
    releases: [{ id: 'r', projectId: project.id, version: 1, status: 'failed', deploymentError: '缺少 index.html' } as CodeRelease],
  });
  guided.emit({ stream: 'release_submitted', projectId: project.id, version: 1 });
  guided.complete('已提交');
  // The conversation holds a short text about the publication, while the instructions with the
  // folder went only to the runner. What the stopped reply had written, '写到一半', is kept in its
  // metadata.
  await expect.poll(() => stored()).toEqual(['做排班', '已停止本次回复', '正式发布应用“排班”\n版本更新说明：首版', '已提交']);
  expect([ws.get().messages.find(({ role }) => role === 'assistant')?.metadata.partialContent, lastPublishedPaths.get(project.id)]).toEqual(
    ['写到一半', '/apps/shifts'],
  );
  await reportReleaseOutcomes(ws);
  await reportReleaseOutcomes(ws); // told once
  const target = { section: 'code', projectId: project.id };
  expect(noticeStore.listDesktopNotices()).toMatchObject([{ title: '“排班”v1 发布失败', body: '缺少 index.html', target }]);
});

// Each case names the ending, the expected `held` value and the action that ends the run. The long
// type takes the run from what openProject's `start` resolves to.
test.each<[string, string, (ws: Workspace, run: Awaited<ReturnType<Awaited<ReturnType<typeof openProject>>['start']>>) => unknown]>([
  ['fails', 'failed', (_ws, run) => run.fail('模型不可用')],
  ['is stopped', 'stopped', ws => stopCodeReply(ws)],
])('what waits for a reply that %s is held until the user sends it', async (_how, held, end) => {
  const { ws, session, start, run, runs } = await openProject();
  const first = await start('改标题');
  for (const text of ['发布', '再截图']) await sendCodeMessage(ws, text);
  await end(ws, first);
  await expect.poll(() => isReplying(ws, session.sessionId)).toBe(false);
  // A new message that succeeds must not set the held ones going. Only two runs exist afterwards,
  // and both entries keep the reason for which they were held.
  (await start('现在几点')).complete('三点');
  await expect.poll(() => isReplying(ws, session.sessionId)).toBe(false);
  expect([runs.length, queueOf(ws)]).toMatchObject([
    2,
    [
      { content: '发布', held },
      { content: '再截图', held },
    ],
  ]);
  for (const { id } of queueOf(ws)) void guideQueuedMessage(ws, id);
  const third = await run(3);
  expect(third.request.task).toBe('发布');
  third.complete('已提交');
  expect((await run(4)).request.task).toBe('再截图');
});

test('what waits for a reply at the turn limit is sent once that has been continued to its end', async () => {
  const { ws, session, start, run } = await openProject();
  const first = await start('改标题');
  await sendCodeMessage(ws, '发布');
  let unfinished = first;
  // Run 1 and run 2 both end at the turn limit and are continued, giving runs 2 and 3. The queue
  // stays held as 'unfinished' each time. Only run 3 completes without that status, and this
  // releases '发布' as run 4.
  for (const count of [2, 3]) {
    unfinished.complete('改了一半', { status: 'loop_limit', maxTurns: 40 });
    await expect.poll(() => [isReplying(ws, session.sessionId), queueOf(ws)]).toMatchObject([false, [{ held: 'unfinished' }]]);
    void continueCodeReply(ws, ws.get().messages.findLast(({ role }) => role === 'assistant')!.id);
    unfinished = await run(count);
    expect(unfinished.request.task).toBe('继续执行未完成的任务');
  }
  unfinished.complete('改好了');
  expect((await run(4)).request.task).toBe('发布');
});

test('what waits for a reply at the turn limit no longer promises to be sent once another message was answered instead', async () => {
  const { ws, session, start, runs } = await openProject();
  const first = await start('改标题');
  await sendCodeMessage(ws, '发布');
  first.complete('改了一半', { status: 'loop_limit', maxTurns: 40 });
  await expect.poll(() => isReplying(ws, session.sessionId)).toBe(false);
  // Answering another message means the unfinished reply was not continued. The entry changes to
  // 'failed' and now waits for the user, and no third run begins.
  (await start('改颜色')).complete('好了');
  await expect.poll(() => queueOf(ws)).toMatchObject([{ content: '发布', held: 'failed' }]);
  expect(runs).toHaveLength(2);
});

test('a queued message that can’t be sent holds those behind it', async () => {
  const { ws, start, runs } = await openProject();
  const first = await start('改标题');
  for (const text of ['改颜色', '发布']) await sendCodeMessage(ws, text);
  const { appendCodeSessionMessage } = enterpriseApi;
  // '发布' could be stored without trouble, since only '改颜色' is refused. It is held nevertheless,
  // because sending it would publish before the change that was asked for first.
  vi.spyOn(enterpriseApi, 'appendCodeSessionMessage').mockImplementation((projectId, sessionId, message) =>
    message.content === '改颜色'
      ? Promise.reject(new TypeError('Failed to fetch'))
      : appendCodeSessionMessage(projectId, sessionId, message),
  );
  first.complete('好了');
  await expect
    .poll(() => queueOf(ws))
    .toMatchObject([
      { content: '改颜色', held: 'unsent' },
      { content: '发布', held: 'failed' },
    ]);
  expect(runs).toHaveLength(1);
});

test('a release that was submitted before its task was stopped is reported all the same', async () => {
  const { ws, project, start } = await openProject();
  const run = await start('发布');
  const told = vi.spyOn(toast, 'warning');
  await stopCodeReply(ws);
  // Version 7 is remembered and named in a warning. Version 0 leads to a warning that the result
  // is unconfirmed, and it must not overwrite the 7.
  for (const version of [7, 0]) run.emit({ stream: 'release_submitted', projectId: project.id, version });
  expect([submittedReleases.get(project.id), told.mock.calls]).toEqual([
    7,
    [[expect.stringContaining('v7 已经提交发布')], [expect.stringContaining('结果尚未确认')]],
  ]);
});

test('a release that was live and has been replaced is reported as live', async () => {
  const { ws, project } = await openProject();
  submittedReleases.set(project.id, 2);
  vi.spyOn(enterpriseApi, 'listCodeReleases').mockResolvedValue({
    releases: [{ id: 'r2', projectId: project.id, version: 2, status: 'archived', deploymentStatus: 'ready' } as CodeRelease],
  });
  await reportReleaseOutcomes(ws);
  expect(noticeStore.listDesktopNotices()[0]).toMatchObject({
    title: '“排班”v2 已上线',
    body: expect.stringContaining('可以在“AI应用”中打开'),
  });
});

test('editing a queued message keeps what is being typed; deleting a replying session leaves nothing with the runner', async () => {
  const { ws, session, start, unacknowledged } = await openProject();
  await start('做排班');
  await sendCodeMessage(ws, '排队的');
  ws.drafts.change(session.sessionId, { text: '正在写的' });
  // The queued text is placed before the unfinished draft with a line break between them, and the
  // entry leaves the queue, so it can't also be sent in its old form.
  editQueuedMessage(ws, queueOf(ws)[0].id);
  expect([ws.drafts.of(session.sessionId).text, queueOf(ws)]).toEqual(['排队的\n正在写的', []]);

  await deleteCodeSession(ws, session);
  await expect.poll(() => [unacknowledged.size, ws.get().sessionId, ws.get().error]).toEqual([0, '', '']);
});

test('of eight files, six are attached, and the user is told', async () => {
  const { ws, session } = await openProject();
  const told = vi.spyOn(toast, 'info');
  await addComposerAttachments(
    ws,
    Array.from({ length: 8 }, (_, index) => picture(`图${index}.png`)),
  );
  // The first six are kept in the order in which they were given, 图0.png to 图5.png. The two left
  // over cause one notice together, not one each.
  expect(ws.drafts.of(session.sessionId).attachments.map(({ attachment }) => attachment.name)).toEqual(
    Array.from({ length: 6 }, (_, index) => `图${index}.png`),
  );
  expect(told.mock.calls).toEqual([['最多添加 6 个附件']]);
});

test('an empty file is not attached, and a message that was not sent is not called a failed run', async () => {
  const { ws, session, runs } = await openProject();
  const told = vi.spyOn(toast, 'error');
  await addComposerAttachments(ws, [new File([], '空.txt')]);
  expect([told.mock.calls, ws.drafts.of(session.sessionId).attachments]).toEqual([[['附件“空.txt”没有内容，无法发送']], []]);
  failOnce(enterpriseApi, 'appendCodeSessionMessage');
  await sendCodeMessage(ws, '做排班');
  expect([ws.get().error, runs]).toEqual(['消息没有发送成功，请检查网络后重试', []]);
});

test('after a restart the application that was in use is open, not the newest one', async () => {
  const { ws, kill, project } = await openProject();
  const { project: newer } = await prepared(enterpriseApi).createCodeProject({ name: '更新的应用' });
  await openNewProject(ws, newer, '/apps/newer', { withSession: true });
  select(ws, project.id);
  kill();
  // The other application was created and opened later, so choosing by age would give the wrong
  // one. Selecting the first again just before the kill is what has to be remembered.
  await expect.poll((await openPage()).ws.get).toMatchObject({ projectId: project.id });
});

test('a stop while the send is being prepared ends it without a run', async () => {
  const { ws, runs, stored } = await openProject();
  let result: unknown;
  // Stopping from inside a request that the send waits for puts the stop at a fixed moment: the
  // message is stored, but no task has been handed over. The send then has to notice the stop when
  // the request returns.
  vi.spyOn(enterpriseApi, 'getCodeAssistantConfig').mockImplementationOnce(async () => {
    result = await stopCodeReply(ws);
    return {};
  });
  await sendCodeMessage(ws, '做排班');
  expect([result, runs, await stored()]).toEqual(['stopped', [], ['做排班', '已停止本次回复']]);
});

test.each([
  ['holds the run: its answer is not used up', true, 'terminal', ['别处发的']],
  ['has no run either: a stopped reply is stored', false, 'stopped', ['别处发的', '已停止本次回复']],
])('a stop when the other computer %s', async (_case, found, result, messages) => {
  const { ws, session, stored } = await openProject();
  // Stored past the workspace, so the runner here has no run for it. What the stop does then
  // depends on the server: with `found` true the result is 'terminal' and no message is added,
  // with false the stop itself stores the closing message.
  await enterpriseApi.appendCodeSessionMessage(session.projectId, session.sessionId, { role: 'user', content: '别处发的' });
  vi.spyOn(enterpriseApi, 'stopCodeSessionTask').mockResolvedValue({ available: true, found });
  expect([await stopCodeReply(ws), await stored()]).toEqual([result, messages]);
});

test('a reply at the turn limit is continued by itself, and a template session stays in its copy', async () => {
  const copy = { workspacePath: '/copies/qiwu-template-1', sourcePath: '', recoveryPath: '', fileCount: 1 };
  const { ws, project, run } = await openProject({ prepareTemplateWorkspace: () => copy });
  setAutoContinue(ws, project.id, true);
  const form = {
    description: '首版',
    publishPath: project.localPath,
    previousPublishPath: '',
    templateCategoryId: 'office',
    templateName: '排班表',
  };
  await sendPublishTask(ws, project, { ...form, publishAsTemplate: true });
  const first = await run(1);
  select(ws, project.id, first.request.sessionId);
  // Nobody presses anything after this. The second run comes from the automatic continuation, and
  // it must keep the copy as its folder and the submission tool, or the task would carry on in the
  // application's own folder.
  first.complete('做了一半', { status: 'loop_limit', maxTurns: 40 });
  expect((await run(2)).request).toMatchObject({
    task: '继续执行未完成的任务',
    cwd: copy.workspacePath,
    workspacePaths: [copy.workspacePath],
    templateSubmissionToolEnabled: true,
  });
});

test('a template is submitted in a session of its own, and work on the application goes on in the one on screen', async () => {
  const copy = { workspacePath: '/copies/qiwu-template-1', sourcePath: '', recoveryPath: '', fileCount: 1 };
  const { ws, project, session, start, run } = await openProject({ prepareTemplateWorkspace: () => copy });
  (await start('做排班')).complete('好了');
  // A template submission is refused while the assistant works on the application, so the first
  // run has to be settled before sending one.
  await expect.poll(() => isWorkingOn(ws, project.id)).toBe(false);
  const form = {
    description: '首版',
    publishPath: project.localPath,
    previousPublishPath: '',
    templateCategoryId: 'office',
    templateName: '',
  };
  await sendPublishTask(ws, project, { ...form, publishAsTemplate: true });
  const submission = await run(2);
  expect([submission.request.cwd, ws.get().sessionId]).toEqual([copy.workspacePath, session.sessionId]);
  // The submission is running, yet it works in its copy and so doesn't count as work on the
  // application. That is why '改颜色' can run beside it in the application's folder.
  expect(isWorkingOn(ws, project.id)).toBe(false);
  const application = { sessionId: session.sessionId, cwd: project.localPath, templateWorkspace: false };
  const change = await start('改颜色');
  expect(change.request).toMatchObject(application);
  change.complete('改好了');
  submission.complete('已提交'); // its session is now the latest
  await expect.poll(() => isReplying(ws, submission.request.sessionId)).toBe(false);
  const reloaded = await openPage();
  await expect.poll(() => reloaded.ws.get().sessionId).toBe(session.sessionId);
  // The second page only served to show which session opens after a reload. It ends here so that
  // the original page alone handles the task below, which is run 4 and goes to the session on
  // screen, not to the submission's.
  reloaded.kill();
  await sendMarketplaceTask(ws, { projectId: project.id, name: project.name });
  expect((await run(4)).request).toMatchObject(application);
});

test('a template session stays in its copy while its history is missing, and sends nothing while that cannot be read', async () => {
  const copy = { workspacePath: '/copies/qiwu-template-1', sourcePath: '', recoveryPath: '', fileCount: 1 };
  const { kill, session, runs, run, stored } = await openProject({ prepareTemplateWorkspace: () => copy });
  const { projectId, sessionId } = session;
  kill();
  const codeTask = { type: 'template_submission', publishPath: copy.workspacePath };
  // The only sign that this session works in a copy is the codeTask in its stored history. A page
  // that can't read the history therefore can't know the right folder.
  await enterpriseApi.appendCodeSessionMessage(projectId, sessionId, { role: 'user', content: '投稿', metadata: { codeTask } });
  await enterpriseApi.appendCodeSessionMessage(projectId, sessionId, { role: 'assistant', content: '已提交' });

  const list = vi.spyOn(enterpriseApi, 'listCodeSessionMessages').mockRejectedValue(new TypeError('Failed to fetch'));
  const { ws } = await openPage();
  select(ws, projectId, sessionId);
  // `loaded` becomes true even though the list could not be read, so it doesn't prove that the
  // history is there. The send is refused, the text stays in the composer and nothing is stored.
  await expect.poll(() => ws.get().history.loaded).toBe(true);
  await sendCodeMessage(ws, '删掉示例数据');
  list.mockRestore();
  expect([runs, ws.drafts.of(sessionId).text, await stored()]).toEqual([[], '删掉示例数据', ['投稿', '已提交']]);

  // Called without text, it sends what is in the composer. The history can be read again now, and
  // the run gets the copy as its only folder.
  void sendCodeMessage(ws);
  expect((await run(1)).request).toMatchObject({ cwd: copy.workspacePath, workspacePaths: [copy.workspacePath] });
});

test('a publication waits for all that the assistant is asked to do in other sessions of the application', async () => {
  const { ws, project, session, start, run, runs } = await openProject();
  const title = await start('标题改为八');
  await sendCodeMessage(ws, '再改颜色');
  const other = await createCodeSessionFor(ws, project.id);
  const form = { description: '', publishPath: project.localPath, previousPublishPath: '', templateCategoryId: '', templateName: '' };
  // The session on screen is idle, but another one has a run and a queued message. The publication
  // therefore waits in its own queue until both are done: they are runs 1 and 2, and it becomes
  // run 3.
  await sendPublishTask(ws, project, { ...form, publishAsTemplate: false });
  expect([ws.get().sessionId, queueOf(ws).length]).toEqual([other?.id, 1]);
  title.complete('改好了');
  const colour = await run(2);
  expect(colour.request).toMatchObject({ task: '再改颜色', sessionId: session.sessionId });
  // Template submissions and continued releases are refused outright instead of queued, and
  // refusing them leaves the count of runs at two.
  await expect(sendPublishTask(ws, project, { ...form, publishAsTemplate: true })).rejects.toThrow('AI 正在修改这个应用');
  await expect(continueRelease(ws, project, { id: 'r' } as CodeRelease, newRequestKey())).rejects.toThrow('AI 正在修改这个应用');
  await expect.poll(() => isReplying(ws, session.sessionId)).toBe(true);
  expect(runs).toHaveLength(2);
  colour.complete('改好了');
  expect((await run(3)).request).toMatchObject({ sessionId: other?.id, task: expect.stringContaining('请正式发布') });
});

test('a message that is sent while the latest session is looked for stays on screen in its own', async () => {
  const { ws, project, run } = await openProject();
  select(ws, project.id);
  const made = holdBack(enterpriseApi, 'createCodeSession');
  // Looking for the latest session and sending overlap here, with the new session held back. If
  // the search selected the session it found, the message would vanish from the screen, so the
  // selection stays empty until its own session exists.
  const opened = openLatest(ws, project.id);
  void sendCodeMessage(ws, '标题改成五月新茶');
  await opened;
  expect(ws.get().sessionId).toBe('');
  made.resolve();
  const { request } = await run(1);
  expect([request.sessionId, shown(ws)]).toEqual([ws.get().sessionId, ['标题改成五月新茶']]);
});

test('a publication that is never sent doesn’t change from where the next one is known to come', async () => {
  const { ws, project, start } = await openProject();
  linkProject(ws, project, normalizeProjectWorkspaces([{ path: '/apps/shifts' }, { path: '/apps/admin' }]));
  const first = await start('做排班');
  const form = { description: '后台', publishPath: '/apps/admin', previousPublishPath: '', templateCategoryId: '', templateName: '' };
  await sendPublishTask(ws, project, { ...form, publishAsTemplate: false });
  first.fail('模型不可用');
  (await start('发布')).emit({ stream: 'release_submitted', projectId: project.id, version: 1 });
  // The publication from '/apps/admin' was only queued and stays held after the failure. The
  // folder may be remembered only for a publication that was sent, so this release counts as
  // coming from '/apps/shifts'.
  expect(lastPublishedPaths.get(project.id)).toBe('/apps/shifts');
});

test('a conflict without a session is a failure, and a repaired release continues from the folder that was published', async () => {
  const { ws, project } = await openProject({ repositoryPull: () => ({ updated: false, conflict: true }), repositoryPush: () => ({}) });
  // A conflict is handed to the assistant, which needs a session. If that can't be created,
  // syncToCloud has to reject rather than end as though the conflict were being dealt with.
  failOnce(enterpriseApi, 'createCodeSession');
  await expect(syncToCloud(ws, project.id, project.localPath, '说明')).rejects.toThrow('会话创建失败');

  linkProject(ws, project, normalizeProjectWorkspaces([{ path: '/apps/shifts' }, { path: '/apps/admin' }]));
  lastPublishedPaths.set(project.id, '/apps/admin');
  await expect(continueRelease(ws, project, { version: 2 } as CodeRelease, newRequestKey())).rejects.toThrow('代码尚未成功同步到云端');
  // The push uses the folder of the last publication, although '/apps/shifts' is listed first. Its
  // empty answer doesn't count as a successful sync, so the release is not continued.
  expect(desktop.callsOf('code.repositoryPush')).toEqual([[{ cwd: '/apps/admin', projectId: project.id, commitMessage: '继续发布 v2' }]]);
});

test('the assistant works in a folder that was just chosen only once the team’s code is in it', async () => {
  const repositoryPull = vi.fn().mockRejectedValueOnce(new Error('网络连接失败，请检查网络后重试')).mockResolvedValue({ updated: true });
  const { ws, session, project, runs, run } = await openProject({ repositoryPull });
  linkProject(ws, project, []);
  desktop.answer({ pickFolders: () => ['/apps/empty'] });
  await sendCodeMessage(ws, '加一列');
  // The first pull fails, so the folder doesn't hold the team's code yet. No run starts and the
  // text stays in the composer. The second send pulls again before the run, which makes two calls.
  expect([runs, ws.drafts.of(session.sessionId).text]).toEqual([[], '加一列']);
  void sendCodeMessage(ws);
  expect((await run(1)).request.cwd).toBe('/apps/empty');
  expect(repositoryPull).toHaveBeenCalledTimes(2);
});

test('in a chosen folder whose changes conflict with the team’s code, the assistant merges them before anything else', async () => {
  const { ws, session, project, run, runs } = await openProject({
    repositoryPull: () => ({ updated: false, conflict: true, conflicts: ['a.txt'] }),
  });
  linkProject(ws, project, []);
  desktop.answer({ pickFolders: () => ['/apps/old-copy'] });
  await sendCodeMessage(ws, '加一列');
  expect((await run(1)).request).toMatchObject({ cwd: '/apps/old-copy', task: expect.stringContaining('a.txt') });
  // The one run is the merge. The user's own request was not sent along with it and waits in the
  // composer.
  expect([runs.length, ws.drafts.of(session.sessionId).text]).toEqual([1, '加一列']);
});

test.each<[string, () => PullAnswer | Promise<never>, { task?: string; held?: string }]>([
  ['is there', () => ({ updated: true }), { task: '加一列' }],
  [
    'is there, with a conflict to solve first',
    () => ({ updated: false, conflict: true, conflicts: ['a.txt'] }),
    { task: expect.stringContaining('a.txt') },
  ],
  ['can’t be had', () => Promise.reject(new Error('网络连接失败')), { held: 'unsent' }],
])('a message to an application whose code is being downloaded waits until that %s', async (_how, pulled, outcome) => {
  // The promise's executor runs at once and puts its resolver here, so the test decides when the
  // download ends. `pulled` is called only then, so the rejection in the last case doesn't exist
  // any earlier.
  let arrive = () => {};
  const arrived = new Promise<void>(done => (arrive = done));
  const { ws, project, runs } = await openProject({ repositoryPull: () => arrived.then(pulled) });
  await joinProject(ws, project, '/apps/joined', true);
  await sendCodeMessage(ws, '加一列');
  // Even an explicit request to send the entry now must not get past the download, so it is still
  // queued and nothing runs.
  await guideQueuedMessage(ws, queueOf(ws)[0].id);
  expect([runs, queueOf(ws)]).toMatchObject([[], [{ content: '加一列' }]]);
  arrive();
  // Each case checks only its own key: a task if a run began, or `held` if the entry stayed. The
  // optional chaining covers whichever of the two is empty.
  await expect.poll(() => ({ task: runs[0]?.request.task, held: queueOf(ws)[0]?.held })).toMatchObject(outcome);
});

test('a download of an application’s code that was interrupted is made up for before the assistant works in its folder', async () => {
  const repositoryPull = vi.fn(() => never());
  const { ws, kill, project, run } = await openProject({ repositoryPull });
  await joinProject(ws, project, '/apps/joined', true);
  kill();
  // The first pull never answered before the page ended. The new page has to pull again by itself
  // before the run, so two calls are expected and not one.
  repositoryPull.mockResolvedValue({ updated: true } as never);
  const reloaded = await openPage();
  await expect.poll(() => reloaded.ws.get().sessionId).not.toBe('');
  void sendCodeMessage(reloaded.ws, '加一列');
  expect((await run(1)).request.cwd).toBe('/apps/joined');
  expect(repositoryPull).toHaveBeenCalledTimes(2);
});

test('a project deleted elsewhere stays listed until the user has acknowledged it', async () => {
  const { ws, project } = await openProject({ stopProjectTasks: () => ({ stopped: false }) });
  const { projects } = await enterpriseApi.listCodeProjects();
  // 'unknown' was never listed here, so its deletion is passed over although it comes first. The
  // notice names the project this page does have, which stays selected until it is acknowledged.
  const deletedProjects = ['unknown', project.id].map(id => ({ id, name: id, deletedAt: Date.now() + 1000 }));
  vi.spyOn(enterpriseApi, 'listCodeProjects').mockResolvedValue({
    projects: projects.filter(({ id }) => id !== project.id),
    deletedProjects,
  });
  await loadCodeProjects(ws);
  expect([ws.get().deletedNotice?.id, ws.get().projectId]).toEqual([project.id, project.id]);
  await forgetDeletedProject(ws);
  expect([ws.get().deletedNotice, ws.projectOf(project.id)]).toEqual([undefined, undefined]);
});

test('a preview that still runs is brought to the front without a new development session', async () => {
  const running = new Set<string>();
  const opened: unknown[] = [];
  // `running` holds the folders with an open window and `opened` the token of each new development
  // session. The first press opens one, and the second finds the folder in `running`, so one token
  // is recorded. Once the window is closed, the next press has to open a second.
  const { ws, project } = await openProject({
    reopenCanvas: ({ cwd }) => ({ reopened: running.has(cwd) }),
    openCanvas({ cwd, runtimeToken }) {
      running.add(cwd);
      opened.push(runtimeToken);
      return { url: '', viewport: 'pc', starting: true };
    },
  });
  for (const _press of [1, 2]) await openPreview(ws, project, '/apps/shifts');
  expect(opened).toEqual([expect.any(String)]);
  running.clear(); // the user has closed the window
  await openPreview(ws, project, '/apps/shifts');
  expect([opened.length, ws.get().error]).toEqual([2, '']);
});
