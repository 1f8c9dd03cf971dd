/*
 * Runs the repository service on real folders with real Git and checks what ends up in the files,
 * the history and the error messages. In most tests, one or two bound computers share a project on
 * a test platform, and folders push and pull in turns, so the order of the steps is part of each
 * case. The recurring rule is that nobody's work gets lost: conflicts stay visible, and replaced
 * files and commits are kept as backups. The last tests use a small local server instead, to cut
 * connections and to deliver template archives.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder, openPlatform } from '../../../tests/support/codePlatform';
import { createCodeRepositoryService } from './codeRepository';
import { createDesktopAgentJson } from './desktopAgentJson';

vi.setConfig({ testTimeout: 600_000 }); // git is started many times, which takes a busy machine minutes

/**
 * The side of the folder that pulls stands under HEAD, the cloud's side below it. The label after
 * the closing marker is left open.
 */
const conflicting = /<<<<<<< HEAD\n第二台\n=======\n第一台\n>>>>>>> /;

test('two computers work on one application, and neither loses anything', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const [one, two] = [bindComputer('one').repository, bindComputer('two').repository];
  const first = makeFolder({ '说明.md': '开始\n', 'a.txt': 'a' });
  const second = makeFolder();
  const [here, there] = [
    { cwd: first.path, projectId },
    { cwd: second.path, projectId },
  ];
  // A cloud copy without code is an ordinary answer and not an error, and the empty folder stays
  // as it is.
  expect(await two.pull(there)).toEqual({ updated: false, message: '云端仓库还没有代码' });
  // Status works before the folder has a commit: the local head is empty, and the two unsent files
  // make it unclean.
  expect(await one.status(here)).toMatchObject({ localHead: '', clean: false, repository: {} });
  const pushed = await one.push({ ...here, commitMessage: '第一版' });
  expect(pushed.repository.headCommitSha).toBe(first.git('rev-parse', 'HEAD'));
  expect(first.git('log', '-1', '--format=%s|%an')).toBe('第一版|栖梧AI 协作');

  const message = '已拉取云端最新代码（2 个文件）';
  expect(await two.pull(there)).toMatchObject({ updated: true, fileCount: 2, message });
  expect(second.read('说明.md')).toBe('开始\n');

  first.write({ '说明.md': '第一台\n', 'one.txt': '1' });
  await one.push(here);
  second.write({ '说明.md': '第二台\n', 'two.txt': '2' });
  expect((await two.status(there)).changes).toMatchObject([
    { status: 'M', path: '说明.md' },
    { status: '??', path: 'two.txt' },
  ]);
  // A push never merges by itself. It reports that the cloud is ahead, and the caller has to pull,
  // which is where a conflict can show.
  await expect(two.push(there)).rejects.toMatchObject({ code: 'CODE_REPOSITORY_OUT_OF_DATE' });
  const conflict = { updated: false, conflict: true, conflicts: ['说明.md'] };
  expect(await two.pull(there)).toMatchObject(conflict);
  expect(second.read('说明.md')).toMatch(conflicting);

  // An unresolved merge is never committed or pushed, even on retries.
  expect(await two.pull(there)).toMatchObject(conflict);
  await expect(two.push(there)).rejects.toMatchObject({ code: 'CODE_REPOSITORY_CONFLICT', message: expect.stringContaining('：说明.md') });
  expect(second.read('说明.md')).toMatch(conflicting);

  // Writing the file without markers is enough to resolve the conflict. The push then completes
  // the merge, and no separate Git command is needed.
  second.write({ '说明.md': '两台\n' });
  await two.push(there);
  // The four files are 说明.md, a.txt, one.txt and two.txt, so the count covers the whole
  // application and not just what this pull changed.
  expect(await one.pull(here)).toMatchObject({ updated: true, fileCount: 4 });
  expect([first.read('说明.md'), first.read('two.txt'), first.read('one.txt')]).toEqual(['两台\n', '2', '1']);
});

