/*
 * Checks the collaboration calls from the client's side, with several signed-in members acting on
 * the same server. Each test opens its own server through `openTeam`, then compares what different
 * members see or may do. Member names, `user-…` ids and the groups and tasks not created here must
 * exist in the server's initial data, so changing that data can break the expectations.
 */
import { expect, test } from 'vitest';
import { openServer } from '../../../../tests/support/server';

/**
 * The order of the dates matters: the change log test sends a due date in 2029 and expects a
 * refusal because it precedes this start.
 */
const schedule = { startAt: '2030-01-01T09:00:00+08:00', dueAt: '2030-01-08T09:00:00+08:00' };
const [chen, fang, yuan] = ['user-15', 'user-16', 'user-28'];

async function openTeam() {
  const server = await openServer();
  const as = (name: string) => server.signedIn(name).collaboration;
  // Turns any failure into false, so it shows that a task cannot be opened but not why.
  const sees = (name: string, id: string) =>
    as(name)
      .get(id)
      .then(
        () => true,
        () => false,
      );
  return { as, sees };
}

test('a confidential task is visible only to its participants, and viewers can only comment', async () => {
  const { as, sees } = await openTeam();
  const fields = { ...schedule, title: '调薪方案', assigneeUserId: chen, collaboratorUserIds: [fang], viewerUserIds: [yuan] };
  const { task } = await as('唐心怡').create(fields);
  expect([await sees('袁梦', task.id), await sees('高翔', task.id), await sees('林晓', task.id)]).toEqual([true, false, false]);
  // Hiding must hold for search and share links too, not just for opening the task by id.
  expect((await as('高翔').list({ keyword: '调薪' })).tasks).toEqual([]);
  await expect(as('高翔').shareLink(task.id)).rejects.toThrow('无权查看');

  const progress = { content: '已起草', attachments: [], updateType: 'progress' as const };
  // A viewer is not among the participants, so both progress and a status change are refused.
  await expect(as('袁梦').createUpdate(task.id, progress)).rejects.toThrow('没有权限');
  await expect(as('袁梦').update(task.id, { status: 'done' })).rejects.toThrow('没有权限');
  // A collaborator may change the status, but the title needs the right to edit, and one such
  // field is enough to refuse the whole change.
  await expect(as('方佳宁').update(task.id, { status: 'done', title: '改名' })).rejects.toThrow('没有权限');
  // The assignee may edit the task but not delete it, which is left to its creator and managers.
  await expect(as('陈思雨').deleted(task.id, true)).rejects.toThrow('没有权限');
  const { update } = await as('方佳宁').createUpdate(task.id, progress);
  const { feedback } = await as('袁梦').createUpdateFeedback(task.id, update.id, '收到');
  // Another participant may not delete the viewer's comment, while the task's creator may, as the
  // next line shows.
  await expect(as('方佳宁').deleteUpdateFeedback(task.id, update.id, feedback.id)).rejects.toThrow('只能删除自己的评论');
  await as('唐心怡').deleteUpdateFeedback(task.id, update.id, feedback.id);
  expect((await as('陈思雨').updates(task.id)).updates).toMatchObject([{ content: '已起草', feedbacks: [] }]);
});

test('a group’s audience applies to its tasks, it collects its departments’ tasks, and deleting it keeps the tasks', async () => {
  const { as, sees } = await openTeam();
  // Sends no group, so the expected one must come from the assignee's department.
  const { task } = await as('周远').create({ ...schedule, title: '滨江店巡检', assigneeUserId: 'user-22' });
  expect(task.groupIds).toEqual(['group-stores']);
  expect([await sees('黄丽娟', task.id), await sees('袁梦', task.id)]).toEqual([true, false]);
  await expect(as('袁梦').create({ ...schedule, title: '混入', groupIds: ['group-stores'] })).rejects.toThrow('无权使用');
  await expect(as('马小军').deleteGroup('group-stores')).rejects.toThrow('没有权限');

  // Names only two groups; the third must follow them in this member's list, and the other
  // member's list must not change.
  await as('黄丽娟').reorderGroups(['group-stores', 'group-launch']);
  const names = async (name: string) => (await as(name).groups()).groups.map(group => group.name);
  expect([await names('黄丽娟'), await names('袁梦')]).toEqual([
    ['门店运营', '新品上市', '品牌日常'],
    ['新品上市', '品牌日常'],
  ]);
  await as('林晓').deleteGroup('group-stores');
  // The task survives without a group, and the member who saw it only through that group loses
  // sight of it.
  expect([(await as('梁宇').get(task.id)).task.groupIds, await sees('黄丽娟', task.id)]).toEqual([[], false]);
});

