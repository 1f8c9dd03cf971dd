import type { Account } from '../../common/account';
import { createDialogAnswers } from '../browser';
import type { Ipc } from '../ipc';
import type { Protection } from '../shell';
import { handlePlanSecrets } from './access/planSecrets';
import { createTrustedAccess } from './access/trusted';
import { handleSkillBridge, type RunWindows } from './bridge';
import { captureActiveBrowserMedia, uploadFileToActiveBrowserPage } from './browserFileTransfer';
import { createInspection } from './debugger/inspection';
import { createDebugSessions } from './debugger/session';
import { createSkillRunner, type SkillRunnerDeps } from './runner';
import { handleScheduleBridge } from './schedules/bridge';
import { createBrowserSkillScheduler, type DueSchedule, type Schedule } from './schedules/browserSkillScheduler';

export { createRunRecords } from './records';
export { interruptedNotice, missedNotice } from './schedules/awayNotices';
export { watchDemonstration } from './site/watchDemonstration';
export { createStepServices } from './steps/services';

interface SkillsDeps extends Omit<SkillRunnerDeps, 'trustedAccess' | 'answerDialogs'> {
  ipc: Pick<Ipc, 'handle' | 'handleFrom'>;
  windows: RunWindows;
  userDataDir: string;
  protection: Protection;
  /** Who uses this computer, also after their sign-in has expired. */
  account(): Account | undefined;
  /** Called to start a skill that is due. */
  onScheduleDue(due: DueSchedule): void;
  /** Called with the schedules of the signed-in user that were not run at their time. */
  onSchedulesMissed(missed: Schedule[]): void;
  /** Called when schedules could not be read or stored, with a sentence for the user. */
  onDataFailure(sentence: string, details: string): void;
}

/** Sets up the web skill runner with its debugger, inspection and schedules. */
export function createSkills(given: SkillsDeps) {
  const { ipc, windows, userDataDir, protection, onScheduleDue, onSchedulesMissed, onDataFailure, ...deps } = given;
  const log = (message: string) => deps.log('info', `[skill-runner] ${message}`);
  const browserSkillScheduler = createBrowserSkillScheduler({
    userDataDir,
    onDue: onScheduleDue,
    onMissed: onSchedulesMissed,
    onDataFailure,
    log,
  });
  const { account } = browserSkillScheduler;
  // Tasks from the server go on after the sign-in has expired, so what their user has confirmed stays confirmed.
  const trustedAccess = createTrustedAccess({ ipc, userDataDir, account: () => account() ?? deps.account(), log });
  const answerDialogs = createDialogAnswers({ userDataDir, account: () => account() ?? deps.account(), log });
  const runner = createSkillRunner({ ...deps, trustedAccess, answerDialogs });
  const debug = createDebugSessions({ main: runner.main, stop: () => runner.stop() });
  const inspection = createInspection({ main: runner.main, browser: deps.browser, records: deps.records, log });
  handleSkillBridge({ ipc, runner, debug, inspection, windows });
  handleScheduleBridge(ipc, browserSkillScheduler);
  handlePlanSecrets({ ipc, userDataDir, protection, account, log });
  const { untilEnd: _, ...debugging } = debug;
  return {
    browserSkillRunner: { ...runner, ...debugging, ...inspection },
    browserSkillScheduler,
    browserFileTransfer: { uploadFileToActiveBrowserPage, captureActiveBrowserMedia },
  };
}
export type Skills = ReturnType<typeof createSkills>;
