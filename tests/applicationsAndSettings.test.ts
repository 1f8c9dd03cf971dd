/*
 * One signed-in member goes through the hosted applications and the settings of a single running
 * application, and each change is checked where it takes effect: in the window, on the server or
 * in the next request to the model. The server runs in the test process, so steps can read and
 * alter its data directly. A `Scene` carries the application, page, server and recorded model
 * requests from step to step. The order matters, because some steps begin on the settings screen
 * that the step before has left open.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import * as areas from '../standins/server/areas';
import { codeReleases, sampleRelease } from '../standins/server/areas/code/releases';
import { deviceHub } from '../standins/server/areas/device/hub';
import { type ChatRequest, completeChat } from '../standins/server/areas/device/model';
import type { Area } from '../standins/server/kit';
import { launchApp, type RunningApp } from './support/app';
import { makeFolder } from './support/codePlatform';
import { drawn } from './support/drawn';
import { openServer } from './support/server';
import { signIn } from './support/signIn';

test('hosted applications keep their pages, and what the settings change takes effect in the window and in the next run', async () => {
  const modelRequests: ChatRequest[] = [];
  // The recording area is listed ahead of the standard ones, whose model proxies it replaces. It
  // fills the same array that later steps read.
  const server = await openServer({
    ui: join(import.meta.dirname, '../build/ui'),
    areas: [recordingModel(modelRequests), ...Object.values(areas)],
  });
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  const scene = { server, app, page, modelRequests, ...controlsOf(page) };

  await signIn(page, server.people.accounts.find(({ displayName }) => displayName === '周远')!);

  await hostedPageIsKeptUntilReloaded(scene);
  await releaseWaitsForAReload(scene);
  await menuEntryHidesItsPickedRegion(scene);
  await audienceLocksOutOtherMembers(scene);
  await foldersAndPermissionsReachTheNextTask(scene);
  await skillAndMcpServerReachTheNextCodeRun(scene);
  await withdrawnGrantClosesProgramming(scene);
});

/**
 * Everything a step may need, handed to each one as a single object. The controls are part of it,
 * so steps can take `press` or `rail` directly.
 */
interface Scene extends ReturnType<typeof controlsOf> {
  server: Awaited<ReturnType<typeof openServer>>;
  app: RunningApp;
  page: Page;
  /** What the engine has sent to the model so far. */
  modelRequests: ChatRequest[];
}

/**
 * `press` and `tab` click at once, while `rail` returns the entry for the caller to click. Where
 * several buttons share a name, `press` takes the last in the document.
 */
function controlsOf(page: Page) {
  return {
    press: (name: string) => page.getByRole('button', { name, exact: true }).last().click(),
    tab: (name: string) => page.getByRole('tab', { name, exact: true }).click(),
    rail: (name: string) => page.getByRole('navigation', { name: '主导航' }).getByText(name, { exact: true }),
  };
}

/** Replaces the server's model proxies: it responds as they do and records each request. */
function recordingModel(requests: ChatRequest[]): Area {
  return kit => {
    // Two proxies, each with and without a context in the path, make four routes with the same
    // behaviour.
    for (const proxy of ['llm-proxy', 'code-llm-proxy'])
      for (const context of ['', '/contexts/:context'])
        kit.on(`POST /api/desktop-agent/${proxy}${context}/v1/chat/completions`, call => {
          // Recorded before the answer is produced, so a request that is aborted midway is still
          // in the list.
          requests.push(call.body);
          return completeChat(call.body, call.signal);
        });
  };
}

/**
 * Matches a whole tool name after its prefix: `x__click` fits, but `x__click_all` doesn't, because
 * the underscore continues the word.
 */
const screenTools = /__(screenshot|click|type_text)\b/;
/**
 * Joined with spaces, which give the pattern above its word boundary. A request without tools
 * yields an empty text.
 */
const toolNames = ({ tools = [] }: ChatRequest) => tools.map(tool => tool.function.name).join(' ');

async function chooseInFileDialog({ desktop }: RunningApp, path: string) {
  // Waits until exactly one dialog is open, since the button's click returns before the dialog
  // exists.
  await expect.poll(async () => (await desktop.desk()).dialogs).toHaveLength(1);
  await desktop.answerDialog((await desktop.desk()).dialogs[0].id, { paths: [path] });
}

