/*
 * Checks the request made from the form and the first problem that the form reports.
 */
import { expect, test } from 'vitest';
import { problemsOf, type TaskForm, toForm, toPayload } from './taskForm';

/**
 * The blanks around the title let the payload test prove trimming; the 09:00 times come from
 * `toForm`.
 */
const form = (change: Partial<TaskForm>): TaskForm => ({
  ...toForm(),
  title: ' 周报 ',
  prompt: '写周报',
  runDate: '2025-03-05',
  ...change,
});

// 09:00 in Beijing is 01:00 UTC. An empty time counts as midnight, which is 16:00 UTC on the day
// before.
test.each<[Partial<TaskForm>, object]>([
  [{ scheduleType: 'once' }, { runAt: '2025-03-05T01:00:00.000Z' }],
  [{ scheduleType: 'once', runTime: '' }, { runAt: '2025-03-04T16:00:00.000Z' }],
  [
    { scheduleType: 'weekly', weekday: '0' },
    { timeOfDay: '09:00', weekday: 0 },
  ],
  [
    { scheduleType: 'monthly', dayOfMonth: '31' },
    { timeOfDay: '09:00', dayOfMonth: 31 },
  ],
])('%j is sent with its own fields only, in Beijing time', (change, schedule) => {
  // The strict comparison also fails on extra keys that are undefined.
  expect(toPayload(form(change))).toStrictEqual({ title: '周报', prompt: '写周报', scheduleType: change.scheduleType, ...schedule });
});

test.each<[Partial<TaskForm>, string | undefined]>([
  [{ title: ' ', prompt: '' }, '请填写任务标题'],
  [{ runDate: '' }, '请选择执行日期'],
  [{ runDate: '2025-02-30' }, '执行时间无效'],
  [{ runTime: '09:00:00' }, '执行时间需晚于当前时间'],
  [{ runTime: '09:01:00' }, undefined],
])('a one-time task with %j: %s', (change, problem) => {
  // "Now" is 09:00 in Beijing, so 09:00 is refused and 09:01 passes.
  const problems = problemsOf(form({ scheduleType: 'once', ...change }), Date.parse('2025-03-05T01:00:00Z'));
  expect(problems.find(entry => entry !== false)?.[1]).toBe(problem);
});
