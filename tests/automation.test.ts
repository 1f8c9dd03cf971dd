import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import type { Locator, Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { developmentPassword } from '../standins/server/company';
import { launchApp, type RunningApp } from './support/app';
import { openServer } from './support/server';
import { startSite } from './support/site';

declare const qiwu: Qiwu;

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
async function choose(page: Page, select: string, option: string | RegExp) {
  await page.getByRole('combobox', { name: select }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
}

/** A step that follows a run of several pages has to wait long on a busy machine. */
async function pageOf(app: RunningApp, part: string) {
  const { page } = await app.page(part);
  page.setDefaultTimeout(150_000);
  return page;
}

async function signIn() {
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  const app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  onTestFinished(app.close);
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const page = await pageOf(app, '栖梧');
  await page.getByRole('tab', { name: '账号登录' }).click();
  await page.getByLabel('手机号').fill(server.people.accounts[0].phone);
  await page.getByLabel('密码').fill(developmentPassword());
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: server.people.teams[0].name }).click();
  const goTo = (section: string) => page.getByRole('navigation', { name: '主导航' }).getByText(section, { exact: true }).click();
  return { server, app, page, goTo };
}

/** Presses a button of the editor and points at an element in the picker's window. `answer` settles a question about duplicates. */
async function pick(app: RunningApp, start: Locator, text: string, answer?: string) {
  await start.click();
  const toolbar = await pageOf(app, 'element-picker');
  const page = await pageOf(app, '批发订单');
  const target = page.getByText(text, { exact: true }).first();
  await target.waitFor();
  await page.waitForLoadState();
  const mode = toolbar.locator('#picker-mode');
  await expect.poll(() => mode.textContent()).toBeTruthy();
  const browsing = await mode.textContent();
  await mode.click();
  await expect.poll(() => mode.textContent()).not.toBe(browsing);
  const box = (await target.boundingBox())!;
  await expect
    .poll(
      async () => {
        const point = (answer && (await findInOverlay(page, answer))) || { x: box.x + box.width / 2, y: box.y + box.height / 2 };
        await page.mouse.click(point.x, point.y).catch(() => {}); // the window closes with the pick
        return page.isClosed();
      },
      { interval: 500 },
    )
    .toBe(true);
}

test('a flow is built by hand with elements picked from the page, saved, held at a breakpoint and run to its end', async () => {
  const { server, app, page: main, goTo } = await signIn();
  await goTo('AI浏览器');
  await button(main, '自动化技能').click();
  await button(main, '整页查看').click();
  await button(main, '手动创建').click();
  await main.getByLabel('自动化技能名称').fill('复核订单');
  await main.getByLabel('打开的网站地址').fill(`${server.origin}/demo-shop/orders`);
  await button(main, '创建并编辑').click();
  const page = await pageOf(app, 'browser-workflow-editor');
  const card = (name: string) => page.getByRole('region', { name, exact: true });
  const add = async (place: string, action: string) => {
    await button(page, place).click();
    await page.getByRole('menuitem', { name: action, exact: true }).click();
  };

  await button(page, '添加动态内容').click();
  await page.getByLabel('默认内容').fill('2000');
  await add('添加节点', '批量操作');
  await pick(app, button(page, '选择列表'), 'QL1002');
  await page.getByLabel('处理完本页后继续下一页').click();
  await pick(app, button(page, '选择元素'), '下一页');

  await add('添加到“批量步骤”', '结构化采集');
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

  await pick(app, button(page, '选择元素'), '复核', '按顺序处理');
  await page.getByText('将操作当前列表项里的这个元素').waitFor();

  await button(page, '保存新版本').click();
  await page.getByText('已保存为版本 2').waitFor();
  await button(page, '设为断点').click();
  await button(page, '运行到断点').click();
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
  expect(readFileSync(artifacts[0].path, 'utf8').trim().split(/\r?\n/).slice(-2)).toEqual([
    '"QL1007","无锡太湖礼品","5120"',
    '"QL1008","嘉兴南湖茶行","780"',
  ]);
  expect(runTrace[1].children?.filter(({ matched, ok }) => matched && ok)).toHaveLength(3);
}, 600_000);

/** The picker's overlays are closed to scripts, but not to those who hear the page. */
async function findInOverlay(page: Page, name: string) {
  try {
    const devtools = await page.context().newCDPSession(page);
    const { nodes } = await devtools.send('Accessibility.getFullAXTree');
    const found = nodes.find(node => node.role?.value === 'button' && node.name?.value.includes(name));
    const { model } = await devtools.send('DOM.getBoxModel', { backendNodeId: found?.backendDOMNodeId });
    return { x: model.content[0] + 2, y: model.content[1] + 2 };
  } catch {
    return undefined; // it is not shown yet, or the window has closed
  }
}