test('a conflict resolved in favour of the local side completes the merge, although nothing differs from the last commit', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  // The two folders begin separate histories with the same file, so the pull below needs
  // mergeUnrelated and must run into a conflict.
  const [mine, theirs] = [makeFolder({ 'a.txt': '二' }), makeFolder({ 'a.txt': '一' })];
  await repository.push({ cwd: theirs.path, projectId });
  expect(await repository.pull({ cwd: mine.path, projectId, mergeUnrelated: true })).toMatchObject({ conflicts: ['a.txt'] });
  // The file is now the same as in the local commit. A service that only looked for changed files
  // would find nothing to commit and leave the merge open.
  mine.write({ 'a.txt': '二' });
  mine.git('add', 'a.txt');
  await repository.push({ cwd: mine.path, projectId });
  // %p lists the parents of the last commit. Two of them prove that a real merge commit was made.
  expect(mine.git('log', '-1', '--format=%p').split(' ')).toHaveLength(2);
});

test('secrets and installed packages never reach the cloud copy, and are not overwritten by files of the same name in it', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  // The names cover a nested .env variant, an upper-case extension, installed packages and the
  // attachments folder, so the exclusion can't depend on the top level or on lower case.
  const secrets = { '.env': 'KEY=1', 'a/.env.local': '', 'keys/x.PEM': '', 'node_modules/p/index.js': '', '.qiwu/attachments/a': '' };
  const mine = makeFolder({ ...secrets, 'index.js': '1' });
  // A project generator made a repository of its own.
  mine.write({ '前端/.env': '', '前端/a.js': '', '前端/src/b.js': '' });
  mine.git('init', '前端');
  await repository.push({ cwd: mine.path, projectId });
  // The files of the inner repository are listed one by one. Plain Git would have recorded that
  // folder as a single link to a commit, and its code would be missing from the cloud copy.
  expect(mine.git('ls-files')).toBe('index.js\n前端/a.js\n前端/src/b.js');

  // Another user's older copy tracks the file; the local version is kept as a backup.
  const theirs = makeFolder();
  await repository.pull({ cwd: theirs.path, projectId });
  theirs.write({ '.env': 'KEY=theirs' });
  // The force option gets the file past the ignore rules, which is how a tracked .env can be in
  // the cloud copy at all.
  theirs.git('add', '--force', '.env');
  await repository.push({ cwd: theirs.path, projectId });
  await repository.pull({ cwd: mine.path, projectId });
  expect([mine.read('.env'), mine.read('.qiwu/replaced/.env')]).toEqual(['KEY=theirs', 'KEY=1']);

  const [hostile, outside] = [makeFolder({ '.env': 'KEY=2' }), makeFolder()];
  // The backup folder would lie behind this link, outside the application. The pull has to stop
  // before it replaces .env, so the old key stays in place and no backup appears on the other
  // side.
  symlinkSync(outside.path, join(hostile.path, '.qiwu'));
  await expect(repository.pull({ cwd: hostile.path, projectId })).rejects.toThrow('链接');
  expect([hostile.read('.env'), readdirSync(join(outside.path, 'replaced'))]).toEqual(['KEY=2', []]);

  const linked = makeFolder({ '.env': 'KEY=3', '.qiwu/replaced/a': '' });
  outside.write({ 'notes.txt': '' });
  // Here only the backup file itself is a link. The backup must take the place of the link instead
  // of writing through it, so notes.txt stays empty.
  symlinkSync(join(outside.path, 'notes.txt'), join(linked.path, '.qiwu/replaced/.env'));
  await repository.pull({ cwd: linked.path, projectId });
  expect([linked.read('.qiwu/replaced/.env'), outside.read('notes.txt')]).toEqual(['KEY=3', '']);
});

