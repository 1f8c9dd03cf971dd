/*
 * Turns task codes, times, recurrence rules and progress into the Chinese texts shown to users.
 * The code tables supply labels, the time formatters cut pieces out of one Beijing-time value, and
 * `flattened` reduces Markdown to a single line for the texts derived from an update.
 */
import type { CollaborationTask, TaskPriority, TaskRecurrenceRule, TaskType } from '../../api';
import { codeTable, toBeijingValue } from '../../kit';

export const taskPriorities = codeTable<TaskPriority>({
  urgent: ['紧急', 'danger'],
  high: ['高', 'warning'],
  normal: ['普通', 'info'],
  low: ['低', 'muted'],
});
export const taskTypes = codeTable<TaskType>({ fixed_time: ['定时任务'], recurring: ['循环任务'], long_term: ['长期任务'] });
export const taskStatuses = codeTable({ todo: ['进行中'], done: ['已完成'] });
export const taskVisibilities = codeTable({ enterprise: ['团队全员'], participants: ['仅任务参与人'] });
export const recurrenceFrequencies = codeTable({ daily: ['每天'], weekly: ['每周'], monthly: ['每月'] });

/** Parts of "2024/05/01 09:30" in Beijing time; an invalid time is returned unchanged. */
const timeText = (from: number, to: number) => (time: string | null | undefined) =>
  time ? toBeijingValue(time, 'datetime').slice(from, to).replaceAll('-', '/') || time : '未设置';
/**
 * The offsets count characters of a year-first value: 0 to 16 is the date with hours and minutes,
 * 0 to 10 the date alone, and 5 to 16 drops the year, as in "05/01 09:30".
 */
export const formatTaskTime = timeText(0, 16);
export const formatTaskDay = timeText(0, 10);
export const formatShortTaskTime = timeText(5, 16);

export const describeRecurrence = ({ freq }: TaskRecurrenceRule) => `${recurrenceFrequencies.label(freq)}重复`;

/**
 * A rule without a time is filtered to the frequency alone, so no separator is left dangling; with
 * one it reads "每天重复 · 07:15".
 */
export const recurrenceText = (rule: TaskRecurrenceRule | null) =>
  rule ? [describeRecurrence(rule), rule.time].filter(Boolean).join(' · ') : '未设置循环规则';

export function scheduleText({ taskType, dueAt, recurrenceRule }: CollaborationTask): string {
  if (taskType === 'recurring') return recurrenceText(recurrenceRule);
  return taskType === 'long_term' ? '长期推进' : `截止 ${formatTaskTime(dueAt)}`;
}

/**
 * Group 1 is the "!" of an image and group 2 the text, where a backslash escape such as `\]` does
 * not end it. The angle-bracket form is tried first because its target may contain ")".
 */
const markdownReference = /(!?)\[((?:\\.|[^\]\\])*)\]\((?:<[^>]+>|[^)]+)\)/g;

/** Flattens Markdown to one line, with each image and link replaced by the result of `replace`. */
function flattened(content: string, replace: (isImage: boolean) => string): string {
  // A reference with neither "!" nor text, such as `[](x)`, stays as typed. Whitespace is
  // collapsed last, so it also covers the gaps that replacements leave.
  return content
    .replace(markdownReference, (whole, mark, text) => (mark || text ? replace(mark === '!') : whole))
    .replace(/\s+/g, ' ')
    .trim();
}

/**
 * A space instead of nothing keeps the words around an attachment apart: `a![x](u)b` becomes "a
 * b".
 */
export const textWithoutAttachments = (content: string) => flattened(content, () => ' ');

export function latestProgressSummary({ latestProgress }: Pick<CollaborationTask, 'latestProgress'>): string {
  if (!latestProgress) return '';
  const markOf = (isImage: boolean) => (isImage ? '[图片]' : '[附件]');
  // Lists each kind once at most, images first, whatever the order or number of the attachments.
  // It is needed only when the content itself flattens to nothing.
  const kinds = [true, false].filter(isImage => latestProgress.attachments.some(({ kind }) => (kind === 'image') === isImage));
  return flattened(latestProgress.content, markOf) || kinds.map(markOf).join(' ') || '暂无任务进展';
}
