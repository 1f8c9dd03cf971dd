/*
 * Condenses the values that a run has collected into a bounded object. Datasets share one
 * character budget in their order, so early ones can use it up. The counts still cover everything,
 * and `truncated` selects which note the reader gets.
 */
import type { CollectedDataset } from './collectionState';

const defaultBudget = 3600;
const maxSamples = 20;
const maxSampleLength = 1200;
const sensitiveKey =
  /^(authorization|proxy-authorization|cookie|set-cookie|password|passwd|pwd|secret|token|access_token|refresh_token|session|sessionid|api[_-]?key)$/i;

interface CollectionPreview {
  totalValues: number;
  datasets: { stepId: string; intent: string; format: string; count: number; samples: string[] }[];
  truncated: boolean;
  note: string;
}

function stringifyCollectedPreviewValue(value: unknown): string {
  if (typeof value === 'string') return value;
  // `JSON.stringify` returns undefined for undefined and for functions, hence the fallback to
  // `String`.
  return JSON.stringify(value, (key, field) => (sensitiveKey.test(key) ? '[已隐藏敏感字段]' : field)) ?? String(value);
}

/** A small sample of everything collected, for the assistant that reports on the run; null when there is nothing. */
export function buildCollectedDataPreview(collected: Iterable<CollectedDataset>, maxChars = defaultBudget): CollectionPreview | null {
  const all = [...collected];
  if (all.length === 0) return null;
  let budget = Math.max(500, maxChars);
  let truncated = false;
  const datasets: CollectionPreview['datasets'] = [];
  for (const { values, ...about } of all) {
    // Reached when earlier datasets have used up the budget: this one and the rest are left out of
    // `datasets`, though `totalValues` counts them.
    if (budget <= 0) {
      truncated = true;
      break;
    }
    const samples: string[] = [];
    for (const value of values) {
      // With the default budget, four strings of 2000 characters give three samples of 1200; the
      // budget is then 0 and the fourth is dropped.
      if (budget <= 0 || samples.length === maxSamples) break;
      const text = stringifyCollectedPreviewValue(value);
      const sample = text.slice(0, Math.min(maxSampleLength, budget));
      truncated ||= sample.length < text.length;
      budget -= sample.length;
      samples.push(sample);
    }
    truncated ||= samples.length < values.length;
    datasets.push({ ...about, count: values.length, samples });
  }
  return {
    totalValues: all.reduce((sum, { values }) => sum + values.length, 0),
    datasets,
    truncated,
    note: truncated
      ? '这里只提供有限预览；完整数据可从本轮服务端运行记录继续读取，本地结果文件只用于交付用户。'
      : '本轮采集数据已完整附带，可直接总结。',
  };
}