test('a developer’s own Git settings and hooks neither block a sync nor exclude a change', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  const [mine, theirs] = [makeFolder({ 'a.txt': '' }), makeFolder()];
  mine.git('init');
  mine.write({ 'hooks/commit-msg': '#!/bin/sh\necho "subject may not be empty"; exit 1' });
  chmodSync(join(mine.path, 'hooks/commit-msg'), 0o755);
  // Each setting would get in the way: the hook rejects every message, signing needs a key, "only"
  // refuses a merge of diverged histories, and "no" hides new files from the status.
  const own = { 'core.hooksPath': 'hooks', 'commit.gpgsign': 'true', 'merge.ff': 'only', 'status.showUntrackedFiles': 'no' };
  for (const [name, value] of Object.entries({ ...own, 'user.name': '陈思雨' })) mine.git('config', name, value);
  await repository.push({ cwd: mine.path, projectId });
  // The developer's own name is kept. Only the missing e-mail address is filled in by the service.
  expect(mine.git('log', '-1', '--format=%an|%ae')).toBe('陈思雨|code@qiwu.local');

  await repository.pull({ cwd: theirs.path, projectId });
  theirs.write({ 'theirs.txt': '' });
  await repository.push({ cwd: theirs.path, projectId });
  // Both sides now have something the other lacks, which forces a true merge. The file is also
  // untracked, so it would be missed if the status setting were obeyed.
  mine.write({ 'mine.txt': '' });
  expect(await repository.pull({ cwd: mine.path, projectId })).toMatchObject({ updated: true });
  expect(mine.git('ls-files')).toBe('a.txt\nhooks/commit-msg\nmine.txt\ntheirs.txt');
});

test('a folder gets a repository of its own, is filled again when emptied, and joins a history that began elsewhere', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  const parent = makeFolder({ 'outside.txt': '' });
  // The application folder lies inside another repository. Without one of its own, Git would find
  // the parent's and commit there.
  parent.git('init');
  const cwd = join(parent.path, '应用');
  mkdirSync(cwd);
  await expect(repository.push({ cwd, projectId })).rejects.toThrow('应用中还没有可推送的代码文件');
  parent.write({ '应用/首页.html': '1', '应用/.hidden': '' });
  await repository.push({ cwd, projectId });
  // The parent still sees the whole folder as untracked, so nothing was added to its index.
  expect(parent.git('status', '--porcelain')).toBe('?? outside.txt\n?? 应用/');

  // Stale locks from a crash; a recent lock would belong to a running Git.
  parent.write({ '应用/.git/index.lock': '', '应用/.git/refs/heads/main.lock': '' });
  await expect(repository.pull({ cwd, projectId })).resolves.toMatchObject({ updated: true });
  parent.write({ '应用/b.txt': '' });
  // The pull above had nothing to commit and got by with the locks in place. This push has to
  // write the index, and fresh locks must stop it.
  await expect(repository.push({ cwd, projectId })).rejects.toThrow('index.lock');
  // Setting the times to 1970 makes both locks old enough to count as left over, so the same push
  // now succeeds.
  for (const name of ['index', 'refs/heads/main']) utimesSync(join(cwd, `.git/${name}.lock`), 0, 0);
  await repository.push({ cwd, projectId });
  rmSync(join(cwd, 'b.txt'));

  // Only .git and .hidden are left, which still counts as emptied. The pull restores all three
  // files instead of treating the missing ones as deletions.
  rmSync(join(cwd, '首页.html'));
  expect(await repository.pull({ cwd, projectId })).toMatchObject({ updated: true, fileCount: 3 });
  expect(readdirSync(cwd)).toContain('首页.html');

  const other = makeFolder({ 'local-only.txt': '本地' });
  // The local file is committed under the given message before the histories are joined, which is
  // why that subject shows up in the log below.
  await repository.pull({ cwd: other.path, projectId, preserveLocalCommitMessage: '先留着', mergeUnrelated: true });
  expect(readdirSync(other.path).sort()).toEqual(['.git', '.hidden', 'b.txt', 'local-only.txt', '首页.html']);
  expect(other.git('log', '--format=%s')).toContain('先留着');
  await expect(repository.status({ cwd: join(cwd, 'gone'), projectId })).rejects.toThrow('请选择有效的本地应用文件夹');
  await expect(repository.status({ cwd, projectId: 'gone' })).rejects.toMatchObject({
    message: 'CODE_PROJECT_DELETED:gone:应用已被删除',
    status: 404,
  });
});

