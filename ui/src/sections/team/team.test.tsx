/*
 * Drives the members section through its rendered page and checks both what is shown and what the
 * API holds afterwards. Small helpers open a member's menu, pick a department and post operator
 * changes. Several tests change data through the API while the page is open, or make a request
 * fail or lose its answer. They check that other people's edits survive a save and that a failed
 * load isn't taken for an empty list.
 */
import { expect, test, vi } from 'vitest';
import { authApi, enterpriseApi } from '../../api';
import { wecomApi } from '../../api/wecom';
import { failOnce, loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, page, see, userEvent } from '../../testing/render';
import { meanwhile, renderSignedIn, signInAs } from '../../testing/signedIn';
import MembersSection from './members.section';

/**
 * The name is used as a pattern, so it finds a row whose accessible name merely contains it.
 */
const row = (name: string) => page.getByRole('row', { name: new RegExp(name) });
const operate = (path: string, fields: Record<string, string>) =>
  fetch(`/operator/${path}`, { method: 'POST', body: new URLSearchParams(fields) });

async function choose(member: string, entry: string) {
  await button(`${member}的更多操作`).click();
  await page.getByRole('menuitem', { name: entry }).click();
}
/**
 * Expects a dialog with the department field to be open already. The name can occur more than once
 * in the picker, hence the first match, and the confirm button may read 确定 or 确认.
 */
async function pickDepartment(name: string) {
  await button(/^选择部门/).click();
  const picker = page.getByRole('dialog', { name: /的所属部门/ });
  await picker.getByText(name, { exact: true }).first().click();
  await picker.getByRole('button', { name: /^确[定认]/ }).click();
}

test('a quota takes digits only and is lifted by leaving it empty; a stopped member can be enabled again', async () => {
  await renderSignedIn(<MembersSection />);
  // The spy still calls the real method, so the change is stored and the row can show it.
  const update = vi.spyOn(enterpriseApi, 'updateMember');
  await page.getByRole('searchbox').fill('13800000015');
  await choose('陈思雨', '修改成员额度');
  await page.getByRole('textbox', { name: '其他算力额度' }).fill('');
  const video = page.getByRole('textbox', { name: '视频算力额度' });
  // The comma is dropped on input but the point stays, leaving '1500.50', which the whole-number
  // check refuses.
  await video.fill('1,500.50');
  await button('保存').click();
  await expect.element(video).toHaveAccessibleDescription('额度只能是整数');
  // The letter is dropped and the full-width 2 becomes an ordinary one, so the field holds '12'
  // and the patch carries the number 12. The other quota was emptied and is sent as null.
  await video.fill('1a２');
  await button('保存').click();
  // The quota dialog closes before the server has answered, so waiting for the row is what shows
  // that the save went through.
  await expect.element(row('陈思雨')).toHaveTextContent('不限额');
  expect(update).toHaveBeenCalledWith('user-15', { dailyCreditQuota: null, dailyVideoCreditQuota: 12 });

  // Disabling asks for confirmation first; enabling further down doesn't.
  await choose('陈思雨', '停用成员');
  await button('确认停用').click();
  await expect.element(row('陈思雨')).toHaveTextContent('已禁用');
  await choose('陈思雨', '启用成员');
  await expect.element(row('陈思雨')).not.toHaveTextContent('已禁用');
});

test('putting a member into a department keeps members who joined it after the page was read', async () => {
  await renderSignedIn(<MembersSection />);
  await button('新增一级部门').click();
  await page.getByRole('textbox', { name: '部门名称' }).fill('新茶项目组');
  await button('保存').click();
  // The number in the button's name is the department's member count, here still 0.
  await button(/^新茶项目组\s*0$/).click();
  await expect.element(page.getByText('还没有团队成员')).toBeVisible();
  await button(/^全部成员/).click();

  // Reads the departments afresh on every call, so it can be used both to get the id and to check
  // the stored members later.
  const created = async () => (await enterpriseApi.listDepartments()).departments.find(({ name }) => name === '新茶项目组')!;
  // Goes straight to the API, so the page still holds the department as empty when the next member
  // is added to it.
  await enterpriseApi.updateDepartment((await created()).id, { memberUserIds: ['user-3'] });
  await choose('周远', '编辑所属部门');
  await pickDepartment('新茶项目组');
  await button('保存').click();
  // Two members: the one added through the API and the one picked here. Sending the page's old
  // list plus the pick would have left one.
  await expect.element(button(/^新茶项目组\s*2$/)).toBeVisible();
  expect((await created()).memberUserIds).toEqual(['user-3', 'user-2']);
});

