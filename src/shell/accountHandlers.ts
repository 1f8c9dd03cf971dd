import type { WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import type { Accounts } from './accounts';

interface Options {
  ipc: Pick<Ipc, 'handle'>;
  accounts: Accounts;
  device: { getStatus(): { taskRunning: boolean } };
  browser: {
    browserView: { closeApplications(): void; showTabsOf(userId: string): void; isApplication(page: WebContents): boolean };
    unsavedPages(isMeant?: (page: WebContents) => boolean): Promise<string[]> | undefined;
    browserExecutionWindow: { running(): string[] };
    closeWindows(): void;
  };
  recorder: { isRecording(): boolean; cancel(): unknown };
  browserElementPicker: { close(): void };
  skills: {
    browserSkillRunner: { isBusy(): boolean; main: { current(): { meta: { name?: string } } | undefined } };
    browserSkillScheduler: { setContext(account: object): unknown };
  };
  agent: { browserAgent: { isBusy(): boolean } };
  code: { activeCodeTasks: ReadonlyMap<string, unknown>; stopAllTasks(): unknown };
  canvases: { isOpen(): boolean; closeAll(): void };
  stopAnyBrowserTask(): boolean;
}

/** A stopped task ends within this time, or is given up. */
const endMs = 5000;

/** Several users sign in on one computer, one after the other: nobody finds what another one has running or open. */
export function handleAccounts(options: Options) {
  const { ipc, accounts, device, browser, recorder, browserElementPicker, code, canvases } = options;
  const { browserSkillRunner, browserSkillScheduler } = options.skills;
  const { browserAgent } = options.agent;

  const preview = '应用预览';
  function runningWork(): string[] {
    const skills = [...browser.browserExecutionWindow.running(), browserSkillRunner.main.current()?.meta.name ?? ''].filter(Boolean);
    const names = [...new Set(skills)].map(name => `自动化「${name}」`);
    if (names.length === 0 && browserAgent.isBusy()) names.push('网页操作');
    if (names.length === 0 && device.getStatus().taskRunning) names.push('梧宝的电脑任务');
    if (code.activeCodeTasks.size > 0) names.push('AI 编程任务');
    if (canvases.isOpen()) names.push(preview);
    if (recorder.isRecording()) names.push('网页录制');
    return names;
  }

  function endWork() {
    recorder.cancel(); // otherwise it would be saved under the next user's account
    browserElementPicker.close();
    browserSkillScheduler.setContext({}); // otherwise a scheduled run that waits for the stopped one would now begin
    options.stopAnyBrowserTask();
    code.stopAllTasks();
    canvases.closeAll();
    browser.closeWindows();
  }

  async function untilEnded() {
    const deadline = Date.now() + endMs;
    while ((browserSkillRunner.isBusy() || browserAgent.isBusy()) && Date.now() < deadline) await new Promise(done => setTimeout(done, 50));
  }

  let ended = Promise.resolve();
  ipc.handle(qiwuBridge.enterAccount, next => {
    const { before, now } = accounts.enter(next);
    const hasLeft = before !== undefined && before.userId !== now?.userId;
    if (hasLeft || (before?.enterpriseId && before.enterpriseId !== now?.enterpriseId)) browser.browserView.closeApplications();
    if (hasLeft) {
      endWork();
      ended = untilEnded();
    }
    if (now) browser.browserView.showTabsOf(now.userId);
    return ended;
  });
  ipc.handle(qiwuBridge.runningWork, runningWork);
  ipc.handle(
    qiwuBridge.unsavedPages,
    async left => (await browser.unsavedPages(left === 'team' ? browser.browserView.isApplication : undefined)) ?? [],
  );

  return {
    /** What quitting stops. An open preview alone is no reason to ask about it. */
    workToStop(): string[] {
      const names = runningWork();
      return names.some(name => name !== preview) ? names : [];
    },
  };
}