test('a sync that moves `main` keeps commits that only `main` has, on a branch that the user is told of', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  const mine = makeFolder({ 'a.txt': '1' });
  const commit = (subject: string) => mine.git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-am', subject);
  mine.git('init', '-b', 'main');
  mine.git('add', '--all');
  commit('开始');
  mine.git('checkout', '-b', 'feature');
  mine.git('checkout', 'main');
  mine.write({ 'a.txt': '只在 main' });
  commit('只在 main');
  // The folder stands on feature, which has only the first commit, while main is one commit ahead.
  // A sync that simply moved main here would drop that commit from every branch.
  mine.git('checkout', 'feature');
  const place = { cwd: mine.path, projectId };
  const backups = () => mine.git('branch', '--format=%(refname:short) %(subject)', '--list', 'main-*');

  // A sync that was stopped beforehand must leave main and the list of branches untouched.
  await expect(repository.push({ ...place, signal: AbortSignal.abort() })).rejects.toThrow();
  expect([backups(), mine.git('log', '-1', '--format=%s', 'main')]).toEqual(['', '只在 main']);

  const { notice } = await repository.push(place);
  expect(notice).toMatch(/main-本机备份-\d{4}-\d\d-\d\d/);
  // main now points to the commit of feature, and its former commit is found under the backup
  // name.
  expect([backups(), mine.git('log', '-1', '--format=%s', 'main')]).toEqual([
    expect.stringMatching(/^main-本机备份-[-\d]+ 只在 main$/),
    '开始',
  ]);
  // Everything on main has been sent by now, so a second push makes no further backup and has
  // nothing to report.
  expect((await repository.push(place)).notice).toBeUndefined();

  // An emptied folder is filled from the cloud, while this commit has never been sent.
  mine.git('checkout', 'main');
  mine.write({ 'a.txt': '2' });
  commit('未同步');
  rmSync(join(mine.path, 'a.txt'));
  // The first backup already has the name for this day, so the second one gets the suffix "-2".
  // Both exist afterwards, and the file has the cloud's content again.
  expect(await repository.pull(place)).toMatchObject({ updated: true, message: expect.stringMatching(/main-本机备份-[-\d]+-2/) });
  expect([backups().split('\n').length, mine.read('a.txt')]).toEqual([2, '1']);
});

test('a folder that holds other work is left as it is, unless the user has agreed to merge it', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  // A folder with nothing but .DS_Store counts as empty, so it can be filled without asking to
  // merge.
  const [own, clone] = [makeFolder({ 'a.txt': '1' }), makeFolder({ '.DS_Store': '' })];
  await repository.push({ cwd: own.path, projectId });
  expect(await repository.pull({ cwd: clone.path, projectId })).toMatchObject({ updated: true });
  clone.write({ 'c.txt': '3' });
  expect(await repository.pull({ cwd: clone.path, projectId })).toMatchObject({ updated: true });

  // Two kinds of other work: loose files without a repository, and a repository with a history of
  // its own and an uncommitted file.
  const [notes, program] = [makeFolder({ '账目.txt': '2' }), makeFolder({ 'a.txt': '2' })];
  program.git('init', '-b', 'main');
  program.git('add', '--all');
  program.git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-m', '别的程序');
  program.write({ 'new.txt': '' });
  // Settings, exclude list and all refs are compared as a whole, so that even a harmless leftover
  // of a refused sync would be noticed.
  const ownSettings = () => [program.read('.git/config'), program.read('.git/info/exclude'), program.git('for-each-ref')];
  const settings = ownSettings();
  for (const { path: cwd } of [notes, program]) {
    // A publication that finds the cloud's code newer pulls it.
    await expect(repository.push({ cwd, projectId })).rejects.toMatchObject({ code: 'CODE_REPOSITORY_OUT_OF_DATE' });
    await expect(repository.pull({ cwd, projectId })).rejects.toThrow('没有共同的历史');
  }
  expect([readdirSync(notes.path), program.git('status', '--porcelain'), ownSettings()]).toEqual([['账目.txt'], '?? new.txt', settings]);

  const agreed = { cwd: program.path, projectId, mergeUnrelated: true };
  expect(await repository.pull(agreed)).toMatchObject({ conflicts: ['a.txt'] });
  // The merge that was begun has to be finished, so the assistant's own pull reports the same.
  expect(await repository.pull({ cwd: program.path, projectId })).toMatchObject({ conflicts: ['a.txt'] });
});

