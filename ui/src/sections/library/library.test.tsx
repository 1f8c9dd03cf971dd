/*
 * Drives the whole library section in a rendered page as a signed-in user, and checks the results
 * on screen and through the API. openSpace brings most tests to the same starting point, a space
 * whose items have loaded. Several tests then replace a single API call, to lose its answer, hold
 * it back or make it fail, and go on with what a user would do next. Waiting assertions come
 * before checks that read the page at once, since those do not retry.
 */
import { expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../api';
import { type KnowledgeImportAnalysis, memberProfileApi } from '../../api/library';
import { confirmLeaving, toast } from '../../kit';
import { KnowledgeUploadPanel, KnowledgeUploadProvider } from '../../shared/knowledgeUpload';
import { choose, drop } from '../../testing/files';
import { loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, eventually, later, page, see } from '../../testing/render';
import { meanwhile, renderSignedIn, type Somebody } from '../../testing/signedIn';
import LibrarySection from './library.section';

/**
 * The space that openSpace opens; API calls in the tests use it to look at the same place as the
 * page.
 */
const spaceId = 'space-team-qinglan';
/**
 * Without a text of its own, a file contains its name, so it is not empty.
 */
const textFile = (name: string, text = name) => new File([text], name, { type: 'text/plain' });
/**
 * Keeps the order in which the API lists the items, so expected arrays must follow it.
 */
const titlesIn = async (folderId: string) =>
  (await enterpriseApi.listKnowledgeSources({ spaceId, folderId })).sources.map(({ title }) => title);

/**
 * The wait is needed because `element()` reads the page immediately. The result is the element
 * around the button that carries `data-mode`, which also holds the card's menu.
 */
async function cardOf(name: string) {
  await expect.element(button(name)).toBeVisible();
  return button(name).element().closest('[data-mode]')!;
}

/**
 * The upload panel sits beside the section under one provider, so both see the same queue. `area`
 * is the element on which tests drop files.
 */
async function openSpace(as?: Somebody) {
  const shown = await renderSignedIn(
    <KnowledgeUploadProvider>
      <LibrarySection />
      <KnowledgeUploadPanel />
    </KnowledgeUploadProvider>,
    { as },
  );
  await button('常用资料').click();
  // Waiting for an item makes sure that the list has loaded before a test acts on it.
  await expect.element(button('公司简介')).toBeVisible();
  return { ...shown, area: shown.box.querySelector('[data-knowledge-browser]')! };
}

test('dropped files arrive in the shown folder while the user is elsewhere, a failed one only once', async () => {
  const { area } = await openSpace();
  await button('门店运营').click();
  // Set up before the drop, so it hits the first upload, 排班, while 巡店 goes through.
  loseAnswer(enterpriseApi, 'createKnowledgeSourceFromFile');
  drop(area, textFile('排班.txt'), textFile('巡店.txt', '检查试饮台的水温'));
  // Leaving the tab during the upload shows that the queue does not depend on the folder staying
  // on screen.
  await page.getByRole('tab', { name: '公开资料库' }).click();
  await expect.element(page.getByText('1 个已完成 / 1 个失败')).toBeVisible();
  await page.getByRole('tab', { name: '我的资料库' }).click();
  await button('重试：排班.txt').click();
  await expect.element(page.getByText('2 个已完成')).toBeVisible();
  // 排班 is listed once, although it was sent a second time after the lost answer.
  expect(await titlesIn('folder-stores')).toEqual(['巡店', '排班', '门店接待规范']);

  // The upload panel floats above drawers and must not cover their buttons.
  await button('AI 导入').click();
  await button('取消').click();

  // The word occurs in the file's text but not in its name, so a match proves that the content was
  // stored and searched.
  await page.getByRole('searchbox', { name: '搜索全部资料' }).fill('试饮台');
  await button('搜索').click();
  await page.getByRole('button', { name: /^巡店/ }).click();
  await expect.element(page.getByRole('region', { name: '正文' })).toHaveTextContent('检查试饮台的水温');
});

test('a folder can be dragged into another one but not below itself, and comes back from the deleted entries', async () => {
  await openSpace();
  // The spy records the calls and still lets them through, so the folder really moves.
  const move = vi.spyOn(enterpriseApi, 'moveKnowledgeFolder');
  await button('产品资料').click();
  const card = (name: string) => page.getByLabelText(name, { exact: true });
  // The target lies inside the dragged folder, so this drop must not send anything. The single
  // recorded call below belongs to the next drop.
  await card('产品资料').dropTo(card('明前龙井'));
  await card('明前龙井').dropTo(card('门店运营'));
  await see('已移动');
  expect(move.mock.calls).toEqual([['folder-longjing', { targetSpaceId: spaceId, targetFolderId: 'folder-stores' }]]);

  await button('批量操作').click();
  await expect.element(button('Velin 同步')).toBeVisible();
  await page.getByRole('checkbox', { name: '产品资料' }).click();
  // Answers one deletion with a partial failure and leaves the data untouched.
  vi.spyOn(enterpriseApi, 'batchDeleteKnowledgeItems').mockResolvedValueOnce({ deleted: 0, failed: 1 });
  const failure = vi.spyOn(toast, 'error');
  await button('批量删除').click();
  await button('删除').click();
  await expect.poll(() => failure.mock.lastCall).toEqual(['已删除 0 项，1 项失败']);
  // The failed entry stays selected, so the deletion can be repeated without choosing it again.
  await expect.element(page.getByText('已选 1 项')).toBeVisible();
  loseAnswer(enterpriseApi, 'batchDeleteKnowledgeItems');
  await button('批量删除').click();
  await button('删除').click();
  await see(mayBeSaved);
  // Confirming once more after the lost answer must report one deleted entry, not a failure.
  await button('删除').click();
  await see('已删除 1 项');
  await expect.element(page.getByRole('navigation', { name: '当前位置' })).not.toHaveTextContent('产品资料');
  await button('回收站').click();
  await page.getByRole('button', { name: /^恢复/ }).click();
  await expect.element(page.getByText('回收站是空的')).toBeVisible();
  // The restored folder has its item again.
  expect(await titlesIn('folder-products')).toEqual(['春季价格表']);
});

test('deleting the open space closes its item before the spaces are reloaded', async () => {
  await openSpace();
  await button('品牌素材库').click();
  await button('青岚品牌主视觉').click();
  await expect.element(button('下载')).toBeVisible();
  // This promise is never resolved, so the item has to close without waiting for the new list of
  // spaces.
  vi.spyOn(enterpriseApi, 'listKnowledgeSpaces').mockReturnValueOnce(later<never>().promise);
  // Accepts the two parts of the button's name in either order.
  await page.getByRole('button', { name: /品牌素材库.*更多操作|更多操作.*品牌素材库/ }).click();
  await page.getByRole('menuitem', { name: '删除' }).click();
  await button('删除').click();
  await expect.element(page.getByText('选择一个资料库')).toBeVisible();
  // Undoes the deletion, so that the space is not left in the bin.
  await enterpriseApi.restoreKnowledgeSpace('space-brand');
});

test('editing from the menu keeps a long text whole', async () => {
  await openSpace();
  // The ending comes after 400 characters, so a shortened text would lose it and fail the
  // comparison.
  const content = `${'茶'.repeat(400)}结尾`;
  const { source } = await prepared(enterpriseApi).createKnowledgeSource({
    spaceId,
    folderId: 'folder-synced',
    sourceType: 'text',
    title: '长文',
    content,
    isActive: true,
  });
  await button('Velin 同步').click();
  // The menu is looked up inside the card, because other cards can have a button of the same name.
  await page
    .elementLocator(await cardOf('长文'))
    .getByRole('button', { name: '更多操作' })
    .click();
  await page.getByRole('menuitem', { name: '编辑' }).click();
  await page.getByRole('textbox', { name: '资料标题' }).fill('长文二');
  await button('保存资料').click();
  await expect.element(button('长文二')).toBeVisible();
  // Just the title was edited; text and folder must come back as they were created.
  expect((await enterpriseApi.getKnowledgeSource(source.id)).source).toMatchObject({ content, folderId: 'folder-synced' });
});

test('files can be added switched off, and a link needs an address', async () => {
  await openSpace();
  await button('Velin 同步').click();
  await button('新增资料').click();
  // The file is set up first, because the click on the next line is what asks for it.
  choose(textFile('草稿.txt'));
  await page.getByRole('button', { name: /选择或拖入文件/ }).click();
  // New items start switched on, so one click switches this one off.
  await page.getByRole('switch', { name: '启用资料' }).click();
  await button('保存资料').click();
  await expect.element(page.getByText('1 个已完成')).toBeVisible();
  const { sources } = await enterpriseApi.listKnowledgeSources({ spaceId, folderId: 'folder-synced' });
  // The title was left blank, so it comes from the file name without its extension.
  expect(sources.find(({ title }) => title === '草稿')?.isActive).toBe(false);

  await button('新增资料').click();
  await button('链接').click();
  await page.getByRole('textbox', { name: '资料标题' }).fill('官网');
  // This text has no dot after its first letters, so linkAddress does not complete it and submit
  // refuses it. The dialog stays open and the address can be corrected below.
  await page.getByRole('textbox', { name: '链接地址' }).fill('这不是网址');
  await button('保存资料').click();
  await expect.element(page.getByText('链接地址无效，请填写网址')).toBeVisible();
  // Accepted without a scheme, since it is completed to https before the check.
  await page.getByRole('textbox', { name: '链接地址' }).fill('www.qinglan.example/茶');
  await button('保存资料').click();
  await button('官网').click();
  await expect.element(page.getByText('www.qinglan.example/茶')).toBeVisible();
});

test('the late analysis of a closed import does not reach the next one', async () => {
  await openSpace();
  // Only the first analysis waits for this promise; the second import gets a regular answer.
  const late = later<KnowledgeImportAnalysis>();
  const analyze = vi.spyOn(enterpriseApi, 'analyzeKnowledgeImport').mockReturnValueOnce(late.promise);
  async function startImport(file: File) {
    await button('AI 导入').click();
    choose(file);
    await button('上传文件').click();
    await button('解析文件').click();
  }
  await startImport(textFile('旧.txt'));
  // The first analysis must be under way before the drawer closes, or there would be no late
  // answer to test.
  await eventually(() => expect(analyze).toHaveBeenCalled());
  await button('关闭抽屉').click();
  await button('放弃修改').click();
  await startImport(textFile('新.txt', '新的正文'));
  await expect.element(page.getByText('已解析')).toBeVisible();
  // Arrives when the second import already shows its own result. If it got through, 旧的正文 would be
  // stored in place of 新的正文.
  late.resolve({ importJob: { id: 'old', tags: [] }, preview: { title: '旧', content: '旧的正文' } });
  await button('确认入库').click();
  await button('新').click();
  await expect.element(page.getByRole('region', { name: '正文' })).toHaveTextContent('新的正文');
});

test('leaving asks while files are being uploaded, and only then', async () => {
  const { area } = await openSpace();
  // `stored` holds the upload back until the test releases it, and `leave` records whether leaving
  // went ahead.
  const [stored, leave] = [later(), vi.fn()];
  // Taken before the spy replaces it, so the delayed upload can still run the real function.
  const create = enterpriseApi.createKnowledgeSourceFromFile;
  vi.spyOn(enterpriseApi, 'createKnowledgeSourceFromFile').mockImplementationOnce(async (...sent) => {
    await stored.promise;
    return create(...sent);
  });
  drop(area, textFile('大文件.txt'));
  await expect.element(page.getByText('1 个进行中')).toBeVisible();
  confirmLeaving(leave);
  await expect.element(page.getByText('还有 1 个文件没有上传完，离开后不会进入资料库。')).toBeVisible();
  await button('取消').click();
  expect(leave).not.toHaveBeenCalled();
  stored.resolve();
  await expect.element(page.getByText('1 个已完成')).toBeVisible();
  // With nothing left to upload, `leave` is called without a question, which is why the next line
  // does not wait.
  confirmLeaving(leave);
  expect(leave).toHaveBeenCalledOnce();
});

test('what was corrected after the response to an import was lost reaches the library', async () => {
  await openSpace();
  await button('AI 导入').click();
  choose(textFile('纪要.txt', '旧的正文'));
  await button('上传文件').click();
  await button('解析文件').click();
  // The approval's answer is lost, so the user cannot tell whether the import was stored, and then
  // corrects the text.
  loseAnswer(enterpriseApi, 'approveKnowledgeImport');
  await button('确认入库').click();
  await see(mayBeSaved);
  await page.getByRole('textbox', { name: '解析内容' }).fill('改正后的正文');
  await button('确认入库').click();
  await sendAnyway();
  await button('纪要').click();
  // The corrected text must win over the one sent with the first approval.
  await expect.element(page.getByRole('region', { name: '正文' })).toHaveTextContent('改正后的正文');
});

test('a plain member only reads', async () => {
  const { area } = await openSpace('member');
  // Nothing may come of this drop; the last line checks that no upload panel appears.
  drop(area, textFile('私货.txt'));
  await button('春茶礼盒主图').click();
  await expect.element(button('下载')).toBeVisible();
  // Read once without waiting, so it comes after the opened item is visible. Otherwise a page
  // still loading would pass as well.
  expect(page.getByRole('button', { name: /新增资料|回收站|更多操作|识别图片内容|编辑资料/ }).elements()).toEqual([]);
  expect(area.querySelector('[draggable=true]')).toBeNull();
  expect(page.getByText('文件上传').elements()).toEqual([]);
});

test('a member profile is checked, added and deleted', async () => {
  await openSpace();
  await page.getByRole('tab', { name: '茶艺师档案' }).click();
  await button('添加茶艺师').click();
  await button('保存').click();
  await see('请填写姓名');
  await page.getByRole('textbox', { name: '姓名' }).fill('周小茶');
  await button('保存').click();
  await page.getByRole('button', { name: /周小茶/ }).click();
  // Reads the record anew on each call. Matching the start of the title finds it both before and
  // after the name is extended to 周小茶师傅.
  const record = async () => (await memberProfileApi.listMemberProfileRecords()).records!.find(({ title }) => title.startsWith('周小茶'))!;
  const { id, title, profileValues } = await record();
  const place = { store: '湖滨店' };
  // Changes another field of the same record while its form is open, as a second user might.
  await meanwhile(() => memberProfileApi.updateMemberProfileRecord(id, { title, profileValues: { ...profileValues, ...place } }));
  await page.getByRole('textbox', { name: '姓名' }).fill('周小茶师傅');
  await button('保存').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // Saving must keep the store that was added meanwhile, next to the name edited here.
  expect((await record()).profileValues).toMatchObject({ name: '周小茶师傅', ...place });
  await page.getByRole('button', { name: /周小茶/ }).click();
  await button('删除').click();
  // Searched within the dialog, because the button that opened it has the same name.
  await page.getByRole('dialog', { name: '删除拓展信息' }).getByRole('button', { name: '删除' }).click();
  await expect.element(page.getByText('周小茶')).not.toBeInTheDocument();
});

test('an empty personal library has one tab and shows its guide once', async () => {
  const section = (
    <KnowledgeUploadProvider>
      <LibrarySection />
    </KnowledgeUploadProvider>
  );
  // The session is kept so that the second rendering continues with the same user's state.
  const { session, unmount } = await renderSignedIn(section, { as: 'newcomer', personal: true });
  await button('添加资料').click();
  // The dialog is cancelled, so the library is still empty when it is shown again.
  await page.getByRole('dialog', { name: '新增知识资料' }).getByRole('button', { name: '取消' }).click();
  // The pattern spans the whole text of the tab list, so a second tab would fail it.
  await expect.element(page.getByRole('tablist')).toHaveTextContent(/^我的资料库$/);
  unmount();

  await renderSignedIn(section, { as: 'newcomer', session });
  await expect.element(button('新建资料库')).toBeVisible();
  // The guide's button must be gone although the library is still empty. The wait above ensures
  // that the page has loaded by then.
  expect(button('添加资料').elements()).toEqual([]);
});
