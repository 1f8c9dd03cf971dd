import { spawn } from 'node:child_process';
import { type GitLaunch, gitLaunch } from '../../engine';

interface GitAnswer {
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Overrides the project's Git settings that could reject these commits, leave out a change or start a program. */
const settings = [
  // Keep non-ASCII file names readable.
  'core.quotepath=false',
  // A signature could need a passphrase, and the application's name has no key.
  'commit.gpgsign=false',
  // A project's hooks could require a message format or passing tests.
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'merge.verifySignatures=false',
  'submodule.recurse=false',
  'merge.ff=true',
  'status.showUntrackedFiles=normal',
].flatMap(setting => ['-c', setting]);

/** Runs Git in a folder. Output is not trimmed, since file names may begin or end with spaces. */
export const createGit =
  (isPackaged?: boolean) =>
  async (folder: string, args: string[], mayFail = false): Promise<GitAnswer> => {
    const { command, env }: GitLaunch = gitLaunch(process.env, { isPackaged });
    // Commits travel in files, so no setting of the project may redirect Git to another address.
    const isolation = { GIT_ALLOW_PROTOCOL: 'file', GIT_NO_LAZY_FETCH: '1' };
    const answer = await new Promise<GitAnswer>((done, fail) => {
      const git = spawn(command, [...settings, ...args], {
        cwd: folder,
        env: { ...env, ...isolation },
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
      });
      let [stdout, stderr] = ['', ''];
      git.stdout.setEncoding('utf8').on('data', piece => {
        stdout += piece;
      });
      git.stderr.setEncoding('utf8').on('data', piece => {
        stderr += piece;
      });
      git.once('error', (error: NodeJS.ErrnoException) =>
        fail(error.code === 'ENOENT' ? new Error('当前电脑未安装 Git，请安装 Git 后重试') : error),
      );
      git.once('close', code => done({ code, stdout, stderr }));
    });
    if (answer.code !== 0 && !mayFail) throw new Error(answer.stderr.trim() || answer.stdout.trim() || `Git 执行失败（${answer.code}）`);
    return answer;
  };

export type Git = ReturnType<typeof createGit>;

/** Splits Git's NUL-terminated output. */
export const itemsOf = ({ stdout }: GitAnswer) => stdout.split('\0').filter(Boolean);