async function hostedPageIsKeptUntilReloaded({ app, page, press, tab, rail }: Scene) {
  await rail('AI应用').click();
  await press('打开茶席设计助手');
  const { page: hosted } = await app.page('茶席设计助手');
  await hosted.getByText('周远，你好').waitFor();
  // This text exists only in the page's memory, so it serves as a witness: any reload would wipe
  // it.
  await hosted.getByLabel('工作记录').fill('写了一半');
  await tab('AI应用');
  await tab('茶席设计助手');
  await page.getByRole('status', { name: '正在打开茶席设计助手' }).waitFor({ state: 'detached' });
  await press('有新版本，可升级至 v1.1.0');
  expect(await hosted.getByLabel('工作记录').inputValue()).toBe('写了一半');
  await press('确认升级');
  const notice = page.getByText('有新版本，刷新后可以使用');
  await notice.waitFor();
  // Confirming the upgrade must not reload the page either. The text survives until the user
  // chooses to refresh.
  expect(await hosted.getByLabel('工作记录').inputValue()).toBe('写了一半');
  await press('刷新');
  await hosted.getByText('v1.1.0').waitFor();
  await notice.waitFor({ state: 'detached' });
}

/** Another member publishes the application while this one has it open. */
async function releaseWaitsForAReload({ server, app, page, press, tab, rail }: Scene) {
  await tab('AI应用');
  await press('打开门店巡检');
  const { page: first } = await app.page('门店巡检');
  await first.getByText('v1', { exact: true }).waitFor();
  // Changes the server's own list: the current release is archived and version 2 is put in front,
  // as if published elsewhere. The window isn't told about it.
  const releases = codeReleases(server.kit);
  releases.find(({ projectId }) => projectId === 'store-inspection')!.status = 'archived';
  releases.unshift(sampleRelease('store-inspection', 2, '新版'));
  // Leaving the applications and opening this one again is what brings up the notice.
  await rail('设置').click();
  await rail('AI应用').click();
  await press('打开门店巡检');
  await page.getByText('有新版本，刷新后可以使用').waitFor();
  await press('刷新');
  // `first` is still the same page, so the refresh has loaded version 2 in place and not in a
  // second page.
  await first.getByText('v2', { exact: true }).waitFor();
  // The Delete key on a tab closes it, and the hosted page has to go with it.
  await page.getByRole('tab', { name: '门店巡检' }).press('Delete');
  await expect.poll(() => first.isClosed()).toBe(true);
}

async function menuEntryHidesItsPickedRegion({ server, app, page, press, rail }: Scene) {
  await rail('设置').click();
  await press('菜单管理');
  await press('添加菜单');
  await page.getByLabel('菜单名称').fill('知识库');
  await page.getByRole('textbox', { name: '网页地址' }).fill(`${server.origin}/hosted/site`);
  await press('在网页上选择');
  const { page: picked } = await app.page('门店知识库');
  await page.getByText('已选 0 处').waitFor();
  // The click below uses coordinates, so the page has to be drawn before its header is measured.
  await drawn(picked);
  const header = (await picked.locator('header').boundingBox())!;
  // Ten pixels in from the corner is inside the header, and the count has to go from 0 to 1.
  await picked.mouse.click(header.x + 10, header.y + 10);
  await page.getByText('已选 1 处').waitFor();
  await press('完成');
  await press('确定');
  await press('保存');
  await expect.poll(() => picked.isClosed()).toBe(true);
  await rail('知识库').click();
  const { page: site } = await app.page('门店知识库');
  // The heading shows that the page itself has loaded. Without it, a header missing from a blank
  // page would look like a hidden one.
  await site.getByRole('heading', { name: '门店知识库' }).waitFor();
  await site.locator('header').waitFor({ state: 'hidden' });
}

async function audienceLocksOutOtherMembers({ server, page, press, rail }: Scene) {
  // Asks the server directly as the named member, so the limit is tested on the server and not
  // just in what the window shows.
  const open = (name: string) => server.signedIn(name).enterprise.recordApplicationUsage('task-collaboration');
  // This member gets in before the change, so the refusal at the end can only come from the new
  // audience.
  await open('陈思雨');
  await rail('设置').click();
  await press('AI 应用管理');
  await press('任务协作的更多操作');
  await page.getByRole('menuitem', { name: '应用设置' }).click();
  await page.getByRole('radio', { name: '部分成员可见' }).click();
  await press('添加部门');
  const picker = page.getByRole('dialog', { name: '选择可见部门' });
  await picker.getByText('职能中心', { exact: true }).click();
  await picker.getByRole('button', { name: /^确[定认]/ }).click();
  await press('保存');
  // The dialog closes after saving. Asking the server earlier could still meet the old audience.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The setting must not lock out everyone: this member still gets in while the other is refused.
  await open('袁梦');
  await expect(open('陈思雨')).rejects.toThrow('不在该应用的使用范围内');
}

