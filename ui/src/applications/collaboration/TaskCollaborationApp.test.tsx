/*
 * Drives the whole task application in a rendered page and checks results on screen and, where
 * stored data matters, through the API. Trouble is staged by replacing single API calls, which
 * then fail, lose their answer or wait until the test releases them. The work of other people is
 * staged by writing through the API beside the open page, so the page learns of it only by reading
 * again. Several tests depend on the order of these steps, since they are about what happens
 * between a request and its answer.
 */
import { expect, test, vi } from 'vitest';
import { collaborationApi, enterpriseApi } from '../../api';
import { enterWhileComposing, paste, picture } from '../../testing/files';
import { failOnce, holdBack, holdUploads, loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, comeBackAfter, later, page, until, userEvent } from '../../testing/render';
import { meanwhile, renderSignedIn, type Somebody, signInAs } from '../../testing/signedIn';
import { TaskCollaborationApp } from './TaskCollaborationApp';
import type { TaskRequest } from './useTaskDetail';

const openApplication = (request: TaskRequest = {}, as?: Somebody) =>
  renderSignedIn(session => <TaskCollaborationApp session={session} {...request} />, { as });
const field = (name: string) => page.getByRole('textbox', { name });
/**
 * The first match is enough, because the same title may stand in several places, such as the list
 * and the open drawer.
 */
const see = (text: string) => expect.element(page.getByText(text, { exact: true }).first()).toBeVisible();
const quickField = () => page.getByRole('combobox', { name: '快速创建任务' });
const details = (title: string) => button(`查看详情，查看任务“${title}”详情`);
const tasksCalled = async (keyword: string) => (await collaborationApi.list({ keyword })).tasks;

test('a task is assigned with @ and split; the member follows the notice, reports and finishes; an outsider is refused', async () => {
  const manager = await openApplication();
  await quickField().fill('筹备年会 @陈');
  await expect.element(page.getByRole('option', { name: '陈思雨' })).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.element(quickField()).toHaveValue('筹备年会 @陈思雨 ');
  await userEvent.keyboard('{Enter}');
  await details('筹备年会').click();
  await page.getByRole('tab', { name: '子任务 0' }).click();
  await button('添加子任务').click();
  await field('任务标题').fill('预订场地');
  await button('保存任务').click();
  await see('子任务 1');
  manager.unmount();

  await signInAs('member');
  // The member reaches the task through the target of the first notification, so this also proves
  // that assigning a task notifies the assignee.
  const [{ targetId }] = (await collaborationApi.notifications()).notifications;
  const member = await openApplication({ requestedTaskId: targetId }, 'member');
  await field('任务进展正文').fill('场地已看好');
  // The text has five characters, so three steps to the left put the caret after 场地. The picture
  // has to land there, which the text 场地 [图片] 已看好 confirms below.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}');
  paste(picture('会场.png'));
  await expect.element(button('移除会场.png')).toBeVisible();
  await button('发送进展').click();
  await see('任务动态 1');
  await field('添加评论').fill('离地铁站近');
  await userEvent.keyboard('{Enter}');
  await expect.element(field('添加评论')).toHaveValue('');
  await expect.element(field('添加评论')).toHaveFocus();
  await expect.element(page.getByText('陈思雨：场地 [图片] 已看好')).toBeInTheDocument();
  await page.getByRole('checkbox', { name: '完成任务', exact: true }).click();
  await field('完成总结正文').fill('年会筹备完毕');
  // The first attempt fails while the task is being updated, and the same button is pressed again.
  // Whatever that attempt had already stored, the summary may exist only once, as the list of
  // update types shows.
  failOnce(collaborationApi, 'update');
  await button('提交并完成任务').click();
  await see(mayBeSaved);
  await button('提交并完成任务').click();
  await expect.element(page.getByText('筹备年会', { exact: true }).first()).not.toBeInTheDocument();
  expect((await collaborationApi.updates(targetId)).updates.map(update => update.updateType)).toEqual(['completion_summary', 'progress']);
  member.unmount();

  const onTaskAccessDenied = vi.fn();
  const outsider = await openApplication({ requestedTaskId: targetId, onTaskAccessDenied }, '高翔');
  // The refusal has to be reported exactly once; a second call would keep this condition from
  // holding.
  await until(() => onTaskAccessDenied.mock.calls.length === 1);
  outsider.unmount();

  await openApplication({ requestedTaskId: targetId });
  await page.getByRole('tab', { name: '变更记录' }).click();
  // The entry must name the person who acted as well as the old and the new status.
  await expect.element(page.getByRole('listitem').first()).toHaveTextContent(/陈思雨更新了任务状态.*状态进行中→已完成/);
});

