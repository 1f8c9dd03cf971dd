import '../../testing/desktop';

import { expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../api';
import { deviceApi } from '../../api/settings';
import { desktop } from '../../testing/desktop';
import { choose, picture } from '../../testing/files';
import { failOnce, holdUploads, loseAnswer, mayBeSaved } from '../../testing/network';
import { button, page, see, userEvent } from '../../testing/render';
import { meanwhile, renderSignedIn } from '../../testing/signedIn';
import SettingsPage from './SettingsPage';

const toggle = (name: string) => page.getByRole('switch', { name, exact: true });
const tab = (name: string) => page.getByRole('tab', { name, exact: true });
const menuItem = (name: string) => page.getByRole('menuitem', { name });
const openPage = (id: string, options = {}) => renderSignedIn(<SettingsPage />, { at: { section: 'settings', page: id }, ...options });
const sectionNames = () =>
  page
    .getByRole('navigation', { name: '设置分类' })
    .getByRole('button')
    .elements()
    .map(({ textContent }) => textContent);

function answerAsComputer() {
  const security = { allowedDirs: ['/茶/合同'], allowOpenApps: false, allowComputerUse: true, securityUserId: 'user-1' };
  desktop.answer({
    getStatus: async () => ({
      bound: true,
      deviceId: 'this',
      online: true,
      userDisplayName: '林晓',
      capabilities: { screenshot: false, input: true },
    }),
    getPermissions: async () => ({ platform: 'darwin', accessibility: true, screenRecording: 'denied' }),
    getSecurity: async () => security,
    setSecurity: async (patch: { allowOpenApps?: boolean; allowComputerUse?: boolean }) =>
      patch.allowOpenApps
        ? Promise.reject(new Error("Error invoking remote method 'setSecurity': Error: 登录用户已变化"))
        : { ...security, ...patch, ...(patch.allowComputerUse === false && { warning: '没能写入磁盘' }) },
    pickFolders: async () => ['/茶/图片', '/茶/合同'],
  } as never);
}

test.each([
  [{ as: 'admin' }, ['企业信息', '算力明细', '设备管理', '编程管理', '菜单管理', 'AI 应用管理', '关于栖梧AI']],
  [{ as: 'personal' }, ['算力明细', '设备管理', '编程管理', '菜单管理', 'AI 应用管理', '关于栖梧AI']],
  [{ as: 'member' }, ['设备管理', '编程管理', '关于栖梧AI']],
  [{ as: '马小军' }, ['设备管理', '关于栖梧AI']],
])('%o sees exactly the permitted sections', async (who, names) => {
  answerAsComputer();
  await openPage('unknown', who);
  await expect.poll(sectionNames).toEqual(names);
});

test('this computer’s own status counts, also while the server still lists a task that ended with the application', async () => {
  answerAsComputer();
  const stale = { platform: 'darwin', online: true, running: true };
  vi.spyOn(deviceApi, 'listDevices').mockResolvedValue({
    devices: [
      { ...stale, id: 'this', name: '本机电脑' },
      { ...stale, id: 'other', name: '另一台' },
    ],
  });
  await openPage('remote');
  await expect.element(page.getByText('另一台')).toBeVisible();
  await expect.poll(() => page.getByText('执行中', { exact: true }).elements().length).toBe(1);
  expect(button('停止任务').elements()).toHaveLength(1);
});

test('the second click of a double click doesn’t unbind the computer that has moved up', async () => {
  answerAsComputer();
  let devices = ['甲', '乙'].map(name => ({ id: name, name, platform: 'darwin', online: true, running: false }));
  vi.spyOn(deviceApi, 'listDevices').mockImplementation(async () => ({ devices }));
  const unbind = vi.spyOn(deviceApi, 'unbindDevice').mockImplementation(async id => {
    devices = devices.filter(device => device.id !== id);
    return {};
  });
  await openPage('remote');
  await button('解绑').first().click();
  await expect.poll(() => button('解绑').elements().length).toBe(1);
  await expect.element(button('解绑')).toBeEnabled();
  button('解绑')
    .element()
    .dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }));
  await new Promise(requestAnimationFrame);
  expect(unbind.mock.calls).toEqual([['甲']]);
});

