/*
 * Builds the groups and tasks that the collaboration area starts with. Dates are offsets in days
 * passed to `beijingMoment`, and people are looked up by name in the company seed. The helpers
 * `task` and `update` fill in the fields that entries share, and `seedTasks` combines them with
 * files it stores through the kit. Ids are fixed strings, since entries refer to one another by
 * them.
 */
import type { TaskAttachment, TaskUpdate } from '../../../../common/api/collaboration';
import { beijingMoment } from '../../beijingDay';
import { departmentSeeds, staffSeeds } from '../../companySeed';
import type { ServerKit } from '../../kit';
import { makeDocx, storeFile } from '../../storage';
import type { StoredGroup, StoredTask } from './board';
import { newTaskFields } from './taskFields';

/**
 * The name must match an entry of `staffSeeds` exactly: one that is not found yields the id
 * `user-undefined` and no error.
 */
const userOf = (name: string) => `user-${staffSeeds.find(person => person.name === name)?.number}`;

export function seedGroups(): StoredGroup[] {
  const open = {
    visibilityMode: 'enterprise' as const,
    memberUserIds: [],
    departmentIds: [],
    managerUserIds: [],
    autoAssignDepartmentTasks: false,
  };
  // The spread is shallow, so the groups built in one call hold the same empty arrays from `open`.
  // Replace such an array, as the first group below does, and do not push to it.
  const group = (id: string, name: string, sortOrder: number) => ({
    ...open,
    id,
    name,
    sortOrder,
    color: '#F56616',
    createdByUserId: userOf('林晓'),
  });
  const stores = departmentSeeds.filter(({ name }) => name === '门店管理部').map(({ id }) => id);
  // The first group overrides the open defaults. Its department ids together with
  // `autoAssignDepartmentTasks` make `settle` add the group when a task is given to someone in
  // that department.
  return [
    {
      ...group('group-stores', '门店运营', 2),
      visibilityMode: 'restricted',
      departmentIds: stores,
      managerUserIds: [userOf('马小军')],
      autoAssignDepartmentTasks: true,
    },
    group('group-brand', '品牌日常', 1),
    group('group-launch', '新品上市', 0),
  ];
}

/**
 * Values in `more` are spread last and win over those computed here. The creation log entry is not
 * adjusted to them: it records the title alone.
 */
function task(id: string, title: string, assignee: string, dueInDays: number, more: Partial<StoredTask> = {}): StoredTask {
  // Keeps the creation before the due date, also for overdue tasks. Due in 18 days gives min(18,
  // 0) - 8 = -8, and due 3 days ago gives -3 - 8 = -11.
  const createdAt = beijingMoment(Math.min(dueInDays, 0) - 8, '09:30');
  const createdByUserId = userOf('林晓');
  return {
    ...newTaskFields(),
    id: `task-${id}`,
    title,
    assigneeUserId: userOf(assignee),
    startAt: createdAt,
    dueAt: beijingMoment(dueInDays, '18:00'),
    createdAt,
    createdByUserId,
    deleted: false,
    favoriteUserIds: [],
    updates: [],
    changeLogs: [
      {
        id: `log-${id}`,
        operatorUserId: createdByUserId,
        changeType: 'created',
        createdAt,
        changes: [{ field: 'title', oldValue: null, newValue: title }],
      },
    ],
    ...more,
  };
}

function update(
  name: string,
  daysAgo: number,
  text: string,
  files: TaskAttachment[] = [],
  updateType: TaskUpdate['updateType'] = 'progress',
): Required<TaskUpdate> {
  // Files appear twice: as links in the text, separated by blank lines, and in `attachments`,
  // which is the part that the artifacts list reads.
  const content = [text, ...files.map(file => `[${file.name}](<${file.url}>)`)].join('\n\n');
  // The id is made of the author and the day, so one person can have just one seeded update per
  // day. A second would share its id, and `findUpdate` returns the first match.
  return {
    id: `update-${userOf(name)}-${daysAgo}`,
    userId: userOf(name),
    content,
    attachments: files,
    updateType,
    createdAt: beijingMoment(-daysAgo, '16:20'),
    feedbacks: [],
  };
}

export function seedTasks(kit: ServerKit): StoredTask[] {
  function document(name: string, ...paragraphs: string[]): TaskAttachment[] {
    const { url, size } = storeFile(kit, name, makeDocx(paragraphs));
    return [{ name, url, size, kind: 'file' }];
  }
  // The two visibility fields must agree, since `mergeTaskFields` derives `isConfidential` from
  // `visibilityMode`. Tasks that set neither keep the confidential default.
  const launch = { groupIds: ['group-launch'], visibilityMode: 'enterprise' as const, isConfidential: false };
  // The parent id has to equal the one that `task('launch', …)` produces with its `task-` prefix.
  const part = { ...launch, parentTaskId: 'task-launch' };
  // Clears the dates that `task` computes, because recurring and long-term tasks carry none;
  // `scheduleOf` keeps the same rule for requests.
  const undated = { startAt: null, dueAt: null };
  const plan = update(
    '周远',
    1,
    '上市节奏已与门店和电商对齐，方案见附件。',
    document('桂花乌龙上市方案.docx', '桂花乌龙上市方案', '第一周门店试饮，第二周线上首发。'),
  );
  // Feedback is added in order of time, at 17:05 after the update's 16:20 on the same day.
  plan.feedbacks.push({
    id: 'feedback-1',
    userId: userOf('林晓'),
    content: '方案可行，注意首批备货量。',
    createdAt: beijingMoment(-1, '17:05'),
  });
  // Updates within a task are listed newest first, as `post` would have left them: for the launch,
  // the one from 1 day ago precedes the one from 4 days ago.
  return [
    task('launch', '桂花乌龙新品上市', '周远', 18, {
      ...launch,
      priority: 'high',
      description: '目标：首月销量 **8000 盒**。\n包装、配方与线上详情页须在上市前一周完成。\n门店同步安排试饮。\n每周五同步一次进展。',
      collaboratorUserIds: ['许文博', '唐心怡'].map(userOf),
      updates: [plan, update('许文博', 4, '配方已定版，等待中试结果。')],
    }),
    task('packaging', '完成礼盒包装设计', '叶知秋', 4, { ...part, updates: [update('叶知秋', 2, '第二版打样已寄出，周四可以确认。')] }),
    task('page', '制作天猫详情页', '陈思雨', 9, part),
    task('recipe', '确定配方与口味测试', '顾清扬', -3, {
      ...part,
      status: 'done',
      updates: [
        update(
          '顾清扬',
          3,
          '三轮盲测通过，采用 B 配方。',
          document('口味测试报告.docx', '口味测试报告', 'B 配方得分最高。'),
          'completion_summary',
        ),
      ],
    }),
    task('lease', '西湖店续租谈判', '马小军', -2, {
      priority: 'urgent',
      groupIds: ['group-stores'],
      updates: [update('马小军', 5, '业主提出上涨 8%，正在争取维持原价。')],
    }),
    task('budget', '编制下一年度预算', '谢慧敏', 12, { priority: 'high', viewerUserIds: [userOf('周远')] }),
    task('report', '提交电商运营周报', '唐心怡', 0, {
      ...undated,
      taskType: 'recurring',
      recurrenceRule: { freq: 'weekly', interval: 1, time: '17:00' },
    }),
    task('stories', '持续更新品牌故事内容', '宋雨桐', 0, {
      ...launch,
      ...undated,
      groupIds: ['group-brand'],
      taskType: 'long_term',
      priority: 'low',
    }),
  ];
}