test('the Enter of an input method creates nothing, and a line whose answer was lost is restored and is saved once', async () => {
  await openApplication();
  // The task is created although its answer is lost. That is why it shows up in the list while its
  // line is put back into the field.
  const create = loseAnswer(collaborationApi, 'create');
  await quickField().fill('回复');
  // If this Enter counted, a task called 回复 would exist, and the search for 回复 below would find
  // two tasks instead of one.
  enterWhileComposing(quickField());
  await quickField().fill('回复 anna@example.com');
  await userEvent.keyboard('{Enter}');
  await see(mayBeSaved);
  await expect.element(quickField()).toHaveValue('回复 anna@example.com');
  await expect.element(details('回复 anna@example.com')).toBeVisible();
  await button('创建').click();
  await sendAnyway();
  await see('任务已创建');
  expect(await tasksCalled('回复')).toMatchObject([{ title: '回复 anna@example.com', assigneeUserId: 'user-1' }]);

  const slow = later<never>();
  // The first request hangs while the next line is typed and then fails. The failed line must not
  // overwrite 第二条; it comes back only after that line has been sent and the field is free.
  create.mockReturnValueOnce(slow.promise);
  await quickField().fill('第一条');
  await userEvent.keyboard('{Enter}第二条');
  slow.reject(new Error('服务繁忙'));
  await see('服务繁忙');
  await expect.element(quickField()).toHaveValue('第二条');
  await userEvent.keyboard('{Enter}');
  await expect.element(quickField()).toHaveValue('第一条');
});

test('lines that are typed quicker than the list of members is found become a task each', async () => {
  await openApplication();
  await see('谢慧敏'); // from now on the members are known
  // The search gets no answer until the assertions are done, so the names must be matched against
  // the members that are already loaded. Both the full name 陈思雨 and the shorter 思雨 have to lead to
  // user-15.
  const search = holdBack(enterpriseApi, 'listMembers');
  await quickField().fill('拍样品 @陈思雨');
  await userEvent.keyboard('{Enter}{Enter}');
  await quickField().fill('拍海报 @思雨');
  await userEvent.keyboard('{Enter}{Enter}');
  const assigned = async () => (await tasksCalled('拍')).map(({ title, assigneeUserId }) => `${title} ${assigneeUserId}`).sort();
  await expect.poll(assigned).toEqual(['拍样品 user-15', '拍海报 user-15']);
  search.resolve();
});

test('a task that is created while the list is still loading stays in it', async () => {
  // The original function is taken before the spy replaces it, so the mock can still do a real
  // read.
  const [read, arrival] = [collaborationApi.list, later()];
  vi.spyOn(collaborationApi, 'list').mockImplementationOnce(async query => {
    // The list is read before the new task exists and delivered after it was created. This late
    // answer lacks 订购茶罐 and must not remove it from the page.
    const answer = await read(query);
    await arrival.promise;
    return answer;
  });
  await openApplication();
  await quickField().fill('订购茶罐');
  await userEvent.keyboard('{Enter}');
  await see('任务已创建');
  arrival.resolve();
  await expect.element(details('西湖店续租谈判')).toBeVisible();
  await expect.element(details('订购茶罐')).toBeVisible();
});

test('without the list of members a task still belongs to its author, and nobody is called unassigned', async () => {
  failOnce(enterpriseApi, 'listMembers');
  await openApplication();
  await see('重新加载');
  await see('桂花乌龙新品上市');
  const { tasks } = await collaborationApi.list({ view: 'mine', statusScope: 'active' });
  const unassigned = tasks.filter(({ assigneeUserId }) => !assigneeUserId);
  // The label may appear only as often as there are tasks without an assignee. A task whose
  // assignee merely cannot be looked up would raise the count.
  expect(page.getByText('未分配').elements()).toHaveLength(unassigned.length);
  await quickField().fill('盘点样品');
  await userEvent.keyboard('{Enter}');
  await see('任务已创建');
  expect(await tasksCalled('盘点样品')).toMatchObject([{ assigneeUserId: 'user-1' }]);
  await button('重新加载').click();
  await expect.element(button('重新加载')).not.toBeInTheDocument();

  // A name typed in full counts as picked; any other "@" is part of the title.
  await quickField().fill('@周远 下午3点@三号会议室开会');
  await userEvent.keyboard('{Enter}');
  const called = async () => (await tasksCalled('三号会议室')).map(({ title, assigneeUserId }) => [title, assigneeUserId]);
  await expect.poll(called).toEqual([['下午3点@三号会议室开会', 'user-2']]);
});