test('what is written into an empty folder while its code is downloaded is merged, not replaced', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  await repository.push({ cwd: makeFolder({ 'a.txt': '云端' }).path, projectId });
  const folder = makeFolder();
  const send = globalThis.fetch;
  // The file is written at the moment the bundle is requested, after the pull has begun with an
  // empty folder. Relying on that first look would overwrite it. The original fetch is saved above
  // because the spy takes its place.
  const request = vi.spyOn(globalThis, 'fetch').mockImplementation((...input) => {
    if (String(input[0]).endsWith('/bundle')) folder.write({ 'a.txt': '刚写的' });
    return send(...input);
  });
  onTestFinished(() => request.mockRestore());
  expect(await repository.pull({ cwd: folder.path, projectId })).toMatchObject({ conflicts: ['a.txt'] });
  expect(folder.read('a.txt')).toMatch(/刚写的.*云端/s);
});

test('two computers change a database, a picture and a table: nothing is lost, and both read what happened', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const [one, two] = [bindComputer('one').repository, bindComputer('two').repository];
  const [first, second] = [makeFolder({ 'app.js': '' }), makeFolder()];
  const [here, there] = [
    { cwd: first.path, projectId },
    { cwd: second.path, projectId },
  ];
  // An older version of the application has committed one of the databases.
  first.write({ 'data/old.sqlite': 'v0', '菜单.xlsx': 'PK\0' });
  first.git('init', '-b', 'main');
  first.git('add', '--all');
  first.git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-m', '旧版本');
  await one.push(here);
  await two.pull(there);
  expect(second.read('data/old.sqlite')).toBe('v0');

  // The three names stand for different cases: a database that is already tracked, a new one with
  // an upper-case extension, and the log file beside it.
  const ownData = (owner: string) => ({ 'data/old.sqlite': owner, 'data/new.DB': owner, 'data/new.DB-wal': owner });
  const readData = (folder: typeof first) => Object.keys(ownData('')).map(name => folder.read(name));
  first.write({ ...ownData('第一台'), '菜单.xlsx': 'PK\0第一台', '封面/图.png': '\0第一台' });
  second.write({ ...ownData('第二台'), '菜单.xlsx': 'PK\0第二台', '封面/图.png': '\0第二台' });
  await one.push(here);
  expect(first.git('ls-files')).not.toContain('new');
  // The local files keep their names, and the cloud's versions are stored next to them. The
  // databases differ as well but are not listed as conflicts.
  expect(await two.pull(there)).toMatchObject({
    conflict: true,
    conflicts: ['封面/图.png（云端的版本已另存为 封面/图（云端版本）.png）', '菜单.xlsx（云端的版本已另存为 菜单（云端版本）.xlsx）'],
    message: expect.stringContaining('两个版本都已保留'),
  });
  expect([second.read('菜单.xlsx'), second.read('菜单（云端版本）.xlsx')]).toEqual(['PK\0第二台', 'PK\0第一台']);
  // Unlike a text conflict, this one needs no editing: both versions already exist as separate
  // files, so the push may finish the merge.
  await two.push(there);
  // Six files: app.js, data/old.sqlite, the table, the picture and the two saved cloud versions.
  // The other computer learns of the copies from the message alone, as it had no conflict itself.
  expect(await one.pull(here)).toMatchObject({
    updated: true,
    message: expect.stringMatching(/（6 个文件）。.*另一个版本也已保留：封面\/图（云端版本）.png、菜单（云端版本）.xlsx$/),
  });
  expect([first.read('封面/图.png'), first.read('封面/图（云端版本）.png')]).toEqual(['\0第二台', '\0第一台']);
  expect([readData(first), readData(second)]).toEqual([Array(3).fill('第一台'), Array(3).fill('第二台')]);
});

test('a pull keeps a local database even if the cloud copy has one of the same name', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  const theirs = makeFolder({ 'a.js': '', 'a.db': '云端', '.data/b.db': '云端' });
  theirs.git('init', '-b', 'main');
  // Adding the databases by hand before the first sync gets them tracked, which the service
  // wouldn't do for new ones.
  theirs.git('add', '--all');
  await repository.push({ cwd: theirs.path, projectId });
  // One folder has nothing but data, in the other everything else was deleted.
  const fresh = makeFolder({ 'a.db': '本机' });
  const emptied = makeFolder();
  await repository.pull({ cwd: emptied.path, projectId });
  for (const name of ['a.js', 'a.db']) rmSync(join(emptied.path, name));
  emptied.write({ '.data/b.db': '本机' });
  for (const { path: cwd } of [fresh, emptied]) expect(await repository.pull({ cwd, projectId })).toMatchObject({ fileCount: 3 });
  // The rule works for each file: a local database stays, and one that is missing here comes from
  // the cloud. The emptied folder below shows the reverse pair.
  expect([fresh.read('a.db'), fresh.read('.data/b.db')]).toEqual(['本机', '云端']);
  expect([emptied.read('a.db'), emptied.read('.data/b.db')]).toEqual(['云端', '本机']);
  // The kept database differs from the tracked one but isn't reported as a change, so it won't be
  // sent later either.
  expect(await repository.status({ cwd: emptied.path, projectId })).toMatchObject({ clean: true });
});

