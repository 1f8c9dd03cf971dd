import type { Env } from '../env';

const fixedTimes = {
  /** Delay between the silence watchdog's termination signal and the forced kill. */
  stuckKillMs: 5000,
  guardKillMs: 3000,
  stopKillMs: 2000,
  /** The longest that the caller waits after a stop, even if the process is still running. */
  stopGiveUpMs: 6000,
  /** How long to wait for output after the exit: a leftover child may hold the pipes open. */
  exitFlushMs: 1500,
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
