/*
 * Drives the image application in a real browser as a signed-in user and checks both what the page
 * shows and what it sent. Spies without a replacement let a call through and merely record it,
 * while the network helpers make a chosen call fail, lose its answer or wait. They have to be set
 * up before the click or render that triggers the call. Ids such as `image-3` and `record-image-4`
 * name data that must exist before a test starts.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { ApiError, enterpriseApi } from '../../api';
import { imageGenerationApi } from '../../api/creation';
import { noticeStore } from '../../host/notices/store';
import { toast } from '../../kit';
import { paste, picture } from '../../testing/files';
import { failOnce, holdUploads, loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { button, later, page, see } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import { ImageGenerationApp } from './ImageGenerationApp';

/**
 * The creation panel replaces this error's text with its own sentence, whereas a modification
 * shows the text as it is. The tests below therefore expect different words for the same error.
 */
const noCredits = () => new ApiError({ error: '余额不够', code: 'CREDIT_BALANCE_INSUFFICIENT' }, 402);

test('four pictures are made once, in spite of too few credits and a lost response, and announced', async () => {
  const { session } = await renderSignedIn(<ImageGenerationApp />, { as: 'member' });
  // Gives the notices an owner, the user who has just signed in; the last expectation of this test
  // reads them.
  noticeStore.setNoticeOwner({ userId: session.user.id, enterpriseId: session.enterpriseId, enterpriseName: '' });
  const report = vi.spyOn(toast, 'error');
  // Polls the latest report alone, since several different errors follow one another in this test.
  // The comparison covers the whole argument list.
  const reports = (text: string) => expect.poll(() => report.mock.lastCall).toEqual([text]);
  // Neither text nor picture has been given at this point, so the panel must refuse before it
  // sends anything.
  await button(/节日海报/).click();
  await button(/开始生成/).click();
  await reports('请填写文案或添加参考图');
  await button(/商品主图/).click();
  // The spaces around the text must be gone from the request, which is checked further down.
  await page.getByRole('textbox', { name: '商品卖点' }).fill(' 明前龙井 ');
  // One more than fits: seven pictures are pasted, the counter stops at 6/6, and the request must
  // carry six.
  paste(...Array.from({ length: 7 }, () => picture()));
  await see('6/6');
  // The panel multiplies count by price per picture, so four pictures at 8 each make 32.
  await see('预计消耗 32 算力');

  // Refused for want of credits, this attempt must leave the input in place, because the next
  // click sends it again without filling in anything.
  failOnce(imageGenerationApi, 'createImageGenerationTask', noCredits());
  await button(/开始生成/).click();
  await reports('算力不足，请充值');
  // This time the request is carried out and just its answer is lost. The panel cannot know that,
  // so it reports that the job may exist, and the record must then appear in the list.
  const create = loseAnswer(imageGenerationApi, 'createImageGenerationTask');
  await button(/开始生成/).click();
  await reports(mayBeSaved);
  await page.getByRole('tab', { name: '记录' }).click();
  await expect.element(button(/明前龙井.*查看详情/)).toBeVisible();
  await page.getByRole('tab', { name: '创作' }).click();
  // On a slow machine the job may already be finished; the notice needs one poll that sees it running.
  const read = enterpriseApi.getTask;
  // `read` was taken before the spy was installed, so the replacement calls the real function and
  // not itself. It changes the status of a single answer; later polls see the true one.
  vi.spyOn(enterpriseApi, 'getTask').mockImplementationOnce(async id => ({ task: { ...(await read(id)).task, status: 'running' } }));
  await button(/开始生成/).click();
  await sendAnyway();
  // `nth` counts from zero, so this waits for the fourth picture.
  await expect.element(page.getByAltText('生成结果').nth(3)).toBeVisible();

  const [request] = create.mock.lastCall!;
  expect(request).toMatchObject({ templateId: 'product', count: 4, userPrompt: '明前龙井', referenceImages: { length: 6 } });
  const { records } = await enterpriseApi.listRecords({ keyword: '明前龙井' });
  // The lost attempt and the repeated one were both sent. A single record shows that the
  // repetition did not start a second job.
  expect(records).toHaveLength(1);
  const target = { appKey: 'image-generation', taskId: records[0].latestTask!.id };
  expect(noticeStore.listDesktopNotices()).toMatchObject([{ title: '生成完成', body: '明前龙井', target }]);
});

