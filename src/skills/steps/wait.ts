/*
 * Pauses a run for a fixed or random time and reports progress before and after. Bounds that make
 * no sense are refused before any waiting starts.
 */
import { entryOf } from './entry';
import type { StepHandler } from './handler';

const maxDurationMs = 86_400_000;
/**
 * Missing values and text become 0. Rounding goes down, so -0.5 becomes -1 and is refused below.
 */
const whole = (value: unknown) => Math.floor(Number(value) || 0);

/** Waits for a fixed time, or a random time between two bounds. */
export const wait: StepHandler = async (step, run) => {
  const mode = step.mode === 'random' ? 'random' : 'fixed';
  const [minMs, maxMs] = [whole(step.minMs), whole(step.maxMs)];
  const [min, max] = mode === 'random' ? [minMs, maxMs] : [whole(step.durationMs), whole(step.durationMs)];
  if (min < 0 || max < min || max > maxDurationMs) {
    return entryOf(step)({ ok: false, error: '等待时间配置无效，请检查固定时长或随机范围' });
  }
  // Both bounds are included: 100 to 300 adds 0 to 200. In fixed mode the bounds are equal, so
  // nothing is added.
  const durationMs = min + Math.floor(Math.random() * (max - min + 1));
  const details = { stepId: step.id, action: step.action, mode, durationMs };
  run.progress({ stage: 'waiting', ...details, minMs, maxMs });
  await run.waitDuration(durationMs);
  run.progress({ stage: 'waiting-done', ...details });
  return entryOf(step)({ ok: true, mode, durationMs });
};
