/*
 * Takes a project through syncing, packing, upload and release against the platform that the test
 * support opens, and compares what the assistant is told with the releases the platform lists.
 * Each test gets a new platform and a new folder holding `app`. `slotOf` describes the running
 * task for them, and `open` builds the publishing functions around that task with mocks for the
 * announcements. Trouble is simulated by wrapping `apiJson`: a wrapper can refuse a request, stop
 * the task as an answer arrives, or lose the answer after the platform has acted.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { RequestKey } from '../../../common/api/requestKey';
import { makeFolder, openPlatform } from '../../../tests/support/codePlatform';
import type { ActiveCodeTask } from '../codeTasks';
import { type CodePublishingDeps, createCodePublishing, releaseValidationIssue } from './codePublishing';
import { createCodeRepositoryService } from './codeRepository';

vi.setConfig({ testTimeout: 600_000 }); // git is started many times, which takes a busy machine minutes

/**
 * The `.env` is here to prove that it does not reach the published site.
 */
const app = {
  'package.json': '{"scripts":{"build":"vite build"}}',
  'package-lock.json': '{}',
  'index.html': '<h1>巡店</h1>',
  '.env': 'KEY=1',
};
let platform: Awaited<ReturnType<typeof openPlatform>>;
let folder: ReturnType<typeof makeFolder>;
/**
 * These ids must match the key and the execution id of the slot that `open` registers, or
 * publishing is refused.
 */
const task = { sessionId: 's', executionId: 'e' };
beforeEach(async () => {
  platform = await openPlatform();
  folder = makeFolder(app);
});

/**
 * A function, because the platform and folder exist only once `beforeEach` has run. The cast
 * allows a slot with just these fields.
 */
const slotOf = (slot?: Partial<ActiveCodeTask>) =>
  ({
    abort: new AbortController(),
    executionId: 'e',
    projectId: platform.projectId,
    cwd: folder.path,
    readOnlyWorkspacePaths: [] as string[],
    ...slot,
  }) as ActiveCodeTask;

/**
 * Whatever a test passes comes last and so replaces the defaults, for example `apiJson` or
 * `repository`. `slot` is split off because it changes the task, not the dependencies.
 */
function open({ slot, ...given }: Partial<CodePublishingDeps> & { slot?: Partial<ActiveCodeTask> } = {}) {
  const { projectId } = platform;
  const computer = platform.bindComputer('one');
  const [announceRelease, noteUnanswered] = [vi.fn(), vi.fn()];
  const running = slotOf(slot);
  const activeCodeTasks = new Map([['s', running]]);
  const publishing = createCodePublishing({ activeCodeTasks, announceRelease, noteUnanswered, ...computer, ...given });
  // The blanks around the note must be trimmed; the first test expects the release to carry 第一版.
  const request = { ...task, projectId, releaseNote: ' 第一版 ' };
  const publish = () => publishing.publishCurrentCodeProject(request);
  return { ...computer, ...publishing, announceRelease, noteUnanswered, running, request, publish };
}

/**
 * Newest first, as the version list in the first test shows, so its first element is the latest
 * release.
 */
const releases = async () =>
  (await platform.product.listCodeReleases()).releases.filter(({ projectId }) => projectId === platform.projectId);

