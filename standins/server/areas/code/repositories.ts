import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Refusal, type ServerKit } from '../../kit';
import { seedRepository } from './seedRepository';

const run = promisify(execFile);
const main = 'refs/heads/main';
const outOfDate = () => new Refusal(409, '云端已有更新，请先拉取最新代码', 'REPOSITORY_OUT_OF_DATE');

/** The cloud copies of applications: a bare Git repository for each, read and written only through bundles of `main`. */
export function codeRepositories({ records }: ServerKit) {
  const root = records.folder('repositories');
  const folderOf = (projectId: string) => join(root, `${encodeURIComponent(projectId)}.git`);
  const git = (folder: string, ...args: string[]) => run('git', args, { cwd: folder, encoding: 'buffer', maxBuffer: 1024 ** 3 });
  const textOf = async (answer: ReturnType<typeof git>) => (await answer).stdout.toString().trim();

  /** The newest commit, or an empty string. */
  async function headOf(projectId: string): Promise<string> {
    const folder = folderOf(projectId);
    await seedRepository(projectId, folder);
    if (!existsSync(folder)) return '';
    return textOf(git(folder, 'rev-parse', '--quiet', '--verify', main)).catch(() => '');
  }

  return {
    headOf,

    bundle: async (projectId: string): Promise<Buffer> => (await git(folderOf(projectId), 'bundle', 'create', '--quiet', '-', main)).stdout,

    /** Accepts a bundle that continues the history; refuses it if another push came first. */
    async push(projectId: string, { expected, head, bundle }: { expected: string; head: string; bundle: Buffer }): Promise<void> {
      if ((await headOf(projectId)) !== expected) throw outOfDate();
      const folder = folderOf(projectId);
      if (!existsSync(join(folder, 'HEAD'))) {
        mkdirSync(folder, { recursive: true });
        await git(folder, 'init', '--quiet', '--bare', '-b', 'main');
      }
      const [file, incoming] = [join(folder, `${randomUUID()}.bundle`), `refs/incoming/${randomUUID()}`];
      try {
        writeFileSync(file, bundle);
        await git(folder, 'fetch', '--quiet', file, `${main}:${incoming}`).catch(() => {
          throw new Refusal(400, '代码包无法读取', 'INVALID_BUNDLE');
        });
        if ((await textOf(git(folder, 'rev-parse', incoming))) !== head) throw new Refusal(400, '代码包与提交不一致', 'INVALID_BUNDLE');
        const follows = !expected || (await git(folder, 'merge-base', '--is-ancestor', expected, head).then(Boolean, () => false));
        if (!follows) throw outOfDate();
        // Compare-and-set, so that only one of two concurrent pushes succeeds.
        await git(folder, 'update-ref', main, head, expected || '0'.repeat(40)).catch(() => {
          throw outOfDate();
        });
      } finally {
        rmSync(file, { force: true });
        await git(folder, 'update-ref', '-d', incoming).catch(() => {}); // the ref may never have been created
      }
    },
  };
}
