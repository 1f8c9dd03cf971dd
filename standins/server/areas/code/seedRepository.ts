import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { listPage, smallService } from './smallService';

const run = promisify(execFile);
const publishedSamples = new Map([
  ['store-inspection', '门店巡检'],
  ['origin-trace', '产地溯源'],
]);
const gitSettings = ['-c', 'user.name=林晓', '-c', 'user.email=linxiao@example.com', '-c', 'commit.gpgsign=false'];

/** Gives a seeded, published project its cloud code on first use, so that it can be pulled to a computer and changed. */
export async function seedRepository(projectId: string, folder: string): Promise<void> {
  const title = publishedSamples.get(projectId);
  if (!title || existsSync(folder)) return;
  mkdirSync(dirname(folder), { recursive: true });
  const work = mkdtempSync(`${folder}-seed-`);
  const git = (...args: string[]) => run('git', [...gitSettings, ...args], { cwd: work });
  try {
    for (const [name, text] of Object.entries({ ...smallService, 'public/index.html': listPage(title, '#157a58') })) {
      mkdirSync(dirname(join(work, name)), { recursive: true });
      writeFileSync(join(work, name), text);
    }
    await git('init', '--quiet', '-b', 'main');
    await git('add', '.');
    await git('commit', '--quiet', '--no-verify', '-m', '首次发布');
    await git('config', 'core.bare', 'true');
    // If two requests run at once, the repository that was created first is kept.
    if (!existsSync(folder)) renameSync(join(work, '.git'), folder);
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}
