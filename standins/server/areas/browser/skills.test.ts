/*
 * Exercises skills, versions, plans and runs through the clients of several signed-in members of
 * one server. Each test opens its own server and relies on seeded people, departments and skills,
 * so changes to the seeds can affect the expectations.
 */
import { expect, test } from 'vitest';
import type { BrowserRunPlan, BrowserSkillGrant } from '../../../../common/api/browser';
import { openServer } from '../../../../tests/support/server';

const refusal = (status: number) => expect.objectContaining({ answer: expect.objectContaining({ status }) });
/**
 * The smallest package that can be imported: a name and a flow whose `steps` array is empty.
 */
const packaged = { name: '查库存', description: '', triggers: '', siteOrigin: '', notes: '', spec: { steps: [] } };

test('a skill is used by those it is shared with, and changed only by its creator and the managers', async () => {
  const server = await openServer();
  const [creator, shopkeeper, accountant, owner] = ['陈思雨', '黄丽娟', '袁梦', '林晓'].map(name => server.signedIn(name).browserAgent);
  const { id } = (await creator.importBrowserSkill(packaged)).skill;
  const { departments, members } = await creator.getBrowserSkillShares(id);
  const departmentIds = departments.filter(({ name }) => name === '营销中心').map(department => department.id);
  const memberIds = members.filter(({ displayName }) => displayName === '袁梦').map(({ userId }) => userId);
  // Both ID lists are sent with every mode, so the differences between the results come from the
  // mode alone. The result tells, in the order shopkeeper, accountant, owner, who finds the skill.
  const usersWith = async (mode: BrowserSkillGrant['mode']) => {
    await creator.saveBrowserSkillShares(id, { mode, departmentIds, memberIds });
    const lists = await Promise.all([shopkeeper, accountant, owner].map(user => user.listBrowserSkills({ search: '查库存' })));
    return lists.map(({ skills }) => skills.length > 0);
  };

  // The owner finds even a private skill, as a manager of the team.
  expect(await usersWith('private')).toEqual([false, false, true]);
  // Must run while the skill is still private: the accountant can't use it yet and gets 404. After
  // the `enterprise` grant below, the same person gets 403, because the skill is visible but not
  // theirs to change.
  await expect(accountant.getBrowserSkill(id)).rejects.toEqual(refusal(404));
  expect(await usersWith('department')).toEqual([true, false, true]);
  expect(await usersWith('member')).toEqual([false, true, true]);
  expect(await usersWith('enterprise')).toEqual([true, true, true]);
  await expect(accountant.updateBrowserSkill(id, { isEnabled: false })).rejects.toEqual(refusal(403));
  await expect(accountant.deleteBrowserSkill(id)).rejects.toEqual(refusal(403));
  // A platform skill belongs to no team, so being a manager doesn't help here.
  await expect(owner.updateBrowserSkill('browser-skill-export-orders', { isEnabled: false })).rejects.toEqual(refusal(403));
});

test('each saved flow is a new version; a broken one and an import under a taken name change nothing', async () => {
  const { browserAgent } = (await openServer()).signedIn('陈思雨');
  const { id, version } = (await browserAgent.importBrowserSkill(packaged)).skill;
  // Compared as text further down, which works because a flow is stored and returned as it was
  // sent, apart from the origin placeholder.
  const spec = '{"steps":[{"id":"a","action":"wait"}]}';
  // The import itself creates version 1, so the first saved flow is version 2.
  expect([version, (await browserAgent.updateBrowserSkill(id, { spec, reason: '加等待' })).skill.version]).toEqual([1, 2]);
  await expect(browserAgent.updateBrowserSkill(id, { spec: '{}' })).rejects.toEqual(refusal(400));
  await expect(browserAgent.importBrowserSkill(packaged)).rejects.toEqual(refusal(409));
  // Still version 2 with the same flow, after one refused update and one refused import.
  expect((await browserAgent.getBrowserSkillByName('查库存')).skill).toMatchObject({ id, spec, version: 2 });
  expect((await browserAgent.listBrowserSkillVersions(id)).versions.map(({ reason }) => reason)).toEqual(['加等待', '从技能包导入']);
});

test('plans belong to one user and one of them is active; runs are visible to their user and the managers', async () => {
  const server = await openServer();
  const [user, colleague, owner] = ['陈思雨', '袁梦', '林晓'].map(name => server.signedIn(name).browserAgent);
  const skillId = 'browser-skill-list-product';
  const plan: BrowserRunPlan = {
    version: 2,
    id: '',
    name: '',
    mode: 'single',
    headerByField: {},
    fixedValues: {},
    rows: [],
    updatedAt: 't',
  };
  // Saving `b` deactivates `a`; the second `a` replaces the first, moves behind `b` and
  // deactivates it. `c` is saved as inactive, so `a` stays active.
  for (const planId of ['a', 'b', 'a', 'c']) await user.saveServerRunPlan(skillId, planId, planId, plan, planId !== 'c');
  await user.deleteServerRunPlan(skillId, 'c');
  expect((await user.listServerRunPlans(skillId)).plans).toMatchObject([
    { planId: 'b', isActive: false },
    { planId: 'a', isActive: true, updatedAt: 't' },
  ]);
  expect((await colleague.listServerRunPlans(skillId)).plans).toEqual([]);

  // Has no start time but no error either, so it is recorded as a run.
  const { runId } = await user.reportBrowserSkillRun(skillId, { status: 'partial' });
  // An error without a start time isn't recorded, so the run above must remain the newest.
  await user.reportBrowserSkillRun(skillId, { status: 'failed', error: '已有技能在执行，请稍候' });
  const newest = await Promise.all([user, colleague, owner].map(async client => (await client.listBrowserSkillRuns()).runs[0]?.id));
  // The colleague sees no run at all, since the seeded ones belong to other members too.
  expect(newest).toEqual([runId, undefined, runId]);
});