const password = 'Lj-secret-2026';
const rowCount = 2;

/** A sign-in, then a form that takes no price but a number. */
function shop(url: URL) {
  const given = url.searchParams;
  if (url.pathname === '/sign-in')
    return `<title>商家登录</title><input id="account" placeholder="账号"><input id="word" type="password" placeholder="密码">
      <button onclick="if (btoa(word.value) === '${btoa(password)}') location = '/form'">登录</button>`;
  if (url.pathname === '/form')
    return '<title>上架</title><form action="/done"><input name="code" placeholder="商品编号"><input name="price" placeholder="售价"><button>上架</button></form>';
  return `<title>结果</title>${Number(given.get('price')) > 0 ? '<a href="/seen">查看商品</a>' : '售价无效'}`;
}

function filesWith(text: string, folder: string): string[] {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile());
  const holds = (bytes: Buffer) => bytes.includes(text) || bytes.includes(text, 0, 'utf16le');
  return files.map(({ parentPath, name }) => join(parentPath, name)).filter(path => holds(readFileSync(path)));
}

test('a form behind a sign-in is taught and run for the rows of a sheet; its password is stored nowhere in the clear', async () => {
  const site = await startSite(request => shop(new URL(request.url ?? '', 'http://site')));
  onTestFinished(site.close);
  const { server, app, page, goTo } = await signIn();
  await goTo('AI浏览器');
  await page.getByRole('toolbar', { name: '浏览器' }).getByRole('textbox').fill(`${site.origin}/sign-in`);
  await page.keyboard.press('Enter');
  const tab = await pageOf(app, '商家登录');
  await button(page, '教 AI 操作网页').click();
  await page.getByLabel('这次想教 AI 做什么').fill('上架新品');
  await button(page, '开始演示').click();
  await tab.getByText('节点标注：开').click();
  const type = async (field: string, text: string) => {
    await tab.getByPlaceholder(field).click();
    await tab.keyboard.type(text);
  };
  await type('账号', 'lin');
  await type('密码', password);
  await button(tab, '登录').click();
  await tab.waitForURL(/form/);
  await tab.getByText('节点标注：开').click();
  await type('商品编号', '1');
  await type('售价', '9');
  await button(tab, '上架').click();
  await tab.waitForURL(/done/);
  await tab.getByText('节点标注：开').click();
  await tab.getByText('查看商品').click();
  await tab.waitForURL(/seen/);
  await tab.getByText('完成录制').click();
  await page.getByText('步演示').waitFor();

  const lines = Array.from({ length: rowCount }, (_, index) => [`0033010219900${10_000 + index}`, index === 1 ? '面议' : 60 + index]);
  const sheet = join(app.data, 'products.xlsx');
  writeFileSync(sheet, write(utils.book_new(utils.aoa_to_sheet([['商品编号', '售价'], ...lines])), { type: 'buffer', bookType: 'xlsx' }));
  await button(page, '自动化技能').click();
  await button(page, '执行技能「上架新品」').click();
  await page.getByRole('tab', { name: '批量执行' }).click();
  await button(page, '导入 Excel').click();
  await expect.poll(async () => (await app.desktop.desk()).dialogs).toHaveLength(1);
  await app.desktop.answerDialog((await app.desktop.desk()).dialogs[0].id, { paths: [sheet] });
  await page.getByText(`${rowCount} 行数据`).waitFor();
  for (const [column, text] of Object.entries({ 账号: 'lin', 密码: password })) {
    await page.locator('th', { hasText: column }).getByText('整列统一').click();
    await page.getByLabel('统一内容').fill(text);
    await button(page, '确定').click();
  }
  site.requests.length = 0;
  await button(page, `开始执行 ${rowCount} 条`).click();
  await page.getByText(`${rowCount - 1} 轮成功`).waitFor();
  await page.getByText('第 2 轮 · 执行失败').waitFor();
  expect(site.requests).toContain('GET /done?code=003301021990010000&price=60');
  await button(page, '关闭执行结果').last().click();

  server.kit.records.flush();
  const storage = await page.evaluate(() => JSON.stringify([localStorage, sessionStorage]));
  expect([storage.includes('003301021990010000'), storage.includes(password), app.output().includes(password)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([app.data, server.kit.records.folder('.')].flatMap(folder => filesWith(password, folder))).toEqual([]);
}, 600_000);