test('a project’s own Git settings start no program', async () => {
  const { projectId, bindComputer } = await openPlatform();
  const { repository } = bindComputer('one');
  const theirs = makeFolder({ 'a.txt': '1' });
  await repository.push({ cwd: theirs.path, projectId });
  // The attributes only name a filter and a merge driver called x. They do nothing until some
  // setting says which program x is.
  const mine = makeFolder({ 'a.txt': '2', '.gitattributes': '*.txt filter=x merge=x\n' });
  const input = { cwd: mine.path, projectId, mergeUnrelated: true };
  mine.git('init', '-b', 'main');
  const program = join(mine.path, '.git/program');
  // The script leaves a file named after itself as soon as it runs, so the test can tell even if
  // its output is discarded.
  mine.write({ '.git/program': '#!/bin/sh\ntouch "$0.started"\ncat\n' });
  chmodSync(program, 0o755);
  const hasStarted = () => existsSync(`${program}.started`);
  // This setting rewrites each address that begins with "/" into one for Git's ext transport,
  // which runs a command. The pull must fail on it although protocol.ext.allow permits that
  // transport.
  const redirected = `url.ext::${program} .insteadOf`;
  const harmless = {
    'core.fsmonitor': program,
    'gpg.program': program,
    'merge.verifySignatures': 'true',
    'protocol.ext.allow': 'always',
    [redirected]: '/',
  };
  for (const [name, value] of Object.entries(harmless)) mine.git('config', name, value);
  await repository.status(input);
  await expect(repository.pull(input)).rejects.toThrow('not allowed');
  mine.git('config', '--unset', redirected);
  await repository.pull(input);
  expect(hasStarted()).toBe(false);
  mine.git('config', '--unset', 'core.fsmonitor'); // it would also act on this test's own commands

  const isRefused = async () => {
    for (const operation of [repository.status, repository.push, repository.pull])
      await expect(operation(input)).rejects.toThrow(/^这个文件夹的 Git 设置“(filter.x.clean|merge.x.driver)”会让同步运行其他程序/);
    expect(hasStarted()).toBe(false);
  };
  // The filter is defined in a second file that only include.path leads to, so reading .git/config
  // alone would miss it.
  mine.write({ '.git/more': `[filter "x"]\n\tclean = ${program}\n` });
  for (const [name, value] of Object.entries({ 'filter.x.clean': program, 'merge.x.driver': program, 'include.path': 'more' })) {
    mine.git('config', name, value);
    await isRefused();
    mine.git('config', '--unset', name);
  }

  // Git examines a repository inside this one with that repository's settings.
  const inner = (...args: string[]) => mine.git('-C', 'inner', '-c', 'user.name=a', '-c', 'user.email=a', ...args);
  mine.write({ 'inner/a.txt': '1' });
  inner('init');
  inner('add', '--all');
  inner('commit', '-m', '1');
  // Mode 160000 records the inner folder as a link to a commit, as for a submodule. Git then looks
  // into that repository when it examines this one.
  mine.git('update-index', '--add', '--cacheinfo', `160000,${inner('rev-parse', 'HEAD')},inner`);
  inner('config', 'filter.x.clean', program);
  await isRefused();
  const elsewhere = join(mine.path, '.git/modules/inner');
  mkdirSync(join(mine.path, '.git/modules'));
  // The inner repository's data moves to another folder, and inner/.git becomes a file that points
  // there. The check has to follow that pointer to find the setting.
  inner('init', '--separate-git-dir', elsewhere);
  await isRefused();
  rmSync(elsewhere, { recursive: true });
  // With the data gone, the pointer leads nowhere. That must not break the status of the outer
  // application.
  await repository.status(input);
});

