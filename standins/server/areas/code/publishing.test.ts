import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { openServer } from '../../../../tests/support/server';
import { deviceHub } from '../device/hub';
import { codePublishing } from './publishing';

const areas = [codePublishing];
const base = '/api/desktop-agent/code/projects/tea-orders';

test('a published site is there again after a restart; a page that must be built fails and leaves it alone', async () => {
  const data = mkdtempSync(join(tmpdir(), 'server-'));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const server = await openServer({ areas, data });
  const [team] = server.people.teams;
  const { userId } = server.people.members.find(({ enterpriseId, role }) => enterpriseId === team.id && role === 'owner')!;
  const { token } = deviceHub(server.kit).addDevice({ userId, teamId: team.id, clientId: 'c', name: 'c', platform: '' });

  async function ask(path: string, body?: object) {
    const init = body && { method: 'POST', body: JSON.stringify(body) };
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    return (await fetch(server.origin + base + path, { ...init, headers })).json();
  }
  async function publish(files: Record<string, string>) {
    const zip = zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])));
    const { credential } = await ask('/release-upload-credential', { fileName: 'a.zip', size: zip.length });
    const form = new FormData();
    for (const [name, value] of Object.entries<string>(credential.formData)) form.append(name, value);
    form.append('file', new Blob([new Uint8Array(zip)]));
    await fetch(credential.uploadUrl, { method: 'POST', body: form });
    await ask('/releases', { artifactUrl: credential.accessUrl, applicationType: 'static', sourceCommitSha: '' });
    return (await ask('/releases')).releases[0];
  }
  const { deploymentUrl } = await publish({ 'index.html': '首页', 'public/logo.svg': '<svg/>' });
  const pages = () => Promise.all(['', 'logo.svg', 'any/page'].map(async path => (await fetch(deploymentUrl + path)).text()));
  expect(await pages()).toEqual(['首页', '<svg/>', '首页']);
  const failed = await publish({ 'index.html': '<script type="module" src="/src/main.tsx"></script>' });
  expect(failed).toMatchObject({ status: 'failed', error: expect.stringContaining('不构建应用') });
  expect(await pages()).toEqual(['首页', '<svg/>', '首页']);

  await server.close();
  await expect(fetch(deploymentUrl)).rejects.toThrow();
  await openServer({ areas, data });
  await expect.poll(() => pages().catch(() => [])).toEqual(['首页', '<svg/>', '首页']);
});
