/*
 * Tests publishing mostly from outside: three of the tests start a server and send it requests as
 * a device or a signed-in person would, and the last one calls siteFiles directly. A build is a
 * job that follows the clock, which is held still here, so a test ends the job itself through the
 * operator's route. What follows the end of a job may still be running when that request returns,
 * so results that depend on it are polled. The releases are also read straight from the server's
 * records, where the newest comes first.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { strFromU8, strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openServer } from '../../../../tests/support/server';
import { deviceHub } from '../device/hub';
import { codeAccess } from '../team/codeAccess';
import { code } from './index';
import { siteFiles } from './publishedSites';
import { codePublishing } from './publishing';
import { codeReleases } from './releases';

// Jobs advance with the clock: on a busy machine, one would be over before the test ends it.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

const areas = [codePublishing];
const base = '/api/desktop-agent/code/projects/tea-orders';

/**
 * Ends the job of the release at index 0, which is the one added last because addRelease puts new
 * entries in front. It has a jobId as soon as the publishing request has been answered.
 */
const endBuild = ({ kit, origin }: Awaited<ReturnType<typeof openServer>>, how: string) =>
  fetch(`${origin}/operator/jobs/end`, { method: 'POST', body: new URLSearchParams({ id: codeReleases(kit)[0].jobId!, how }) });

test('a published site survives a restart; a failed build leaves it unchanged', async () => {
  // Both servers of this test use this folder, which is how the second one knows the release and
  // its package.
  const data = mkdtempSync(join(tmpdir(), 'server-'));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const server = await openServer({ areas, data });
  const [team] = server.people.teams;
  const { userId } = server.people.members.find(({ enterpriseId, role }) => enterpriseId === team.id && role === 'owner')!;
  const { token } = deviceHub(server.kit).addDevice({ userId, teamId: team.id, clientId: 'c', name: 'c', platform: '' });

  async function ask(path: string, body?: object) {
    // Without a body `init` is undefined, spreading it adds nothing, and fetch sends a GET.
    const init = body && { method: 'POST', body: JSON.stringify(body) };
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    return (await fetch(server.origin + base + path, { ...init, headers })).json();
  }
  // Goes the whole way of a client: credential, upload, release, end of the build. The order is
  // fixed, since the upload needs the key in formData and the release needs the accessUrl.
  async function publish(files: Record<string, string>) {
    const zip = zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])));
    const { credential } = await ask('/release-upload-credential', { fileName: 'a.zip', size: zip.length });
    const form = new FormData();
    for (const [name, value] of Object.entries<string>(credential.formData)) form.append(name, value);
    form.append('file', new Blob([new Uint8Array(zip)]));
    await fetch(credential.uploadUrl, { method: 'POST', body: form });
    // The empty commit matches because tea-orders has no cloud code, for which headOf gives an
    // empty string.
    await ask('/releases', { artifactUrl: credential.accessUrl, applicationType: 'static', sourceCommitSha: '' });
    await endBuild(server, 'finish');
    // The job has ended by now, but unpacking the package and opening its site come after that, so
    // the status stays 'publishing' a little longer.
    await expect.poll(async () => (await ask('/releases')).releases[0].status).not.toBe('publishing');
    return (await ask('/releases')).releases[0];
  }
  const { deploymentUrl } = await publish({ 'index.html': '首页', 'public/logo.svg': '<svg/>' });
  // The three paths cover the index page, a file that lies under public/ in the package but is
  // served from the root, and a path without a file, which gets the index page.
  const pages = () => Promise.all(['', 'logo.svg', 'any/page'].map(async path => (await fetch(deploymentUrl + path)).text()));
  expect(await pages()).toEqual(['首页', '<svg/>', '首页']);
  // The page asks for a script that the package lacks, so building it throws before the running
  // site is touched.
  const failed = await publish({ 'index.html': '<script type="module" src="/src/main.tsx"></script>' });
  expect(failed).toMatchObject({ status: 'failed', error: expect.stringContaining('src/main.tsx') });
  expect(await pages()).toEqual(['首页', '<svg/>', '首页']);

  await server.close();
  // Shows that the first server's site is gone, so the pages read below can only come from the
  // second.
  await expect(fetch(deploymentUrl)).rejects.toThrow();
  await openServer({ areas, data });
  // Sites reopen in the background after a start. Until then fetch rejects, and the empty array
  // keeps the poll going. The old address works again because the stored port is reused.
  await expect.poll(() => pages().catch(() => [])).toEqual(['首页', '<svg/>', '首页']);
});

