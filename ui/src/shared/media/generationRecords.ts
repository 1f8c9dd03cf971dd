/*
 * Reads picture addresses, counts and display texts out of image records and tasks. A task carries
 * its pictures either as items with their own status or as a plain list of addresses, and the
 * readers turn to the items first.
 */
import type { GenerationTaskStatus, ImageGenerationRecord, ImageGenerationTask } from '../../../../common/api/creation';

type TaskResults = Pick<ImageGenerationTask, 'status' | 'taskItems' | 'resultImages'>;

/** The page size of the image records, and how many pictures one album page aims at. */
export const imageRecordPageSize = 36;

export const generationStatusLabels: Record<GenerationTaskStatus, string> = {
  pending: '排队中',
  running: '生成中',
  completed: '已完成',
  failed: '失败',
};

/** One entry for each picture of a task, finished or not. */
export function imageTaskResults({
  status,
  taskItems,
  resultImages = [],
}: TaskResults): { url: string; status: GenerationTaskStatus; itemId?: string }[] {
  // The plain list has no status for a single picture, so each takes the task's. An item without a
  // picture stays in, with an empty address.
  if (!taskItems?.length) return resultImages.map(url => ({ url, status }));
  return taskItems.map(item => ({ url: item.resultImageUrl ?? '', status: item.status, itemId: item.id }));
}

/**
 * Items without an address drop out. The plain list serves where `taskItems` is missing; an empty
 * array gives no addresses.
 */
export const taskResultImageUrls = (task: TaskResults | undefined): string[] =>
  task?.taskItems?.flatMap(item => item.resultImageUrl || []) ?? task?.resultImages ?? [];

/**
 * Skips items that are not completed, even if they have an address.
 */
export const firstResultImageUrl = (task: TaskResults | undefined): string =>
  task?.taskItems?.find(item => item.status === 'completed' && item.resultImageUrl)?.resultImageUrl ?? task?.resultImages?.[0] ?? '';

export const latestRecordTask = (record: ImageGenerationRecord) => record.latestTask ?? record.tasks?.at(-1);

/**
 * The latest task counts only for a record without a list of tasks; a record with neither adds
 * nothing.
 */
export const countRecordImages = (records: ImageGenerationRecord[]) =>
  records.flatMap(record => (record.tasks?.length ? record.tasks : [record.latestTask])).flatMap(taskResultImageUrls).length;

/** "16:9" for "1920x1080"; an empty string for a size of another form. */
export function aspectRatioFromSize(size: string | undefined): string {
  const [, width, height] = (/^(\d+)x(\d+)$/i.exec(size ?? '') ?? []).map(Number);
  if (width === undefined) return '';
  // For 1920x1080 this is 120. For 0x0 it would be 0, and dividing by 1 instead avoids NaN.
  const divisor = greatestCommonDivisor(width, height) || 1;
  return `${width / divisor}:${height / divisor}`;
}

/**
 * Euclid's method: 1920 and 1080 lead to 1080 and 840, then 840 and 240, 240 and 120, and 120 and
 * 0.
 */
const greatestCommonDivisor = (one: number, other: number): number => (other === 0 ? one : greatestCommonDivisor(other, one % other));

export function formatShortDateTime(value: string | number | undefined | null): string {
  return value ? new Date(value).toLocaleString('zh-CN', { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' }) : '-';
}
