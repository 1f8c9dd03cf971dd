/*
 * Tests the video application and its script dialog through the page, with clicks, typing and
 * pasted pictures. A test signs in through `renderSignedIn` or `signInAs` and then compares what
 * is visible with what `enterpriseApi` returns. Lost, late or unfinished responses come from
 * replacing single API methods, often for one call, after which the calls go through again.
 * Several tests count the tasks at the end, because a repeated request must not create a second
 * video.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { enterpriseApi, streamVideoConversation } from '../../api';
import { noticeStore } from '../../host/notices/store';
import { jsonStorage } from '../../kit';
import { choose, enterWhileComposing, paste, picture } from '../../testing/files';
import { holdUploads, loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { button, later, page, see } from '../../testing/render';
import { renderSignedIn, signInAs } from '../../testing/signedIn';
import { VideoScriptCoCreationDialog } from './script/VideoScriptCoCreationDialog';
import { VideoGenerationApp } from './VideoGenerationApp';

const tab = (name: string) => page.getByRole('tab', { name });
/**
 * Asks the API instead of the page, so that a duplicate the page does not show is still found.
 */
const ownTasks = async () => (await enterpriseApi.listVideoGenerationTasksPaged({ scope: 'mine' })).tasks;
/**
 * Has to be the key under which the application stores its draft; otherwise the cleanup and the
 * check for a removed draft would prove nothing.
 */
const draftKey = 'qiwu-video-creation-draft-v1';

const ignore = () => {};
const openScript = (conversationId: string) =>
  renderSignedIn(
    <VideoScriptCoCreationDialog
      conversationId={conversationId}
      estimatedCredits={0}
      hideTemplateReferenceVideo={false}
      onClose={ignore}
      onCreated={ignore}
    />,
    { as: 'member' },
  );

// Page storage outlives a single test, and a draft left there could be taken up by the next one.
beforeEach(() => {
  jsonStorage.set('qiwu-video-generation-intro-v1', true);
  jsonStorage.remove(draftKey);
});

