/*
 * Checks the rules around a coding task: what users may see of error messages, how a request is
 * parsed and turned into a prompt, and how attachments, introductions, the login shell and
 * template copies are handled. The file system is real, with a new temporary folder for each test,
 * while web answers are supplied by the tests and the login shell is a small script. Expected
 * texts are compared literally, so a change of wording in the code must be repeated here.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { publicText } from '../engine';
import { hasLocalIntroduction, hasPublishedIntroduction } from './codeIntroduction';
import { buildCodeTaskPrompt } from './codeTaskPrompt';
import { readCodeTaskRequest } from './codeTaskRequest';
import { createLoginShellEnvironment } from './loginShellEnvironment';
import { createProjectDirectory } from './projectDirectory';
import { safeAttachmentName, stageTaskAttachments } from './taskAttachments';
import { prepareCodeTemplateWorkspace } from './templateWorkspace';
import { type CodeMediaUnderstanding, codeMediaType } from './understandCodeMedia';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'code-rules-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));
/**
 * Creates a folder with its parents below the test's own folder and returns its full path.
 * Repeated calls with the same name are harmless, which `sectionsOf` relies on.
 */
const make = (name: string) => {
  mkdirSync(join(folder, name), { recursive: true });
  return join(folder, name);
};

// The name is replaced as a word of a sentence, also directly beside Chinese characters, but stays
// inside package names, quotes, property accesses and paths, where replacing it would break code
// or commands. The spread rows expect their text unchanged.
test.each<[string | undefined, string]>([
  ['zaru', 'AI 编程引擎'],
  ['Zaru-Build 出错', 'AI 编程引擎 出错'],
  ['ZARU_BUILD failed', 'AI 编程引擎 failed'],
  ['使用zaru完成', '使用AI 编程引擎完成'],
  ['zaru: error', 'AI 编程引擎: error'],
  ['xAI，', '模型服务，'],
  ...['zaru-sdk', "'zaru'", 'window.zaru', 'zaru-builder', 'zaru.', 'xai-sdk', '~/.zaru/skills'].map((text): [string, string] => [
    text,
    text,
  ]),
  [undefined, ''],
])('the message that users see instead of %s', (text, shown) => expect(publicText(text)).toBe(shown));

test('the folder of a new application is created, with its parents', async () => {
  const wanted = join(folder, '项目/订货');
  // The elements are evaluated in order: the first call trims the spaces and creates the folder,
  // the second finds it already there and must accept it.
  expect([await createProjectDirectory(` ${wanted} `), await createProjectDirectory(wanted)]).toEqual([wanted, wanted]);
  writeFileSync(join(folder, 'file'), '');
  await expect(createProjectDirectory(join(folder, 'file'))).rejects.toThrow('应用路径不是目录');
  await expect(createProjectDirectory(join(folder, 'file/x'))).rejects.toThrow('无法创建这个文件夹，请换一个位置（ENOTDIR）');
  await expect(createProjectDirectory('订货')).rejects.toThrow('请填写完整的文件夹路径');
});

test('a request is parsed once: its folders are checked and its switches resolved', () => {
  const main = make('main');
  const others = Array.from({ length: 13 }, (_, index) => make(`w${index}`));
  const read = (fields: object) => readCodeTaskRequest({ cwd: main, ...fields });
  // The task's own folder comes first and duplicates are dropped, then the list ends at ten:
  // `main` and `w0` to `w8`. As `w12` is no longer among them, it also disappears from the
  // read-only folders.
  expect(read({ workspacePaths: [others[0], main, ...others], readOnlyWorkspacePaths: [others[0], others[12]] })).toMatchObject({
    workspacePaths: [main, ...others.slice(0, 9)],
    readOnlyWorkspacePaths: [others[0]],
  });
  // Numbers are cut to whole ones between 1 and 80, and 40 stands in for what isn't a number.
  // `null` ends up as 1, like 0, whereas `undefined` gets the default.
  const turns = [0, 200, 12.7, 'viele', undefined, null].map(maxTurns => read({ maxTurns }).maxTurns);
  expect(turns).toEqual([1, 80, 12, 40, 40, 1]);
  // Publishing and template submission exclude each other: with all switches on,
  // `templateWorkspace` decides which of the two remains.
  const all = { publishProjectToolEnabled: true, templateSubmissionToolEnabled: true, templateHistoryToolEnabled: true };
  expect(read({ ...all, templateWorkspace: true }).tools).toMatchObject({
    publishProjectToolEnabled: false,
    templateSubmissionToolEnabled: true,
  });
  expect(read(all).tools).toMatchObject({ publishProjectToolEnabled: true, templateSubmissionToolEnabled: false });

  writeFileSync(join(folder, 'file'), '');
  expect(() => read({ cwd: 'relative' })).toThrow('请选择有效的本地应用目录');
  expect(() => read({ readOnlyWorkspacePaths: [join(folder, 'gone')] })).toThrow('本地应用目录不存在或已被移除，请重新选择应用目录');
  expect(() => read({ cwd: join(folder, 'file') })).toThrow('应用路径不是目录');
});