test('a new picture is listed under the records, with its end', async () => {
  await renderSignedIn(<ImageGenerationApp />, { as: 'member' });
  await button(/商品主图/).click();
  await page.getByRole('textbox', { name: '商品卖点' }).fill('雨前毛峰');
  await button(/开始生成/).click();
  await expect.element(page.getByAltText('生成结果').first()).toBeVisible();
  await page.getByRole('tab', { name: '记录' }).click();
  // Prompt and status are matched within one button's name, so the status must belong to this very
  // record.
  await expect.element(button(/雨前毛峰.*已完成/)).toBeVisible();
});

test('a picture that is still being uploaded is not left out', async () => {
  await renderSignedIn(<ImageGenerationApp />, { as: 'member' });
  const create = vi.spyOn(imageGenerationApi, 'createImageGenerationTask');
  await page.getByRole('textbox', { name: '创作文案' }).fill('谷雨新茶');
  // Uploads have to be held before the paste, or the picture might be ready by the time of the
  // click.
  const finishUploads = holdUploads();
  paste(picture());
  await button(/开始生成/).click();
  await see('参考图还在上传，请稍候再生成');
  expect(create).not.toHaveBeenCalled();
  finishUploads();
  // The counter shows that the upload has arrived; until then a second click would be refused like
  // the first.
  await see('1/6');
  await button(/开始生成/).click();
  // Polls because the click returns before the request is necessarily made.
  await expect.poll(() => create.mock.lastCall?.[0].referenceImages).toHaveLength(1);
});

/**
 * Gives a reader that takes positions as fractions of the picture, from 0 up to but not including
 * 1. Two pictures can so be compared at the same spot even if their sizes differ. The colour comes
 * back as a string such as `0,0,0,255`, which `!==` compares by content, unlike an array.
 */
async function pixelsOf(url: string) {
  const bitmap = await createImageBitmap(await (await fetch(url)).blob());
  const surface = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  surface.drawImage(bitmap, 0, 0);
  return (x: number, y: number) => String(surface.getImageData(x * bitmap.width, y * bitmap.height, 1, 1).data);
}

