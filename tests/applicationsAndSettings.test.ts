import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { developmentPassword } from '../standins/server/company';
import { launchApp } from './support/app';
import { openServer } from './support/server';

declare const qiwu: Qiwu;

test('hosted applications keep their pages, and what the settings change takes effect in the window', async () => {
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click();
  const rail = (name: string) => page.getByRole('navigation', { name: '主导航' }).getByText(name, { exact: true });

  await tab('账号登录');
  await page.getByLabel('手机号').fill(server.people.accounts.find(({ displayName }) => displayName === '周远')!.phone);
  await page.getByLabel('密码').fill(developmentPassword());
  await page.keyboard.press('Enter');

  // Signed in by a ticket, kept while another tab is shown, and loaded anew after an upgrade.
  await rail('AI应用').click();
  await press('打开茶席设计助手');
  const { page: hosted } = await app.page('茶席设计助手');
  await hosted.getByText('周远，你好').waitFor();
  await hosted.getByLabel('工作记录').fill('写了一半');
  await tab('AI应用');
  await tab('茶席设计助手');
  await page.getByRole('status', { name: '正在打开茶席设计助手' }).waitFor({ state: 'detached' });
  await press('有新版本，可升级至 v1.1.0');
  expect(await hosted.getByLabel('工作记录').inputValue()).toBe('写了一半');
  await press('确认升级');
  await expect.poll(() => hosted.isClosed()).toBe(true);
  await (await app.page('茶席设计助手')).page.getByText('v1.1.0').waitFor();

  // A menu entry opens without the region that was picked for it.
  await rail('设置').click();
  await press('菜单管理');
  await press('添加菜单');
  await page.getByLabel('菜单名称').fill('知识库');
  await page.getByRole('textbox', { name: '网页地址' }).fill(`${server.origin}/hosted/site`);
  await press('在网页上选择');
  const { page: picked } = await app.page('门店知识库');
  await page.getByText('已选 0 处').waitFor();
  const header = (await picked.locator('header').boundingBox())!;
  await picked.mouse.click(header.x + 10, header.y + 10);
  await page.getByText('已选 1 处').waitFor();
  await press('完成');
  await press('确定');
  await press('保存');
  await expect.poll(() => picked.isClosed()).toBe(true);
  await rail('知识库').click();
  const { page: site } = await app.page('门店知识库');
  await site.getByRole('heading', { name: '门店知识库' }).waitFor();
  await site.locator('header').waitFor({ state: 'hidden' });

  // An MCP server and a permission reach the main process.
  await rail('设置').click();
  await press('编程管理');
  await tab('MCP 服务');
  await press('添加 MCP');
  await page.getByLabel('服务名').fill('stock');
  await page.getByLabel('MCP 配置 JSON').fill('{ "url": "http://127.0.0.1:1/mcp" }');
  await press('保存');
  await page.getByRole('switch', { name: '启用 stock' }).waitFor();
  expect((await page.evaluate(() => qiwu.skills.list())).mcpServers).toMatchObject([{ name: 'stock', assistants: ['code'] }]);
  await press('设备管理');
  await page.getByText('本机', { exact: true }).waitFor();
  await tab('操作权限');
  const computerUse = async () => (await page.evaluate(() => qiwu.getSecurity())).allowComputerUse;
  const before = await computerUse();
  await page.getByRole('switch', { name: '允许截图与鼠标键盘操作' }).click();
  await expect.poll(computerUse).toBe(!before);

  // Without their grant the administrator has no AI编程.
  await press('编程管理');
  await press('周远的更多操作');
  await page.getByRole('menuitem', { name: '移除成员权限' }).click();
  await press('确认移除');
  await page.getByText('成员 Code 权限已移除').waitFor();
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
  await rail('AI编程').waitFor({ state: 'detached' });
}, 400_000);
