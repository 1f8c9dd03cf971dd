import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Assistant, SkillLibraryItem as ShownItem } from '../../../common/bridge/skills';
import { isRecord, recordOf } from '../../../common/looseValues';
import { insideFolder } from '../../insideFolder';
import { removeFolder, replaceFolder } from '../../replaceFolder';
import { openStateFile } from '../../stateFile';
import {
  attempt,
  copyFiles,
  deploySkills,
  libraryMarker,
  recoverInterruptedUpdates,
  skillFolders,
  unmanagedSkills,
} from './engineSkillsFolder';
import { isFolderName } from './skillName';
import { type SkillFiles, writeSkillFolder } from './skillPackage';

interface SkillLibraryItem extends ShownItem {
  /** For MCP servers: how to start or reach them. */
  config?: unknown;
  /** Whose it is, if a user has added it. What came from the platform is everybody's. */
  userId?: string;
}
type Kind = SkillLibraryItem['kind'];
type Usage = 'code' | 'desktop';
type Entry = Omit<SkillLibraryItem, 'kind' | 'name'>;
type SavedItem = Pick<SkillLibraryItem, 'name' | 'description' | 'source' | 'version'> & { assistants?: unknown };

const folderOf = { skill: 'skills', mcp: 'mcpServers' } as const;

interface Options {
  userDataDir: string;
  homeDir?: string;
  /** Who uses this computer. */
  userId?(): string | undefined;
  log(level: 'error', message: string): void;
}

/**
 * The skills and MCP servers that users keep on this computer, and which of them a run of the engine gets. Each user sees and runs only their
 * own and the platform's.
 */
