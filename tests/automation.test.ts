/*
 * Drives the running application through two whole scenarios: a flow built by hand and debugged,
 * and a demonstrated form replayed for the rows of a sheet. Both tests enter through
 * openBrowserSection, which starts the server and the application on first use and hands the same
 * pair to the next caller, so whatever one test leaves in the main window is there for the other.
 * Pages are driven through Playwright, while native windows, file dialogs and the clipboard are
 * reached through app.desktop. What start() opens is registered for clean-up as it goes and closed
 * after both tests.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import type { Locator, Page } from 'playwright';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { startServer } from '../standins/server';
import { company } from '../standins/server/company';
import { type AppPage, launchApp, type RunningApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { signIn } from './support/signIn';
import { startSite } from './support/site';
import { withoutQuestions } from './support/withoutQuestions';

/**
 * Exists only inside the application's pages; declared here so that functions passed to `evaluate`
 * type-check.
 */
declare const qiwu: Qiwu;
type Server = Awaited<ReturnType<typeof startServer>>;

/**
 * `exact` holds for string names only; Playwright ignores it for a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
async function choose(page: Page, select: string, option: string | RegExp) {
  await page.getByRole('combobox', { name: select }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
}

/** Waits for a page with a long timeout: on a busy machine a run over several pages is slow. */
async function pageOf(app: RunningApp, part: string) {
  const { page } = await app.page(part);
  // Governs later actions on the page, not the lookup above, which is already over, nor
  // `expect.poll`, which has its own timeout.
  page.setDefaultTimeout(150_000);
  return page;
}

async function openSignedIn(app: RunningApp, server: Server): Promise<AppPage> {
  const { accounts, teams } = company(server.kit);
  // The main page is asked for only once the output reports that the interface is ready.
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const main = await app.page('栖梧');
  const { page } = main;
  page.setDefaultTimeout(150_000);
  await signIn(page, accounts[0]);
  await page.getByRole('button', { name: teams[0].name }).click();
  return main;
}

/** Starting the application is a large part of the cost, so the tests share one. */
let started: Promise<{ server: Server; app: RunningApp; main: AppPage }> | undefined;
/**
 * Filled as soon as each resource exists, so if a later step of start() fails, the earlier ones
 * are still closed.
 */
const cleanUps: (() => Promise<void>)[] = [];
afterAll(async () => {
  // Last opened, first closed, one at a time: the application goes before the server that it talks
  // to.
  for (const cleanUp of cleanUps.toReversed()) await cleanUp();
});

async function start() {
  const data = mkdtempSync(join(tmpdir(), 'server-'));
  // Port 0 lets the system choose a free port, so the address is known only from `server.origin`.
  const server = await startServer({ port: 0, data, ui: join(import.meta.dirname, '../build/ui') });
  // The folder is removed only after the server that keeps its data there has closed.
  cleanUps.push(() => server.close().then(() => removeFolder(data)));
  const app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  cleanUps.push(app.close);
  return { server, app, main: await openSignedIn(app, server) };
}

async function openBrowserSection() {
  // Keeps the promise, not its result: a second caller joins the same start, and a failed start
  // fails both tests instead of being tried again.
  started ??= start();
  const { server, app, main } = await started;
  await main.page.getByRole('navigation', { name: '主导航' }).getByText('AI浏览器', { exact: true }).click();
  /** A native view covers everything that the page draws, including its dialogs. */
  const showsNativeView = async () => (await app.desktop.desk()).windows.find(({ id }) => id === main.window)!.surfaces.length > 1;
  // showsNativeView is a function because views come and go, and callers poll it. One surface is
  // the window's own page; a second one means that a native view is shown.
  return { server, app, page: main.page, showsNativeView };
}

