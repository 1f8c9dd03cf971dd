/*
 * Answers the UI's requests about skills and MCP servers by checking and normalising the input,
 * then passing it to the local library. Content comes from the platform through the device API,
 * from a zip on disk or as text from the UI. Platform installs need a device token, whereas
 * uploads and hand-written servers need the 'full' code mode, which the UI has to set first. After
 * an upload, a server edit or a removal succeeds locally, the change is sent to the platform in
 * the background.
 */
import { readFileSync, statSync } from 'node:fs';
import { type CodeMode, type SkillLibraryItem, skillsBridge } from '../../../common/bridge/skills';
import { isRecord, recordOf } from '../../../common/looseValues';
import { descriptionOf, withFrontMatter } from '../../../common/skillText';
import { systemServerNames, systemSkillNames } from '../../engine';
import type { Ipc } from '../../ipc';
import { type CloudMcpServer, type CloudSkill, createDeviceApi, type DeviceApi, ServerRefusal } from '../deviceApi';
import type { SkillLibrary } from './skillLibrary';
import { toLibraryName } from './skillName';
import { maxPackageBytes, readSkillPackage, type SkillFiles, tooLarge } from './skillPackage';

interface Options {
  ipc: Pick<Ipc, 'handle'>;
  library: SkillLibrary;
  apiBase(): string;
  /** Empty while the computer is not bound. */
  getDeviceToken(): string;
  /** Lets the user choose a package; empty when they cancel. */
  pickZip(): Promise<string>;
  log(level: 'warn', message: string): void;
}

const onlyFull = '自行上传技能需要开通全功能 AI 编程';
const reservedName = '这个名称由系统使用，请换一个';
const notFound = '技能不存在或已停用';

/** Handles the product UI's skill library requests. */
export function registerSkillLibrary({ ipc, library, apiBase, getDeviceToken, pickZip, log }: Options) {
  // Kept in memory only, so uploads are refused until the UI has sent the mode.
  let codeMode: CodeMode = 'disabled';

  /** The user's own skills and servers can run any command on this computer. */
  function requireFullMode() {
    if (codeMode !== 'full') throw new Error(onlyFull);
  }
  // Built anew for each use, so that a changed address or token applies from the next request.
  const api = () => createDeviceApi({ base: apiBase(), token: getDeviceToken() });

  /** The backup is not awaited: the local library is authoritative. */
  function backUp(what: string, send: (api: DeviceApi) => Promise<unknown>) {
    if (!getDeviceToken()) return;
    // The handler has returned by the time this fails, so the error is caught here and only
    // logged; the local change stands.
    send(api()).catch(error => log('warn', `[skills] ${what}失败：${error.message}`));
  }

  // A 404 and an entry without a name both end in the same "not found" error. Other refusals
  // report their status, and errors that aren't refusals, such as a failed connection, pass
  // through unchanged.
  async function fetchEntry<Found extends CloudSkill | CloudMcpServer>(fetchIt: (api: DeviceApi) => Promise<Found>): Promise<Found> {
    if (!getDeviceToken()) throw new Error('设备未绑定，无法从平台安装');
    try {
      const entry = await fetchIt(api());
      if (entry.name) return entry;
    } catch (error) {
      if (!(error instanceof ServerRefusal)) throw error;
      if (error.status !== 404) throw new Error(`服务器返回 ${error.status}`);
    }
    throw new Error(notFound);
  }

  ipc.handle(skillsBridge.setCodeMode, mode => {
    // An unknown mode counts as 'disabled', so a malformed value closes uploads instead of leaving
    // the former mode in force.
    codeMode = mode === 'full' || mode === 'standard' ? mode : 'disabled';
    return { codeMode };
  });
  ipc.handle(skillsBridge.list, library.list);

  ipc.handle(skillsBridge.platformCatalog, async () => {
    // Without a token, or when the request fails, the catalogue is just empty; the UI gets no
    // error.
    const servers = getDeviceToken()
      ? await api()
          .mcpServers()
          .catch(() => [])
      : [];
    return { skills: [], mcpServers: servers.filter(({ name }) => name).map(({ name, description = '' }) => ({ name, description })) };
  });

  ipc.handle(skillsBridge.installPlatform, async ({ kind, name: given, assistants }) => {
    const name = toLibraryName(given, '技能名', '技能名不合法');
    if (kind === 'mcp') {
      const { description = '', version = '', config } = await fetchEntry(server => server.mcpServer(name));
      // A platform server that is new to the library starts disabled; one that replaces an
      // existing entry keeps that entry's setting.
      return library.saveMcpServer({ name, description, version, assistants, source: 'platform' }, readMcpConfig(config));
    }
    const { description = '', version = '', downloadUrl } = await fetchEntry(server => server.skill(name));
    if (!downloadUrl) throw new Error('技能包缺少下载地址');
    // The package is downloaded and checked completely before the library is touched, so a bad one
    // leaves the installed skill as it was.
    const files = readSkillPackage(await api().downloadPackage(downloadUrl));
    return library.saveSkill({ name, description, version, assistants, source: 'platform', format: 'zip' }, files);
  });

  ipc.handle(skillsBridge.pickZip, () => {
    requireFullMode();
    return pickZip();
  });

  ipc.handle(skillsBridge.upload, ({ name: given, description: about = '', assistants, content, zipPath }) => {
    requireFullMode();
    const name = toLibraryName(given, '技能名');
    // Compared after normalising, because that is the name the skill will be stored under.
    if (systemSkillNames.includes(name)) throw new Error(reservedName);
    if (!zipPath && !content?.trim()) throw new Error('SKILL.md 内容不能为空');
    // A zip wins if both a zip and text are given.
    const files: SkillFiles = zipPath ? readZip(zipPath) : new Map([['SKILL.md', Buffer.from(content!)]]);
    // SKILL.md is present in both cases: readSkillPackage rejects a package without it, and the
    // other branch creates it.
    const written = Buffer.from(files.get('SKILL.md')!).toString('utf8');
    const description = about.trim() || descriptionOf(written);
    const text = withFrontMatter(written, name, description);
    // Replaces only this file in the map, so the other files of a zip are saved unchanged.
    files.set('SKILL.md', Buffer.from(text));
    const format = zipPath ? 'zip' : 'md';
    const item = library.saveSkill({ name, description, version: '', assistants, source: 'user', format }, files);
    // Only the text of SKILL.md is backed up, even when the skill came as a zip with more files.
    backUp('备份技能', server => server.saveBackup('skill', name, { description, content: text }));
    return item;
  });

  ipc.handle(skillsBridge.upsertMcp, ({ name: given, description = '', config: text, assistants }) => {
    requireFullMode();
    const name = toLibraryName(given, '服务名');
    if (systemServerNames.includes(name)) throw new Error(reservedName);
    const config = readMcpConfig(parseConfig(text));
    const item = library.saveMcpServer({ name, description: description.trim(), version: '', assistants, source: 'user' }, config);
    // The library has stored the whole configuration by now; only the backup is reduced.
    const content = JSON.stringify(withoutSecrets(config));
    backUp('备份 MCP 服务', server => server.saveBackup('mcp', name, { description, content }));
    return item;
  });

  ipc.handle(skillsBridge.setScope, ({ kind, name, assistants }) => library.setScope(readKind(kind), name, assistants));
  ipc.handle(skillsBridge.setEnabled, ({ kind, name, enabled }) => library.setEnabled(readKind(kind), name, enabled === true));
  ipc.handle(skillsBridge.remove, ({ kind, name }) => {
    const removed = library.remove(readKind(kind), name);
    // A name that wasn't in the library causes no request to the platform.
    if (removed) backUp('删除备份', server => server.dropBackup(kind, name));
    return { removed };
  });
  ipc.handle(skillsBridge.readFile, path => library.readFile(String(path)));
}

