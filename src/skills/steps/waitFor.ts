/*
 * Polls a condition until it holds or the time is up, and reports how long that took or that it
 * timed out.
 */
import { clamp } from '../../../common/clamp';
import { matchesCondition, NoPageError } from '../conditions';
import { askUntil } from '../settle';
import { entryOf } from './entry';
import type { StepHandler } from './handler';

/** Waits until a condition holds. */
export const waitFor: StepHandler = async (step, run) => {
  // `timeoutMs` wins over `waitForMs`. Zero or text falls back to 15 seconds, whereas a small
  // number such as 20 is raised to 100.
  const timeoutMs = clamp(Number(step.timeoutMs ?? step.waitForMs) || 15_000, 100, 300_000);
  const pollIntervalMs = clamp(Number(step.pollIntervalMs) || 200, 50, 5000);
  run.progress({ stage: 'waiting-condition', stepId: step.id, action: step.action, timeoutMs, pollIntervalMs });
  const startedAt = Date.now();
  const holds = await askUntil(run, {
    limitMs: timeoutMs,
    everyMs: pollIntervalMs,
    ask: () => holdsNow(step, run),
    isGood: answer => answer,
  });
  return entryOf(step)(holds ? { ok: true, waitedMs: Date.now() - startedAt } : { ok: false, error: `等待条件超时（${timeoutMs}ms）` });
};

/** A page that isn't there yet may still come. */
const holdsNow = (...given: Parameters<typeof matchesCondition>) =>
  matchesCondition(...given).catch(error => {
    // Only a missing page means "not yet". Other errors are passed on, so a condition that can't
    // be evaluated doesn't look like a timeout.
    if (error instanceof NoPageError) return false;
    throw error;
  });
