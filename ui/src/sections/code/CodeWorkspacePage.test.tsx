/*
 * Tests the code section from choosing a template or folder to runs, sessions, collaboration and
 * publishing. The desktop and the code runs are scripted: a test decides what the folder dialog
 * returns, and ends or feeds a run itself. Server data is set up through the API before rendering,
 * while held, lost or failed calls create the moments in which text, folders or names could go
 * missing. Checks look at the page and at the recorded calls, since some mistakes, such as a
 * second installation, would not be visible.
 */
import { prepared } from '../../testing/prepared';
import '../../testing/desktop';
import { beforeEach, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { missingFolderText, unrelatedFolderText } from '../../../../common/codeTask';
import { enterpriseApi } from '../../api';
import { toast } from '../../kit';
import { desktop } from '../../testing/desktop';
import { failOnce, holdBack, loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { button, page, see, userEvent } from '../../testing/render';
import { scriptCodeRuns } from '../../testing/scriptedCode';
import { meanwhile, renderSignedIn, signInAs } from '../../testing/signedIn';
import CodeSection from './code.section';

const section = <CodeSection section="code" shown />;

// Drafts and settings kept in localStorage would otherwise pass from one test to the next.
beforeEach(() => localStorage.clear());

// The first tests have many steps, which take more than a minute on a machine under heavy load.
const timeout = 180_000;

test('a template is installed once although the project’s response is lost, and the assistant then works in it', { timeout }, async () => {
  // `runs` collects the started runs, so the test can send events into one and finish it when it
  // likes.
  const { runs } = scriptCodeRuns({ installTemplate: ({ cwd }) => ({ installed: true, cwd }), cancelSubagent: () => ({ queued: true }) });
  desktop.answer({ pickFolders: () => ['/apps/tasting'] });
  await renderSignedIn(section, { at: { section: 'code', createProject: true } });
  await page.getByRole('tab', { name: '模板广场' }).click();
  await button(/品鉴记录/).click();
  await button('选择文件夹').click();
  // The project is created but the answer is lost, so the user has to press the button again. The
  // counts below, one project and one installation, show that the second attempt picks up what the
  // first one made.
  loseAnswer(enterpriseApi, 'createCodeProject');
  await button('创建应用').click();
  await see(mayBeSaved);
  await button('创建应用').click();
  await sendAnyway();
  await see('描述要构建的应用');
  const made = (await enterpriseApi.listCodeProjects()).projects.filter(({ name }) => name === '品鉴记录');
  expect([made.length, desktop.callsOf('code.installTemplate').length]).toEqual([1, 1]);

  await page.getByRole('textbox').fill('加上评分');
  await button('发送').click();
  const run = await vi.waitUntil(() => runs[0], 50_000);
  // Gives the arguments of the latest call, hence the arrays in the checks, or undefined if there
  // was no call yet.
  const unsaved = () => desktop.callsOf('setUnsavedEdits').at(-1);
  // Replacing the method on the prototype makes writes fail as if the storage were full, so the
  // queued message exists in memory only.
  const storage = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await page.getByRole('textbox').fill('还要照片');
  await button('加入待发送').click();
  await expect.poll(unsaved).toEqual([true]); // a message that is not kept would be lost by quitting
  storage.mockRestore();
  await button('删除待发送消息').click();
  await expect.poll(unsaved).toEqual([false]);
  run.emit({ stream: 'subagent', subagentId: 'a', description: '查资料' });
  run.emit({ stream: 'interaction', interaction: { requestId: 'r', kind: 'plan', content: '先加字段' } });
  await button('批准计划').click();
  await button('暂停').click();
  await expect.element(button('暂停中')).toBeDisabled();
  // The run ends at its limit instead of finishing. The 40 in the notice comes from this maxTurns,
  // and the task can then be continued.
  run.complete('评分做了一半', { status: 'loop_limit', maxTurns: 40 });
  await see('已达最大步数（40 步）');
  await button('继续执行当前未完成的任务').click();
  await see('已继续执行');
});

test('a message goes on waiting while the user signs in again', { timeout }, async () => {
  const { runs } = scriptCodeRuns();
  // Runs are found by their task text and not by position. waitUntil polls until the run exists,
  // as a queued message becomes a run only later.
  const runOf = (task: string) => vi.waitUntil(() => runs.find(({ request }) => request.task === task), 50_000);
  desktop.answer({ pickFolders: () => ['/apps/inspection'] });
  const at = { section: 'code', projectId: 'store-inspection' } as const;
  const { session, open } = await renderSignedIn(section, { at });
  await see('巡店应用已经做好');
  await page.getByRole('textbox').fill('加上星级');
  await button('发送').click();
  const run = await runOf('加上星级');
  await page.getByRole('textbox').fill('还要地图');
  await button('加入待发送').click();
  // The same person signs in again while the first run is still working. The queued message must
  // survive this and start its own run once run.complete is called.
  await signInAs(session.user.displayName);
  open(at);
  await see('待发送 · AI 完成后按顺序发送');
  run.complete('星级做好了');
  await runOf('还要地图');
});

test('what is typed while the latest session is looked for stays in the box', { timeout }, async () => {
  scriptCodeRuns();
  // Held back before rendering, so the page shows the box while it doesn't know yet which session
  // to open.
  const listed = holdBack(enterpriseApi, 'listCodeSessions');
  await renderSignedIn(section, { at: { section: 'code', projectId: 'store-inspection' } });
  const box = page.getByPlaceholder('描述你想构建或修改的内容');
  await box.click();
  await userEvent.keyboard('标题改成');
  // The user leaves the application before the answer arrives and comes back afterwards. The first
  // half of the text must have been kept, so that the second half is added to it.
  await button('全部应用').click();
  listed.resolve();
  await button('门店巡检').first().click();
  await see('巡店应用已经做好');
  await box.click();
  await userEvent.keyboard('{End}五月新茶');
  await expect.element(box).toHaveValue('标题改成五月新茶');
});

test('a session with a draft of its own opens once the input method has finished a word', { timeout }, async () => {
  scriptCodeRuns();
  const at = { section: 'code', projectId: 'store-inspection' } as const;
  const first = await renderSignedIn(section, { at });
  await see('巡店应用已经做好');
  const box = page.getByPlaceholder('描述你想构建或修改的内容');
  await box.fill('加上评分');
  // The draft 加上评分 now belongs to the session. The next render has to join it with what is typed
  // before that session is known.
  first.unmount();

  const read = vi.spyOn(enterpriseApi, 'listCodeSessionMessages');
  const listed = holdBack(enterpriseApi, 'listCodeSessions');
  await renderSignedIn(section, { at });
  await box.click();
  // The browser's debugging protocol starts a real composition, with text that is still being
  // formed. The cast supplies the signature of `send`.
  const input = cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> };
  const compose = (text: string) => input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await compose('biao');
  listed.resolve();
  // Waiting for the messages makes sure that the session could open now, in the middle of the
  // word. Opening it at this point would replace the box's content and break the composition.
  await expect.poll(() => read.mock.settledResults[0]?.type).toBe('fulfilled');
  await compose('biao ti');
  await input.send('Input.insertText', { text: '标题' });
  await see('巡店应用已经做好');
  // The session's own draft comes first and the newly finished word follows on a line of its own.
  await expect.element(box).toHaveValue('加上评分\n标题');
});

test('the owner adds a colleague and applies for public access; a hand-over needs a local folder', { timeout }, async () => {
  // Toasts would cover the drawer's buttons.
  const [success, error] = [vi.spyOn(toast, 'success').mockReturnValue(), vi.spyOn(toast, 'error').mockReturnValue()];
  scriptCodeRuns({ hasPublishedIntroduction: () => false });
  const { open } = await renderSignedIn(section, { at: { section: 'code', projectId: 'store-inspection' } });
  await see('巡店应用已经做好');
  open({ section: 'code', projectId: 'store-inspection', marketplaceReview: { projectName: '门店巡检' } });
  // The application has no folder on this computer yet, so the request is answered with an error
  // that says what to add first.
  await expect.poll(() => error).toHaveBeenCalledWith('请先在应用信息中添加原应用的本地工作区路径');

  await button('协作').click();
  await button('添加成员').click();
  await page.getByText('陈思雨').click();
  await button(/^确[定认]/).click();
  await expect.poll(() => success).toHaveBeenCalledWith('已添加 1 位协作成员');
  await expect.element(page.getByRole('dialog', { name: '协作', exact: true }).getByText('陈思雨')).toBeVisible();
  // The colleague is added, and only the reload of the list fails afterwards. The message must
  // speak of the refresh and not claim that adding failed.
  failOnce(enterpriseApi, 'getCodeProjectCollaboration');
  await button('添加成员').click();
  await page.getByText('陆建明').click();
  await button(/^确[定认]/).click();
  await expect.poll(() => error).toHaveBeenCalledWith('成员列表刷新失败');
  await page
    .getByRole('button', { name: /^关闭(抽屉)?$/ })
    .first()
    .click();

  await button('应用管理').click();
  await page.getByRole('menuitem', { name: '应用信息' }).click();
  await button('申请公开').click();
  // The application is submitted although its answer is lost, so the page has to show the review
  // as pending after the warning.
  loseAnswer(enterpriseApi, 'submitCodeAppPublicAccess');
  await button('确认并提交').click();
  await see(mayBeSaved);
  await see('公开申请审核中');
  await page.getByRole('dialog', { name: '申请公开访问' }).getByRole('button', { name: '取消公开' }).click();
  await page.getByLabelText('达到上限自动继续').click();
  await button('保存').click();
  await expect.poll(() => success).toHaveBeenCalledWith('本机设置已保存');
  // What has been saved is no unsaved change.
  await button('取消').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('an application keeps the name that was given to it elsewhere while its description was written here', async () => {
  scriptCodeRuns();
  await signInAs();
  const { project } = await prepared(enterpriseApi).createCodeProject({ name: '寄样', localPath: '/apps/samples' });
  await renderSignedIn(section, { at: { section: 'code', projectId: project.id } });
  await button('应用管理').click();
  await page.getByRole('menuitem', { name: '应用信息' }).click();
  await page.getByRole('textbox', { name: '应用简介' }).fill('登记寄出的茶样');
  // Another client renames the application while the form still holds the old name, 寄样. Its update
  // carries an empty description too, so saving must send on the new name and still store the
  // description written here.
  await meanwhile(() => enterpriseApi.updateCodeProject(project.id, { name: '茶样', description: '', iconUrl: '' }), 'owner');
  await button('保存').click();
  const stored = async () => (await enterpriseApi.listCodeProjects()).projects.find(({ id }) => id === project.id);
  await expect.poll(stored).toMatchObject({ name: '茶样', description: '登记寄出的茶样' });
});

test('a session that submits a template says that it works on a copy', async () => {
  scriptCodeRuns();
  await signInAs();
  const { project } = await prepared(enterpriseApi).createCodeProject({ name: '寄样', localPath: '/apps/samples' });
  const { session } = await prepared(enterpriseApi).createCodeSession(project.id);
  // The notice depends on this metadata of a message in the session, not on the session's title.
  const metadata = { codeTask: { type: 'template_submission' } };
  await enterpriseApi.appendCodeSessionMessage(project.id, session.id, { role: 'user', content: '发布模板', metadata });
  await renderSignedIn(section, { at: { section: 'code', projectId: project.id } });
  await page
    .getByRole('group', { name: '寄样' })
    .getByRole('button', { name: /^发布模板/ })
    .click(); // it isn't opened by itself
  await see('本会话正在整理模板副本，修改不会影响当前应用。');
  await button('新建会话').last().click();
  await expect.element(page.getByText('本会话正在整理模板副本')).not.toBeInTheDocument();
});

test('an application whose folder is gone offers to choose another, in which the next task runs', async () => {
  const runTask = vi.fn(() => Promise.reject(new Error(missingFolderText)));
  scriptCodeRuns({ runTask });
  // One entry per opening of the folder dialog: a folder that 排班 uses, which the user declines, a
  // free one, and the used one again for 添加文件夹 at the end.
  const picked = ['/apps/taken', '/apps/new', '/apps/taken'];
  desktop.answer({ pickFolders: () => [picked.shift()!] });
  await signInAs();
  await prepared(enterpriseApi).createCodeProject({ name: '排班', localPath: '/apps/taken' });
  const { project } = await prepared(enterpriseApi).createCodeProject({ name: '寄样', localPath: '/apps/gone' });
  await renderSignedIn(section, { at: { section: 'code', projectId: project.id } });
  const composer = page.getByPlaceholder('描述你想构建或修改的内容');
  await composer.fill('加一列');
  await userEvent.keyboard('{Enter}');
  await see('找不到这个应用的文件夹');
  await button('选择文件夹').click();
  await see('这个文件夹已用于应用“排班”，仍要使用吗？');
  await button('取消').click();
  await button('选择文件夹').click();
  await expect.element(page.getByText('找不到这个应用的文件夹')).not.toBeInTheDocument();
  // One pull in all: declining the used folder must not have started anything in it.
  expect(desktop.callsOf('code.repositoryPull')).toMatchObject([[{ cwd: '/apps/new', projectId: project.id }]]);
  await composer.fill('再试一次');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => runTask).toHaveBeenCalledTimes(2);
  // The scripted task fails each time, so the check is about where it was started: the new folder
  // replaces the missing one both as working directory and in the list of folders.
  expect(runTask).toHaveBeenLastCalledWith(expect.objectContaining({ cwd: '/apps/new', workspacePaths: ['/apps/new'] }));

  await button('应用管理').click();
  await page.getByRole('menuitem', { name: '应用信息' }).click();
  await button('添加文件夹').click();
  await see('这个文件夹已用于应用“排班”，仍要使用吗？');
});

test('a folder that holds other work is merged with a colleague’s application only if the user says so', async () => {
  // Refuses the folder with other content unless merging is asked for outright, and records its
  // arguments, so that a merge nobody agreed to would show up.
  const repositoryPull = vi.fn(async ({ cwd, mergeUnrelated }: { cwd: string; mergeUnrelated?: boolean }) => {
    if (cwd === '/apps/notes' && !mergeUnrelated) throw new Error(unrelatedFolderText);
    return { updated: true };
  });
  scriptCodeRuns({ repositoryPull });
  const picked = ['/apps/notes', '/apps/empty'];
  desktop.answer({ pickFolders: () => [picked.shift()!] });
  await renderSignedIn(section, { at: { section: 'code', projectId: 'store-inspection' } });
  const question = page.getByRole('dialog', { name: '这个文件夹里有其他内容' });
  // Goes from the pull button to the question. It can run twice only if Escape has undone the
  // first choice, because the button has to be there again.
  async function join() {
    await button('拉取到本机').click();
    await page.getByRole('textbox', { name: '本地文件夹' }).fill('/apps/notes');
    await button('加入应用').click();
    await expect.element(question).toBeVisible();
  }
  await join();
  await userEvent.keyboard('{Escape}');
  await join(); // the application has no folder again
  // The harmless choice has the focus, so a hasty Enter opens the folder dialog again and doesn't
  // merge.
  await expect.element(question.getByRole('button', { name: '换一个文件夹' })).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(question).toBeVisible(); // the same folder was picked
  await question.getByRole('button', { name: '换一个文件夹' }).click();
  await see('/apps/empty');
  await expect.element(question).not.toBeInTheDocument();
  // No call may have carried mergeUnrelated, as the user never agreed. The last one went to the
  // empty folder, which needs no question.
  expect(repositoryPull.mock.calls.filter(([{ mergeUnrelated }]) => mergeUnrelated)).toEqual([]);
  expect(repositoryPull).toHaveBeenLastCalledWith(expect.objectContaining({ cwd: '/apps/empty' }));
});

test('a click on an application’s name opens it even if its sessions are unfolded, and publishing names it', async () => {
  scriptCodeRuns();
  await signInAs();
  for (const name of ['考勤表', '税率表']) await prepared(enterpriseApi).createCodeProject({ name, localPath: `/apps/${name}` });
  await renderSignedIn(section, { at: { section: 'code' } });
  const isOpen = (name: string) => expect.element(page.getByRole('heading', { name, exact: true })).toBeVisible();
  await button('考勤表').click();
  await isOpen('考勤表');
  await button('税率表').click();
  await isOpen('税率表');
  // This is the click that matters: 考勤表 was opened before, so its sessions are unfolded already,
  // and the click must still open it instead of just folding them.
  await button('考勤表').click();
  await isOpen('考勤表');
  await button('发布').click();
  await expect.element(page.getByRole('dialog', { name: '发布“考勤表”' })).toBeVisible();
});

test('what is typed while a new session is made is in its box', { timeout }, async () => {
  scriptCodeRuns();
  await signInAs();
  const { project } = await prepared(enterpriseApi).createCodeProject({ name: '盘点表', localPath: '/apps/盘点表' });
  await prepared(enterpriseApi).createCodeSession(project.id, { title: '去年的盘点' });
  await renderSignedIn(section, { at: { section: 'code', projectId: project.id } });
  await see('去年的盘点');
  const box = page.getByPlaceholder('描述你想构建或修改的内容');
  // Held back only now, because the session made for the setup uses the same method and would wait
  // as well.
  const made = holdBack(enterpriseApi, 'createCodeSession');
  await button('在盘点表中新建会话').click();
  await box.click();
  await userEvent.keyboard('颜色');
  made.resolve();
  await see('新会话');
  // There is no click before this, so the box must have kept the focus while the new session
  // replaced the provisional state.
  await userEvent.keyboard('换成红色');
  await expect.element(box).toHaveValue('颜色换成红色');
  await button(/^去年的盘点/).click();
  // The text went to the new session alone; the older one must not have received it as its draft.
  await expect.element(box).toHaveValue('');
});