test('folders and permissions go to the main process for the user they were read for', async () => {
  answerAsComputer();
  await openPage('remote');
  await tab('安全路径').click();
  await button('添加文件夹').click();
  await expect.element(page.getByText('/茶/图片')).toBeVisible();
  expect(desktop.callsOf('setSecurity')).toEqual([[{ allowedDirs: ['/茶/合同', '/茶/图片'], securityUserId: 'user-1' }]]);
  await tab('操作权限').click();
  await expect.element(button('授权屏幕录制')).toBeVisible();
  await toggle('允许启动应用').click();
  await see('登录用户已变化');
  await expect.element(toggle('允许启动应用')).not.toBeChecked();
  await toggle('允许截图与鼠标键盘操作').click();
  await see('没能写入磁盘');
  await expect.element(toggle('允许截图与鼠标键盘操作')).not.toBeChecked();
});

test('the team profile is saved and reaches the session', async () => {
  const updateSession = vi.fn();
  await openPage('enterprise', { updateSession });
  await page.getByLabelText('企业名称').fill(' 青岚茶业 ');
  const finishUploads = holdUploads();
  choose(picture());
  await button('更换企业 Logo').click();
  await expect.element(button('保存企业信息')).toBeDisabled();
  finishUploads();
  await button('保存企业信息').click();
  await expect.poll(() => updateSession.mock.lastCall?.[0].enterpriseName).toBe('青岚茶业');
  const { enterprise } = await enterpriseApi.getProfile();
  expect(enterprise).toMatchObject({ industryCategoryIds: ['food-tea'], logoUrl: expect.stringContaining('.png') });

  await page.getByRole('combobox', { name: '所属行业' }).click();
  await page.getByRole('option', { name: '零售批发' }).click();
  await button('保存企业信息').click();
  await see('请选择细分行业');
  expect((await enterpriseApi.getProfile()).enterprise.industryCategoryIds).toEqual(['food-tea']);
});

test('members picked for a grant get the chosen mode', async () => {
  await openPage('code');
  await button('批量添加成员').click();
  await page.getByPlaceholder('搜索姓名').fill('曾晓梅');
  await page.getByRole('dialog').getByText('曾晓梅').click();
  await page.getByRole('button', { name: /^确定/ }).click();
  await page.getByRole('radio', { name: '全功能版' }).click();
  await button('确认开通').click();
  await see('已为 1 位成员开通所选版本');
  const { members } = await enterpriseApi.listMemberCodeAccess();
  const modeOf = (name: string) => members.find(({ displayName }) => displayName === name)?.effectiveMode;
  expect(['曾晓梅', '马小军'].map(modeOf)).toEqual(['full', 'disabled']);
});

test('members whose grant failed can be tried again, and a stored key is never returned', async () => {
  await openPage('code');
  await button('全员开通').click();
  await expect.element(page.getByRole('radio', { name: '全功能版' })).toBeDisabled();
  failOnce(enterpriseApi, 'updateMemberCodeAccess');
  await button('确认开通').click();
  await expect.element(page.getByText('1 位成员尚未开通：马小军（标准 Code）')).toBeVisible();
  await button('重试未完成成员').click();
  await expect.element(page.getByText('位成员尚未开通')).not.toBeInTheDocument();

  await tab('API 安全域名').click();
  await button('添加域名').click();
  await page.getByRole('textbox', { name: '域名' }).fill('api.tea.example');
  await page.getByLabelText('Bearer 密钥（可选）').fill('secret-1');
  await button('添加域名').click();
  await button('api.tea.example的更多操作').click();
  await menuItem('编辑域名').click();
  await page.getByLabelText('替换 Bearer 密钥（留空则不修改）').fill('secret-2');
  await button('保存').click();
  await see('域名配置已保存');
  loseAnswer(enterpriseApi, 'updateCodeAllowedDomain');
  await button('停用').click();
  await expect.element(button('启用')).toBeVisible();
  const { domains } = await enterpriseApi.listCodeAllowedDomains();
  expect([domains[0].hasCredential, JSON.stringify(domains).includes('secret')]).toEqual([true, false]);
});

test('a switch of the team whose response was lost says so and then shows what is stored', async () => {
  await openPage('enterprise');
  loseAnswer(enterpriseApi, 'updateAiKnowledgeArchive');
  const { enabled } = await enterpriseApi.getAiKnowledgeArchive();
  await toggle('AI 资料库沉淀').click();
  await see(mayBeSaved);
  await expect.poll(() => (toggle('AI 资料库沉淀').element() as HTMLInputElement).checked).toBe(!enabled);
});