/** Presses an editor button and picks an element in the picker's window. `answer` is the choice for the duplicates prompt. */
async function pick(app: RunningApp, start: Locator, text: string, answer?: string) {
  // `start` is the button passed in here, not the function that starts the application.
  await start.click();
  const toolbar = await pageOf(app, 'element-picker');
  const page = await pageOf(app, '批发订单');
  const target = page.getByText(text, { exact: true }).first();
  await target.waitFor();
  await page.waitForLoadState();
  const mode = toolbar.locator('#picker-mode');
  // The label is empty at first. Read too early, '' would be taken for the old mode, and the check
  // after the click would pass as soon as any label appeared.
  await expect.poll(() => mode.textContent()).toBeTruthy();
  const browsing = await mode.textContent();
  await mode.click();
  await expect.poll(() => mode.textContent()).not.toBe(browsing);
  // Measured once, after the page has loaded, and used for every attempt below. A box at x 100
  // with width 40 is clicked at x 120.
  const box = (await target.boundingBox())!;
  let isCancelled = false;
  await expect
    .poll(
      async () => {
        // Without an `answer` the overlay isn't searched, and each round clicks the element
        // itself.
        const offered = answer ? await findInOverlay(page, answer) : undefined;
        // Stays true once set: the prompt is there but lacks the wanted choice, so this and all
        // later rounds press Escape until both windows have closed.
        isCancelled ||= answer !== undefined && !offered && (await findInOverlay(page, '忽略重复')) !== undefined;
        // The first round normally finds no prompt and clicks the element; once the prompt offers
        // the answer, the click goes to that button instead.
        const { x, y } = offered ?? { x: box.x + box.width / 2, y: box.y + box.height / 2 };
        await (isCancelled ? page.keyboard.press('Escape') : page.mouse.click(x, y)).catch(() => {}); // the window closes with the pick
        return page.isClosed() && toolbar.isClosed();
      },
      { interval: 500 },
    )
    .toBe(true);
  // The picker spends only a moment on looking for a list, so on a busy machine it may offer none. The person then picks again.
  if (isCancelled) await pick(app, start, text, answer);
}

test('a flow is built by hand with elements picked from the page, saved, held at a breakpoint and run to its end', async () => {
  const { server, app, page: main } = await openBrowserSection();
  await button(main, '自动化技能').click();
  await button(main, '整页查看').click();
  await button(main, '手动创建').click();
  await main.getByLabel('自动化技能名称').fill('复核订单');
  await main.getByLabel('打开的网站地址').fill(`${server.origin}/demo-shop/orders`);
  await button(main, '创建并编辑').click();
  const page = await pageOf(app, 'browser-workflow-editor');
  // Each node or field has a region named after it, which tells apart buttons that carry the same
  // label.
  const card = (name: string) => page.getByRole('region', { name, exact: true });
  const add = async (place: string, action: string) => {
    await button(page, place).click();
    await page.getByRole('menuitem', { name: action, exact: true }).click();
  };

  await button(page, '添加动态内容').click();
  // Comes back below as variable1, the bound for 金额: 3860 is above it, 780 is not.
  await page.getByLabel('默认内容').fill('2000');
  await add('添加节点', '批量操作');
  await pick(app, button(page, '选择列表'), 'QL1002');
  await page.getByLabel('处理完本页后继续下一页').click();
  await pick(app, button(page, '选择元素'), '下一页');

  await add('添加到“批量步骤”', '结构化采集');
  // The first field is already there, so 添加字段 is clicked only for indexes 1 and 2. The name is
  // filled in before picking, because the card is found by that name.
  for (const [index, [name, text]] of Object.entries({ 订单号: 'QL1001', 客户: '杭州云栖酒店', 金额: '3860' }).entries()) {
    if (index > 0) await button(page, '添加字段').click();
    await page.getByLabel('字段名').nth(index).fill(name);
    await pick(app, card(`“${name}”的位置`).getByRole('button', { name: '选择元素', exact: true }), text);
  }
  await add('添加节点', '条件分支');
  await choose(page, '比较方式', '大于');
  await choose(page, '变量名', /currentRecord\.金额/);
  await button(page, '插入动态值').click();
  await page.getByRole('menuitem', { name: 'variable1' }).click();
  await add('添加到“条件成立”', '点击');

  // 复核 occurs more than once on the page, so the picker asks about duplicates. The text awaited
  // next confirms that the pick was tied to the current list item.
  await pick(app, button(page, '选择元素'), '复核', '按顺序处理');
  await page.getByText('将操作当前列表项里的这个元素').waitFor();

  await button(page, '保存新版本').click();
  await page.getByText('已保存为版本 2').waitFor();
  await button(page, '设为断点').click();
  await button(page, '运行到断点').click();
  // The first record can be read while the run is held, before a single step and then the rest are
  // let through.
  await page.getByText('"订单号":"QL1001"').first().waitFor();
  await button(page, '执行一步').click();
  await page.getByText(/已暂停在.*执行之后/).waitFor();
  await button(page, '继续运行').click();
  await page.getByText('调试已结束').waitFor();

  const [run] = await main.evaluate(() => qiwu.browser.localRunHistory());
  const { status, artifacts, runTrace } = run as {
    status: string;
    artifacts: { path: string }[];
    runTrace: { children?: { matched?: boolean; ok: boolean }[] }[];
  };
  expect(status).toBe('success');
  // Trimmed first, or the newline at the end of the file would count as one of the last two lines.
  expect(readFileSync(artifacts[0].path, 'utf8').trim().split(/\r?\n/).slice(-2)).toEqual([
    '"QL1007","无锡太湖礼品","5120"',
    '"QL1008","嘉兴南湖茶行","780"',
  ]);
  // Counts the children of the second top-level step that both matched and succeeded.
  expect(runTrace[1].children?.filter(({ matched, ok }) => matched && ok)).toHaveLength(3);

  await main.getByRole('tab', { name: '执行历史' }).click();
  await button(main, '查看结果').first().click();
  await button(main, '打开').click();
  // The array must have exactly this one entry, so opening the file twice would fail as well.
  await expect.poll(() => app.desktop.openedOutside()).toMatchObject([{ target: artifacts[0].path }]);
  // The other test uses the same window, so the result isn't left open over it.
  await button(main, '关闭执行结果').click();
});

