import type { SkillRun } from './skillRun';
import { waitMs } from './waitTimes';

// Waits always check something visible on the page, because many sites never stop making network requests.

/** The time limit that a step sets for a wait, or the usual one. */
export const limitOf = (ms: unknown, fallback = waitMs.target, min = 1000) => Math.max(min, Number(ms) || fallback);

interface Pace {
  limitMs: number;
  everyMs: number;
  /** While it is true, the time doesn't count. */
  isUnderWay?(): boolean;
  onWait?(isFirst: boolean): unknown;
}
interface Seen<Found> {
  found: Found;
  /** How long this must be seen before the wait ends, and what must stay the same meanwhile. */
  stableMs?: number;
  sign?: string;
}

/** Looks until something is found and stable; undefined if the time is up. */
export async function settle<Found>(
  run: SkillRun,
  { limitMs, everyMs, isUnderWay, onWait, look }: Pace & { look(): Promise<Seen<Found> | undefined> },
): Promise<Found | undefined> {
  let deadline = Date.now() + limitMs;
  const waitedBefore = run.dialogs.waitedMs();
  let lookedAt = Date.now();
  let sign: string | undefined;
  let since: number | undefined;
  for (let isFirst = true; ; isFirst = false) {
    await run.gate();
    const now = Date.now();
    const seen = await look();
    if (!seen) since = undefined;
    else {
      if (since === undefined || seen.sign !== sign) since = now;
      sign = seen.sign;
      if (now - since >= (seen.stableMs ?? 0)) return seen.found;
    }
    if (isUnderWay?.()) deadline += now - lookedAt;
    lookedAt = now;
    if (now >= deadline + run.dialogs.waitedMs() - waitedBefore) return undefined; // the user may have been asked meanwhile
    await onWait?.(isFirst);
    // Looks begin at even intervals, and the last one as soon as the state can be stable. The extra millisecond compensates for timers that
    // fire early.
    const next = Math.min(now + everyMs, seen && since !== undefined ? since + (seen.stableMs ?? 0) : Infinity);
    await run.waitDuration(Math.max(20, next - Date.now()) + 1);
  }
}

/** Asks until the answer is good; returns the last answer in any case. */
export async function askUntil<Answer>(
  run: SkillRun,
  { ask, isGood, ...pace }: Pace & { ask(): Promise<Answer>; isGood(answer: Answer): boolean },
): Promise<Answer> {
  let answer: Answer;
  await settle(run, {
    ...pace,
    async look() {
      answer = await ask();
      return isGood(answer) ? { found: true } : undefined;
    },
  });
  return answer!;
}