test('a published site opens, a new version replaces it, and an earlier one can be restored', async () => {
  const { publish, announceRelease, noteUnanswered, running } = open();
  expect(await publish()).toMatchObject({ success: true, version: 1, status: 'publishing', deploymentStarted: true });
  expect(announceRelease).toHaveBeenCalledWith(running, 1);
  // The execution is noted with `release` and then again without it once publishing has been
  // answered. After a stop only the first call is seen, as a later test shows.
  expect(noteUnanswered.mock.calls).toEqual([['e', 'release'], ['e']]);
  await platform.finishBuild();
  const [release] = await releases();
  expect(release).toMatchObject({ status: 'active', releaseNotes: '第一版' });
  const site = async (path = '') => (await fetch(release.deploymentUrl + path)).text();
  expect(await site()).toBe('<h1>巡店</h1>');
  // The start page comes back in place of `KEY=1`, so the file was not shipped.
  expect(await site('.env')).toBe('<h1>巡店</h1>');

  folder.write({ 'index.html': '<h1>第二版</h1>' });
  await publish();
  await platform.finishBuild();
  expect(await site()).toBe('<h1>第二版</h1>');
  // Both calls carry the same request key, so the platform has to treat the second as a repeat of
  // the first.
  const rollBack = () => platform.product.rollbackCodeRelease(release.id, new RequestKey('one-request'));
  await rollBack();
  await rollBack(); // repeated after a lost response
  await platform.finishBuild();
  expect(await site()).toBe('<h1>巡店</h1>');
  // Restoring makes a new version 3 with the content of version 1. A fourth entry would mean that
  // the repeated request had counted twice.
  expect((await releases()).map(({ version, status }) => [version, status])).toEqual([
    [3, 'active'],
    [2, 'archived'],
    [1, 'archived'],
  ]);
});

test('a colleague’s changes are merged before publishing, and a conflict blocks publishing until it is resolved', async () => {
  const { publish } = open();
  await publish();
  await platform.finishBuild();
  const { projectId } = platform;
  const { repository } = platform.bindComputer('two');
  // Starts empty and receives the published code by pulling, as a second computer would.
  const colleague = makeFolder();
  await repository.pull({ cwd: colleague.path, projectId });
  colleague.write({ 'new.html': '新' });
  await repository.push({ cwd: colleague.path, projectId });
  folder.write({ 'other.html': '1' });
  expect(await publish()).toMatchObject({ success: true, version: 2 });
  await platform.finishBuild();
  expect(folder.read('new.html')).toBe('新');

  // Pulling first brings the colleague level with version 2, so only `index.html` differs on both
  // sides afterwards.
  await repository.pull({ cwd: colleague.path, projectId });
  colleague.write({ 'index.html': '同事' });
  await repository.push({ cwd: colleague.path, projectId });
  folder.write({ 'index.html': '我' });
  // The message has to end with the file name, so `index.html` must be the last file named and
  // stand directly after the colon.
  const conflict = {
    success: false,
    stage: 'repository_conflict',
    issues: [{ code: 'CODE_REPOSITORY_CONFLICT', message: expect.stringMatching(/：index\.html$/), suggestion: expect.any(String) }],
  };
  expect(await publish()).toEqual(conflict);
  // Trying again without an edit must be refused in the same way; the first attempt must not leave
  // a state that passes as resolved.
  expect(await publish()).toEqual(conflict);
  folder.write({ 'index.html': '我们' });
  // The refused attempts used up no version number, so this is 3.
  expect(await publish()).toMatchObject({ success: true, version: 3 });
});

test('only the running task’s own application is published, one publication at a time, with a note', async () => {
  const { publishCurrentCodeProject: publish, repositoryCurrentCodeProject: collaborate, request } = open();
  // A call that does not belong to the running task rejects, whereas a second publication at the
  // same time, further down, resolves with `success: false` and an issue.
  await expect(publish({ ...request, executionId: 'other' })).rejects.toThrow('正式发布工具只能操作当前正在执行的编程应用');
  await expect(collaborate({ ...request, projectId: 'other' })).rejects.toThrow('应用协作只能操作当前会话的应用');
  // The limit counts characters and not bytes: 500 of these pass below, although each takes three
  // bytes in UTF-8.
  await expect(publish({ ...request, releaseNote: '说'.repeat(501) })).rejects.toThrow('发布说明必须为 1 至 500 个字符');
  // Left without `await` so that the next call meets a publication that is still running. That
  // call must not disturb the first, which is awaited afterwards.
  const running = publish({ ...request, releaseNote: '说'.repeat(500) });
  expect(await publish(request)).toMatchObject({ success: false, issues: [{ code: 'RELEASE_IN_PROGRESS' }] });
  expect(await running).toMatchObject({ success: true });
  expect(await collaborate({ ...request, action: 'merge' })).toMatchObject({ clean: true });
});

