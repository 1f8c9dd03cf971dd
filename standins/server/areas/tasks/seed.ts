/*
 * Builds the example tasks and their past runs, all for one member of the first seeded team. Times
 * are worked out from the current clock when `seedTasks` and `seedRuns` are called, so the history
 * looks recent whenever that is. Both use the same task ids and titles, which is what ties the
 * runs to their tasks. The one-time task and its run also point to the chat conversation seeded
 * elsewhere.
 */
import type { Schedule } from '../../../../common/api/tasks';
import { teamSeeds } from '../../companySeed';
import { launchConversation } from '../chat/seed';
import type { StoredRun, StoredTask } from './runner';
import { nextRunAt } from './schedule';

const hourMs = 3_600_000;
const weekMs = 7 * 24 * hourMs;
const owner = { userId: 'user-1', teamId: teamSeeds[0].id };
const mondayMorning: Schedule = { scheduleType: 'weekly', weekday: 1, timeOfDay: '08:30' };
const weeklySales = { id: 'task-weekly-sales', title: '每周销售回顾' };
const launchPlan = { id: 'task-launch-plan', title: '桂花乌龙上市节奏' };
const launchTime = () => Date.now() - launchConversation.hoursAgo * hourMs;

/**
 * Numbers the advice from 1, as a Markdown list under the heading.
 */
const salesReview = (change: string, advice: string[]) =>
  `上周两家门店和线上旗舰店的销售额合计${change}。\n\n**改进建议**\n\n${advice.map((line, index) => `${index + 1}. ${line}`).join('\n')}`;

/** Newest first. */
const weeklyResults: Pick<StoredRun, 'status' | 'summary'>[] = [
  {
    status: 'success',
    summary: salesReview('比前一周增长 8%，主要来自直播间的礼盒', [
      '为直播间单独预留礼盒库存',
      '滨江店工作日下午增加试饮',
      '向近 60 天未复购的会员发券',
    ]),
  },
  { status: 'failed', summary: 'AI 服务暂时不可用，请稍后重试' },
  {
    status: 'success',
    summary: salesReview('与前一周持平，西湖店周末客流回升', [
      '白桃冷泡茶临近效期，安排组合促销',
      '西湖店周末增加一名茶艺师',
      '补拍明前龙井的详情页图片',
    ]),
  },
];

/**
 * Covers three states: active, paused and completed. The paused task has no `nextRunAt`; it gets
 * one when it is resumed. Its day 31 means the last day in shorter months, such as 30 April.
 */
export const seedTasks = (): StoredTask[] => [
  {
    ...owner,
    ...weeklySales,
    ...mondayMorning,
    description: '周会之前准备好门店与线上的要点',
    prompt: '总结上周两家门店和线上旗舰店的销售情况，并给出三条改进建议',
    status: 'active',
    // At least a day ahead, so that a fresh server starts no run by itself.
    nextRunAt: nextRunAt(mondayMorning, Date.now() + 24 * hourMs),
  },
  {
    ...owner,
    id: 'task-month-end',
    title: '月末盘点提醒',
    description: '列出总仓和两家门店的盘点事项',
    prompt: '今天是月末，请列出总仓和两家门店的盘点事项，并提醒我关注临期商品',
    scheduleType: 'monthly',
    dayOfMonth: 31,
    timeOfDay: '16:00',
    status: 'paused',
  },
  {
    ...owner,
    ...launchPlan,
    prompt: launchConversation.question,
    scheduleType: 'once',
    runAt: new Date(launchTime()).toISOString(),
    sessionId: launchConversation.id,
    status: 'completed',
  },
];

/** The past runs of the seeded tasks, newest first. */
export function seedRuns(): StoredRun[] {
  // The start time is part of the id, so runs of one task a week apart stay distinct. Each run is
  // shown as having taken a minute.
  const runOf = (task: { id: string; title: string }, startedAt: number) => ({
    ...owner,
    id: `${task.id}-run-${startedAt}`,
    taskId: task.id,
    taskTitle: task.title,
    triggerType: 'schedule' as const,
    createdAt: new Date(startedAt).toISOString(),
    finishedAt: new Date(startedAt + 60_000).toISOString(),
  });
  // The latest Monday 08:30 that is at least an hour old, so the seeded run has already finished.
  // On Monday at 09:00 the search begins last Monday at 08:00 and finds last Monday 08:30; at
  // 10:00 it begins last Monday at 09:00 and finds today's 08:30.
  const lastMonday = Date.parse(nextRunAt(mondayMorning, Date.now() - weekMs - hourMs)!);
  const runs: StoredRun[] = [
    { ...runOf(launchPlan, launchTime()), status: 'success', summary: launchConversation.answer, sessionId: launchConversation.id },
    ...weeklyResults.map((result, weeksAgo) => ({ ...runOf(weeklySales, lastMonday - weeksAgo * weekMs), ...result })),
  ];
  // Code that looks up the last run relies on newest first, and the launch run was put in front
  // whatever its age. ISO strings in UTC sort as text in the order of time.
  return runs.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
}