// The two windows show the picture at different sizes, while the mask must cover the same
// fractions of it in both.
test.each([
  [1280, 800],
  [700, 900],
])('the mask of a tall picture covers what was drawn over in a window of %i × %i', async (width, height) => {
  await renderSignedIn(<ImageGenerationApp requestedTaskId="image-3" />);
  await page.viewport(width, height);
  await page.getByRole('article', { name: '第 1 次生成' }).getByRole('button', { name: '修改图片' }).click();
  const image = page.getByAltText('待修改图片');
  // It takes up no room until the page knows its size, which is a moment after it has loaded.
  await expect.poll(() => image.element().clientWidth).toBeGreaterThan(0);
  // Measured after the viewport was set and the picture has a size; `at` turns fractions into
  // pixels on that basis.
  const { clientWidth, clientHeight } = image.element();
  const at = (x: number, y: number) => ({ x: x * clientWidth, y: y * clientHeight });
  // Draws from the top left to the bottom right, and the second box the other way round, from
  // (0.9, 0.9) back to (0.6, 0.7). Both directions must give a proper box.
  await userEvent.dragAndDrop(image, image, { sourcePosition: at(0.1, 0.1), targetPosition: at(0.4, 0.3), force: true });
  await userEvent.dragAndDrop(image, image, { sourcePosition: at(0.9, 0.9), targetPosition: at(0.6, 0.7), force: true });
  // A click without a drag must not leave a box: the button still counts two, and the centre is
  // among the unmarked points below.
  await image.click({ position: at(0.5, 0.5) });
  await expect.element(button('图片 1 · 2 个框')).toBeVisible();
  const create = vi.spyOn(imageGenerationApi, 'createImageGenerationTask');
  // Read before submitting, while the picture to be modified is certainly still on the page.
  const original = await pixelsOf(image.element().getAttribute('src')!);
  await button('开始修改').click();
  await see('已提交修改任务');

  const [request] = create.mock.calls[0];
  expect(request).toMatchObject({ userPrompt: '按原图优化', recordId: 'record-image-3', size: '675x1200', sourceItemIds: ['image-3-1'] });
  const mask = await pixelsOf(request.sourceMaskUrls!['image-3-1']);
  const isMarked = ([x, y]: number[]) => mask(x, y) !== original(x, y);
  // These points lie 0.02 inside opposite corners of the boxes: the first box runs from (0.1, 0.1)
  // to (0.4, 0.3), the second from (0.6, 0.7) to (0.9, 0.9).
  const inside = [
    [0.12, 0.12],
    [0.38, 0.28],
    [0.62, 0.72],
    [0.88, 0.88],
  ];
  // The first three lie 0.02 to the left, to the right and below the first box, the fourth 0.02
  // above the second box, and the last is where the click was.
  const outside = [
    [0.08, 0.2],
    [0.42, 0.2],
    [0.2, 0.32],
    [0.7, 0.68],
    [0.5, 0.5],
  ];
  // `filter` keeps the order, so the lists are equal only if every inner point is marked and no
  // outer one is. A failure names the points that are wrong.
  expect([...inside, ...outside].filter(isMarked)).toEqual(inside);
});

test('a modification that failed halfway resumes with the missing image', async () => {
  await renderSignedIn(<ImageGenerationApp requestedTaskId="image-4" />);
  await button('批量修改').click();
  await button('开始修改').click();
  await expect.element(button(/质量/)).toBeVisible();
  await button(/张数/).click();
  await button('2 张').click();
  // Taken before the spy replaces it, so that the first modification really is sent. The second is
  // refused, and later calls go through again.
  const send = imageGenerationApi.createImageGenerationTask;
  vi.spyOn(imageGenerationApi, 'createImageGenerationTask').mockImplementationOnce(send).mockRejectedValueOnce(noCredits());
  await button('开始修改').click();
  await see('余额不够');
  // One generation existed and one modification succeeded, which makes two. The next click must
  // add just the missing one and reach three; starting over would make four.
  await see('2 次生成');
  await button('开始修改').click();
  await see('3 次生成');
  const { record } = await enterpriseApi.getRecord('record-image-4');
  // Each modification has one picture of the first generation as its sole reference, in the
  // original order, with none left out or sent twice.
  expect(record.tasks!.slice(1).map(task => task.referenceImages)).toEqual(record.tasks![0].taskItems!.map(item => [item.resultImageUrl]));
});

test('the album loads over several pages, and loading more continues the submitted search', async () => {
  // Every page brings ten pictures and claims that more follow, so the number of requests depends
  // on the page under test alone.
  const list = vi.spyOn(enterpriseApi, 'listRecords').mockImplementation(async ({ page: number = 1 } = {}) => {
    const resultImages = Array.from({ length: 10 }, (_, index) => `data:,${number}-${index}`);
    const latestTask = { id: `task-${number}`, status: 'completed' as const, userPrompt: '绿茶礼盒', resultImages };
    return { records: [{ id: `record-${number}`, latestTask }], page: number, total: 9, hasMore: true };
  });
  await renderSignedIn(<ImageGenerationApp />, { as: 'member' });
  await page.getByRole('tab', { name: '记录' }).click();
  await page.getByPlaceholder('搜索提示词或模板').fill(' 绿茶 ');
  await button('搜索').click();
  await button('相册').click();
  // Three pages would give 30 pictures, fewer than the page size of 36; the fourth brings 40.
  await expect.element(button('预览图片 40')).toBeInTheDocument();
  // Typed but not submitted, so this text must not reach the request for more.
  await page.getByPlaceholder('搜索提示词或模板').fill('礼盒');
  await button('加载更多').click();
  await expect.element(button('预览图片 50')).toBeInTheDocument();
  // Leaves out the first two calls. The album then starts at page 1 and reads up to page 4, and
  // loading more asks for page 5, still with the trimmed keyword.
  expect(list.mock.calls.slice(2)).toEqual([1, 2, 3, 4, 5].map(number => [{ scope: 'mine', keyword: '绿茶', page: number, pageSize: 36 }]));
});

