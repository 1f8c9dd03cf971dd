import type { Ipc } from '../ipc';
import type { Protection } from '../shell';
import { handleSkillBridge, type RunWindows } from './bridge';
import { captureActiveBrowserMedia, uploadFileToActiveBrowserPage } from './browserFileTransfer';
import { createBrowserSkillScheduler, type DueSchedule } from './browserSkillScheduler';
import { createDebugSessions } from './debugSession';
import { createInspection } from './inspection';
import { handlePlanSecrets } from './planSecrets';
import { createSkillRunner, type SkillRunnerDeps } from './runner';
import { handleScheduleBridge } from './scheduleBridge';

export { createRunRecords } from './runRecords';
export { createStepServices } from './stepServices';

interface SkillsDeps extends SkillRunnerDeps {
  ipc: Pick<Ipc, 'handle'>;
  windows: RunWindows;
  userDataDir: string;
  protection: Protection;
  /** Called to start a skill that is due. */
  onScheduleDue(due: DueSchedule): void;
}

/** Sets up the web skill runner with its debugger, inspection and schedules. */
export function createSkills({ ipc, windows, userDataDir, protection, onScheduleDue, ...deps }: SkillsDeps) {
  const runner = createSkillRunner(deps);
  const debug = createDebugSessions({ main: runner.main, stop: () => runner.stop() });
  const log = (message: string) => deps.log('info', `[skill-runner] ${message}`);
  const inspection = createInspection({ main: runner.main, browser: deps.browser, records: deps.records, log });
  handleSkillBridge({ ipc, runner, debug, inspection, windows });
  const browserSkillScheduler = createBrowserSkillScheduler({ userDataDir, onDue: onScheduleDue, log });
  handleScheduleBridge(ipc, browserSkillScheduler);
  handlePlanSecrets({ ipc, userDataDir, protection, account: browserSkillScheduler.account, log });
  const { untilEnd: _, ...debugging } = debug;
  return {
    browserSkillRunner: { ...runner, ...debugging, ...inspection },
    browserSkillScheduler,
    browserFileTransfer: { uploadFileToActiveBrowserPage, captureActiveBrowserMedia },
  };
}
export type Skills = ReturnType<typeof createSkills>;