test('the filter returns to everyone when its department is gone, also if the response to the deletion was lost', async () => {
  await signInAs();
  // Created before the page is rendered, so its first load already includes the department.
  await prepared(enterpriseApi).createDepartment({ name: '临时小组', parentId: null, memberUserIds: ['user-3'], managerUserIds: [] });
  await renderSignedIn(<MembersSection />, { as: 'admin' });
  await button(/^临时小组\s*1$/).click();
  // This member isn't in the department, so the missing row proves that the filter is on before
  // the deletion.
  await expect.element(row('林晓')).not.toBeInTheDocument();
  await button('临时小组的部门操作').click();
  await page.getByRole('menuitem', { name: '编辑部门' }).click();
  await button('删除').click();
  // The deletion itself takes effect but its answer doesn't arrive, so the dialog can't report
  // success and warns that the change may be saved.
  loseAnswer(enterpriseApi, 'deleteDepartment');
  await button('删除部门').click();
  await see(mayBeSaved);
  // Nothing was confirmed to the dialog, yet the row must be back after cancelling, because the
  // department it was filtered by no longer exists.
  await button('取消').click();
  await expect.element(row('林晓')).toBeVisible();
});

test('WeCom is bound once and synced, and a member who has left it is restored into a department', async () => {
  await renderSignedIn(<MembersSection />);
  await button('管理企业微信').click();
  await button('新增企业微信').click();
  await page.getByLabelText('企微组织名称').fill('青岚渠道');
  await page.getByLabelText('Corp ID').fill('ww01');
  await page.getByLabelText('自建应用 Secret').fill('secret');
  // The first attempt to bind loses its answer, so the second has to cope with a connection that
  // may already exist.
  loseAnswer(wecomApi, 'saveConnection');
  await button('保存并绑定').click();
  await see(mayBeSaved);
  await button('保存并绑定').click();
  await sendAnyway();
  await button('同步此连接').click();
  await expect.element(page.getByText('连接正常')).toBeVisible();
  // Changes the directory on the other side; the page learns of it from the sync that follows.
  await operate('wecom', { id: (await wecomApi.getConnection()).connections![0].id, how: 'leave' });
  await button('同步全部').click();
  await expect.element(page.getByText(/3 个部门 · 4 名成员/)).toBeInTheDocument();
  await button('关闭').last().click();

  await page.getByTestId('resigned-members-filter').click();
  await choose('戴雨薇', '恢复员工');
  // Set up just before the restoration, so no earlier call can count. The first click has no
  // department chosen and must send nothing.
  const update = vi.spyOn(enterpriseApi, 'updateMember');
  await button('恢复员工').click();
  expect(update).not.toHaveBeenCalled();
  await pickDepartment('总经办');
  await button('恢复员工').click();
  await expect.element(page.getByTestId('resigned-members-filter')).toHaveTextContent('已离职员工0');
});

test('what failed to load is never shown as empty, and a demoted administrator is offered nothing', async () => {
  // The directory and the departments each fail once, so every reload button below can succeed on
  // its first use.
  failOnce(wecomApi, 'directory', new Error('目录服务暂不可用'));
  failOnce(enterpriseApi, 'listDepartments', new Error('部门服务暂不可用'));
  await signInAs('admin');
  const me = await authApi.getMe();
  // The first read of the user answers as administrator and the second as an ordinary member, as
  // if the role were taken away while the page is open.
  vi.spyOn(authApi, 'getMe')
    .mockResolvedValueOnce(me)
    .mockResolvedValueOnce({ ...me, member: { role: 'member' } });
  await renderSignedIn(<MembersSection />, { as: 'admin' });
  await expect.element(page.getByText('目录服务暂不可用').last()).toBeVisible();
  // The connections load together with the directory, so when one fails the panel offers a reload
  // instead of the manage button.
  await expect.element(button('管理企业微信')).not.toBeInTheDocument();
  await button('重新加载').first().click();
  await expect.element(button('管理企业微信')).toBeVisible();
  // The panel has recovered by now, so the remaining reload button is the one for the departments.
  await button('重新加载').click();
  await expect.element(button(/^总经办/)).toBeVisible();
  await expect.element(button('新增一级部门')).not.toBeInTheDocument();
  // The row stays visible for the demoted user; what goes is its action menu.
  await expect.element(row('陈思雨')).toBeVisible();
  await expect.element(button('陈思雨的更多操作')).not.toBeInTheDocument();
});

