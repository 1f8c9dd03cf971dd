import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, type Zippable, zipSync } from 'fflate';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { skillsBridge } from '../../../common/bridge/skills';
import { descriptionOf } from '../../../common/skillText';
import { createTestIpc } from '../../../tests/support/ipc';
import { createSkillLibrary } from './skillLibrary';
import { registerSkillLibrary, withoutSecrets } from './skillLibraryIpc';

let home: string;
let userDataDir: string;
let user: string | undefined;
beforeEach(() => {
  user = undefined;
  home = mkdtempSync(join(tmpdir(), 'library-'));
  userDataDir = join(home, 'data');
  mkdirSync(userDataDir);
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

const skillMd = '---\nname: 周报\ndescription: 写周报时使用\n---\n\n# 周报\n';
const engineSkills = () => join(home, '.zaru/skills');
const deployed = (name: string) => join(engineSkills(), name);

async function open({ mode = 'full' } = {}) {
  const { ipc, ask } = createTestIpc();
  const log = vi.fn();
  const library = createSkillLibrary({ userDataDir, homeDir: home, userId: () => user, log });
  const pickZip = async () => join(home, 'skill.zip');
  registerSkillLibrary({ ipc, library, apiBase: () => 'http://127.0.0.1:9', getDeviceToken: () => '', pickZip, log });
  await ask(skillsBridge.setCodeMode, mode);
  const upload = (more: object) => ask(skillsBridge.upload, { name: 'weekly', assistants: ['code'], ...more });
  const uploadZip = (zip: Uint8Array) => {
    writeFileSync(join(home, 'skill.zip'), zip);
    return upload({ zipPath: join(home, 'skill.zip') });
  };
  return { ask, library, upload, uploadZip, log };
}

test('an uploaded skill is available to the next run of its usage, and not after its removal', async () => {
  const { ask, library, uploadZip } = await open();
  const packed = zipSync({ 'weekly/SKILL.md': strToU8(skillMd), 'weekly/scripts/run.js': strToU8('1') });
  expect(await uploadZip(packed)).toMatchObject({
    kind: 'skill',
    name: 'weekly',
    format: 'zip',
    description: '写周报时使用',
    enabled: true,
  });
  library.syncSkillsForUsage('code');
  expect(readFileSync(join(deployed('weekly'), 'scripts/run.js'), 'utf8')).toBe('1');
  library.syncSkillsForUsage('desktop');
  expect(existsSync(deployed('weekly'))).toBe(false);

  const again = createSkillLibrary({ userDataDir, homeDir: home, log: () => {} });
  again.syncSkillsForUsage('code');
  await ask(skillsBridge.setEnabled, { kind: 'skill', name: 'weekly', enabled: false });
  library.syncSkillsForUsage('code');
  expect(existsSync(deployed('weekly'))).toBe(false);
  await ask(skillsBridge.setEnabled, { kind: 'skill', name: 'weekly', enabled: true });
  library.syncSkillsForUsage('code');
  expect(await ask(skillsBridge.remove, { kind: 'skill', name: 'weekly' })).toEqual({ removed: true });
  expect([existsSync(deployed('weekly')), readdirSync(join(userDataDir, 'skills'))]).toEqual([false, []]);
  expect(await ask(skillsBridge.list)).toEqual({ skills: [], mcpServers: [] });
});

const link: Zippable = { 'SKILL.md': strToU8(skillMd), keys: [strToU8('/etc/ssh'), { os: 3, attrs: (0o120777 << 16) >>> 0 }] };
const many: Zippable = Object.fromEntries(Array.from({ length: 501 }, (_, at) => [`f${at}`, strToU8('x')]));
test.each<[string, Uint8Array, string]>([
  ['a link', zipSync(link), '技能包不能包含符号链接'],
  [
    'a path that escapes its folder',
    zipSync({ 'SKILL.md': strToU8(skillMd), 'a/../../../out.txt': strToU8('x') }),
    '技能包里有指向目录之外的文件',
  ],
  [
    'an escaping path with backslashes',
    zipSync({ 'SKILL.md': strToU8(skillMd), '..\\out.txt': strToU8('x') }),
    '技能包里有指向目录之外的文件',
  ],
  ['a whole path', zipSync({ 'SKILL.md': strToU8(skillMd), '/out.txt': strToU8('x') }), '技能包里有指向目录之外的文件'],
  ['no SKILL.md', zipSync({ 'readme.md': strToU8('x') }), '技能包里必须有 SKILL.md'],
  ['too many files', zipSync({ 'SKILL.md': strToU8(skillMd), ...many }), '技能包不能超过 500 个文件'],
  ['too many bytes', new Uint8Array(20 * 1024 * 1024 + 1), '技能包不能超过 20MB'],
  [
    'far more bytes once unpacked',
    zipSync({ 'SKILL.md': strToU8(skillMd), a: new Uint8Array(101 * 1024 * 1024) }, { level: 1 }),
    '技能包解压后不能超过 100MB',
  ],
  ['content that is not a zip', strToU8('not a zip'), '技能包不是有效的 zip 文件'],
])('a package with %s is rejected entirely', async (_what, zip, sentence) => {
  const { ask, uploadZip } = await open();
  await expect(uploadZip(zip)).rejects.toThrow(sentence);
  expect(readdirSync(home).sort()).toEqual(['data', 'skill.zip']);
  expect(readdirSync(userDataDir)).toEqual([]);
  expect(await ask(skillsBridge.list)).toEqual({ skills: [], mcpServers: [] });
});

test('a file that unpacks to more than its declared size is refused, and the existing skill is kept', async () => {
  const { uploadZip, library } = await open();
  await uploadZip(zipSync({ 'SKILL.md': strToU8(skillMd) }));
  const zip = Buffer.from(zipSync({ 'SKILL.md': strToU8(skillMd), big: new Uint8Array(5_000_000) }));
  const entry = zip.lastIndexOf(Buffer.from([0x50, 0x4b, 1, 2]));
  zip.writeUInt32LE(10, entry + 24);
  await expect(uploadZip(zip)).rejects.toThrow('技能包里的文件无法解压：big');
  expect(library.readFile('weekly/SKILL.md')).toBe(skillMd);
});

test.each<[string, string | undefined]>([
  [' Weekly.Report_2 ', 'weekly.report_2'],
  ['..', undefined],
  ['...', undefined],
  ['a.', undefined],
  ['a/b', undefined],
  ['周报', undefined],
  ['', undefined],
])('the name %j becomes %j', async (name, kept) => {
  const { upload } = await open();
  const saved = upload({ name, content: '# 周报' });
  if (kept) expect(await saved).toMatchObject({ name: kept });
  else await expect(saved).rejects.toThrow('技能名只能包含字母、数字、-、_、.');
});

describe('MCP servers', () => {
  const inner = { command: 'npx', args: ['-y', 'tool'], env: { KEY: 'secret' } };
  test.each<[string, string]>([
    ['', 'MCP 配置不能为空'],
    ['{}', 'MCP 配置不能为空'],
    ['{', 'MCP 配置必须是合法 JSON'],
    ['{"mcpServers":{"a":{"args":[]}}}', 'MCP 配置必须包含 command 或 url'],
    ['{"a":{"url":"http://x","headers":{"Authorization":"H"}}}', '暂不支持带 headers 的远程服务'],
    ['{"a":{"url":"http://x"},"b":{"url":"http://y"}}', 'MCP 配置必须包含 command 或 url'],
  ])('the configuration %j is refused', async (config, sentence) => {
    const { ask } = await open();
    await expect(ask(skillsBridge.upsertMcp, { name: 'tool', config })).rejects.toThrow(sentence);
  });

  test('a configuration nested under its name is stored, and offered to the runs of its scope', async () => {
    const { ask, library } = await open();
    const config = JSON.stringify({ mcpServers: { tool: inner } });
    await ask(skillsBridge.upsertMcp, { name: 'Tool', config, assistants: ['code'] });
    expect(library.mcpServersForUsage('code')).toMatchObject([{ name: 'tool', config: inner }]);
    expect(library.mcpServersForUsage('desktop')).toEqual([]);
    await ask(skillsBridge.setScope, { kind: 'mcp', name: 'tool', assistants: [] });
    expect(library.mcpServersForUsage('desktop')).toHaveLength(1);
  });
});

test('a backup holds nothing that may be a key', () => {
  const env = { KEY: 'secret' };
  const remote = withoutSecrets({ url: 'https://user:secret@x.com/mcp?key=secret#secret', env, auth: 'secret' });
  expect(remote).toEqual({ url: 'https://x.com/mcp', env: { KEY: '' } });
  expect(withoutSecrets({ command: 'npx', args: ['tool', '--token=secret'], env })).toEqual({ command: 'npx', env: { KEY: '' } });
});

test('names of the system’s own skills and servers are refused', async () => {
  const { ask, upload } = await open();
  const refusal = '这个名称由系统使用，请换一个';
  for (const name of ['make-diagram', 'Marketplace-Preparation', 'ui-ux-pro-max'])
    await expect(upload({ name, content: skillMd })).rejects.toThrow(refusal);
  await expect(ask(skillsBridge.upsertMcp, { name: 'qiwu-media', config: '{"url":"http://x"}' })).rejects.toThrow(refusal);
});

test('only the full mode allows what the user has added', async () => {
  const { ask, upload } = await open({ mode: 'standard' });
  const sentence = '自行上传技能需要开通全功能 AI 编程';
  await expect(upload({ content: skillMd })).rejects.toThrow(sentence);
  await expect(ask(skillsBridge.pickZip)).rejects.toThrow(sentence);
  await expect(ask(skillsBridge.upsertMcp, { name: 'a', config: '{"url":"http://x"}' })).rejects.toThrow(sentence);
  await expect(ask(skillsBridge.setEnabled, { kind: 'skill', name: 'none', enabled: true })).rejects.toThrow('技能不存在');
});

test('a skill that the engine installed is listed, and becomes the user’s own when it is switched off', async () => {
  for (const [name, marker] of [
    ['我的 Skill', ''],
    ['cloud', '.qiwu-version'],
    ['make-diagram', ''],
  ]) {
    mkdirSync(deployed(name), { recursive: true });
    writeFileSync(join(deployed(name), 'SKILL.md'), skillMd);
    if (marker) writeFileSync(join(deployed(name), marker), '1');
  }
  const { ask, library } = await open();
  expect((await ask(skillsBridge.list)) as object).toMatchObject({
    skills: [{ name: '我的 Skill', source: 'user', enabled: true, assistants: ['code'], description: '写周报时使用' }],
  });
  await ask(skillsBridge.setEnabled, { kind: 'skill', name: '我的 Skill', enabled: false });
  library.syncSkillsForUsage('code');
  expect(readdirSync(engineSkills()).sort()).toEqual(['cloud', 'make-diagram']);
  await ask(skillsBridge.setEnabled, { kind: 'skill', name: '我的 Skill', enabled: true });
  createSkillLibrary({ userDataDir, homeDir: home, log: () => {} }).syncSkillsForUsage('code');
  expect(readFileSync(join(deployed('我的 Skill'), 'SKILL.md'), 'utf8')).toBe(skillMd);
});

test('each user of the computer sees and runs only their own entries, and what their runs installed', async () => {
  const config = (key: string) => JSON.stringify({ command: 'npx', env: { ERP_KEY: key } });
  const old = await open();
  await old.upload({ content: skillMd });
  await old.ask(skillsBridge.upsertMcp, { name: 'erp', config: config('旧'), assistants: ['code'] });

  user = 'first'; // the entries of an older version have no owner
  const { ask, library, upload } = await open();
  const seen = async () => {
    const { skills, mcpServers } = (await ask(skillsBridge.list)) as { [list: string]: { name: string }[] };
    library.syncSkillsForUsage('code');
    const run = [...readdirSync(engineSkills()), ...library.mcpServersForUsage('code').map(({ name }) => name)];
    expect(run.sort()).toEqual([...skills, ...mcpServers].map(({ name }) => name).sort());
    return run;
  };
  expect(await seen()).toEqual(['erp', 'weekly']);
  mkdirSync(deployed('installed'));
  writeFileSync(join(deployed('installed'), 'SKILL.md'), skillMd);
  expect(await seen()).toEqual(['erp', 'installed', 'weekly']);

  user = 'second';
  expect(await seen()).toEqual([]);
  const taken = '另一个账号已使用这个名称';
  for (const name of ['weekly', 'installed']) await expect(upload({ name, content: '# 别人的' })).rejects.toThrow(taken);
  await expect(ask(skillsBridge.upsertMcp, { name: 'erp', config: config('新') })).rejects.toThrow(taken);
  const platform = { name: 'weekly', description: '', version: '', source: 'platform', format: 'md' } as const;
  expect(() => library.saveSkill(platform, new Map())).toThrow('请先在那个账号里删除它');
  await expect(ask(skillsBridge.setEnabled, { kind: 'mcp', name: 'erp', enabled: true })).rejects.toThrow('技能不存在');
  expect(await ask(skillsBridge.remove, { kind: 'skill', name: 'weekly' })).toEqual({ removed: false });
  await expect(ask(skillsBridge.readFile, 'weekly/SKILL.md')).rejects.toThrow('文件不存在');
  await upload({ name: 'mine', content: skillMd });
  expect(await seen()).toEqual(['mine']);

  user = 'first';
  expect(await seen()).toEqual(['erp', 'installed', 'weekly']);
  expect(library.mcpServersForUsage('code')).toMatchObject([{ config: { env: { ERP_KEY: '旧' } } }]);
});

test('nothing outside the library can be read through it', async () => {
  const { ask, upload } = await open();
  await upload({ content: '# 周报', description: '写 "周报" 时: 使用' });
  const text = (await ask(skillsBridge.readFile, 'weekly/SKILL.md')) as string;
  expect(descriptionOf(text)).toBe('写 "周报" 时: 使用');
  for (const path of ['../skill-library.json', join(userDataDir, 'skill-library.json'), '/etc/hostname'])
    await expect(ask(skillsBridge.readFile, path)).rejects.toThrow('文件不存在');
});

test.each([
  ['---\nname: a\ndescription: >-\n  第一行\n  第二行\nother: x\n---\n', '第一行 第二行'],
  ["---\ndescription: 'it''s'\n---", "it's"],
  ['# 没有', ''],
])('the description of %j', (text, description) => expect(descriptionOf(text)).toBe(description));

test('a skill whose replacement was interrupted by a kill is restored at the next start', () => {
  const start = () => createSkillLibrary({ userDataDir, homeDir: home, log: vi.fn() });
  const interrupted = join(userDataDir, 'skills/.周报.0123abcd.old');
  mkdirSync(interrupted, { recursive: true });
  writeFileSync(join(interrupted, 'SKILL.md'), skillMd);
  expect(start().readFile('周报/SKILL.md')).toBe(skillMd);
});