test('lists and counts agree, and a sub-task is listed at the root when its parent is not listed', async () => {
  const { as } = await openTeam();
  const owner = as('林晓');
  const roots = async (api: typeof owner, query = {}) => (await api.list({ ...query, parentTaskId: 'root' })).tasks.map(task => task.id);
  // Each filter must give the same numbers through `counts` as through the length of the matching
  // lists.
  for (const filter of [{}, { statusScope: 'active' }, { statusScope: 'overdue' }, { keyword: '陈思雨' }] as const) {
    const size = async (query: object) => (await owner.list({ ...filter, ...query })).tasks.length;
    const { counts } = await owner.counts(filter);
    const listed = [
      await size({}),
      await size({ view: 'mine' }),
      await size({ groupId: 'group-launch' }),
      await size({ parentTaskId: 'task-launch' }),
    ];
    // A group or parent without matching tasks may be absent from the counts, which stands for 0.
    expect([counts.all, counts.mine, counts.groups['group-launch'] ?? 0, counts.children['task-launch'] ?? 0]).toEqual(listed);
  }
  expect(await roots(owner, { statusScope: 'overdue' })).toEqual(['task-lease']);
  // This sub-task's parent is not in the member's own view, so it moves up to the root instead of
  // disappearing.
  expect(await roots(as('陈思雨'), { view: 'mine' })).toEqual(['task-page']);
  expect((await as('周远').list({ view: 'mine', parentTaskId: 'task-launch' })).tasks).toHaveLength(3);
  await owner.deleted('task-launch', true);
  // Deleting the parent leaves its sub-tasks in place, and they are now listed at the root.
  expect(await roots(owner, { groupId: 'group-launch' })).toEqual(['task-packaging', 'task-page', 'task-recipe']);
  expect((await owner.artifacts()).artifacts.map(artifact => artifact.taskTitle)).toEqual(['确定配方与口味测试']);
});

test('the change log holds what really changed, once, and the people concerned get a notice', async () => {
  const { as } = await openTeam();
  const owner = as('林晓');
  const { task } = await owner.create({ ...schedule, title: '盘点' });
  await expect(owner.update(task.id, { dueAt: '2029-01-01T09:00:00+08:00' })).rejects.toThrow('不能早于开始时间');
  // Sends the whole task twice. Only the assignee differs the first time and nothing the second,
  // so the log below must hold a single `updated` entry with one change.
  for (let attempt = 0; attempt < 2; attempt++) await owner.update(task.id, { ...task, ...schedule, assigneeUserId: chen });
  await as('陈思雨').update(task.id, { status: 'done' });
  // Newest first; the array must match in length, so an additional entry would fail the test.
  expect((await owner.changeLogs(task.id)).changeLogs).toMatchObject([
    { changeType: 'status_changed', operatorUserId: chen, changes: [{ field: 'status', oldValue: 'todo', newValue: 'done' }] },
    { changeType: 'updated', changes: [{ field: 'assigneeUserId', oldValue: null, newValue: chen }] },
    { changeType: 'created' },
  ]);
  const noticesOf = async (name: string) => (await as(name).notifications()).notifications.filter(notice => notice.targetId === task.id);
  // Members get no notice of their own actions, and the repeated assignment must not produce a
  // second one.
  expect([await noticesOf('陈思雨'), await noticesOf('林晓')]).toMatchObject([
    [{ title: '林晓给你分配了任务' }],
    [{ title: '陈思雨完成了任务' }],
  ]);
  // The assignee may edit the task, but its history is open only to the creator and managers.
  await expect(as('陈思雨').changeLogs(task.id)).rejects.toThrow('没有权限');
});