test('a video is scripted, paid once in spite of a lost response, played and redone with its frames', async () => {
  const { session } = await renderSignedIn(<VideoGenerationApp />, { as: 'admin' });
  // The application is rendered without its host here, so the test itself names the owner of the
  // notices that it reads further down.
  noticeStore.setNoticeOwner({ userId: session.user.id, enterpriseId: session.enterpriseId, enterpriseName: '' });
  await button('首尾帧').click();
  await page.getByRole('textbox', { name: '创作要求' }).fill('龙井在杯中舒展');
  // The order matters: the first picture becomes the first frame and the second the last frame, as
  // the addresses are checked later.
  paste(picture('a.png'), picture('b.png'));
  await expect.element(button('清空尾帧')).toBeVisible();
  await button('时长 5 秒').click();
  const length = page.getByRole('slider', { name: '视频时长' });
  await expect.element(length).toBeInTheDocument();
  // Focus is set directly because a click on the slider could already move its value. One arrow
  // key then goes from 5 to 8 seconds.
  length.element().focus();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(button('时长 8 秒')).toBeVisible();
  const begin = loseAnswer(enterpriseApi, 'createVideoCreationConversation');
  await button('第一步，创建视频脚本').click();
  // Waits until the first request has really failed; a second click before that would not test a
  // retry.
  await expect.poll(() => begin.mock.settledResults.at(0)?.type).toBe('rejected');
  await button('第一步，创建视频脚本').click();

  const confirm = button(/第二步，确认脚本无误，开始生成。\s*约 160 算力/);
  await expect.element(confirm).toBeEnabled();
  const composer = page.getByPlaceholder('继续描述你想要的画面、动作或风格');
  await composer.fill('加上蒸汽');
  // Enter that confirms a character in an input method must not send the text, so it has to be
  // still in the box. The plain Enter below sends it.
  enterWhileComposing(composer);
  await expect.element(composer).toHaveValue('加上蒸汽');
  await userEvent.keyboard('{Enter}');
  await see('已调整：加上蒸汽');
  // The response to the paid step is lost. The dialog is then closed and resumed from the draft,
  // and the second confirmation must still know that the first may have worked.
  loseAnswer(enterpriseApi, 'createVideoGenerationTask');
  await confirm.click();
  await see(mayBeSaved);
  await button('关闭脚本共创').click();
  await button('继续上次创作').click();
  await page.getByRole('dialog').getByRole('button', { name: '继续上次创作' }).click();
  // On a slow machine the job may already be finished; the notice needs one poll that sees it running.
  const read = enterpriseApi.getVideoGenerationRecordTasks;
  vi.spyOn(enterpriseApi, 'getVideoGenerationRecordTasks').mockImplementationOnce(async record => ({
    tasks: (await read(record)).tasks.map(task => ({ ...task, status: 'running', resultVideoUrl: undefined })),
  }));
  await confirm.click();
  await sendAnyway();

  await button('播放视频').click();
  // A position above 0 shows that the video plays and is not merely displayed.
  await expect.poll(() => document.querySelector<HTMLVideoElement>('[role=dialog] video')?.currentTime).toBeGreaterThan(0);
  await button('关闭预览').click();
  // `others` must be empty: two confirmations have led to one task.
  const [{ id, recordId, prompt, firstFrameUrl, lastFrameUrl }, ...others] = await ownTasks();
  expect([others, jsonStorage.get(draftKey, null)]).toEqual([[], null]);
  await expect
    .poll(noticeStore.listDesktopNotices)
    .toMatchObject([{ title: '生成完成', target: { appKey: 'video-generation', taskId: id } }]);
  expect([firstFrameUrl, lastFrameUrl]).toEqual([expect.stringContaining('a.png'), expect.stringContaining('b.png')]);

  await tab('记录').click();
  await expect.element(button(/龙井在杯中舒展.*已完成/)).toBeVisible();
  await button(/龙井在杯中舒展.*已完成/).click();

  await button('重做').click();
  await see('第 2 次生成');
  // The newest task comes first, so index 0 is the redo. It belongs to the same record and keeps
  // the prompt, both frames and the 8 seconds.
  expect((await ownTasks())[0]).toMatchObject({ recordId, prompt, firstFrameUrl, lastFrameUrl, durationSeconds: 8 });
});

test('a script that is still being written when its dialog is opened again appears once it is finished', async () => {
  await signInAs('member');
  const { conversation } = await enterpriseApi.createVideoCreationConversation({ prompt: '龙井在杯中舒展' });
  // The script is written to its end here, before the dialog opens; the state of being unfinished
  // is only simulated below.
  await streamVideoConversation(conversation.id, { content: '', retry: false }, () => {}, new AbortController().signal);
  const read = enterpriseApi.getVideoCreationConversation;
  // Leaves out the assistant's messages and reports `replying`, as a read in the middle of the
  // writing would.
  const unfinished: typeof read = async id => {
    const { messages, ...answer } = await read(id);
    const asked = messages.filter(({ role }) => role === 'user');
    return { conversation: { ...answer.conversation, status: 'chatting', finalPrompt: '' }, messages: asked, replying: true };
  };
  // Two reads in a row are unfinished and the third is genuine, so the dialog has to ask
  // repeatedly without any action by the user.
  vi.spyOn(enterpriseApi, 'getVideoCreationConversation').mockImplementationOnce(unfinished).mockImplementationOnce(unfinished);
  await openScript(conversation.id);
  await see('正在整理脚本…');
  await expect.element(page.getByPlaceholder('继续描述你想要的画面、动作或风格')).toBeDisabled();
  await expect.element(button('关闭脚本共创')).toBeEnabled();
  await expect.element(button(/第二步，确认脚本无误，开始生成。/)).toBeEnabled();
  // One question and one answer: waiting has not started a second script.
  expect((await read(conversation.id)).messages).toHaveLength(2);
});