/** The picker's overlays are in a closed shadow root, which only the accessibility tree exposes. */
async function findInOverlay(page: Page, name: string) {
  try {
    const devtools = await page.context().newCDPSession(page);
    const { nodes } = await devtools.send('Accessibility.getFullAXTree');
    const found = nodes.find(node => node.role?.value === 'button' && node.name?.value.includes(name));
    // When no node was found, the id is undefined and the call is rejected, so a missing button
    // ends in the same `undefined` as a closed window.
    const { model } = await devtools.send('DOM.getBoxModel', { backendNodeId: found?.backendDOMNodeId });
    // The first two numbers of the quad are its upper left corner; 2 pixels further in, the click
    // lands inside the button: (100, 40) gives (102, 42).
    return { x: model.content[0] + 2, y: model.content[1] + 2 };
  } catch {
    return undefined; // it is not shown yet, or the window has closed
  }
}

/**
 * Also the text that the last checks look for in files, storage, output and clipboard.
 */
const password = 'Lj-secret-2026';

/** A sign-in, then a form whose price field accepts only digits. */
const shop = {
  '/sign-in': `<title>商家登录</title><input placeholder="账号"><input id="word" type="password" placeholder="密码">
    <button onclick="if (btoa(word.value) === '${btoa(password)}') location = '/form'">登录</button>`,
  '/form': `<title>上架</title><form action="/done"><input name="code" placeholder="商品编号">
    <input name="price" placeholder="售价" oninput="value = value.replace(/[^0-9]/g, '')"><button>上架</button></form>`,
  '/done': '<title>已上架</title>已上架',
};

/** What `read` gives, or `otherwise` if the running application has just removed the file or folder. */
function unlessGone<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read();
  } catch (error) {
    // Only a missing entry is excused. If other errors were swallowed too, a file that couldn't be
    // read would count as one without the password.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return otherwise;
  }
}

/**
 * Returns paths rather than a yes or no, so a failed check names the files.
 */
function filesWith(text: string, folder: string): string[] {
  // Text may be stored as UTF-8 or as UTF-16, and a search for one encoding misses the other.
  const holds = (bytes: Buffer) => bytes.includes(text) || bytes.includes(text, 0, 'utf16le');
  return unlessGone(() => readdirSync(folder, { withFileTypes: true }), []).flatMap(entry => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return filesWith(text, path);
    return entry.isFile() && holds(unlessGone(() => readFileSync(path), Buffer.alloc(0))) ? [path] : [];
  });
}

