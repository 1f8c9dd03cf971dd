import type { Ipc } from '../ipc';
import { handleSkillBridge, type RunWindows } from './bridge';
import { createDebugSessions } from './debugSession';
import { createInspection } from './inspection';
import { createSkillRunner, type SkillRunnerDeps } from './runner';

export type { RunWindows } from './bridge';
export { createPlainRecords, type RunRecords } from './runRecords';
export type { SkillRun, SkillRunOptions } from './skillRun';
export type { WebAgent } from './webAgent';

export interface SkillsDeps extends SkillRunnerDeps {
  ipc: Pick<Ipc, 'handle'>;
  windows: RunWindows;
}

/** Running what was taught: the web skill runner with its debugger and its inspection. */
export function createSkills({ ipc, windows, ...deps }: SkillsDeps) {
  const runner = createSkillRunner(deps);
  const debug = createDebugSessions({ main: runner.main, stop: () => runner.stop() });
  const log = (message: string) => deps.log('info', `[skill-runner] ${message}`);
  const inspection = createInspection({ main: runner.main, browser: deps.browser, records: deps.records, log });
  handleSkillBridge({ ipc, runner, debug, inspection, windows });
  const { untilEnd: _, ...debugging } = debug;
  return { browserSkillRunner: { ...runner, ...debugging, ...inspection } };
}
export type Skills = ReturnType<typeof createSkills>;