/**
 * Runs a request through the real parser before building the prompt, so these tests cover both
 * steps together. `extra` is spread last and can thus replace the empty attachments and media.
 */
const sectionsOf = (fields: object, extra: object = {}) => {
  const media: CodeMediaUnderstanding = { status: 'none', text: '' };
  const prompt = buildCodeTaskPrompt({
    ...readCodeTaskRequest({ cwd: make('app'), task: '做个待办', ...fields }),
    attachments: [],
    media,
    ...extra,
  });
  // Only headings at the start of a line count as sections; the same brackets within a sentence
  // are ignored.
  return { prompt, sections: [...prompt.matchAll(/^【(.+?)】/gm)].map(([, name]) => name) };
};

test('the prompt has the sections that the request calls for, in their order', () => {
  const always = ['浏览器公开访问', '平台内部能力保密', '客户端交互', '子任务控制', '技能安装规则'];
  const end = ['平台能力优先', '支付默认方案', '桌面端预览诊断'];
  const standard = ['标准 Code 安全约束', '允许访问的域名', '可选平台 API 与接口文档'];
  const plain = sectionsOf({});
  expect(plain.sections).toEqual([
    '当前应用根目录',
    '交付要求',
    '正式发布记录查询',
    '正式发布',
    ...always,
    ...standard,
    '新应用开发基线',
    ...end,
  ]);
  expect(plain.prompt.startsWith('做个待办\n\n【当前应用根目录】')).toBe(true);

  const template = { templateWorkspace: true, templateSubmissionToolEnabled: true, templateHistoryToolEnabled: true };
  // In a template workspace the submission sections take the place of the release sections, and
  // the three `standard` ones are absent.
  const full = sectionsOf({ ...template, mode: 'full', releaseHistoryToolEnabled: false, instructions: '用 TypeScript' });
  const ownRules = ['当前应用根目录', '编程助手执行规范', '交付要求', '模板投稿记录查询', '模板投稿'];
  expect(full.sections).toEqual([...ownRules, ...always, '新应用开发基线', ...end]);

  const other = make('资料');
  const application = { appId: 'a', apiKey: 'sk-secret', keyConfigured: 'yes', aiAssistantToolPath: 'mcp' };
  const rich = sectionsOf(
    {
      workspacePaths: [other],
      readOnlyWorkspacePaths: [other],
      externalApiApplication: application,
      apiManifest: [{ id: 'x' }],
      mode: 'full',
    },
    {
      attachments: [{ name: '图.png', mimeType: 'image/png', url: '', relativePath: '.qiwu/attachments/b/01-图.png' }],
      media: { status: 'failed', text: '超时' },
    },
  );
  expect(rich.sections.slice(0, 4)).toEqual(['用户附件', '媒体理解回退', '当前应用根目录', '已启用工作区']);
  expect(rich.prompt).toContain('- 图.png（image/png）：.qiwu/attachments/b/01-图.png');
  expect(rich.prompt).toContain(`\n- ${other}（只读）`);
  expect(rich.prompt).toContain('【企业 API 参考】');
  // The path was given as `mcp`, so the leading slash has been added. The key itself must never
  // reach the prompt.
  expect(rich.prompt).toContain('"aiAssistantToolPath":"/mcp"');
  expect(rich.prompt).not.toMatch(/sk-secret|当前应用已签发/);
});