test('a form behind a sign-in is taught and run for the rows of a sheet; its password is stored nowhere in the clear', async () => {
  const site = await startSite(shop);
  // Registered at once, so the site also closes when the test fails.
  onTestFinished(site.close);
  const { server, app, page, showsNativeView } = await openBrowserSection();
  await page.getByRole('toolbar', { name: '浏览器' }).getByRole('textbox').fill(`${site.origin}/sign-in`);
  await page.keyboard.press('Enter');
  const tab = await pageOf(app, '商家登录');
  // Seen to be shown first; otherwise the later wait for `false` could pass before the view had
  // ever appeared.
  await expect.poll(showsNativeView).toBe(true);
  await button(page, '教 AI 操作网页').click();
  await page.getByLabel('这次想教 AI 做什么').fill('上架新品');
  await expect.poll(showsNativeView).toBe(false);
  await button(page, '开始演示').click();
  await withoutQuestions(tab);
  // Types key by key, so the page gets the input events of a real user.
  const type = async (field: string, text: string) => {
    await tab.getByPlaceholder(field).click();
    await tab.keyboard.type(text);
  };
  await type('账号', 'lin');
  await type('密码', password);
  await button(tab, '登录').click();
  await tab.waitForURL(/form/);
  await withoutQuestions(tab);
  await type('商品编号', '1');
  await type('售价', '9');
  await button(tab, '上架').click();
  await tab.waitForURL(/done/);
  await tab.getByText('完成录制').click();
  await page.getByText('步演示').waitFor();

  // The codes are strings because a number would lose the leading zeros. 面议 has no digit, so the
  // page's filter turns it into '' and the first row can't be filled in as given; 60 passes
  // unchanged.
  const lines = [
    ['003301021990010000', '面议'],
    ['003301021990010001', 60],
  ];
  const sheet = join(app.data, 'products.xlsx');
  writeFileSync(sheet, write(utils.book_new(utils.aoa_to_sheet([['商品编号', '售价'], ...lines])), { type: 'buffer', bookType: 'xlsx' }));
  await button(page, '自动化技能').click();
  await button(page, '管理技能「上架新品」').click();
  await expect.poll(showsNativeView).toBe(false);
  await page.getByRole('menuitem', { name: '复制技能给他人' }).click();
  // The copied skill carries a placeholder where the password was typed.
  await expect.poll(() => app.desktop.clipboard()).toContain('{{password}}');
  await button(page, '执行技能「上架新品」').click();
  await page.getByRole('tab', { name: '批量执行' }).click();
  await button(page, '导入 Excel').click();
  await expect.poll(async () => (await app.desktop.desk()).dialogs).toHaveLength(1);
  await app.desktop.answerDialog((await app.desktop.desk()).dialogs[0].id, { paths: [sheet] });
  await page.getByText('2 行数据').waitFor();
  // The sheet has no columns for the sign-in, so each of these gets one value for both rows.
  for (const [column, text] of Object.entries({ 账号: 'lin', 密码: password })) {
    await page.locator('th', { hasText: column }).getByText('整列统一').click();
    await page.getByLabel('统一内容').fill(text);
    await button(page, '确定').click();
  }
  // Emptied in place, because the demonstration also reached /done, with code 1 and price 9, and
  // would show up in the check below.
  site.requests.length = 0;
  await button(page, '开始执行 2 条').click();
  await page.getByText('1 轮成功').waitFor();
  // The heading of the round only says that it failed; the reason is in the element around it.
  expect(
    await page
      .getByText(/^第 1 轮 · .+ · 执行失败$/)
      .locator('..')
      .textContent(),
  ).toContain('页面上的内容与要填写的不一致');
  await expect.poll(showsNativeView).toBe(false);
  // One request in all: the failed row submitted nothing, and the other kept the zeros of its
  // code.
  expect(site.requests.filter(request => request.includes('/done'))).toEqual(['GET /done?code=003301021990010001&price=60']);
  await button(page, '关闭执行结果').last().click();

  // Brings the server's records to disk before its folder is searched.
  server.kit.records.flush();
  const storage = await page.evaluate(() => JSON.stringify([localStorage, sessionStorage]));
  // Shows that the runs really are in this storage, without which finding no password there would
  // prove nothing.
  expect(storage).toContain('003301021990010000');
  for (const text of [storage, app.output(), await app.desktop.clipboard()]) expect(text).not.toContain(password);
  expect([app.data, server.kit.records.folder('.')].flatMap(folder => filesWith(password, folder))).toEqual([]);
});