test('a catalog switch shows the state in effect after a rejected save and after a lost response', async () => {
  await openPage('enterprise-ai-applications');
  failOnce(enterpriseApi, 'updateCatalogApplication', Object.assign(new Error(), { status: 409 }));
  await toggle('显示供应链').click();
  await see('更新应用可见性失败，已恢复原状态');
  await expect.element(toggle('显示供应链')).toBeChecked();
  vi.restoreAllMocks();
  loseAnswer(enterpriseApi, 'updateCatalogApplication');
  await toggle('显示供应链').click();
  await see(mayBeSaved);
  await expect.element(toggle('显示供应链')).not.toBeChecked();
  await expect.poll(async () => (await enterpriseApi.listApplications({ appKey: 'supply-chain' })).requestedApplication).toBeUndefined();

  await button('财务管理的更多操作').click();
  await menuItem('应用设置').click();
  await page.getByRole('radio', { name: '部分成员可见' }).click();
  await button('保存').click();
  await see('部分成员可见时，请至少选择一个部门或成员');
  await button('取消').click();
  await button('放弃修改').click();
  await expect.element(toggle('显示供应链')).not.toBeChecked();

  // A later save includes the switch's value, and must not turn it back on.
  await button('供应链的更多操作').click();
  await menuItem('应用设置').click();
  await button('保存').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect((await enterpriseApi.listApplications({ appKey: 'supply-chain' })).requestedApplication).toBeUndefined();
});

test('a menu that failed to load is locked until it is loaded again', async () => {
  failOnce(enterpriseApi, 'getDesktopNav');
  await openPage('desktop-menu');
  await expect.element(button('添加菜单')).toBeDisabled();
  await button('重新加载').click();
  await expect.element(button('添加菜单')).toBeEnabled();
});

test('a share code shows its declaration before the application is added', async () => {
  await openPage('enterprise-ai-applications');
  await button('使用开通码').click();
  await page.getByLabelText('应用开通码').fill(' qw-survey ');
  await button('查询').click();
  await expect.element(page.getByText('数据级别：团队内部数据')).toBeVisible();
  await button('确认并添加').click();
  await expect.element(toggle('显示问卷调研')).toBeInTheDocument();
});

test('two people change the menu: nothing is combined without a question', async () => {
  await openPage('desktop-menu');
  const hidden = async () => (await enterpriseApi.getDesktopNav()).hiddenBuiltinKeys;
  await expect.element(toggle('显示设置')).toBeDisabled();
  await toggle('显示AI浏览器').click();
  await meanwhile(async () => {
    const { items, order } = await enterpriseApi.getDesktopNav();
    const tea = { id: 'tea', name: '茶讯', targetType: 'url', url: 'https://tea.example', enabled: true } as (typeof items)[number];
    await enterpriseApi.updateDesktopNav([...items, tea], order, ['builtin:code']);
  });
  await button('保存').click();
  const question = page.getByRole('dialog', { name: '其他人刚刚也做了修改' });
  await expect.element(question).toHaveTextContent('对方修改了自定义菜单');
  await question.getByRole('button', { name: '返回修改' }).click();
  expect(await hidden()).toEqual(['builtin:code']);
  await button('保存').click();
  await question.getByRole('button', { name: '保存' }).click();
  await expect.element(page.getByText('茶讯')).toBeVisible();
  await expect.poll(async () => (await hidden()).toSorted()).toEqual(['builtin:browser', 'builtin:code']);
});

test('two people change the catalog: a switch, a move and a dialog keep the other’s changes', async () => {
  await openPage('enterprise-ai-applications');
  const categories = async () => (await enterpriseApi.getApplicationCatalog()).categories;
  const rename = (key: string, name: string) =>
    meanwhile(async () => {
      const { categoryKey, sortOrder, enabled } = (await categories()).find(category => category.categoryKey === key)!;
      await enterpriseApi.updateApplicationCategory(key, { categoryKey, sortOrder, enabled, name });
    });
  const [{ categoryKey: key, name }] = await categories();
  const named = async () => (await categories()).find(category => category.categoryKey === key);
  await expect.element(toggle(`显示分类${name}`)).toBeChecked();
  await rename(key, '门店工具');
  await toggle(`显示分类${name}`).click();
  await expect.poll(named).toMatchObject({ name: '门店工具', enabled: false });

  page
    .getByRole('button', { name: `拖动${name}排序` })
    .element()
    .focus();
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}');
  await expect.poll(async () => (await categories()).toSorted((a, b) => b.sortOrder - a.sortOrder)[1]).toMatchObject({ name: '门店工具' });

  await button('门店工具的更多操作').click();
  await menuItem('编辑分类').click();
  await page.getByLabelText('排序值').fill('990');
  await rename(key, '门店');
  await button('保存').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(await named()).toMatchObject({ name: '门店', sortOrder: 990, enabled: false });
});
