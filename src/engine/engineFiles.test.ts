/*
 * Checks what the engine's helpers write to disk and pass on the command line, using real files in
 * a temporary home folder that is created and deleted around each test. Settings come from an
 * in-memory store backed by `saved`, which tests assign directly to play a user's choices. Small
 * helpers write a file through the code under test and parse it back, so that expectations concern
 * the parsed content and not the layout. Later tests cover limits, session matching, skill folders
 * and the following of a session's event file.
 */
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { parse } from 'smol-toml';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createEnv } from '../env';
import { buildArgs, normalizeMaxTurns } from './commandLine';
import { createSkillsWriter, writeBundledCodeSkills } from './engineSkills';
import { runTimes } from './runTimes';
import { createSandboxWriter, toolchainReadPaths } from './sandboxConfig';
import { createSecuritySettings } from './securitySettings';
import { canResume, createSessionMap, sessionTerms } from './sessions';
import { runKind, type SavedSecurity, type ZaruTaskOptions } from './types';
import { createConfigWriter } from './zaruConfig';
import { createZaruSessionLifecycleFollower } from './zaruSessionUpdateFollower';

let homeDir: string;
let userDataDir: string;
/**
 * `undefined` stands for a user who has saved nothing. An assignment takes effect on the next
 * read, even for settings objects created earlier, because `getState` builds its result from the
 * current value.
 */
let saved: Partial<SavedSecurity> | undefined;
const env = createEnv({ QIWU_API_DEV: 'https://server' });
const store = {
  getState: () => ({ security: saved }),
  saveState: ({ security }: { security?: SavedSecurity }) => void (saved = security),
};

beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), 'engine-files-'));
  // Lies inside the home folder, so one removal after the test cleans up both.
  userDataDir = join(homeDir, 'data');
  saved = undefined;
});
afterEach(() => rmSync(homeDir, { recursive: true, force: true }));

/**
 * A function, since `homeDir` has no value until `beforeEach` has run.
 */
const security = () => createSecuritySettings({ store, env, homeDir });
const standard = { usage: 'code', codeMode: 'standard' } as const;
const full = { usage: 'code', codeMode: 'full' } as const;

test('only booleans and strings are saved, and defaults fill what a user never chose', () => {
  const { saveSecuritySettings } = security();
  // The string `'false'` isn't a boolean, so `allowShell` gets its default, true, instead of being
  // read as a choice. In the folder list, `' ~/文档 '` is trimmed, while the empty string and the
  // number are dropped. The two deny lists aren't saved at all.
  saveSecuritySettings({ allowShell: 'false', allowNetwork: false, allowedDirs: [' ~/文档 ', '', 5, '/a'], denyPaths: [], denyRules: [] });
  expect(saved).toEqual({
    allowedDirs: ['~/文档', '/a'],
    allowShell: true,
    allowNetwork: false,
    allowSubagents: true,
    allowOpenApps: false,
    allowComputerUse: true,
  });
  // Put straight into the store, past the checks made on saving, so this shows that reading also
  // repairs malformed values: a string in place of a list becomes an empty list, and null becomes
  // the default.
  saved = { allowedDirs: 'x' as unknown as string[], allowShell: null as unknown as boolean, allowOpenApps: true };
  expect(security().getSecuritySettings()).toMatchObject({
    allowedDirs: [],
    allowShell: true,
    sandboxBase: 'off',
    denyRules: { length: 7 },
  });
});

test('new files go to the first safe folder that is still there', () => {
  const { allowedDirs, outputRoot } = security();
  const workspace = join(userDataDir, 'workspace');
  saved = { allowedDirs: ['~/gone', '~/here', '~/here'] };
  // Neither folder exists yet, so the workspace is the fallback. Once `here` is created, it is
  // chosen over the missing `gone` listed before it.
  expect(outputRoot(userDataDir)).toBe(workspace);
  mkdirSync(join(homeDir, 'here'));
  expect(outputRoot(userDataDir)).toBe(join(homeDir, 'here'));
  // The list itself, unlike `outputRoot`, keeps folders that don't exist. It starts with the
  // workspace and drops the duplicate.
  expect(allowedDirs(userDataDir)).toEqual([workspace, join(homeDir, 'gone'), join(homeDir, 'here')]);
});