test('after the response to a confirmed script was lost, a changed script makes no second video by itself', async () => {
  await signInAs('member');
  const { conversation } = await enterpriseApi.createVideoCreationConversation({ prompt: '雨中的茶园' });
  await openScript(conversation.id);
  const confirm = button(/第二步，确认脚本无误，开始生成。/);
  loseAnswer(enterpriseApi, 'createVideoGenerationTask');
  await confirm.click();
  await see(mayBeSaved);
  // A new script removes the message about the lost response, but the earlier task may exist all
  // the same. That is why the confirmation further down has to ask first.
  await button('重新生成脚本').click();
  await expect.element(page.getByText(mayBeSaved)).not.toBeInTheDocument();
  await page.getByPlaceholder('继续描述你想要的画面、动作或风格').fill('加上蒸汽');
  await button('发送').click();
  await see('已调整：加上蒸汽');
  await confirm.click();
  await see('上次的操作可能已经生效');
  await button('取消').click();
  // Filters by the prompt of this test, so other tasks of the member do not disturb the count.
  expect((await ownTasks()).filter(({ prompt }) => prompt?.includes('雨中的茶园'))).toHaveLength(1);
});

test('a wish that failed to be sent is part of the next script', async () => {
  await signInAs('member');
  const { conversation } = await enterpriseApi.createVideoCreationConversation({ prompt: '雪中的茶园' });
  await openScript(conversation.id);
  // The dialog must have finished loading, or one of its own requests could use up the single
  // failure set on the next line.
  await expect.element(button(/第二步，确认脚本无误，开始生成。/)).toBeEnabled();
  const send = vi.spyOn(window, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await page.getByPlaceholder('继续描述你想要的画面、动作或风格').fill('加上蒸汽');
  await button('发送').click();
  await expect.element(button('重新生成脚本')).toBeEnabled();
  send.mockRestore();
  await button('重新生成脚本').click();
  await see('已调整：加上蒸汽');
  const { messages } = await enterpriseApi.getVideoCreationConversation(conversation.id);
  // The wish appears exactly once: it is neither lost with the failed request nor added again by
  // the new script.
  expect(messages.filter(({ content }) => content === '加上蒸汽')).toHaveLength(1);
});

test('a script waits for its pictures, and replaces an unfinished one only after a question', async () => {
  await renderSignedIn(<VideoGenerationApp />, { as: 'member' });
  const begin = vi.spyOn(enterpriseApi, 'createVideoCreationConversation');
  await page.getByRole('textbox', { name: '创作要求' }).fill('龙井在杯中舒展');
  // Holds the uploads back until the returned function is called, so the click below surely falls
  // into the waiting time.
  const finishUploads = holdUploads();
  paste(picture());
  await button('第一步，创建视频脚本').click();
  await see('参考图还在上传，请稍候再生成');
  expect(begin).not.toHaveBeenCalled();
  finishUploads();
  await expect.element(page.getByRole('button', { name: /移除参考图|删除参考图/ }).first()).toBeVisible();
  await button('第一步，创建视频脚本').click();
  await button('关闭脚本共创').click();
  // The request carries the picture that was still being uploaded at the first attempt.
  expect(begin.mock.lastCall?.[0].referenceImages).toHaveLength(1);

  await button('第一步，创建视频脚本').click();
  await see('上次的脚本将无法继续');
  await button('取消').click();
  // Cancelling the question must not have sent a request; the count rises to two after the
  // confirmation below.
  expect(begin).toHaveBeenCalledOnce();
  await button('第一步，创建视频脚本').click();
  await button('创建新脚本').click();
  await expect.element(button('关闭脚本共创')).toBeVisible();
  expect(begin).toHaveBeenCalledTimes(2);
});

test('the slots of a same-style template survive a visit to the records tab and a reload, and must all be filled', async () => {
  await renderSignedIn(<VideoGenerationApp />, { as: '宋雨桐' });
  await button(/礼盒开箱/).click();
  await button('做同款').click();
  // The picture is set before the click that opens the file selection.
  choose(picture('tea.png'));
  await page.getByRole('group', { name: '替换茶叶' }).getByRole('button', { name: '上传' }).click();
  await see('1 / 2');
  await tab('记录').click();
  await button('刷新').click();
  await see('还没有视频生成记录');
  await tab('创作').click();
  await button(/创作同款视频/).click();
  await see('请完成所有同款槽位图片');
  await page.getByRole('textbox', { name: '修改要求' }).click();
  // One slot is free for two pictures: the first fills it and the spare one is dropped.
  paste(picture('box.png'), picture('spare.png'));
  await see('2 / 2');
  // A double click must still create a single task.
  await button(/创作同款视频/).dblClick();
  await see('任务详情');
  // The pictures follow the order of the slots, not of the uploads: tea.png was chosen first but
  // stands second.
  expect(await ownTasks()).toMatchObject([{ referenceImages: [expect.stringContaining('box.png'), expect.stringContaining('tea.png')] }]);
});

test('a batch redo that lost a response halfway shows what it made and makes nothing twice', async () => {
  const { task } = await renderedRecordOfTwo();
  const before = (await ownTasks()).length;
  await button('批量重做').click();
  const create = enterpriseApi.createVideoGenerationTask;
  // The first request succeeds. The second creates its task and then throws, which is what a
  // response lost on the way looks like to the page.
  vi.spyOn(enterpriseApi, 'createVideoGenerationTask')
    .mockImplementationOnce(create)
    .mockImplementationOnce(async (...request) => {
      await create(...request);
      throw new TypeError('Failed to fetch');
    });
  await button('开始重做').click();
  await see(mayBeSaved);
  // Two versions from before and two new ones, including the one whose response was lost.
  await see('4 个版本');
  await page.getByRole('checkbox', { name: /第 1 次生成/ }).click();
  await button('开始重做').click();
  await sendAnyway();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // New tasks come first, so cutting off the `before` older ones leaves those of this test. There
  // must be at least one older task, since `slice(0, -0)` would be empty.
  expect((await ownTasks()).slice(0, -before)).toMatchObject([{ recordId: task.recordId }, { recordId: task.recordId }]);
});

/** Opens a seeded video whose record is read with a second finished version. */
async function renderedRecordOfTwo() {
  // Kept before the spy is installed: the mock stays in place for all calls and would otherwise
  // call itself.
  const read = enterpriseApi.getVideoGenerationRecordTasks;
  vi.spyOn(enterpriseApi, 'getVideoGenerationRecordTasks').mockImplementation(async recordId => {
    const { tasks } = await read(recordId);
    return { tasks: [...tasks, { ...tasks.at(-1)!, id: 'second' }] };
  });
  await renderSignedIn(<VideoGenerationApp requestedTaskId="video-3" />);
  await see('2 个版本');
  return enterpriseApi.getVideoGenerationTask('video-3');
}

test('erased subtitles are a version of their own, and a failed video can be tried again', async () => {
  await renderSignedIn(<VideoGenerationApp isEnterpriseAdmin requestedTaskId="video-2" />);
  await button('去字幕').click();
  await expect.element(page.getByRole('article', { name: '字幕擦除' })).toBeVisible();
  await button('返回记录').click();
  await button(/双罐礼盒开箱/).click();
  await see('本次生成算力已返还');
  await button('重新生成').click();
  // The refund notice belongs to the failed attempt and has to go once a new one is started.
  await expect.element(page.getByText('本次生成算力已返还')).not.toBeInTheDocument();
});

test('of two records clicked in a row the second opens, even if the first responds sooner', async () => {
  await renderSignedIn(<VideoGenerationApp />);
  const [first, second] = await Promise.all(['video-1', 'video-3'].map(id => enterpriseApi.getVideoGenerationTask(id)));
  // Promises that the test resolves itself, so that it decides when each response arrives.
  const answers = [later<typeof first>(), later<typeof first>()];
  vi.spyOn(enterpriseApi, 'getVideoGenerationTask').mockReturnValueOnce(answers[0].promise).mockReturnValueOnce(answers[1].promise);
  await tab('记录').click();
  await button(/双罐礼盒开箱/).click();
  await button(/龙井茶叶在玻璃杯中/)
    .last()
    .click();
  // Arrives after the second click and is therefore outdated; it must not open its record.
  answers[0].resolve(first);
  // The list can still be operated, which shows that the first response has not replaced it.
  await button('相册').click();
  answers[1].resolve(second);
  await expect.element(page.getByRole('article', { name: '第 1 次生成' })).toHaveTextContent('龙井茶叶在玻璃杯中');
});

test('a new video stays in the records although more of them were requested before it was listed', async () => {
  await signInAs('owner');
  const { task } = await enterpriseApi.getVideoGenerationTask('video-3');
  // A made-up page of records whose names serve as id, record id and visible text. `hasMore` keeps
  // the button for loading more.
  const listed = (...names: string[]) => ({
    tasks: names.map(name => ({ ...task, id: name, recordId: name, templateName: name })),
    hasMore: true,
  });
  const [refreshed, more] = [later<ReturnType<typeof listed>>(), later<ReturnType<typeof listed>>()];
  const list = vi.spyOn(enterpriseApi, 'listVideoGenerationTasksPaged').mockResolvedValueOnce(listed('采茶'));
  await renderSignedIn(<VideoGenerationApp />);
  await tab('记录').click();
  await button(/采茶/).click();
  // Returning to the records takes the first promise and loading more takes the second, so both
  // requests are under way together.
  list.mockReturnValueOnce(refreshed.promise).mockReturnValueOnce(more.promise);
  await button('返回记录').click();
  await button('加载更多').click();
  refreshed.resolve(listed('炒茶', '采茶'));
  await see('炒茶');
  // This response was requested before 炒茶 was known. It has to be added to the current list; put
  // onto the list from the time of the request, it would remove the new video.
  more.resolve(listed('泡茶'));
  await expect.element(button('加载更多')).toBeVisible();
  await see('炒茶');
});

test('the album loads no video that has a cover or is out of sight, and releases the others after one frame', async () => {
  await signInAs('owner');
  const { task } = await enterpriseApi.getVideoGenerationTask('video-3');
  // The first card is in sight and the last is far below, so both cases occur without a cover.
  const withoutCover = [0, 35];
  const tasks = Array.from({ length: 36 }, (_, index) => ({
    ...task,
    id: String(index),
    resultCoverImageUrl: withoutCover.includes(index) ? undefined : task.resultCoverImageUrl,
  }));
  vi.spyOn(enterpriseApi, 'listVideoGenerationTasksPaged').mockResolvedValue({ tasks, hasMore: false });
  await renderSignedIn(<VideoGenerationApp />);
  await tab('记录').click();
  await button('相册').click();
  // The last card must be in the document, or its missing frame would prove nothing.
  await expect.element(button('查看视频').nth(35)).toBeInTheDocument();
  // The pixels of another origin cannot be read, but a canvas takes the upright shape of the frame that it holds.
  const hasFrame = (canvas: HTMLCanvasElement) => canvas.height > canvas.width;
  // A canvas that was never drawn on has the default size of 300 × 150, which is wider than high,
  // and so counts as empty.
  await expect.poll(() => [...document.querySelectorAll('canvas')].map(hasFrame)).toEqual([true, false]);
  // Both sources are empty for different reasons: the first video was released after its frame,
  // the last was never loaded.
  expect([...document.querySelectorAll('video')].map(video => video.src)).toEqual(['', '']);
});