test('a new picture is listed although more records were requested before it was', async () => {
  const listed = (...prompts: string[]) => ({
    records: prompts.map(userPrompt => ({ id: userPrompt, latestTask: { id: 'image-2', status: 'completed' as const, userPrompt } })),
    hasMore: true,
  });
  // A promise that the test settles itself, so that the refresh started by going back is answered
  // after more records have been requested.
  const refreshed = later<ReturnType<typeof listed>>();
  const list = vi.spyOn(enterpriseApi, 'listRecords').mockResolvedValueOnce(listed('采茶'));
  await renderSignedIn(<ImageGenerationApp />, { as: 'member' });
  await page.getByRole('tab', { name: '记录' }).click();
  await button(/采茶/).click();
  // The answers are used up in order: going back takes the pending one, loading more takes the
  // second.
  list.mockReturnValueOnce(refreshed.promise).mockResolvedValueOnce(listed('泡茶'));
  await button('返回记录').click();
  await button('加载更多').click();
  // The late refresh must add its new record without displacing the one that loading more brought.
  refreshed.resolve(listed('炒茶', '采茶'));
  await see('泡茶');
  await see('炒茶');
});

test('a picture is saved to the library', async () => {
  await renderSignedIn(<ImageGenerationApp requestedTaskId="image-2" />);
  await button('加入资料库').first().click();
  await button('加入当前位置').click();
  await see('已存入资料库（1 张）');
});

test('a member profile that is added on the spot is chosen and sent with the creation', async () => {
  await renderSignedIn(<ImageGenerationApp />);
  await button(/茶艺师档案/).click();
  await page.getByRole('checkbox', { name: /梁宇/ }).click();
  await button('确定').click();
  // Opens the choice again with one profile already in it; adding another must extend the choice
  // and not replace it.
  await button(/已选择 1 项/).click();
  await button(/^添加/).click();
  await page.getByRole('dialog').getByRole('textbox').first().fill('苏敏');
  await button('保存并选择').click();
  await see('已选择 2 项');
  await page.getByRole('textbox', { name: '创作文案' }).fill('茶艺师海报');
  const create = vi.spyOn(imageGenerationApi, 'createImageGenerationTask');
  await button(/开始生成/).click();
  await see('任务详情');
  // The id of the added profile is given when it is saved, so any string will do, but it must
  // follow the one chosen earlier.
  expect(create.mock.calls[0][0]).toMatchObject({ includeMemberProfile: true, memberProfileRecordIds: ['profile-2', expect.any(String)] });
});

test('polls that fail one after another are reported once, and the page fills in afterwards', async () => {
  const report = vi.spyOn(toast, 'error');
  // Two failures are queued before rendering, so that the first two polls hit them.
  failOnce(enterpriseApi, 'getTask');
  failOnce(enterpriseApi, 'getTask');
  await renderSignedIn(<ImageGenerationApp requestedTaskId="image-2" />);
  await see('任务详情');
  // Checked after the details have appeared, hence after both failures. Comparing the whole list
  // of calls also rules out a second report.
  expect(report.mock.calls).toEqual([['加载失败']]);
});
