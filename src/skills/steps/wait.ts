import { entryOf } from './entry';
import type { StepHandler } from './handler';

const longestMs = 86_400_000;
const whole = (value: unknown) => Math.floor(Number(value) || 0);

/** Waits for a fixed time, or a random time between two bounds. */
export const wait: StepHandler = async (step, run) => {
  const mode = step.mode === 'random' ? 'random' : 'fixed';
  const [minMs, maxMs] = [whole(step.minMs), whole(step.maxMs)];
  const [least, most] = mode === 'random' ? [minMs, maxMs] : [whole(step.durationMs), whole(step.durationMs)];
  if (least < 0 || most < least || most > longestMs) {
    return entryOf(step)({ ok: false, error: '等待时间配置无效，请检查固定时长或随机范围' });
  }
  const durationMs = least + Math.floor(Math.random() * (most - least + 1));
  const details = { stepId: step.id, action: step.action, mode, durationMs };
  run.progress({ stage: 'waiting', ...details, minMs, maxMs });
  await run.waitDuration(durationMs);
  run.progress({ stage: 'waiting-done', ...details });
  return entryOf(step)({ ok: true, mode, durationMs });
};
