/*
 * Runs the onboarding hook against mocked API answers, and once against the signed-in test
 * session, to check when the user is invited, when a project is offered and when neither comes
 * back. Most tests start through begin(), which mocks the API and renders the hook; progress is
 * then read from the hook's result, the spies and localStorage. The desktop import has to stay
 * first, because the hook's module reads the platform while it loads.
 */
import '../testing/desktop';

import { afterEach, expect, test, vi } from 'vitest';
import { type EnterpriseSession, type OnboardingTask, onboardingApi } from '../api';
import { eventually, renderHook } from '../testing/render';
import { signInAs } from '../testing/signedIn';
import { useOnboarding } from './onboarding';

afterEach(() => {
  vi.restoreAllMocks();
});

const items = [
  { key: 'ask', action: 'ask_assistant' },
  { key: 'project', action: 'create_code_project' },
];
const task = (currentStep = ''): OnboardingTask => ({ id: 't', status: 'pending', currentStep });
const session = { user: { id: 'lin' }, enterpriseId: 'tea' } as EnterpriseSession;

/**
 * The entries of found answer getTask one after another, and the last one is repeated for good:
 * two undefined entries and a task mean two misses before the task appears.
 */
async function begin(found: (OnboardingTask | undefined)[], projects = { checked: false, has: false }, active = 'library') {
  const getTask = vi
    .spyOn(onboardingApi, 'getTask')
    .mockImplementation(async () => ({ task: found.length > 1 ? found.shift() : found[0] }));
  vi.spyOn(onboardingApi, 'getGuide').mockResolvedValue({ guide: { enabled: true, guideVersion: '1', items }, scenarioKey: 'enterprise' });
  vi.spyOn(onboardingApi, 'ensure').mockResolvedValue({ task: task() });
  const complete = vi.spyOn(onboardingApi, 'complete').mockResolvedValue({});
  const resume = vi.spyOn(onboardingApi, 'resumeFromDesktop').mockResolvedValue({});
  const [open, setHas] = [vi.fn(), vi.fn()];
  const steps = { session, active, open, codeMode: 'standard' };
  // Passes a new projects object at each render. That doesn't restart the hook's effects, which
  // depend on the user id and a boolean.
  const hook = await renderHook(() => useOnboarding({ ...steps, projects: { ...projects, setHas } }));
  return { hook, getTask, complete, resume, open, setHas };
}

test('somebody who has just registered is invited to ask, until the chat has sent the question', async () => {
  const { hook, getTask, complete, open } = await begin([undefined, undefined, task()]);
  await eventually(() => expect(hook.current.registration).toBeDefined());
  // Two empty reads and the third with the task; the assistant's section is opened once, not at
  // each read.
  expect([getTask.mock.calls.length, open.mock.calls]).toEqual([3, [[{ section: 'wubao' }]]]);
  hook.current.registration?.ask();
  await eventually(() => expect(hook.current.initialSend?.text).toBe('梧宝，你可以为我们企业做什么？'));
  // Plays the part of the chat, which reports that it has sent the question. Only this ends the
  // invitation, not ask().
  hook.current.initialSendConsumed();
  await eventually(() => expect([hook.current.registration, hook.current.initialSend]).toEqual([undefined, undefined]));
  expect(complete).toHaveBeenCalledExactlyOnceWith('t');
});

test('after the question was asked, the invitation stays away: at a reload, and on another computer', async () => {
  const session = await signInAs('newcomer');
  const open = vi.fn();
  // Reads projects when it is called, so the declaration on the next line is in time.
  const start = () => renderHook(() => useOnboarding({ session, active: 'wubao', open, codeMode: 'standard', projects }));
  const projects = { checked: true, has: true, setHas() {} };
  const first = await start();
  await eventually(() => expect(first.current.registration?.guide?.items.map(item => item.visited)).toEqual([false, false]));
  const complete = vi.spyOn(onboardingApi, 'complete');
  first.current.initialSendConsumed();
  // Waits until the server has recorded the completion, since the last part of the test depends on
  // it.
  await complete.mock.results[0].value;
  const [visited] = Object.keys(localStorage).filter(key => key.includes('visited'));
  expect(JSON.parse(localStorage.getItem(visited)!)).toEqual(['ask-assistant']);
  first.unmount();

  const getTask = vi.spyOn(onboardingApi, 'getTask');
  (await start()).unmount();
  // The mark in localStorage ends the onboarding before any request.
  expect(getTask).not.toHaveBeenCalled();
  // Without these keys the browser is like another computer: only the server still knows that the
  // task was completed.
  for (const key of Object.keys(localStorage).filter(key => key.includes('onboarding'))) localStorage.removeItem(key);
  const elsewhere = await start();
  await eventually(() => expect(Object.keys(localStorage).some(key => key.includes('onboarding-done'))).toBe(true));
  // The server's answer restored the local mark. The single call of open is the one from the first
  // start.
  expect([elsewhere.current.registration, open.mock.calls.length]).toEqual([undefined, 1]);
});

test('a guide that needs a project opens one; once everything was visited, it never appears again', async () => {
  const first = await begin([task('create_code_project')]);
  await eventually(() => expect(first.resume).toHaveBeenCalledExactlyOnceWith('t'));
  // The project step counts as visited, but "ask" is still missing, so the task is resumed and not
  // completed.
  expect([first.open.mock.calls, first.complete.mock.calls.length]).toEqual([[[{ section: 'code', createProject: true }]], 0]);
  first.hook.unmount();
  const [visited] = Object.keys(localStorage).filter(key => key.includes('visited'));
  // Marks both items under the key that the first run wrote, which the second run reads again
  // because user, scenario and version are the same.
  localStorage.setItem(visited, JSON.stringify(['ask', 'project']));
  const second = await begin([task()]);
  await eventually(() => expect(second.complete).toHaveBeenCalledExactlyOnceWith('t'));
  expect(second.hook.current.registration).toBeUndefined();
  second.hook.unmount();
  // Spying again on a method that is already spied on returns the same mock, so its calls add up
  // and the third run is compared with this count.
  const asked = second.getTask.mock.calls.length;
  const third = await begin([task()]);
  await Promise.resolve();
  expect(third.getTask).toHaveBeenCalledTimes(asked);
});

test.each([
  ['without a project', { checked: true, has: false }, true],
  ['with one', { checked: true, has: true }, false],
  ['before that is known', { checked: false, has: false }, false],
])('the code section %s offers a first one: %o %s', async (_when, projects, offered) => {
  // The registration task is never found here, so only the offer of a first project can act.
  const { hook, complete, setHas } = await begin([undefined], projects, 'code');
  if (!offered) {
    await Promise.resolve();
    expect([hook.current.firstProjectOpen, vi.mocked(onboardingApi.ensure).mock.calls.length]).toEqual([false, 0]);
    return;
  }
  await eventually(() => expect(hook.current.firstProjectOpen).toBe(true));
  hook.current.projectCreated();
  await eventually(() => expect(hook.current.firstProjectOpen).toBe(false));
  // The id "t" comes from the mocked ensure(), which supplies the task behind the offer.
  expect([complete.mock.calls, setHas.mock.calls.length]).toEqual([[['t']], 1]);
});
