/*
 * Follows shared applications through their life with two teams and the operator page: review,
 * installation, deployment, forced upgrade, removal and usage figures. Requests go through the
 * typed clients, while operator decisions are posted to the operator routes. The tests also reach
 * into the server's own records through server.kit, to find a running job or to give a release
 * real code. The first test is one long chain in which each step depends on the state left by the
 * one before.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DeveloperVerificationForm } from '../../../../common/api/developer';
import { openServer } from '../../../../tests/support/server';
import { storeFile } from '../../storage';
import { sharedApplications } from '../apps/sharedApplications';
import { codeReleases } from '../code/releases';

// Jobs advance with the clock: on a busy machine, one would be over before the test ends it.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
// Only Date is faked, so network requests and real timers keep running during a test. The real
// clock has to come back afterwards, or later tests would inherit the stopped one.
afterEach(() => void vi.useRealTimers());

/**
 * The image addresses only have to be non-blank to be accepted. The identity number is looked for
 * in the answer later and must not be there.
 */
const identity = {
  verificationType: 'personal',
  realName: '林晓',
  idNumber: '330106199001011234',
  idCardFrontUrl: 'a',
  idCardBackUrl: 'b',
};
/**
 * These just satisfy the submission rules: a non-blank description and at least one image, while
 * the introduction may be empty.
 */
const materials = { categoryKey: 'retail', description: '巡店', iconUrl: 'icon', introduction: '', introductionImages: [{ url: 'shot' }] };
/**
 * This is the id that sharing derives from the project store-inspection by putting saas- in front.
 */
const appId = 'saas-store-inspection';

