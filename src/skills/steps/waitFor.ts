import { clamp } from '../../../common/clamp';
import { matchesCondition, NoPageError } from '../conditions';
import { entryOf } from './entry';
import type { StepHandler } from './handler';

/** Waits until a condition holds. */
export const waitFor: StepHandler = async (step, run) => {
  const timeoutMs = clamp(Number(step.timeoutMs ?? step.waitForMs) || 15_000, 100, 300_000);
  const pollIntervalMs = clamp(Number(step.pollIntervalMs) || 200, 50, 5000);
  run.progress({ stage: 'waiting-condition', stepId: step.id, action: step.action, timeoutMs, pollIntervalMs });
  const startedAt = Date.now();
  while (Date.now() <= startedAt + timeoutMs) {
    await run.gate();
    if (await holdsNow(step, run)) return entryOf(step)({ ok: true, waitedMs: Date.now() - startedAt });
    await run.waitDuration(pollIntervalMs);
  }
  return entryOf(step)({ ok: false, error: `等待条件超时（${timeoutMs}ms）` });
};

/** A page that isn't there yet may still come. */
const holdsNow = (...given: Parameters<typeof matchesCondition>) =>
  matchesCondition(...given).catch(error => {
    if (error instanceof NoPageError) return false;
    throw error;
  });