// The slots are functions because the table is built before `beforeEach` has set `folder`.
test.each([
  ['a folder without 可修改', () => ({ readOnlyWorkspacePaths: [folder.path] }), '这个工作区没有开启“可修改”'],
  ['a template copy', () => ({ templateWorkspace: true }), '模板副本不能与正式应用的云端代码同步'],
])('%s is neither synced nor published by the assistant', async (_what, slot, refusal) => {
  const { repositoryCurrentCodeProject: collaborate, request, publish } = open({ slot: slot() });
  for (const action of ['pull', 'push']) await expect(collaborate({ ...request, action })).rejects.toThrow(refusal);
  await expect(publish()).rejects.toThrow(refusal);
  // The refusal has to come before a Git repository is created in the user's folder.
  expect(existsSync(join(folder.path, '.git'))).toBe(false);
});

// Each row names the request to disturb by its last path segment, then the answer and the result
// expected. An answer with a `credential` is returned as it stands, and its `maxSize` of 9 bytes
// is less than the package needs; the others become the fields of a thrown error.
test.each<[string, string, object, object]>([
  [
    'the upload is too large',
    'release-upload-credential',
    { credential: { uploadUrl: 'x', accessUrl: 'x', formData: {}, maxSize: 9 } },
    { stage: 'upload' },
  ],
  [
    'the code has to be synced',
    'releases',
    { status: 409, code: 'CODE_REPOSITORY_SYNC_REQUIRED' },
    { stage: 'submission', issues: [{ suggestion: expect.stringContaining('不要配置 Git 远端') }] },
  ],
  [
    'another release runs',
    'releases',
    { status: 409, message: '应用正在发布' },
    { stage: 'submission', issues: [{ code: 'RELEASE_IN_PROGRESS' }] },
  ],
])('when %s, the assistant gets the reason and may try again', async (_case, resource, answer, expected) => {
  const { apiJson } = platform.bindComputer('one');
  let isRefused = true;
  const { publish } = open({
    async apiJson(path, ...rest) {
      // Requests for other resources go through untouched, so the steps before the disturbed one
      // really happen.
      if (!isRefused || !path.endsWith(`/${resource}`)) return apiJson(path, ...rest);
      if ('credential' in answer) return answer;
      throw Object.assign(new Error('拒绝'), answer);
    },
  });
  expect(await publish()).toMatchObject({ success: false, ...expected });
  isRefused = false;
  // The same functions and folder are used again, so a failure must not leave the publication
  // marked as running.
  expect(await publish()).toMatchObject({ success: true });
});

/** Requests whose answer for this resource is handed to `receive`. */
function intercept(resource: string, receive: (answer: unknown) => unknown) {
  const computer = platform.bindComputer('one');
  const apiJson: typeof computer.apiJson = async (path, ...rest) => {
    // The platform handles the request before `receive` runs, so a test can lose an answer whose
    // effect has already taken place.
    const answer = await computer.apiJson(path, ...rest);
    // Matching the end of the path keeps `repository` from also catching `/repository/push` or
    // `/repository-upload-credential`.
    return path.endsWith(`/${resource}`) ? receive(answer) : answer;
  };
  // Built on the wrapped `apiJson` as well, because the requests for syncing go through the
  // repository service and would otherwise escape the interception.
  return { apiJson, repository: createCodeRepositoryService({ ...computer, apiJson, apiBase: () => platform.origin }) };
}
/**
 * Nests the causes as a failed `fetch` does, with the error code on the innermost one. That code
 * is the only difference between the two cases tested below.
 */
const lose = (cause: object) => () => {
  throw new Error('网络连接失败，请检查网络后重试', { cause: Object.assign(new TypeError('fetch failed'), { cause }) });
};