test('an application goes through review to another team, which deploys, opens, upgrades and removes it', async () => {
  const server = await openServer();
  const developer = server.signedIn('林晓').enterprise;
  const customer = server.as(server.people.signIn('user-18', 'team-studio').token).enterprise;
  const operate = (path: string, fields: Record<string, string>) =>
    fetch(`${server.origin}/operator/${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(fields),
    });
  // Publishing is repeatable: while the latest release stays the same, a second call gets the
  // existing version back and submits that one again. The rejection check below relies on this.
  async function submitLatest() {
    const [{ latestPublishedRelease }] = (await developer.listDeveloperSaasApplications({ appId })).applications;
    const { version } = await developer.publishSaasApplicationVersion({ projectId: 'store-inspection', ...latestPublishedRelease! });
    return developer.submitSaasMarketplaceVersion(appId, { ...materials, appVersionId: version.id });
  }
  // A new release comes first because a release yields at most one version, and a rejected version
  // cannot be submitted again. The result is the version as the customer sees it in the
  // marketplace.
  async function listNewRelease(verdict: string) {
    await operate('marketplace/release', { id: appId });
    await submitLatest();
    await operate('marketplace/review', { id: appId, verdict });
    return (await customer.listSaasMarketplaceApplications({ search: '巡检' })).applications[0].latestVersion;
  }
  // The job id is read at the time of the call, so the first use ends the deployment and the
  // second ends the upgrade.
  const endDeployment = (how: string) => operate('jobs/end', { id: sharedApplications(server.kit).installations[0].jobId!, how });

  await operate('marketplace/revoke', { id: 'team-qinglan' });
  // The version is still created here; the missing verification stops only the submission that
  // follows.
  await expect(submitLatest()).rejects.toThrow('请先完成开发者认证');
  const answer = await developer.submitDeveloperVerification(identity as DeveloperVerificationForm);
  expect(JSON.stringify(answer)).not.toContain(identity.idNumber);
  await operate('marketplace/verification', { id: 'team-qinglan', verdict: 'approve' });
  await submitLatest();
  await operate('marketplace/review', { id: appId, verdict: 'reject', note: '截图不清晰' });
  // No release was added since the rejection, so this submits the same version and is refused.
  await expect(submitLatest()).rejects.toThrow('请发布新版本');
  expect((await customer.listSaasMarketplaceApplications({ appId })).applications).toEqual([]);

  const listed = await listNewRelease('approve');
  // The installer has to send the hash of the manifest that was shown, so a different one calls
  // for a new confirmation.
  await expect(customer.installSaasMarketplaceApplication(appId, 'another')).rejects.toThrow('重新确认');
  const { id } = (await customer.installSaasMarketplaceApplication(appId, listed.manifestHash)).installation;
  // Installing again is answered with the existing installation instead of a second one.
  expect(await customer.installSaasMarketplaceApplication(appId, listed.manifestHash)).toMatchObject({
    created: false,
    installation: { id },
  });
  await expect(customer.createSaasRuntimeSession(id)).rejects.toThrow('尚未部署');
  // The installation belongs to the customer's team, so the developer's team is told that it does
  // not exist.
  await expect(developer.startSaasDeployment(id)).rejects.toThrow('不存在');
  await customer.startSaasDeployment(id);
  await endDeployment('finish');
  const url = (await customer.createSaasRuntimeSession(id)).url.replace('localhost', '127.0.0.1');
  // Redirects are not followed, which keeps the 302 visible. The two calls in the next line are
  // awaited one after the other, so the first one uses up the ticket.
  const statusOf = async () => (await fetch(url, { redirect: 'manual' })).status;
  expect([await statusOf(), await statusOf()]).toEqual([302, 401]); // a ticket works once

  // The verdict 'require' marks the new version as required, which blocks the installed one until
  // it is upgraded.
  const required = await listNewRelease('require');
  await expect(customer.createSaasRuntimeSession(id)).rejects.toThrow('强制升级');
  await customer.upgradeSaasApplication(id, required.id, required.manifestHash);
  await endDeployment('fail');
  const { requestedApplication } = await customer.listApplications({ appKey: `saas:${id}` });
  // A failed upgrade leaves v2 installed, and the demand to update still stands.
  expect(requestedApplication).toMatchObject({ displayVersion: 'v2', updateRequired: true, upgradeInProgress: false });

  await customer.updateSaasApplicationLifecycle(id, 'uninstall');
  // Removal lowers the count of installed teams to 0 but keeps the team's row, its charged credits
  // and its history, with the failed upgrade ahead of the first deployment.
  expect(await developer.getDeveloperSaasAnalytics({ appId })).toMatchObject({
    totals: { installedEnterprises: 0, chargedCredits: 5 },
    enterprises: [
      { enterpriseName: '青岚茶文化工作室', deploymentStatus: 'removed', deploymentHistory: [{ status: 'failed' }, { status: 'active' }] },
    ],
  });
  expect((await developer.getDeveloperSaasAnalytics({ endBefore: '2020-01-01T00:00:00Z' })).totals.chargedCredits).toBe(0);
});

test('an audience includes the departments below a chosen one, and others are refused', async () => {
  const server = await openServer();
  const appKey = 'code-app:store-inspection';
  const settings = {
    categoryKey: 'own',
    sortOrder: 0,
    enabled: true,
    visibilityMode: 'restricted' as const,
    visibleDepartmentIds: ['dept-7'],
  };
  // One client per name, in the same order: the owner, a member below dept-7 and a member outside
  // it.
  const [owner, inside, outside] = ['林晓', '陈思雨', '袁梦'].map(name => server.signedIn(name).enterprise);
  await expect(inside.updateCatalogApplication(appKey, settings)).rejects.toThrow('管理员');
  await owner.updateCatalogApplication(appKey, settings);
  await expect(inside.createCodeRuntimeSession('store-inspection')).resolves.toHaveProperty('url');
  await expect(outside.createCodeRuntimeSession('store-inspection')).rejects.toThrow('使用范围');
  // Switching off the category hides the application even from a member whom the audience
  // includes.
  await owner.updateApplicationCategory('own', { categoryKey: 'own', name: '自建', sortOrder: 0, enabled: false });
  expect((await inside.listApplications({ appKey })).requestedApplication).toBeUndefined();
});

test('an installed application has the same address after a restart, so that browsers still know what was entered there', async () => {
  const data = mkdtempSync(join(tmpdir(), 'server-'));
  // Registered before the server opens, so the folder is removed even if a later step throws.
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const server = await openServer({ data });
  const shared = sharedApplications(server.kit);
  const [installation] = shared.installationsOf(server.people.teams[0].id);
  const [release] = codeReleases(server.kit);
  // The zip holds a real start page. Linking its release to the installed version below makes the
  // installation serve that page.
  release.artifactUrl = storeFile(server.kit, 'a.zip', Buffer.from(zipSync({ 'index.html': strToU8('首页') }))).url;
  shared.versionOf(shared.applicationOf(installation), installation.versionId).sourceReleaseId = release.id;

  const { url } = await server.signedIn('林晓').enterprise.createSaasRuntimeSession(installation.id);
  expect(await (await fetch(url)).text()).toBe('首页');
  await server.close();
  const restarted = await openServer({ data });
  // The whole address is compared, because browsers keep entered data per origin: another host or
  // port would count as a different site.
  expect(await restarted.signedIn('林晓').enterprise.createSaasRuntimeSession(installation.id)).toEqual({ url });
});