test('only a member of the project with the publishing right can change its releases', async () => {
  const { signedIn, people, kit, origin } = await openServer({ areas: [code, ...areas] });
  const member = people.members.find(({ displayName }) => displayName === '陈思雨')!;
  const { userId, enterpriseId: teamId } = member;
  const { token } = deviceHub(kit).addDevice({ userId, teamId, clientId: 'c', name: 'c', platform: '' });
  const deployment = { artifactUrl: '', applicationType: 'static', sourceSubdir: '', dockerfilePath: '', port: 0, sourceCommitSha: '' };
  const deploy = () => signedIn('陈思雨').enterprise.deployCodeRelease('origin-trace-release-2', deployment);

  // The right alone isn't enough: membership of the project is looked up before the right is
  // checked.
  codeAccess(kit).grant(member, 'full', true);
  await expect(deploy()).rejects.toThrow('你不是该应用的成员');

  await signedIn('林晓').enterprise.addCodeProjectMember('origin-trace', { userId, role: 'collaborator' });
  // This release is already active, so nothing is built and the empty artifactUrl is never read.
  // The answer only shows that the caller got through.
  expect(await deploy()).toMatchObject({ release: { status: 'active' }, deploymentStarted: false });

  codeAccess(kit).grant(member, 'full', false);
  await expect(deploy()).rejects.toThrow('没有正式发布权限');
  const rollBackTemplate = signedIn('陈思雨').enterprise.rollbackCodeProjectTemplate('origin-trace', 'template', 'version');
  await expect(rollBackTemplate).rejects.toThrow('没有正式发布权限');
  // These requests have no body. For releases, the right is checked before the commit is compared,
  // so the answer is 403 and not 409.
  for (const path of ['releases', 'template-submissions']) {
    const init = { method: 'POST', headers: { authorization: `Bearer ${token}` } };
    expect((await fetch(`${origin}/api/desktop-agent/code/projects/origin-trace/${path}`, init)).status).toBe(403);
  }
});

test('a rollback takes its time: until it has ended nothing else is published, and a failed one changes nothing', async () => {
  const server = await openServer({ areas: [code, ...areas] });
  const { enterprise } = server.signedIn('林晓');
  const releases = codeReleases(server.kit);
  const earlier = releases.find(({ status }) => status === 'archived')!;
  // A release without a package can't be rolled back to, so the sample gets an address. No file
  // needs to be there, because the job fails before the package would be read.
  Object.assign(earlier, { artifactUrl: `${server.origin}/files/none/a.zip` });
  const { release } = await enterprise.rollbackCodeRelease(earlier.id);
  // A rollback adds a release instead of reviving the old one: versions 1 and 2 exist, so this is
  // 3.
  expect(release).toMatchObject({ version: 3, status: 'publishing', deploymentStatus: 'queued' });
  await expect(enterprise.rollbackCodeRelease(earlier.id)).rejects.toThrow('当前应用正在发布，请等待本次发布完成后再试');
  await endBuild(server, 'fail');
  // No poll is needed: when the job brings an error, finish awaits nothing. Newest first, these
  // are versions 3, 2 and 1.
  const states = releases.filter(({ projectId }) => projectId === earlier.projectId).map(({ status }) => status);
  expect(states).toEqual(['failed', 'active', 'archived']);
});

test.each(['static', 'service'])('the %s starter application is built from its package, and reaches no file outside it', async kind => {
  const files: Record<string, Uint8Array> = {};
  // The kind comes second, so its file wins where both folders have one of the same name.
  for (const part of ['common', kind]) {
    const root = join(import.meta.dirname, '../../../../resources/skills/qiwu-app-development/assets', part);
    for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      // Names in the package use forward slashes, also where the system's paths have backslashes.
      if (entry.isFile()) files[relative(root, path).replaceAll('\\', '/')] = readFileSync(path);
    }
  }
  const build = (more = {}) => siteFiles(Buffer.from(zipSync({ ...files, ...more })), kind === 'service');
  const site = (await build())!;
  expect(Object.keys(site).sort()).toEqual(['assets/app.css', 'assets/app.js', 'index.html']);
  expect(strFromU8(site['index.html'])).toContain('src="/assets/app.js"');
  // The import names this test file by its absolute path. It exists, so the refusal comes from its
  // lying outside the package.
  await expect(build({ 'src/App.jsx': strToU8(`export * from ${JSON.stringify(import.meta.filename)}`) })).rejects.toThrow('找不到文件');
});
