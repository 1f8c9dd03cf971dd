import { spawn } from 'node:child_process';
import { type GitLaunch, gitLaunch } from '../../engine';

interface GitAnswer {
  code: number | null;
  stdout: string;
  stderr: string;
}

/** A developer's own settings must neither refuse these commits nor keep a change back. */
const settings = [
  // Names are shown to people as they are.
  'core.quotepath=false',
  // Commits carry the application's own name, for which nobody has a key.
  'commit.gpgsign=false',
  // A project's hooks ask for messages in a form of their own, or for tests that pass.
  'core.hooksPath=/dev/null',
  'merge.ff=true',
  'status.showUntrackedFiles=normal',
].flatMap(setting => ['-c', setting]);

/** Runs Git in a folder. What it prints comes as it is, since names may begin or end with spaces. */
export const createGit =
  (isPackaged?: boolean) =>
  async (folder: string, args: string[], mayFail = false): Promise<GitAnswer> => {
    const { command, env }: GitLaunch = gitLaunch(process.env, { isPackaged });
    const answer = await new Promise<GitAnswer>((done, fail) => {
      const git = spawn(command, [...settings, ...args], { cwd: folder, env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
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

/** The items of a list that Git ends with zero bytes. */
export const itemsOf = ({ stdout }: GitAnswer) => stdout.split('\0').filter(Boolean);