const readOnly = { readOnlyWorkspacePaths: ['/w'] };
// The columns are the label, the run's options, the open-apps switch, the expected sandbox
// argument and the profiles then found in the file. The last two rows differ in the protected
// workspace alone: it brings the sandbox back where open apps would turn it off.
test.each([
  ['desktop', {}, false, 'qiwu-desktop', ['qiwu-desktop', 'qiwu-desktop-code']],
  ['desktop, open apps', {}, true, 'off', ['qiwu-desktop-code']],
  ['standard code', standard, false, 'qiwu-desktop-code', ['qiwu-desktop', 'qiwu-desktop-code']],
  ['standard code, open apps', standard, true, 'qiwu-desktop-code', ['qiwu-desktop-code']],
  ['full code', full, false, 'qiwu-desktop-code', ['qiwu-desktop', 'qiwu-desktop-code']],
  // The file keeps the profiles that the previous run wrote.
  ['full code, open apps', full, true, 'off', ['qiwu-desktop', 'qiwu-desktop-code']],
  ['full code, open apps, a protected workspace', { ...full, ...readOnly }, true, 'qiwu-desktop-code', ['qiwu-desktop-code']],
] as const)('sandbox of a run: %s', (_kind, options, allowOpenApps, argument, profiles) => {
  const write = createSandboxWriter({ security: security(), env, homeDir });
  // An earlier standard code run leaves a file behind, so the second write meets existing profiles
  // instead of an empty folder.
  write({ userDataDir, cwd: '/earlier', kind: runKind(standard) });
  saved = { allowOpenApps };
  write({ userDataDir, cwd: '/p', kind: runKind(options as Partial<ZaruTaskOptions>), ...(options as object) });
  // The argument comes from the settings and the profiles from the file, so the two must agree: in
  // each row whose argument isn't `off`, the named profile is in the list.
  expect(security().currentSandboxArg(runKind(options as Partial<ZaruTaskOptions>))).toBe(argument);
  expect(Object.keys(readProfiles())).toEqual(profiles);
});

/**
 * Reads the file anew on each call, so a test can look at it after each write.
 */
const readProfiles = () =>
  parse(readFileSync(join(homeDir, '.zaru/sandbox.toml'), 'utf8')).profiles as Record<string, Record<string, string[]>>;

// The two booleans say whether `restrict_network` follows the user's switch and whether safe
// folders are writable. A standard code run ignores both settings.
test.each([
  ['desktop', {}, 'qiwu-desktop', true, true],
  ['full code', full, 'qiwu-desktop-code', true, true],
  ['standard code', standard, 'qiwu-desktop-code', false, false],
] as const)('the network switch and the safe folders in a %s run', (_kind, options, name, followsSwitch, writesSafeFolders) => {
  for (const allowNetwork of [true, false]) {
    saved = { allowNetwork, allowedDirs: ['/safe'] };
    createSandboxWriter({ security: security(), env, homeDir })({
      userDataDir,
      cwd: '/p',
      kind: runKind(options as Partial<ZaruTaskOptions>),
    });
    const { restrict_network, read_write } = readProfiles()[name];
    // With the network switched off, a desktop run expects `true && !false`, a restricted network;
    // a standard code run expects false for both values of the switch. The safe folder doesn't
    // depend on the switch.
    expect([restrict_network, read_write.includes('/safe')]).toEqual([followsSwitch && !allowNetwork, writesSafeFolders]);
  }
});