test('text that is typed while a picture is uploaded stays in order', async () => {
  await openApplication();
  await details('桂花乌龙新品上市').click();
  await field('任务进展正文').fill('样品已到，');
  const release = holdUploads();
  paste(picture('样品.png'));
  await userEvent.keyboard('请看图');
  release();
  // Reads whichever field has the focus. Its value is only 请看图, without 样品已到，, so the text typed
  // during the upload sits in a field of its own behind the picture.
  const typedInto = () => (document.activeElement as HTMLTextAreaElement).value;
  await expect.poll(typedInto).toBe('请看图');
  await userEvent.keyboard('，谢谢');
  expect(typedInto()).toBe('请看图，谢谢');
});

test('a comment that is typed while a picture is uploaded into the progress goes on where it was begun', async () => {
  await openApplication();
  await details('桂花乌龙新品上市').click();
  await field('任务进展正文').click();
  const release = holdUploads();
  paste(picture('样品.png'));
  const comment = page.getByPlaceholder('添加评论，Enter 发送').first();
  // The focus moves to the comment while the upload is still running. The end of the upload must
  // not pull it back: the second half is typed without another click and has to follow the first.
  await comment.click();
  await userEvent.keyboard('好的，');
  release();
  await expect.element(page.getByRole('img', { name: '样品.png' })).toBeVisible();
  await userEvent.keyboard('下午回复');
  await expect.element(comment).toHaveValue('好的，下午回复');
});

test('progress is locked while it is sent and kept after a failure, and the detail view navigates back through its sub-tasks', async () => {
  await openApplication();
  await details('桂花乌龙新品上市').click();
  const slow = later<never>();
  vi.spyOn(collaborationApi, 'createUpdate').mockReturnValueOnce(slow.promise);
  await field('任务进展正文').fill('首批已到仓');
  await button('发送进展').click();
  await expect.element(field('任务进展正文')).toHaveAttribute('readonly');
  // Closing is tried while the request is under way. The steps below go on in the same drawer
  // without opening it again, so it must have stayed open and kept the text when the request
  // fails.
  await button('关闭抽屉').click();
  slow.reject(new Error('服务繁忙'));
  await see('服务繁忙');
  await page.getByRole('tab', { name: '子任务 2' }).click();
  await page.getByRole('tab', { name: '任务动态' }).click();
  await expect.element(field('任务进展正文')).toHaveValue('首批已到仓');
  // This time the update is stored but its answer is lost, so the warning and the new entry appear
  // together.
  loseAnswer(collaborationApi, 'createUpdate');
  await button('发送进展').click();
  await see(mayBeSaved);
  await expect.element(page.getByRole('listitem').filter({ hasText: '首批已到仓' })).toBeVisible();

  await page.getByRole('tab', { name: '子任务 2' }).click();
  await page.getByRole('dialog').getByText('制作天猫详情页').click();
  // The text of the uncertain update is still in the field, so moving on to the sub-task asks
  // before it is discarded.
  await button('放弃修改').click();
  await button('更多任务操作').click();
  await page.getByRole('menuitem', { name: '编辑任务' }).click();
  await expect.element(page.getByRole('dialog', { name: '编辑任务' })).toBeVisible();
  await button('取消').click();
  // Closing the sub-task leads back to its parent. The deletion that follows therefore hits
  // 桂花乌龙新品上市, and its sub-task is still listed afterwards.
  await button('关闭抽屉').click();
  await button('更多任务操作').click();
  await page.getByRole('menuitem', { name: '删除任务' }).click();
  await button('移入回收站').click();
  await expect.element(details('桂花乌龙新品上市')).not.toBeInTheDocument();
  await expect.element(details('制作天猫详情页')).toBeVisible();
});

