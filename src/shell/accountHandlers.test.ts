import { expect, test } from 'vitest';
import { qiwuBridge } from '../../common/bridge/index';
import { handleAccounts } from './accountHandlers';
import { createAccounts } from './accounts';

test.each<[what: string, next: object | null, ended: string[]]>([
  ['a reload of the page', { userId: 7, enterpriseId: 2 }, []],
  ['another team', { userId: 7, enterpriseId: 3 }, ['applications']],
  ['another user', { userId: 8, enterpriseId: 2 }, ['applications', 'recording', 'schedules', 'tasks']],
  ['a sign-out', null, ['applications', 'recording', 'schedules', 'tasks']],
])('%s ends what the account before had open or running: %j', async (_what, next, expected) => {
  const { ended, enter } = open();
  await enter({ userId: 7, enterpriseId: 2 }); // some servers send numbers
  await enter(next);
  expect(ended).toEqual(expected);
});

test('an open preview alone is no reason to ask before quitting', () => {
  expect(open({ previews: true, recording: false }).workToStop()).toEqual([]);
  expect(open({ previews: true }).workToStop()).toEqual(['应用预览', '网页录制']);
});

function open({ previews = false, recording = true } = {}) {
  const ended: string[] = [];
  const end = (what: string) => () => void ended.push(what);
  const nothing = () => {};
  const idle = { isBusy: () => false };
  let enter = (_account: object | null): unknown => undefined;
  const { workToStop } = handleAccounts({
    ipc: {
      handle(method: unknown, answer: never) {
        if (method === qiwuBridge.enterAccount) enter = answer;
      },
    },
    accounts: createAccounts({ getState: () => ({ clientId: '' }) }),
    device: { getStatus: () => ({ taskRunning: false }) },
    browser: {
      browserView: { closeApplications: end('applications'), showTabsOf: nothing, isApplication: () => false },
      browserExecutionWindow: { running: () => [] },
      closeWindows: nothing,
      unsavedPages: () => undefined,
    },
    recorder: { isRecording: () => recording, cancel: end('recording') },
    browserElementPicker: { close: nothing },
    skills: {
      browserSkillRunner: { ...idle, main: { current: () => undefined } },
      browserSkillScheduler: { setContext: end('schedules') },
    },
    agent: { browserAgent: idle },
    code: { activeCodeTasks: new Map(), stopAllTasks: nothing },
    canvases: { isOpen: () => previews, closeAll: nothing },
    stopAnyBrowserTask() {
      ended.push('tasks');
      return true;
    },
  });
  return { ended, workToStop, enter: (account: object | null) => enter(account) };
}
