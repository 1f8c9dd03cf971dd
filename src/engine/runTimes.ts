import type { Env } from '../env';

const fixedTimes = {
  /** Between the silence watchdog's soft signal and the forced end. */
  stuckKillMs: 5000,
  guardKillMs: 3000,
  stopKillMs: 2000,
  /** After a stop the caller is answered at the latest now, whatever the process does. */
  stopGiveUpMs: 6000,
  /** A process that has gone may leave a child that holds its output open. */
  exitFlushMs: 1500,
  /** The engine's files stay as they are until its first output, but no longer than this. */
  startLockMs: 3000,
};
export type RunTimes = ReturnType<typeof runTimes>;

/** The time limits of a run, from the settings. */
export function runTimes(zaru: Env['ZARU'], isCode: boolean) {
  const budget = (setting: number, standardSec: number, floorSec: number) => Math.max(floorSec, Number(setting) || standardSec) * 1000;
  return {
    ...fixedTimes,
    silenceMs: isCode ? budget(zaru.CODE_STUCK_TIMEOUT_SEC, 600, 60) : budget(zaru.STUCK_TIMEOUT_SEC, 120, 30),
    startupMs: budget(zaru.STARTUP_STUCK_TIMEOUT_SEC, 120, 30),
    finishGraceMs: budget(zaru.FINISH_GRACE_SEC, 20, 5),
  };
}