test('a new group becomes the current view, a rejected reordering is reverted, and a failed page is retried only on a click', async () => {
  await openApplication();
  // Reads the groups in their displayed order from the labels of their edit buttons; slice(2) cuts
  // off the two characters 编辑 and leaves the name.
  const order = () =>
    page
      .getByRole('navigation')
      .getByRole('button', { name: /^编辑/ })
      .elements()
      .map(edit => edit.ariaLabel?.slice(2));
  await button('新建分组').click();
  await field('分组名称').fill('季度复盘');
  await button('指定成员或部门').click();
  // A group limited to chosen members or departments cannot be created while none are chosen.
  await expect.element(button('创建分组')).toBeDisabled();
  await button('团队全员').click();
  await button('创建分组').click();
  // The new group has no tasks, so this empty text shows that it has become the current view.
  await see('暂无进行中的任务');
  await button('新品上市').dropTo(button('门店运营'));
  await expect.poll(order).toEqual(['品牌日常', '门店运营', '新品上市', '季度复盘']);
  failOnce(collaborationApi, 'reorderGroups');
  await button('季度复盘').dropTo(button('品牌日常'));
  await see('分组排序保存失败');
  expect(order()).toEqual(['品牌日常', '门店运营', '新品上市', '季度复盘']);

  const [lease] = await tasksCalled('续租');
  // The first page announces another one, whose request fails. The third call comes from the click
  // on the retry button.
  const list = vi
    .spyOn(collaborationApi, 'list')
    .mockResolvedValueOnce({ tasks: [lease], page: 1, hasMore: true })
    .mockRejectedValueOnce(new Error('服务繁忙'));
  await button('全部任务').click();
  await button('加载失败，点击重试').click();
  await until(() => list.mock.calls.length >= 3);
  // The retry asks for the failed page 2 again and does not start over at page 1.
  expect(list.mock.calls.map(([query]) => query?.page).slice(0, 3)).toEqual([1, 2, 2]);
});

test('who comes back sees what others have changed, with the sub-tasks still unfolded', async () => {
  await signInAs();
  const tasks = prepared(collaborationApi);
  const { task } = await tasks.create({ title: '冬至礼盒', taskType: 'long_term' });
  const { task: subtask } = await tasks.create({ title: '订 200 个礼盒', parentTaskId: task.id, taskType: 'long_term' });
  await openApplication();
  await button('全部任务').click();
  await button('子任务：冬至礼盒').click();
  await see('订 200 个礼盒');
  // These writes bypass the page, so it can show them only by reading again once the user comes
  // back.
  await tasks.update(subtask.id, { title: '订 300 个礼盒' });
  await tasks.create({ title: '冬至橱窗', taskType: 'long_term' });
  comeBackAfter(60_000);
  await see('订 300 个礼盒');
  await see('冬至橱窗');
  // The fresh list must not fold the sub-tasks that were open before.
  await expect.element(button('子任务：冬至礼盒')).toHaveAttribute('aria-expanded', 'true');

  await details('冬至礼盒').click();
  await see('暂无任务动态');
  // The same holds for an open drawer: both its heading and its updates have to be read again.
  await tasks.update(task.id, { title: '冬至礼盒与贺卡' });
  await tasks.createUpdate(task.id, { content: '包装已到货', attachments: [], updateType: 'progress' });
  comeBackAfter(60_000);
  await see('包装已到货');
  await expect.element(page.getByRole('dialog').getByRole('heading', { name: '冬至礼盒与贺卡' })).toBeVisible();
});

test('no task is missing from a long list when others have deleted some of its tasks', async () => {
  await signInAs();
  const [lease] = await tasksCalled('续租');
  let tasks = Array.from({ length: 60 }, (_, index) => ({ ...lease, id: `long-${index}`, title: `任务 ${index}` }));
  // Pages are cut from whatever tasks holds at the time of the call, 20 at a time: page 2 is the
  // slice from 20 to 40.
  vi.spyOn(collaborationApi, 'list').mockImplementation(async ({ page = 1 } = {}) => ({
    tasks: tasks.slice(20 * (Number(page) - 1), 20 * Number(page)),
    page: Number(page),
    hasMore: 20 * Number(page) < tasks.length,
  }));
  await openApplication();
  await expect.element(details('任务 0')).toBeVisible();
  // With the first five tasks gone, page 2 begins at 任务 25, and 任务 20 to 24 have moved into page
  // 1, which was read before. Just appending page 2 would lose them, so the test looks for 任务 22.
  tasks = tasks.slice(5);
  const box = document.querySelector('[data-task-list]')!;
  // Each poll scrolls a little further before it looks, because rows exist only near the viewport
  // and further pages load on the way.
  await expect.poll(() => (box.scrollBy(0, 300), details('任务 22').query())).not.toBeNull();
});

test('a long list renders only the rows near the viewport, and renders the others again when they are scrolled to', async () => {
  await openApplication();
  await expect.element(details('西湖店续租谈判')).toBeVisible();
  const [lease] = await tasksCalled('续租');
  const tasks = Array.from({ length: 100 }, (_, index) => ({ ...lease, id: `long-${index}`, title: `任务 ${index}` }));
  // The long list is installed after the page has opened, so switching the view is what fetches
  // it.
  vi.spyOn(collaborationApi, 'list').mockResolvedValue({ tasks, page: 1, hasMore: false });
  await button('全部任务').click();
  await expect.element(details('任务 0')).toBeVisible();
  await expect.element(details('任务 99')).not.toBeInTheDocument();
  const box = document.querySelector('[data-task-list]')!;
  box.scrollTo(0, box.scrollHeight);
  await expect.element(details('任务 99')).toBeInViewport();
  // Rows must also be taken out again once they are far away; otherwise the page would grow with
  // each scroll.
  await expect.element(details('任务 0')).not.toBeInTheDocument();
});