test('a code profile keeps protected workspaces and attachments read-only', () => {
  const write = createSandboxWriter({ security: security(), env, homeDir });
  // `/w` is listed as a workspace and as read-only, and the second must win. The quotation marks
  // in the attachment path would break the file if they weren't escaped.
  write({
    userDataDir,
    cwd: '/p',
    kind: runKind({ ...full, readOnlyWorkspacePaths: ['/w'] }),
    workspacePaths: ['/p', '/w', '/v'],
    readOnlyWorkspacePaths: ['/w'],
    extraReadOnlyPaths: ['/attachments "1"'],
  });
  const profile = readProfiles()['qiwu-desktop-code'];
  expect(profile.read_write).toEqual(['/p', '/v', join(userDataDir, 'workspace')]);
  // Other read-only paths come first in the list, so only its end is compared.
  expect(profile.read_only.slice(-2)).toEqual(['/w', '/attachments "1"']);
  expect(profile.deny).toEqual(['**/.env', '**/*.pem', '**/*.key', join(homeDir, '.ssh')]);
  expect(profile.restrict_network).toBe(false);
});

test('no writable folder of a code profile contains a protected workspace, or lies in one because it is a safe folder', () => {
  // `/apps` and `/` contain the protected `/apps/shop`, and `/apps/shop/public` lies in it, so
  // none of them may be writable. `/apps2` merely begins with the same characters and must stay
  // writable, which a plain prefix comparison would get wrong.
  saved = { allowedDirs: ['/apps', '/apps/shop/public', '/apps2', '/'] };
  createSandboxWriter({ security: security(), env, homeDir })({
    userDataDir,
    cwd: '/p',
    kind: runKind({ ...full, readOnlyWorkspacePaths: ['/apps/shop'] }),
    workspacePaths: ['/p', '/apps/shop', '/apps/shop/plugin'],
    readOnlyWorkspacePaths: ['/apps/shop'],
  });
  const { read_write, read_only } = readProfiles()['qiwu-desktop-code'];
  // `/apps/shop/plugin` also lies in the protected folder but stays writable, because it is a
  // workspace of the run and not just a safe folder. The two broader folders are still readable,
  // as the next line shows.
  expect(read_write).toEqual(['/p', '/apps/shop/plugin', join(userDataDir, 'workspace'), '/apps2']);
  expect(read_only.slice(-3)).toEqual(['/apps/shop', '/apps', '/']);
});

test('the user’s own Node.js is readable by its version folder, never a folder as broad as /usr', () => {
  const version = join(homeDir, '.nvm/v20');
  for (const file of ['bin/node', 'lib/bin/npm', 'lib/bin/npx']) put(join(version, file));
  // Resolving this link leads to `lib/bin/npm`, whose folder two levels up is `lib` and not the
  // version folder.
  symlinkSync(join(version, 'lib/bin/npm'), join(version, 'bin/npm'));
  // The missing `PATH` entry is passed over. The version folder found through `node` already
  // covers `lib`, so one path is enough.
  expect(toolchainReadPaths({ PATH: `${version}/missing:${version}/bin` }, homeDir)).toEqual([version]);
  put(join(homeDir, 'bin/node'));
  // Now `node` is found first in the home folder's own `bin`, and the folder above that is the
  // whole home, which must not be listed. What remains is `lib`, reached through the `npm` link.
  expect(toolchainReadPaths({ PATH: `${homeDir}/bin:${version}/bin` }, homeDir)).toEqual([join(version, 'lib')]);
});