/** A service whose server responds with this listener. */
async function withServer(answer: RequestListener) {
  // Port 0 lets the system choose a free one, so the address is only known after listening, and
  // apiBase reads it at each call.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  onTestFinished(() => void server.close());
  const apiBase = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return createCodeRepositoryService({ apiJson: createDesktopAgentJson(apiBase), apiBase, getToken: () => 'token' });
}
const withTemplate = (zip: Uint8Array) => withServer((_request, response) => response.end(zip));

test.each([
  ['from the start', '/repository'],
  ['in the middle of a download', '/bundle'],
])('a connection that is lost %s gives a readable error', async (_when, lostAt) => {
  const repository = await withServer(({ url = '' }, response) => {
    // Requests before the chosen one get a head commit, so the pull believes there is code to
    // fetch and goes on to the download.
    if (!url.endsWith(lostAt)) return response.end('{"repository":{"headCommitSha":"1"}}');
    // The first bytes of a bundle are sent before the connection breaks, so the failure comes
    // while the body is being read and not in place of a response.
    if (lostAt === '/bundle') response.write('# v2 git bundle');
    setTimeout(() => response.destroy(), 50);
  });
  const { path: cwd, read } = makeFolder({ 'a.txt': 'a' });
  await expect(repository.pull({ cwd, projectId: 'p', mergeUnrelated: true })).rejects.toThrow('网络连接失败，请检查网络后重试');
  expect(read('a.txt')).toBe('a');
});

test('a template is filled in and installed into an empty folder only', async () => {
  // The byte 0xff can't occur in UTF-8 text, so this file counts as binary and must arrive
  // unchanged, even though it contains a placeholder.
  const binary = Buffer.from('{{name}}\xff', 'latin1');
  const places = strToU8('{{name}} {{QIWU_TEMPLATE:name}} __name__ {{other}}');
  const repository = await withTemplate(zipSync({ 'a/页面.txt': places, 'b.bin': binary }));
  const folder = makeFolder();
  // In a replacement string, JavaScript reads "$&" as the matched text. The value must appear
  // literally in all three notations, while the unknown {{other}} stays as it is.
  const input = { cwd: folder.path, templateId: 't', replacements: { name: '$& 店' } };
  expect(await repository.installTemplate(input)).toEqual({ installed: true, cwd: folder.path });
  expect(folder.read('a/页面.txt')).toBe('$& 店 $& 店 $& 店 {{other}}');
  expect(readFileSync(join(folder.path, 'b.bin'))).toEqual(binary);
  await expect(repository.installTemplate(input)).rejects.toThrow('模板只能安装到空文件夹，请重新选择');
});

test('a template that fails half-way leaves an empty folder, so that it can be tried again', async () => {
  // The second entry needs a folder where the first has put a file.
  const repository = await withTemplate(zipSync({ a: strToU8('1'), 'a/b': strToU8('1') }));
  const folder = makeFolder();
  await expect(repository.installTemplate({ cwd: folder.path, templateId: 't' })).rejects.toThrow('无法写入所选文件夹');
  // The file from the first entry has to be removed again, since a template is only installed into
  // an empty folder and a retry would be refused.
  expect(readdirSync(folder.path)).toEqual([]);
});

// Backslashes and drive letters matter on Windows, .GIT on file systems that ignore case, and the
// form with "::$INDEX_ALLOCATION" is another NTFS name for the folder .git itself.
test.each(['../x', 'a/../../x', 'a\\..\\..\\x', 'C:\\x', '.git/hooks/pre-commit', 'a/.GIT/config', '.git::$INDEX_ALLOCATION/config'])(
  'a template with %s is refused and leaves nothing',
  async name => {
    // The valid file comes first in the archive, so the empty folder at the end shows that one bad
    // path keeps the good entries out too.
    const repository = await withTemplate(zipSync({ 'good.txt': strToU8('1'), [name]: strToU8('1') }));
    const folder = makeFolder();
    await expect(repository.installTemplate({ cwd: folder.path, templateId: 't' })).rejects.toThrow('模板包含不安全的文件路径');
    expect(readdirSync(folder.path)).toEqual([]);
  },
);
