/*
 * Serves the credit quota, the agreement pages and the onboarding tasks of the signed-in user.
 * Tasks live in one stored list shared by all users, so lookups match on the user as well as on
 * the key or id. Registration adds a pending task through welcome, and the handlers below then
 * find it, change it in place and save the records.
 */
import { type OnboardingTask, onboardingTable } from '../../../../common/api/onboarding';
import { usageTable } from '../../../../common/api/wallet';
import { type Caller, company } from '../../company';
import { type Area, html, Refusal, Reply, type ServerKit } from '../../kit';

/**
 * The stored form adds the owner and the key to the task that the API knows; toTask takes both off
 * again before an answer is sent.
 */
type UserTask = OnboardingTask & { userId: string; taskKey: string };

const agreements: Record<string, string> = { privacy: '用户隐私协议', user: '会员服务协议' };

/** Creates the onboarding task for a user who has just registered. */
export function welcome(kit: ServerKit, userId: string) {
  // The id joins key and user, as in registration_ai_intro_v1-user-2, and ensure builds its ids
  // the same way. Nothing here looks for an existing task, so this has to run once per user.
  const taskKey = 'registration_ai_intro_v1';
  kit.records
    .list<UserTask>('onboarding')
    .push({ id: `${taskKey}-${userId}`, userId, taskKey, status: 'pending', currentStep: 'ask_assistant' });
  kit.records.save();
}

/** The data that the desktop shell loads at start: the member's credits and onboarding tasks. */
export const desktop: Area = kit => {
  const people = company(kit);
  const tasks = kit.records.list<UserTask>('onboarding');

  kit.serve(usageTable, {
    getMyQuota(call) {
      const { member } = people.caller(call);
      return { period: 'daily', quota: member.dailyCreditQuota, used: member.consumedCredits, videoGenerationEnabled: true };
    },
  });

  kit.on('GET /api/agreement-config', () => {
    const addressOf = (name: string) => `${kit.origin()}/agreements/${name}`;
    return { config: { privacyAgreementUrl: addressOf('privacy'), userAgreementUrl: addressOf('user') } };
  });
  kit.on('GET /agreements/:name', ({ params }) => {
    const title = agreements[params.name];
    // A name that has no title in the table, such as 'terms', is answered with 404 before a page
    // is built.
    if (!title) throw new Refusal(404, '没有这份协议', 'NOT_FOUND');
    const page = html`<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${title}</title><h1>${title}</h1><p>开发服务器的示例页面。</p></html>`;
    return new Reply(String(page), { headers: { 'content-type': 'text/html; charset=utf-8' } });
  });

  // Another user's task gives the same 404 as an id that does not exist. The stored entry itself
  // is returned, not a copy, so callers can change it and then save.
  const mine = ({ user }: Caller, id: string) => {
    const task = tasks.find(entry => entry.userId === user.id && entry.id === id);
    if (!task) throw new Refusal(404, '引导任务不存在', 'NOT_FOUND');
    return task;
  };
  const toTask = ({ userId: _user, taskKey: _key, ...task }: UserTask): OnboardingTask => task;

  kit.serve(onboardingTable, {
    getTask(call) {
      const { user } = people.caller(call);
      const task = tasks.find(entry => entry.userId === user.id && entry.taskKey === call.filters.taskKey);
      // Having no task is a normal answer: an empty object, not an error.
      return task ? { task: toTask(task) } : {};
    },
    ensure(call) {
      const { user } = people.caller(call);
      const { taskKey } = call.body ?? {};
      // A repeated request finds the first task and returns it with the progress it has, so a
      // completed task does not go back to pending.
      const known = tasks.find(entry => entry.userId === user.id && entry.taskKey === taskKey);
      const task = known ?? { id: `${taskKey}-${user.id}`, userId: user.id, taskKey, status: 'pending', currentStep: '' };
      if (!known) tasks.push(task);
      kit.records.save();
      return { task: toTask(task) };
    },
    complete(call) {
      // An unknown id throws inside mine, before anything is changed or saved.
      mine(people.caller(call), call.params.id).status = 'completed';
      kit.records.save();
      return {};
    },
    resumeFromDesktop(call) {
      // Only the step is cleared; the status stays as it was.
      mine(people.caller(call), call.params.id).currentStep = '';
      kit.records.save();
      return {};
    },
    getGuide(call) {
      people.caller(call);
      const items = [
        { key: 'ask-assistant', action: 'ask_assistant', title: '问梧宝第一个问题' },
        { key: 'create-code-project', action: 'create_code_project', title: '创建第一个项目' },
      ];
      return { guide: { enabled: true, guideVersion: '1', items }, scenarioKey: 'enterprise' };
    },
  });
};