// The columns are the intercepted resource, the head commit expected in the cloud, where the empty
// text means that no code was sent, and the number of releases expected.
test.each([
  ['before the code is sent', 'repository', '', 0],
  ['while the package is uploaded', 'release-upload-credential', expect.any(String), 0],
  ['after the release was submitted', 'releases', expect.any(String), 1],
])('a stop %s', async (_when, resource, headCommitSha, submitted) => {
  const stopped = new AbortController();
  // The slot shares its abort controller with the test, so the task is stopped exactly when the
  // chosen answer arrives.
  const { publish, announceRelease, noteUnanswered, running, repository } = open({
    slot: { abort: stopped },
    ...intercept(resource, answer => {
      stopped.abort();
      return answer;
    }),
  });
  await publish().catch(() => {}); // nobody reads the answer
  expect((await repository.status({ cwd: folder.path, projectId: platform.projectId })).repository?.headCommitSha ?? '').toEqual(
    headCommitSha,
  );
  // A release that was submitted is announced despite the stop; one that was not leaves neither a
  // release nor an announcement.
  expect([await releases(), announceRelease.mock.calls]).toMatchObject(submitted ? [[{ version: 1 }], [[running, 1]]] : [[], []]);
  // The closing call is missing after a stop, so the execution stays noted as unanswered.
  expect(noteUnanswered.mock.calls).toEqual(submitted ? [['e', 'release']] : []);
});

test('a stop while a colleague’s changes are fetched leaves the user’s files as they are', async () => {
  const { publish, repository } = open();
  await publish();
  await platform.finishBuild();
  const colleague = makeFolder();
  await repository.pull({ cwd: colleague.path, projectId: platform.projectId });
  colleague.write({ 'index.html': '同事' });
  await repository.push({ cwd: colleague.path, projectId: platform.projectId });

  folder.write({ 'index.html': '我' });
  const stopped = new AbortController();
  let asked = 0;
  // Publishes from the same folder again, but with a task that can be stopped. The cloud is ahead
  // by the colleague's push, which forces a fetch.
  const second = open({
    slot: { abort: stopped },
    ...intercept('repository', answer => {
      if (++asked === 2) stopped.abort(); // the first answer is for the push, which finds the cloud ahead
      return answer;
    }),
  });
  await expect(second.publish()).rejects.toThrow('aborted');
  // A third request would show that syncing went on after the stop, and a changed file that the
  // merge had reached the user's folder.
  expect([asked, folder.read('index.html')]).toEqual([2, '我']);
});

test('a release whose answer is lost is not reported as failed, so that it is not made twice', async () => {
  // After a reset connection the request may have arrived, and here it did. A refused connection,
  // used below, means that it was never delivered, so that case may be reported as a plain
  // failure.
  const { publish, announceRelease } = open(intercept('releases', lose({ code: 'ECONNRESET' })));
  expect(await publish()).toMatchObject({ issues: [{ code: 'RELEASE_IN_PROGRESS', message: expect.stringContaining('不要重复发布') }] });
  expect([await releases(), announceRelease.mock.calls]).toMatchObject([[{ version: 1 }], [[{}]]]); // a stopped task's user hears only this
  // Finishes the first release, so that the second publication is not turned away because one is
  // still running.
  await platform.finishBuild();
  const offline = open(intercept('releases', lose({ code: 'ECONNREFUSED' })));
  expect(await offline.publish()).toMatchObject({
    issues: [{ code: 'RELEASE_SUBMISSION_FAILED', message: expect.stringContaining('网络连接失败') }],
  });
  expect(offline.announceRelease).not.toHaveBeenCalled();
});