test('a message’s files are stored in the private folder, which Git ignores and which keeps five messages', () => {
  const root = make('app');
  writeFileSync(join(root, '.gitignore'), 'dist');
  // `as never` lets the tests pass incomplete files, such as one without content, past the type
  // checker.
  const stage = (files: object[]) => stageTaskAttachments(root, '../s', files as never, { absolutePaths: false, log: () => {} });
  const file = { name: '../a:b.png', base64: Buffer.from('图').toString('base64') };
  const staged = stage(Array(7).fill(file));
  // Of seven files six are kept. The number prefix keeps equal names apart, and `../a:b.png`
  // becomes `-a-b.png`, which can't lead out of the folder.
  expect(staged.map(({ relativePath }) => basename(relativePath))).toEqual([1, 2, 3, 4, 5, 6].map(number => `0${number}--a-b.png`));
  expect(readFileSync(join(root, staged[0].relativePath), 'utf8')).toBe('图');
  // The original file had no final line break, so one must be added first; otherwise the new text
  // would be joined to `dist`.
  expect(readFileSync(join(root, '.gitignore'), 'utf8')).toBe('dist\n# 栖梧AI 编程：会话附件等本地缓存\n.qiwu/\n');

  const batches = join(root, '.qiwu/attachments');
  // These folders and those of the two messages exceed five, so older ones must go while the
  // newest message stays readable.
  for (let index = 0; index < 6; index++) mkdirSync(join(batches, `old-${index}`));
  const [{ relativePath }] = stage([file]);
  expect(readdirSync(batches)).toHaveLength(5);
  expect(readFileSync(join(root, relativePath), 'utf8')).toBe('图');
  expect(readFileSync(join(root, '.gitignore'), 'utf8').match(/\.qiwu/g)).toHaveLength(1);

  expect(() => stage([{ name: 'x' }])).toThrow('附件内容为空，请重新上传');
  // Each file is below 20 MB, but three make 57 MB and exceed the limit of 50 MB for one message.
  const large = { base64: Buffer.alloc(19 * 1024 * 1024).toString('base64') };
  expect(() => stage([{ base64: Buffer.alloc(21 * 1024 * 1024).toString('base64') }])).toThrow('单个附件不能超过 20MB');
  expect(() => stage([large, large, large])).toThrow('单次发送的附件总大小不能超过 50MB');

  // Six folders are one more than are kept, so cleaning up through the link would delete some of
  // them. The call must refuse the link instead.
  const documents = make('documents');
  for (let index = 0; index < 6; index++) mkdirSync(join(documents, `${index}`));
  const hostile = make('hostile/.qiwu');
  symlinkSync(documents, join(hostile, 'attachments'));
  expect(() => stageTaskAttachments(join(folder, 'hostile'), 's', [file], { absolutePaths: false, log: () => {} })).toThrow('链接');
  expect(readdirSync(documents)).toHaveLength(6);

  // Here `.gitignore` is a link to a file of another project. Staging succeeds, but must not write
  // through the link.
  const linked = make('linked');
  symlinkSync(join(root, 'list.txt'), join(linked, '.gitignore'));
  writeFileSync(join(root, 'list.txt'), '');
  stageTaskAttachments(linked, 's', [file], { absolutePaths: false, log: () => {} });
  expect(readFileSync(join(root, 'list.txt'), 'utf8')).toBe('');
});

test('names and kinds of attachments', () => {
  expect(safeAttachmentName('.env', 2)).toBe('03-env');
  // 120 characters are shortened to 75, and the extension survives the cut.
  expect(safeAttachmentName(`${'春茶'.repeat(60)}.pdf`, 0)).toMatch(/^01-(春茶){37}春\.pdf$/);
  expect(safeAttachmentName('\u0007', 9)).toBe('10-attachment');
  expect(codeMediaType({ name: '录屏.MOV?token=1' })).toBe('video');
  // The MIME type settles this case; `png` at the start of the name must not make it an image.
  expect(codeMediaType({ mimeType: 'application/pdf', name: 'png.pdf' })).toBe('');
  expect(codeMediaType({ url: 'https://x/a.webp' })).toBe('image');
});

/**
 * Passing `undefined` as headers selects the default, so the 404 case can set the status alone.
 */
const html = (body: string, headers: object = { 'content-type': 'text/html; charset=utf-8' }, status = 200) =>
  new Response(body, { status, headers: headers as HeadersInit });
/**
 * Capitals, a double space and mixed quotes check that the marker is recognised in any usual HTML
 * spelling.
 */
const mark = '<META  name=\'qiwu-page\' content="introduction" />';
// Answers are functions, so that the rejected promise only arises inside its own test. The size
// limit of 524,288 bytes is inclusive: the padded page passes and one more space fails. The rows
// with a password, another path or a file address return a marked page, so only the address can
// cause the refusal.
test.each([
  ['a marked page', 'https://a/b/introduction.html', () => html(mark), true],
  ['the start page of a single-page application', 'https://a/introduction.html', () => html('<meta name="viewport">'), false],
  ['a missing page', 'https://a/introduction.html', () => html(mark, undefined, 404), false],
  ['no page', 'https://a/introduction.html', () => html(mark, { 'content-type': 'application/json' }), false],
  ['the largest page', 'https://a/introduction.html', () => html(mark.padEnd(524_288)), true],
  ['a larger page', 'https://a/introduction.html', () => html(mark.padEnd(524_289)), false],
  ['an address with a password', 'https://u:p@a/introduction.html', () => html(mark), false],
  ['another path', 'https://a/introduction.html/x', () => html(mark), false],
  ['a file', 'file:///introduction.html', () => html(mark), false],
  ['no connection', 'https://a/introduction.html', () => Promise.reject(new Error('offline')), false],
])('an introduction is published: %s', async (_what, address, answer, expected) => {
  expect(await hasPublishedIntroduction(address, async () => answer())).toBe(expected);
});