test('a WeCom connection keeps the name that somebody else has given it meanwhile', async () => {
  await signInAs();
  const { connection } = await prepared(wecomApi).saveConnection({ organizationName: '青岚直营', corpId: 'ww02', corpSecret: 'secret' });
  // Reads the connection again from the API, so the final check is on the stored state rather than
  // on the page.
  const stored = async () => (await wecomApi.getConnection()).connections?.find(({ id }) => id === connection.id);
  await renderSignedIn(<MembersSection />);
  await button('管理企业微信').click();
  await button('编辑连接').last().click();
  await page.getByLabelText('AgentId（可选）').fill('1000002');
  // Renames the connection while the form is open with the old name still in it.
  await meanwhile(() => prepared(wecomApi).saveConnection({ id: connection.id, organizationName: '青岚门店', corpId: 'ww02' }));
  await button('保存修改').click();
  await see('企业微信连接已更新');
  // The name was untouched in the form, so the newer one wins; the agent id was typed there, so it
  // is kept.
  expect(await stored()).toMatchObject({ organizationName: '青岚门店', agentId: '1000002' });
  await wecomApi.deleteConnection(connection.id);
});

test('a team with a mirrored directory searches across its departments and pages through them', async () => {
  await operate('directory', { teamId: 'team-qinglan' });
  try {
    await renderSignedIn(<MembersSection />);
    await expect.element(page.getByRole('navigation', { name: '分页' })).toBeVisible();
    await button(/^职能中心/).click();
    await expect.element(row('林晓')).not.toBeInTheDocument();
    await expect.element(row('袁梦')).toBeVisible();
    // The member searched for isn't in the chosen department, so finding the row shows that the
    // search reaches beyond it.
    await page.getByRole('searchbox').fill('林晓');
    await userEvent.keyboard('{Enter}');
    await expect.element(row('林晓')).toBeVisible();
    await button('清除搜索').click();
    await expect.element(row('袁梦')).toBeVisible();
  } finally {
    // Repeats the request from the start of the test, and does so even if an expectation above
    // throws.
    await operate('directory', { teamId: 'team-qinglan' });
  }
});

test('renaming a department keeps the members and managers that somebody else has changed meanwhile', async () => {
  await signInAs();
  const team = { name: '品鉴组', parentId: null, memberUserIds: ['user-3'], managerUserIds: [] };
  const { id } = (await prepared(enterpriseApi).createDepartment(team)).department;
  await renderSignedIn(<MembersSection />);
  await button('品鉴组的部门操作').click();
  await page.getByRole('menuitem', { name: '编辑部门' }).click();
  await page.getByRole('textbox', { name: '部门名称' }).fill('品鉴小组');
  // The dialog was opened before this change and still knows user-3 as the member and nobody as
  // manager.
  await meanwhile(() => enterpriseApi.updateDepartment(id, { memberUserIds: ['user-4'], managerUserIds: ['user-4'] }));
  await button('保存').click();
  await expect.element(button(/^品鉴小组\s*1$/)).toBeVisible();
  const { departments } = await enterpriseApi.listDepartments();
  expect(departments.find(department => department.id === id)).toMatchObject({
    name: '品鉴小组',
    memberUserIds: ['user-4'],
    managerUserIds: ['user-4'],
  });
});

test('a long nickname ends in its own column, and members that couldn’t be loaded aren’t counted', async () => {
  // Takes hold of the real method before `failOnce` replaces it; the mock below would otherwise
  // call itself.
  const { listMembers } = enterpriseApi;
  const list = failOnce(enterpriseApi, 'listMembers');
  failOnce(enterpriseApi, 'listDepartments');
  await renderSignedIn(<MembersSection />);
  await expect.element(button('全部成员')).toBeVisible();
  list.mockImplementation(async () => ({
    members: (await listMembers()).members.map(member => ({ ...member, displayName: '杭州青岚茶业有限公司'.repeat(5) })),
  }));
  // Waits until both failed loads show their button, because the last one is clicked next and must
  // be the right one.
  await expect.poll(() => button('重新加载').elements()).toHaveLength(2);
  await button('重新加载').last().click();
  await expect.element(button(/^全部成员\s*\d+$/)).toBeVisible();
  // Row 0 is the header, so this is the first member.
  const shown = page.getByRole('row').nth(1).getByTitle('杭州青岚茶业有限公司');
  await expect.element(shown).toBeVisible();
  const name = shown.element();
  const cell = name.closest('td, th, [role=cell]')!;
  expect(name.getBoundingClientRect().right).toBeLessThanOrEqual(cell.getBoundingClientRect().right);
  // Makes sure that the name really is cut off. A text that simply fitted its column would pass
  // the check above without proving anything.
  expect(name.scrollWidth).toBeGreaterThan(name.clientWidth);
});