export function createSkillLibrary({ userDataDir, homeDir = homedir(), userId = () => undefined, log }: Options) {
  const file = openStateFile({
    path: join(userDataDir, 'skill-library.json'),
    content: '技能库',
    onFailure: (_sentence, details) => log('error', `[skills] ${details}`),
  });
  const stored = recordOf(file.read(isRecord));
  const entries = { skills: readEntries(stored.skills), mcpServers: readEntries(stored.mcpServers) };
  /** The user of the latest run. Skills that the engine has installed since are theirs. */
  let runBy = typeof stored.runBy === 'string' ? stored.runBy : undefined;
  const folders = skillFolders(userDataDir, homeDir);
  const { keptFolder, kept, deployed } = folders;
  recoverInterruptedUpdates(folders, log);

  const unmanaged = () => (runBy === userId() ? unmanagedSkills(folders, entries.skills) : []);
  const isMine = ({ source, userId: owner }: Entry) => source === 'platform' || owner === userId();
  const toItem = (kind: Kind, name: string, entry: Entry): SkillLibraryItem => ({ kind, name, ...entry });
  const listed = (kind: Kind) =>
    [...entriesOf(kind)].filter(([, entry]) => isMine(entry)).map(([name, entry]) => toItem(kind, name, entry));
  const forUsage = (kind: Kind, usage: Usage) =>
    listed(kind).filter(item => item.enabled && (item.assistants.length > 0 ? item.assistants : ['desktop']).includes(usage));

  const write = () => file.write({ skills: Object.fromEntries(entries.skills), mcpServers: Object.fromEntries(entries.mcpServers), runBy });

  /** What has no owner yet, from an older version, goes to the first user who is known. What the last user's runs installed stays theirs. */
  function settleOwners() {
    const user = userId();
    if (!user) return;
    const unowned = [...entries.skills.values(), ...entries.mcpServers.values()].filter(
      ({ source, userId: owner }) => source === 'user' && !owner,
    );
    for (const entry of unowned) entry.userId = user;
    if (unowned.length > 0 || !runBy) {
      runBy ??= user;
      write();
    }
    if (runBy === user) return;
    // Until now the engine had them in every run.
    const assistants: Assistant[] = ['desktop', 'code'];
    for (const item of unmanagedSkills(folders, entries.skills))
      attempt(item.name, log, () => takeOver({ ...item, assistants, userId: runBy }));
  }

  function entriesOf(kind: Kind) {
    settleOwners();
    return entries[folderOf[kind]];
  }

  function change(kind: Kind, name: string, entry: Entry | undefined) {
    const list = entries[folderOf[kind]];
    const before = list.get(name);
    if (entry) list.set(name, entry);
    else list.delete(name);
    if (write()) return;
    if (before) list.set(name, before);
    else list.delete(name);
    throw new Error('技能库无法保存，请检查磁盘空间和权限');
  }

  /** Imports a skill that the engine installed. */
  function takeOver({ kind: _kind, name, ...entry }: SkillLibraryItem): Entry {
    replaceFolder(kept(name), staging => copyFiles(deployed(name), staging));
    change('skill', name, entry);
    writeFileSync(join(deployed(name), libraryMarker), '');
    return entry;
  }

  /** The entry for a name; a skill that the engine installed is imported into the library first. */
  function entryOf(kind: Kind, name: string): Entry {
    const entry = entriesOf(kind).get(name);
    if (entry && isMine(entry)) return entry;
    const found = kind === 'skill' ? unmanaged().find(item => item.name === name) : undefined;
    if (!found) throw new Error('技能不存在');
    return takeOver({ ...found, userId: userId() });
  }

  function update(kind: Kind, name: string, changed: Partial<Entry>): SkillLibraryItem {
    const entry = { ...entryOf(kind, name), ...changed, updatedAt: new Date().toISOString() };
    change(kind, name, entry);
    return toItem(kind, name, entry);
  }

  /** The entry that a new one of this name would replace. Another user's is never replaced. */
  function replacedBy(kind: Kind, { name, source }: Pick<SavedItem, 'name' | 'source'>) {
    const entry = entriesOf(kind).get(name);
    const wayOut = source === 'platform' ? '请先在那个账号里删除它' : '请换一个'; // the platform's names can't be changed
    if (entry && !isMine(entry)) throw new Error(`这台电脑上的另一个账号已使用这个名称，${wayOut}`);
    return entry;
  }

  function save(kind: Kind, { name, assistants, ...item }: SavedItem & Pick<Entry, 'format' | 'config'>, enabled: boolean) {
    const before = replacedBy(kind, { name, source: item.source });
    const entry: Entry = {
      ...item,
      ...(item.source === 'user' && { userId: userId() }),
      assistants: readAssistants(assistants),
      enabled: before?.enabled ?? enabled,
      updatedAt: new Date().toISOString(),
    };
    change(kind, name, entry);
    return toItem(kind, name, entry);
  }

  return {
    list() {
      const byName = (a: SkillLibraryItem, b: SkillLibraryItem) => a.name.localeCompare(b.name);
      return { skills: [...listed('skill'), ...unmanaged()].sort(byName), mcpServers: listed('mcp').sort(byName) };
    },

    saveSkill(item: SavedItem & { format: 'md' | 'zip' }, files: SkillFiles) {
      const isNew = !replacedBy('skill', item);
      try {
        writeSkillFolder(kept(item.name), files);
        return save('skill', item, true);
      } catch (error) {
        if (isNew) removeFolder(kept(item.name));
        throw new Error(`技能没有保存：${(error as Error).message}`);
      }
    },
    saveMcpServer: (item: SavedItem, config: Record<string, unknown>) => save('mcp', { ...item, config }, item.source === 'user'),

    setEnabled: (kind: Kind, name: string, enabled: boolean) => update(kind, name, { enabled }),
    setScope: (kind: Kind, name: string, assistants: unknown) => update(kind, name, { assistants: readAssistants(assistants) }),

    remove(kind: Kind, name: string): boolean {
      const isKept = listed(kind).some(item => item.name === name);
      const isInstalled = kind === 'skill' && unmanaged().some(item => item.name === name);
      if (!isKept && !isInstalled) return false;
      if (isKept) change(kind, name, undefined);
      if (kind === 'mcp') return true;
      removeFolder(kept(name));
      if (isInstalled || existsSync(join(deployed(name), libraryMarker))) removeFolder(deployed(name));
      return true;
    },

    /** Reads a file of a stored skill, by an absolute path or one relative to the library's folder. */
    readFile(path: string): string {
      const file = insideFolder(keptFolder, path);
      const isOthers = [...entriesOf('skill')].some(([name, entry]) => !isMine(entry) && file && insideFolder(kept(name), file));
      if (!file || isOthers || !existsSync(file)) throw new Error('文件不存在');
      return readFileSync(file, 'utf8');
    },

    /** Syncs the engine's skills folder with the library for a run of this usage. Other folders there are kept. */
    syncSkillsForUsage(usage: Usage) {
      const wanted = forUsage('skill', usage);
      if (runBy !== userId()) {
        runBy = userId();
        write();
      }
      deploySkills(wanted, folders, log);
    },

    mcpServersForUsage: (usage: Usage) => forUsage('mcp', usage).map(item => ({ ...item, config: recordOf(item.config) })),
  };
}
export type SkillLibrary = ReturnType<typeof createSkillLibrary>;

const readAssistants = (value: unknown): Assistant[] =>
  (['desktop', 'code'] as const).filter(assistant => Array.isArray(value) && value.includes(assistant));

function readEntries(value: unknown): Map<string, Entry> {
  const read = Object.entries(recordOf(value)).flatMap(([name, stored]): [string, Entry][] => {
    if (!isRecord(stored) || !isFolderName(name)) return [];
    const { description, source, version, assistants, enabled, updatedAt } = stored;
    return [
      [
        name,
        {
          ...stored,
          description: String(description ?? ''),
          source: source === 'platform' ? 'platform' : 'user',
          version: String(version ?? ''),
          assistants: readAssistants(assistants),
          enabled: enabled === true,
          updatedAt: String(updatedAt ?? ''),
        },
      ],
    ];
  });
  return new Map(read);
}
