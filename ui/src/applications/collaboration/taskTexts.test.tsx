/*
 * Checks the Chinese texts shown for progress and change-log values, and the round trip of a task
 * through the editor's form.
 */
import { expect, test } from 'vitest';
import type { TaskAttachment } from '../../api';
import { formatChangeLogValue } from './detail/changeLogTexts';
import { toTaskFields, toTaskForm } from './editor/taskForm';
import { latestProgressSummary } from './taskTexts';

const file = (kind: TaskAttachment['kind']) => ({ kind, name: '', url: '', size: 0 });

// The first case has escaped brackets in the image text and a parenthesis inside an
// angle-bracketed target. In the second the file is listed first, yet the image mark leads.
test.each([
  ['前 ![图\\[1\\]](a.png)\n\n后  [表](<a (1).xlsx>)', [], '前 [图片] 后 [附件]'],
  ['', [file('file'), file('image')], '[图片] [附件]'],
  [' ', [], '暂无任务进展'],
])('the progress %j is summarised', (content, attachments, summary) => {
  expect(latestProgressSummary({ latestProgress: { content, attachments, userId: '', createdAt: '' } })).toBe(summary);
});

// The id 7 is a number here while the map's key is the string "7", and it still finds the name.
// 16:30 UTC is 00:30 of the next day in Beijing, and an unparsable time is shown as it is.
test.each([
  ['collaboratorUserIds', [], '无'],
  ['collaboratorUserIds', [7, 'gone'], '林晓、未知成员'],
  ['groupIds', ['gone'], '未知分组'],
  ['assigneeUserId', null, '未设置'],
  ['dueAt', '2024-04-30T16:30:00Z', '2024/05/01 00:30'],
  ['dueAt', '下周', '下周'],
  ['deleted', false, '正常'],
])('in the change log, %s %j reads %s', (field, value, text) => {
  const people = new Map([['7', { userId: '7', displayName: '林晓', avatarUrl: '', departmentIds: [] }]]);
  expect(formatChangeLogValue({ field }, value, people, [], [])).toBe(text);
});

// The start loses its 40 seconds, and the due time falls exactly seven days later.
test('a new task runs for a week in Beijing time, and a recurring one keeps its time through the editor', () => {
  expect(toTaskFields(toTaskForm({}, ['g'], Date.parse('2024-04-30T16:30:40Z')))).toMatchObject({
    startAt: '2024-05-01T00:30:00+08:00',
    dueAt: '2024-05-08T00:30:00+08:00',
    groupIds: ['g'],
    isConfidential: true,
    recurrenceRule: null,
  });
  const recurrenceRule = { freq: 'daily', interval: 1, time: '07:15', until: '2024-06-01T07:15:00+08:00' } as const;
  expect(toTaskFields(toTaskForm({ id: 't', taskType: 'recurring', recurrenceRule }, []))).toMatchObject({ recurrenceRule, dueAt: null });
});