async function foldersAndPermissionsReachTheNextTask({ server, app, page, modelRequests, press, tab }: Scene) {
  const hub = deviceHub(server.kit);
  // The price is written only in this file, so an answer that contains it proves that the file was
  // read.
  const folder = makeFolder({ 'prices.txt': '桂花乌龙 68 元' });
  const task = `读一下 ${join(folder.path, 'prices.txt')}`;
  /** Runs the task in a new conversation; returns its answer and the tools that the model was offered. */
  async function run(conversationId: string) {
    // A task can be sent only to a connected device, and a changed setting might interrupt the
    // connection, so this is awaited before each run.
    await expect.poll(() => hub.devices.some(({ id }) => hub.isOnline(id))).toBe(true);
    const result = await hub.ask(hub.devices[0].id, { type: 'execute', task, conversationId });
    // The last recorded request belongs to the run that has just ended, so its tools reflect the
    // settings at that time.
    return { ...result, tools: toolNames(modelRequests.at(-1)!) };
  }

  await press('设备管理');
  await tab('安全路径');
  await press('添加文件夹');
  await chooseInFileDialog(app, folder.path);
  await page.getByText(folder.path).waitFor();
  expect(await run('allowed')).toMatchObject({ answer: expect.stringContaining('68 元'), tools: expect.stringMatching(screenTools) });

  await press(`移除${folder.path}`);
  await page.getByText('暂未添加文件夹').waitFor();
  await tab('操作权限');
  expect(await page.getByRole('switch', { name: '允许启动应用' }).isChecked()).toBe(false);
  await page.getByRole('switch', { name: '允许截图与鼠标键盘操作' }).click();
  // Waits for the switch to show its new state, so that the next run doesn't start with the old
  // permission.
  await page.getByRole('switch', { name: '允许截图与鼠标键盘操作', checked: false }).waitFor();
  // The same task as before now fails on the removed folder, and the model is no longer offered
  // the screen tools.
  expect(await run('removed')).toMatchObject({
    answer: expect.stringContaining('permission denied'),
    tools: expect.not.stringMatching(screenTools),
  });
}

async function skillAndMcpServerReachTheNextCodeRun({ server, app, page, modelRequests, press, tab, rail }: Scene) {
  const zipPath = join(makeFolder().path, 'tea-prices.zip');
  // The name and description in the header are what the model should be told about the skill, and
  // they are checked below.
  const skill = '---\nname: tea-prices\ndescription: 按产地给茶叶定价\n---\n运行 price.js。';
  writeFileSync(zipPath, zipSync({ 'SKILL.md': strToU8(skill), 'price.js': strToU8('console.log(68)') }));
  await press('编程管理');
  await tab('编程技能');
  await press('上传技能');
  await press('技能包（含脚本）');
  await press('选择 zip 技能包');
  await chooseInFileDialog(app, zipPath);
  await press('保存');
  await page.getByRole('switch', { name: '启用 tea-prices' }).waitFor();

  await tab('MCP 服务');
  await press('添加 MCP');
  await page.getByLabel('服务名').fill('calendar');
  await page.getByLabel('MCP 配置 JSON').fill(JSON.stringify({ url: `${server.origin}/mcp/workdays` }));
  await press('保存');
  await page.getByRole('switch', { name: '启用 calendar' }).waitFor();

  // Emptied in place because the recording area holds this same array; a new one would receive
  // nothing. Index 0 below is then the first request of the code run.
  modelRequests.length = 0;
  await rail('AI编程').click();
  await press('新建应用');
  await press('创建全新应用');
  await page.getByLabel('应用名称').fill('定价');
  await page.getByLabel('本地文件夹').fill(makeFolder().path);
  await press('创建应用');
  await page.getByRole('heading', { name: '定价' }).waitFor();
  await page.getByPlaceholder('描述你想构建或修改的内容').fill('你好');
  await page.keyboard.press('Enter');
  await page.getByText('这是固定的回答').first().waitFor();
  // The first message has to list the uploaded skill by name together with its description.
  expect(modelRequests[0].messages?.[0].content).toMatch(/tea-prices: .*按产地给茶叶定价/);
  // The tools of the added server carry the name it was given in the settings, `calendar`, as
  // their prefix.
  expect(toolNames(modelRequests[0])).toContain('calendar__');
}

async function withdrawnGrantClosesProgramming({ page, press, rail }: Scene) {
  await rail('设置').click();
  await press('编程管理');
  await press('周远的更多操作');
  await page.getByRole('menuitem', { name: '移除成员权限' }).click();
  await press('确认移除');
  // The member's row has to disappear before the next click, or programming might be opened while
  // the grant still holds.
  await page.getByLabel('周远的更多操作').waitFor({ state: 'detached' });
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
  await rail('AI编程').click(); // an administrator can assign the right again
  await page.getByText('先为成员分配 Code 权限').waitFor();
}