function put(file: string, text = '') {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

/**
 * The first server tests quoting, with dots in its name and in a variable's name, and a backslash,
 * quotation marks and a line break in the value. It also has `args`, which a server with a `url`
 * doesn't keep. The second has an empty `env` and a negative time limit.
 */
const userServers = [
  { name: 'my.server', config: { url: 'https://x', args: ['ignored'], env: { 'A.B': 'C:\\d "e"\n' }, tool_timeout_sec: 90.7 } },
  { name: 'local', config: { command: 'run', args: ['a'], env: {}, tool_timeout_sec: -1 } },
  { name: 'qiwu-media', config: { command: 'a second table of this name would break the file' } },
];

/**
 * Writes the configuration for the given options and returns it parsed, which also proves that the
 * file is valid TOML. Without a `sandbox` argument, the desktop profile is used.
 */
function writeConfig(options: Partial<ZaruTaskOptions>, sandbox: 'off' | 'qiwu-desktop' = 'qiwu-desktop') {
  createConfigWriter({
    env,
    security: security(),
    homeDir,
    skillLibrary: { syncSkillsForUsage() {}, mcpServersForUsage: () => userServers },
  })({ deviceToken: 'device', userDataDir, ...options }, runKind(options), sandbox, {
    computerUse: { url: 'cu', token: 'cu-token' },
    mediaCapture: { url: 'm', token: 'm-token' },
  });
  // biome-ignore lint/suspicious/noExplicitAny: parsed TOML has no static type
  return parse(readFileSync(join(homeDir, '.zaru/config.toml'), 'utf8')) as any;
}

test('the configuration of a desktop run', () => {
  // A desktop run takes neither value: the model stays `qiwu-desktop`, and the confirmation URL is
  // written as an empty string.
  const config = writeConfig({ modelId: 'ignored', confirmUrl: 'not asked for' });
  expect(config.model['qiwu-desktop']).toMatchObject({
    model: 'qiwu-desktop',
    base_url: 'https://server/api/desktop-agent/llm-proxy/v1',
    env_key: 'QIWU_DESKTOP_TOKEN',
  });
  expect(config.sandbox).toEqual({ profile: 'qiwu-desktop' });
  // The order counts here: built-in servers come before the user's, and the user's own
  // `qiwu-media` adds no second entry.
  expect(Object.keys(config.mcp_servers)).toEqual(['qiwu-computer-use', 'qiwu-skills', 'qiwu-media', 'my.server', 'local']);
  expect(config.mcp_servers['my.server']).toEqual({
    url: 'https://x',
    env: { 'A.B': 'C:\\d "e"\n' },
    enabled: true,
    tool_timeout_sec: 90,
  });
  expect(config.mcp_servers.local).toEqual({ command: 'run', args: ['a'], enabled: true, tool_timeout_sec: 60 });
  expect(config.mcp_servers['qiwu-computer-use'].env).toMatchObject({ QIWU_CONFIRM_URL: '', QIWU_COMPUTER_USE_BRIDGE_TOKEN: 'cu-token' });
  expect(config.mcp_servers['qiwu-media'].env).toMatchObject({
    QIWU_MEDIA_LLM_PROXY_BASE: 'https://server/api/desktop-agent/code-media-llm-proxy/v1',
    QIWU_MEDIA_BRIDGE_TOKEN: 'm-token',
    QIWU_MEDIA_OUTPUT_DIR: '',
  });
});

test('the configuration of a standard code run', () => {
  // The slash in the execution id must be encoded as `%2F`, or it would add a segment to the proxy
  // URLs expected below.
  const interaction = { interactionUrl: 'i', publishSecret: 'i-token', sessionId: 's', executionId: 'e/1' };
  const config = writeConfig({ ...standard, modelId: ' big ', cwd: '/p', ...interaction, publishProjectToolEnabled: false }, 'off');
  const proxies = 'https://server/api/desktop-agent';
  expect(config.model['qiwu-desktop']).toMatchObject({ model: 'big', base_url: `${proxies}/code-llm-proxy/contexts/e%2F1/v1` });
  // With the argument `off`, the file has no sandbox table at all.
  expect(config.sandbox).toBeUndefined();
  // The user's servers, the skills server and computer use are all left out of a standard code
  // run.
  expect(Object.keys(config.mcp_servers)).toEqual(['qiwu-media', 'qiwu-code-interaction']);
  expect(config.mcp_servers['qiwu-media'].env).toMatchObject({
    QIWU_MEDIA_LLM_PROXY_BASE: `${proxies}/code-media-llm-proxy/contexts/e%2F1/v1`,
    QIWU_MEDIA_OUTPUT_DIR: '/p',
  });
  // The switches are written as strings. Of the three, only publishing was set by the options; the
  // other two show their defaults, on for release history and off for template history.
  expect(config.mcp_servers['qiwu-code-interaction']).toMatchObject({
    tool_timeout_sec: 1800,
    env: {
      QIWU_CODE_PUBLISH_SECRET: 'i-token',
      QIWU_CODE_RELEASE_HISTORY_ENABLED: 'true',
      QIWU_CODE_PUBLISH_PROJECT_ENABLED: 'false',
      QIWU_CODE_TEMPLATE_HISTORY_ENABLED: 'false',
    },
  });
  saved = { allowComputerUse: false };
  // A full code run gets the user's servers again, and computer use, which would come first, is
  // gone because of the setting.
  expect(Object.keys(writeConfig(full).mcp_servers).slice(0, 3)).toEqual(['qiwu-skills', 'qiwu-media', 'my.server']);
});

/**
 * Builds a command line for a run in `/p`. `after` collects each value that directly follows a
 * flag, so `--deny a --deny b` gives `['a', 'b']`, and an absent flag gives an empty list.
 */
function args(options: Partial<ZaruTaskOptions>, more = {}) {
  const settings = security();
  const workspaceRoot = settings.workspaceRoot(userDataDir);
  const run = { promptFile: '/prompt', cwd: '/p', taskFolders: ['/p', workspaceRoot], workspaceRoot, maxTurns: 40, cloudSkills: [] };
  const list = buildArgs({ ...run, kind: runKind(options), newSessionId: 'new', ...more }, { env, security: settings, homeDir });
  const after = (flag: string) => list.flatMap((value, index) => (list[index - 1] === flag ? [value] : []));
  return { list, after, rules: after('--rules')[0] };
}

test('tools and rules are removed according to the kind of run and the user’s settings', () => {
  expect(args({}).after('--disallowed-tools')).toEqual([]);
  expect(args({}).after('--deny')).toEqual(env.SECURITY.DENY_RULES);
  saved = { allowShell: false, allowNetwork: false, allowSubagents: false, allowOpenApps: true };
  const desktop = args({}, { resumeId: 'old' });
  expect(desktop.after('--disallowed-tools')).toEqual(['run_terminal_cmd,run_terminal_command,bash,web_search,web_fetch']);
  expect(desktop.list).toContain('--no-subagents');
  // A resumed run passes the old id alone, although a new id was offered as well.
  expect([desktop.after('-r'), desktop.after('--session-id')]).toEqual([['old'], []]);
  // The first seven are the default rules. With open apps allowed, a desktop run has no sandbox,
  // so the four paths that a profile would deny become rules instead, one for reading and one for
  // editing, eight in all.
  expect(desktop.after('--deny').slice(7)).toEqual(
    ['**/.env', '**/*.pem', '**/*.key', join(homeDir, '.ssh')].flatMap(path => [`Read(${path})`, `Edit(${path})`]),
  );
  // `saved` still forbids the shell and the network, yet a full code run loses only the question
  // tool: those switches don't remove tools from code runs.
  expect(args(full).after('--disallowed-tools')).toEqual(['ask_user_question']);
  expect(args(standard).after('--disallowed-tools')).toEqual([
    'ask_user_question,web_search,web_fetch,screenshot,screen_size,mouse_move,click,type_text,press_keys,scroll,list_skills,install_skill',
  ]);
});

test('the rules name the folders of the run, the private workspace first', () => {
  // The skills are only counted, so twelve empty slots will do. `args` passes `/p` before the
  // workspace, so the expected order comes from the code that builds the rules.
  const { rules } = args({}, { cloudSkills: Array(12) });
  const workspace = join(userDataDir, 'workspace');
  expect(rules).toContain(
    `\n  1. ${workspace}  ← 隔离工作区（一般是空的，只用来放临时/产出文件）\n  2. /p  ← 用户的真实目录\n【文件保存规则】`,
  );
  expect(rules).toMatch(/\n【技能库】.*约有 12 个技能/);
  expect(args({}, { taskFolders: [workspace] }).rules).toContain('还没有把任何真实目录加入安全区');
  expect(args(standard, { taskFolders: ['/p', '/w'] }).rules).toMatch(/【当前 Code 应用根目录】\/p\n[\s\S]*【已启用工作区】.*\/w/);
});

// Limits are kept between 1 and 80, and fractions are cut off. Null must give the default, 40,
// although `Number(null)` is 0 and would end up as 1.
test.each([
  [0, 1],
  [200, 80],
  [12.9, 12],
  ['7', 7],
  [undefined, 40],
  [null, 40],
  [Number.NaN, 40],
])('a turn limit of %s becomes %s', (requested, limit) => {
  expect(normalizeMaxTurns(requested, env)).toBe(limit);
});

test('time limits have minimums, and non-numeric settings use their defaults', () => {
  // One second is raised to the minimum of 30, and a grace time that isn't a number becomes 20
  // seconds. The zero for code runs gives ten minutes.
  const zaru = { ...env.ZARU, STUCK_TIMEOUT_SEC: 1, CODE_STUCK_TIMEOUT_SEC: 0, FINISH_GRACE_SEC: Number.NaN };
  expect(runTimes(zaru, false)).toMatchObject({ silenceMs: 30_000, startupMs: 120_000, finishGraceMs: 20_000 });
  expect(runTimes(zaru, true).silenceMs).toBe(600_000);
});

/**
 * The trailing slash and the order of the folders differ from the first row below, which must
 * still match: paths are compared without a final slash, without duplicates and in any order.
 */
const task: ZaruTaskOptions = { deviceToken: '', userDataDir: '', ...standard, cwd: '/p/', workspacePaths: ['/w', '/p'] };
test.each([
  ['nothing changed, but the order', { workspacePaths: ['/p', '/w/', '/w'] }, true],
  ['another model', { modelId: 'big' }, false],
  ['another mode', full, false],
  ['another folder', { cwd: '/q' }, false],
  ['no folder', { cwd: undefined }, false],
  ['a workspace now protected', { readOnlyWorkspacePaths: ['/w'] }, false],
  ['another tool switch', { templateHistoryToolEnabled: true }, false],
])('a code session is resumed only under matching conditions: %s', (_behaviour, change, expected) => {
  // The sandbox is the same for both sides, so a mismatch can come only from the changed option.
  const terms = (options: ZaruTaskOptions) => sessionTerms(options, runKind(options), 'qiwu-desktop-code');
  expect(canResume({ id: 'a', ...terms(task) }, terms({ ...task, ...change }))).toBe(expected);
});

test('only the sessions of the most recently used conversations are kept', () => {
  let state: { zaruSessions?: Record<string, unknown> } = {};
  const sessions = createSessionMap({ getState: () => state, saveState: patch => (state = { ...state, ...patch } as typeof state) });
  const use = (name: string) => sessions.setZaruSession(name, name, { sandbox: 'off' });
  for (let index = 0; index < 300; index++) use(`talk-${index}`);
  // Saving an existing conversation again makes it the most recent. The new one then exceeds the
  // limit of 300, and `talk-1`, now the oldest, is dropped in place of `talk-0`.
  use('talk-0');
  use('new');
  expect(Object.keys(state.zaruSessions!)).toHaveLength(300);
  expect(['talk-0', 'talk-1', 'new'].map(name => sessions.getZaruSession(name)?.id)).toEqual(['talk-0', undefined, 'new']);
});

test('skills: code runs get complete bundled skills, built-in texts take precedence, and skills installed by others are kept', () => {
  const base = join(homeDir, '.zaru/skills');
  // A library that fails to sync must not keep the built-in skills from being written.
  const sync = () => {
    throw new Error('library broken');
  };
  const library = { syncSkillsForUsage: sync, mcpServersForUsage: () => [] };
  put(join(base, 'cloud/.qiwu-version'), '1');
  put(join(base, 'read-image/SKILL.md'), 'library text');
  createSkillsWriter({ skillLibrary: library, marketplacePreparation: '市场', homeDir })('desktop');
  expect(readFileSync(join(base, 'marketplace-preparation/SKILL.md'), 'utf8')).toBe('市场');
  expect(readFileSync(join(base, 'read-image/SKILL.md'), 'utf8')).toMatch(/^---\nname: read-image\ndescription: .+\n---\n\n# /);
  expect(existsSync(join(base, 'cloud/.qiwu-version'))).toBe(true);

  // The roots are searched in order: the first has `ui-ux-pro-max` and wins, while
  // `awesome-design-md` is found only in the second.
  const [installed, development] = [join(homeDir, 'installed'), join(homeDir, 'development')];
  put(join(installed, 'skills/ui-ux-pro-max/SKILL.md'), '新');
  put(join(development, 'skills/ui-ux-pro-max/SKILL.md'), '旧');
  put(join(development, 'skills/awesome-design-md/SKILL.md'));
  put(join(development, 'skills/awesome-design-md/data/a.csv'), '数据');
  // A link could bring a file from outside the skill into the copy, so it must be left out.
  symlinkSync('/etc/passwd', join(development, 'skills/awesome-design-md/link'));
  // A leftover that the source lacks must disappear, which shows that the folder is replaced and
  // not merged.
  put(join(base, 'ui-ux-pro-max/old.txt'));
  writeBundledCodeSkills(base, 'code', [installed, development]);
  expect(readFileSync(join(base, 'ui-ux-pro-max/SKILL.md'), 'utf8')).toBe('新');
  expect(readFileSync(join(base, 'awesome-design-md/data/a.csv'), 'utf8')).toBe('数据');
  expect(readFileSync(join(base, 'awesome-design-md/.qiwu-lib'), 'utf8')).toBe('builtin-code:awesome-design-md');
  expect([join(base, 'ui-ux-pro-max/old.txt'), join(base, 'awesome-design-md/link')].filter(existsSync)).toEqual([]);
});

test('a session file is followed from where the run began, whole lines only', () => {
  const seen: unknown[] = [];
  const place = { cwd: '/项目/a b', sessionId: 's', homeDir };
  // The working folder becomes a single folder name by percent-encoding, its slashes included.
  const file = join(homeDir, '.zaru/sessions/%2F%E9%A1%B9%E7%9B%AE%2Fa%20b/s/events.jsonl');
  put(file, '{"old":1}\n');
  const onEvent = (event: unknown) => {
    seen.push(event);
    // Throws after recording the event, so the later events arrive only if the follower survives
    // its receiver.
    throw new Error('a receiver that fails');
  };
  // The long interval keeps the timer from firing during the test, so the file is read only on the
  // explicit calls. `resume` makes the follower skip the line already there.
  const follower = createZaruSessionLifecycleFollower({ ...place, resume: true, intervalMs: 60_000, onEvent });
  const line = Buffer.from('{"a":"中"}\nnot json\n\n{"b":1}\n{"cut":');
  // Six bytes lead up to the character, and the seventh is the first of its three. Decoding this
  // piece by itself would garble the character, so the bytes must wait for the rest of the line.
  appendFileSync(file, line.subarray(0, 7)); // splits a multi-byte character
  follower.poll();
  appendFileSync(file, line.subarray(7));
  follower.poll();
  // The invalid and the empty line are skipped, and the unfinished last line is held back.
  // `splice` also empties the list for the next check.
  expect(seen.splice(0)).toEqual([{ a: '中' }, { b: 1 }]);
  // The file is now shorter than what was already read, so it must be read from its start, without
  // the held-back piece. `stop` reads one last time, which delivers this event; the line added
  // afterwards is ignored.
  writeFileSync(file, '{"new":1}\n');
  follower.stop();
  appendFileSync(file, '{"late":1}\n');
  follower.poll();
  expect(seen).toEqual([{ new: 1 }]);
});