test('what the user looks at stays in its place when others delete tasks before it', async () => {
  await signInAs();
  const [lease] = await tasksCalled('续租');
  let tasks = Array.from({ length: 200 }, (_, index) => ({ ...lease, id: `long-${index}`, title: `任务 ${index}` }));
  // The mock reads the variable on each call, so assigning a shorter list below changes the next
  // answer.
  vi.spyOn(collaborationApi, 'list').mockImplementation(async () => ({ tasks, page: 1, hasMore: false }));
  await openApplication();
  await expect.element(details('任务 0')).toBeVisible();
  const box = document.querySelector('[data-task-list]')!;
  box.scrollTo(0, 100 * 62);
  await expect.element(details('任务 101')).toBeInViewport();
  const placeOf = (title: string) => details(title).element().getBoundingClientRect().top;
  // Both values are taken before the deletion: the place is what must not change, and the height
  // shows when the shorter list has been rendered.
  const [place, height] = [placeOf('任务 101'), box.scrollHeight];
  tasks = tasks.slice(30);
  comeBackAfter(60_000);
  // Waiting for the smaller height comes first; otherwise the comparison of places could pass
  // before the 30 tasks have been removed.
  await expect.poll(() => box.scrollHeight).toBeLessThan(height);
  await expect.poll(() => placeOf('任务 101')).toBe(place);
});

test('two people edit one task and one group, and neither undoes the other’s changes', async () => {
  const colleague = '马小军';
  const get = vi.spyOn(collaborationApi, 'get');
  await openApplication();
  const title = '西湖店续租谈判';
  await expect.element(details(title)).toBeVisible();
  const [{ id }] = await tasksCalled('续租');
  // The colleague writes after the list has been loaded, so the drawer must read the task again to
  // show this description.
  await meanwhile(() => collaborationApi.update(id, { description: '房东周五回电' }), colleague);
  await details(title).click();
  await see('房东周五回电');
  await button('更多任务操作').click();
  await page.getByRole('menuitem', { name: '编辑任务' }).click();
  await field('任务标题').fill('西湖店续租');
  // The colleague's next change has to wait for the second read to settle, so that it falls into
  // the time of editing and is not already among the values the form began with.
  await until(() => get.mock.settledResults.length === 2);
  await meanwhile(() => collaborationApi.update(id, { description: '房东周六回电', collaboratorUserIds: ['user-3'] }), colleague);
  await button('保存任务').click();
  await see('任务已更新');
  const both = { title: '西湖店续租', description: '房东周六回电', collaboratorUserIds: ['user-3'] };
  expect((await collaborationApi.get(id)).task).toMatchObject(both);
  const [{ changes }] = (await collaborationApi.changeLogs(id)).changeLogs;
  // The latest log entry holds only the title: saving must not record the colleague's description
  // or collaborators as changes of this user.
  expect(changes.map(change => change.field)).toEqual(['title']);
  await button('关闭抽屉').click();

  const groups = vi.spyOn(collaborationApi, 'groups');
  // The group is found by its id, since its name changes during the test.
  const findGroup = async () => (await collaborationApi.groups()).groups.find(group => group.id === 'group-stores')!;
  const { name, visibilityMode, autoAssignDepartmentTasks, memberUserIds, departmentIds, managerUserIds } = await findGroup();
  await button(`编辑${name}`).click();
  await until(() => groups.mock.settledResults.length === 2);
  // The colleague changes the name, which this user changes too, and adds a manager, which this
  // user leaves alone.
  const changed = { name: '门店', managerUserIds: [...managerUserIds, 'user-4'] };
  await meanwhile(
    () =>
      collaborationApi.updateGroup('group-stores', { visibilityMode, autoAssignDepartmentTasks, memberUserIds, departmentIds, ...changed }),
    colleague,
  );
  await field('分组名称').fill('门店周报');
  await button('保存设置').click();
  // Only the name was changed by both, so the user has to choose between the two values. The added
  // manager needs no choice and must survive the save.
  await page.getByRole('radio', { name: '我的：门店周报' }).click();
  await button('保存').click();
  await see('分组设置已更新');
  expect(await findGroup()).toMatchObject({ ...changed, name: '门店周报' });
});
