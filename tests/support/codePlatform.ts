import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { createCodeRepositoryService } from '../../src/code/publishing/codeRepository';
import { createDesktopAgentJson } from '../../src/code/publishing/desktopAgentJson';
import { code } from '../../standins/server/areas/code';
import { codePublishing } from '../../standins/server/areas/code/publishing';
import { codeReleases } from '../../standins/server/areas/code/releases';
import { device } from '../../standins/server/areas/device';
import { deviceHub } from '../../standins/server/areas/device/hub';
import { removeFolder } from './removeFolder';
import { openServer } from './server';

export type Files = Record<string, string>;

/** A folder for one test. */
export function makeFolder(files: Files = {}) {
  const path = mkdtempSync(join(tmpdir(), 'code-'));
  // Registering the removal needs a running test, so makeFolder cannot be called while a module
  // loads.
  onTestFinished(() => removeFolder(path));
  const write = (more: Files) => {
    for (const [name, text] of Object.entries(more)) {
      // Names may hold subfolders: for 'a/b.txt' the folder a is made first. A file that exists is
      // overwritten.
      mkdirSync(dirname(join(path, name)), { recursive: true });
      writeFileSync(join(path, name), text);
    }
  };
  write(files);
  return {
    path,
    write,
    read: (name: string) => readFileSync(join(path, name), 'utf8'),
    // Without quotepath=false git prints non-ASCII names as octal escapes. A failing command
    // throws. The trim also takes leading blanks, so a status line ' M a.txt' arrives as 'M
    // a.txt'.
    git: (...args: string[]) =>
      execFileSync('git', ['-c', 'core.quotepath=false', ...args], { cwd: path, encoding: 'utf8', stdio: 'pipe' }).trim(),
  };
}

/** A server with a project, and bound computers that work on it. */
export async function openPlatform(options: Parameters<typeof openServer>[0] = { areas: [code, device, codePublishing] }) {
  const server = await openServer(options);
  const { people, kit, origin } = server;
  const [team] = people.teams;
  const owner = people.members.find(({ enterpriseId, role }) => enterpriseId === team.id && role === 'owner')!;
  const product = server.as(people.signIn(owner.userId, team.id).token).enterprise;
  const { project } = await product.createCodeProject({ name: '巡店' });
  return {
    ...server,
    product,
    projectId: project.id,
    /** Ends the build of the latest release at once, which would take some seconds. */
    async finishBuild() {
      const [release] = codeReleases(kit);
      await fetch(`${origin}/operator/jobs/end`, { method: 'POST', body: new URLSearchParams({ id: release.jobId!, how: 'finish' }) });
      // Waits for the server's own record to turn active, so a caller can go on with the release
      // once finishBuild resolves.
      await expect.poll(() => release.status).toBe('active');
    },
    bindComputer(name: string) {
      const { token } = deviceHub(kit).addDevice({ userId: owner.userId, teamId: team.id, clientId: name, name, platform: '' });
      const apiJson = createDesktopAgentJson(() => origin);
      const getToken = () => token;
      return { apiJson, getToken, repository: createCodeRepositoryService({ apiJson, apiBase: () => origin, getToken }) };
    },
  };
}