test('an introduction in the project', () => {
  const root = make('app/web/public');
  expect(hasLocalIntroduction(join(folder, 'app'))).toBe(false);
  // An empty file is enough: in the project only its presence counts, not the marker.
  writeFileSync(join(root, 'introduction.html'), '');
  expect(hasLocalIntroduction(join(folder, 'app'))).toBe(true);
});

test('the login shell’s variables are read after its other output, and it is queried once', () => {
  const shell = join(folder, 'shell');
  // Acts as the login shell: records each call, prints a misleading `欢迎=1`, then runs the command
  // it receives as its second argument. The variable's value contains `=` and a line break, so
  // reading the output line by line would damage it.
  writeFileSync(
    shell,
    `#!/bin/sh\necho asked >> ${folder}/asked\necho 欢迎=1\nexport FROM_SHELL='a=b\nc' PATH=/from/shell:/usr/bin:/bin\neval "$2"\n`,
    { mode: 0o755 },
  );
  const before = { ...process.env };
  process.env.SHELL = shell;
  try {
    const environment = createLoginShellEnvironment({ log: () => {} });
    expect(environment()).toMatchObject({ FROM_SHELL: 'a=b\nc', HOME: before.HOME, PATH: expect.stringContaining('/from/shell') });
    expect(environment()).not.toHaveProperty('欢迎');
    expect(readFileSync(join(folder, 'asked'), 'utf8')).toBe('asked\n');
    // A second environment is needed, because the first keeps its answer. A shell that can't be
    // started leaves the process's own variables in use and logs one line.
    process.env.SHELL = join(folder, 'missing');
    const lines: string[] = [];
    const without = createLoginShellEnvironment({ log: (_level, line) => lines.push(line) });
    expect(without()).toMatchObject({ HOME: before.HOME });
    expect(lines).toEqual([expect.stringContaining('[code-shell] 读取登录环境失败：')]);
  } finally {
    process.env.SHELL = before.SHELL;
    // Assigning `undefined` to a variable in `process.env` stores the text "undefined", so a
    // variable that was unset must be deleted.
    if (before.SHELL === undefined) delete process.env.SHELL;
  }
});

test('a template copy can be changed and restored, and is found again', () => {
  const source = make('crm/src');
  writeFileSync(join(source, 'index.js'), '原来');
  // `make` also creates `node_modules`, without which writing `x.js` would fail. None of these
  // three files may reach the copy, hence the count of 1 below.
  for (const name of ['.env', 'local.sqlite', 'node_modules/x.js']) writeFileSync(join(make('crm/node_modules'), '..', name), '');
  const request = { sourcePath: join(folder, 'crm'), basePath: join(folder, 'copies'), projectId: 'p/1', templateName: '示例模板' };
  const made = prepareCodeTemplateWorkspace(request);
  // The slash in `p/1` and each of the four Chinese characters become a hyphen; six varying
  // characters keep copies apart.
  expect(made.workspacePath).toMatch(/copies\/qiwu-template-p-1-\w{6}\/----$/);
  expect([made.fileCount, readdirSync(made.workspacePath).sort()]).toEqual([1, ['.qiwu-template-recovery', 'src']]);
  // The change must show up neither in the recovery copy nor in the source, so the three don't
  // share files. Passing the workspace again returns the same result and keeps the change.
  writeFileSync(join(made.workspacePath, 'src/index.js'), '改过');
  expect(readFileSync(join(made.recoveryPath, 'src/index.js'), 'utf8')).toBe('原来');
  expect(readFileSync(join(source, 'index.js'), 'utf8')).toBe('原来');
  expect(prepareCodeTemplateWorkspace({ ...request, existingWorkspacePath: made.workspacePath })).toEqual(made);
  expect(readFileSync(join(made.workspacePath, 'src/index.js'), 'utf8')).toBe('改过');
  // The source folder isn't a prepared copy, so it isn't reused and a new one is made. An empty
  // project id is replaced by `project` in the folder's name.
  const other = prepareCodeTemplateWorkspace({ ...request, existingWorkspacePath: source, projectId: '' });
  expect(other.workspacePath).toContain('/qiwu-template-project-');
  expect(() => prepareCodeTemplateWorkspace({ sourcePath: join(folder, 'gone') })).toThrow('模板来源目录不存在');
});