test('a template comes only from its copy, with the chosen files, and is installed from there once approved', async () => {
  const templateSubmission = { categoryId: 'c', name: '巡店模板', includePaths: ['package.json', 'package-lock.json', 'index.html'] };
  const allowed = { templateWorkspace: true, templateSubmissionToolEnabled: true };
  const submit = (slot: Partial<ActiveCodeTask>, change = {}, deps = {}) => {
    const { publishCurrentCodeProject, request } = open({ slot, ...deps });
    return publishCurrentCodeProject({ ...request, templateSubmission: { ...templateSubmission, ...change } });
  };
  // Both permissions are set, but the task still works in the ordinary application folder, which
  // is not enough.
  await expect(submit(allowed)).rejects.toThrow('模板投稿必须在平台创建的独立副本中进行');
  // The same submission is accepted from this folder, whose name begins with `qiwu-template-`.
  const cwd = join(folder.path, 'qiwu-template-x');
  mkdirSync(cwd);
  folder.write(Object.fromEntries(Object.entries(app).map(([name, text]) => [`qiwu-template-x/${name}`, text])));
  await expect(submit({ ...allowed, cwd, templateSubmissionToolEnabled: false })).rejects.toThrow('当前企业未开通模板投稿能力');
  await expect(submit({ ...allowed, cwd }, { name: ' ' })).rejects.toThrow('模板名称、分类和说明不能为空');
  // An incomplete choice of files comes back as a validation issue the assistant can act on,
  // whereas the refusals above are thrown.
  expect(await submit({ ...allowed, cwd }, { includePaths: ['package.json'] })).toMatchObject({
    stage: 'validation',
    issues: [{ code: 'PACKAGE_LOCK_MISSING' }],
  });
  const { submission } = (await submit({ ...allowed, cwd })) as { submission: { id: string } };
  // Approval is what the operator's form would send; the template is then installed under the id
  // of its submission.
  const approval = new URLSearchParams({ id: submission.id, status: 'approved' });
  await fetch(`${platform.origin}/operator/code-template`, { method: 'POST', body: approval, redirect: 'manual' });
  const target = makeFolder();
  await open().repository.installTemplate({ cwd: target.path, templateId: submission.id });
  expect(target.read('index.html')).toBe(app['index.html']);

  const lost = intercept('template-submissions', lose({ code: 'ECONNRESET' }));
  // The submission may have arrived although its answer was lost, so the message has to warn
  // against sending it again.
  expect(await submit({ ...allowed, cwd }, {}, lost)).toMatchObject({
    success: false,
    issues: [{ message: expect.stringContaining('不要重复投稿') }],
  });
});

test('a packaging rejection carries an error code that says how to fix it', () => {
  // The code is chosen from the text of the error, so rewording a packaging message can change the
  // code. The name in front of the colon is replaced before the user sees it.
  expect(releaseValidationIssue(new Error('zaru：应用文件超过 10000 个，无法发布'))).toMatchObject({
    code: 'PROJECT_TOO_LARGE',
    message: 'AI 编程引擎：应用文件超过 10000 个，无法发布',
  });
  // A message that matches no known rule still gets a general code.
  expect(releaseValidationIssue(new Error('没有权限')).code).toBe('RELEASE_VALIDATION_FAILED');
});

test('a publication stays with the account that began it', async () => {
  const computer = platform.bindComputer('one');
  let signedIn = computer.getToken();
  const getToken = () => signedIn;
  const used = new Set<string>();
  // Switches the account during the very first request, so any later call of `getToken` would
  // return the token of the next account.
  const apiJson: typeof computer.apiJson = (path, token, init) => {
    used.add(token);
    signedIn = 'token of the next account';
    return computer.apiJson(path, token, init);
  };
  // The repository service shares this `getToken`, so syncing must also keep to the token with
  // which the publication began.
  const repository = createCodeRepositoryService({ apiJson, getToken, apiBase: () => platform.origin });
  const { projectId } = platform;
  const activeCodeTasks = new Map([['s', slotOf()]]);
  const publishing = createCodePublishing({ activeCodeTasks, announceRelease() {}, noteUnanswered() {}, apiJson, getToken, repository });
  expect(await publishing.publishCurrentCodeProject({ ...task, projectId, releaseNote: '第一版' })).toMatchObject({ success: true });
  // A single entry proves that every request of the publication carried the first token.
  expect([...used]).toEqual([computer.getToken()]);
});