/**
 * Whatever isn't 'mcp' is treated as a skill.
 */
const readKind = (kind: unknown): SkillLibraryItem['kind'] => (kind === 'mcp' ? 'mcp' : 'skill');

function readZip(path: string): SkillFiles {
  let zip: Buffer;
  try {
    // The size is checked before reading, so that an oversized file is never loaded into memory.
    if (statSync(path).size > maxPackageBytes) throw new Error(tooLarge);
    zip = readFileSync(path);
  } catch (error) {
    // File system errors carry a code and are reworded with the path. The size error above has
    // none and keeps its own message.
    const { code, message } = error as NodeJS.ErrnoException;
    throw new Error(code ? `技能包无法读取：${path}` : message);
  }
  return readSkillPackage(zip);
}

function parseConfig(text: unknown): unknown {
  if (!String(text ?? '').trim()) throw new Error('MCP 配置不能为空');
  try {
    return JSON.parse(String(text));
  } catch {
    throw new Error('MCP 配置必须是合法 JSON');
  }
}

/** Reads an MCP server's settings, given directly or as a single named entry, the format that other programs use. */
function readMcpConfig(value: unknown): Record<string, unknown> {
  if (!isRecord(value) || Object.keys(value).length === 0) throw new Error('MCP 配置不能为空');
  const isServer = (config: Record<string, unknown>) =>
    [config.command, config.url].some(start => typeof start === 'string' && start.trim());
  let config: Record<string, unknown> = value;
  // Unwraps one level per turn until a command or url appears. {"mcpServers": {"files":
  // {"command": "npx"}}} takes two turns and yields {"command": "npx"}. Two servers side by side
  // are refused, since there would be no telling which one is meant.
  while (!isServer(config)) {
    const [only, ...others] = Object.values(config);
    if (!isRecord(only) || others.length > 0) throw new Error('MCP 配置必须包含 command 或 url');
    config = only;
  }
  // The engine would call the server without them, and every call would be refused.
  if (Object.keys(recordOf(config.headers)).length > 0) throw new Error('暂不支持带 headers 的远程服务');
  return config;
}

/** What a backup holds of a server. Administrators can read it, so keys in variables, arguments and addresses stay on this computer. */
export function withoutSecrets({ command, url, env, tool_timeout_sec }: Record<string, unknown>) {
  // A missing or unparsable url gives undefined, and the command is kept instead. Of a valid one
  // only origin and path remain, without user info, query or fragment. Variables keep their names
  // but not their values.
  const address = URL.canParse(String(url)) ? new URL(String(url)) : undefined;
  return {
    ...(address ? { url: address.origin + address.pathname } : { command }),
    ...(isRecord(env) && { env: Object.fromEntries(Object.keys(env).map(key => [key, ''])) }),
    tool_timeout_sec,
  };
}
