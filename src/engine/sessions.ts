import { randomUUID } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { isRecord } from '../../common/looseValues';
import type { EngineStore } from './securitySettings';
import type { RunKind, SandboxArg, ZaruSessionEntry, ZaruTaskOptions } from './types';
import { zaruSessionFolder } from './zaruSessionUpdateFollower';

/** What a session is created with, apart from its id. */
type SessionTerms = Omit<ZaruSessionEntry, 'id'> & { sandbox: SandboxArg };

export function sessionTerms(options: ZaruTaskOptions, kind: RunKind, sandbox: SandboxArg): SessionTerms {
  if (!kind.isCode) return { sandbox };
  return {
    sandbox,
    cwd: options.cwd ? resolve(options.cwd) : '',
    modelId: options.modelId?.trim() ?? '',
    codeMode: kind.fullCode ? 'full' : 'standard',
    workspaceKey: workspaceKey(options),
    capabilityKey: JSON.stringify({
      releaseHistory: options.releaseHistoryToolEnabled !== false,
      publishProject: options.publishProjectToolEnabled !== false,
      templateSubmission: options.templateSubmissionToolEnabled === true,
      templateHistory: options.templateHistoryToolEnabled === true,
    }),
  };
}

function workspaceKey({ workspacePaths = [], readOnlyWorkspacePaths = [] }: ZaruTaskOptions) {
  const readOnly = new Set(readOnlyWorkspacePaths.map(path => resolve(path)));
  const paths = [...new Set(workspacePaths.map(path => resolve(path)))].sort();
  return JSON.stringify(paths.map(path => ({ path, writable: !readOnly.has(path) })));
}

/** True when the engine's session still fits what the task asks for. */
export function canResume(entry: ZaruSessionEntry | undefined, terms: SessionTerms): entry is ZaruSessionEntry {
  if (!entry || entry.sandbox !== terms.sandbox) return false;
  if (terms.codeMode === undefined) return true; // a desktop task
  return (
    !!entry.cwd &&
    resolve(entry.cwd) === terms.cwd &&
    (entry.modelId ?? '') === terms.modelId &&
    entry.codeMode === terms.codeMode &&
    (entry.workspaceKey ?? '[]') === terms.workspaceKey &&
    (entry.capabilityKey ?? '') === terms.capabilityKey
  );
}

/** The state file is written at every change, so old conversations are forgotten. */
const keptSessions = 300;

/** The engine's session of each conversation, kept in the local state, the most recently used last. */
export function createSessionMap(store: EngineStore) {
  function getZaruSessionMap(): Record<string, unknown> {
    try {
      const { zaruSessions } = store.getState();
      return isRecord(zaruSessions) ? zaruSessions : {};
    } catch {
      return {}; // every conversation then starts a new session
    }
  }
  return {
    getZaruSession(conversationId?: string): ZaruSessionEntry | undefined {
      const map = getZaruSessionMap();
      const entry = conversationId && Object.hasOwn(map, conversationId) ? map[conversationId] : undefined;
      if (typeof entry === 'string') return { id: entry };
      return isRecord(entry) ? (entry as unknown as ZaruSessionEntry) : undefined;
    },
    setZaruSession(conversationId: string | undefined, id: string, terms: SessionTerms) {
      if (!conversationId || !id) return;
      const entry = Object.fromEntries(Object.entries({ id, ...terms }).filter(([, value]) => value));
      const { [conversationId]: _replaced, ...others } = getZaruSessionMap();
      const kept = Object.entries(others).slice(1 - keptSessions);
      store.saveState({ zaruSessions: { ...Object.fromEntries(kept), [conversationId]: entry } });
    },
    clearZaruSession(conversationId?: string) {
      if (!conversationId) return;
      const { [conversationId]: _dropped, ...rest } = getZaruSessionMap();
      store.saveState({ zaruSessions: rest });
    },
  };
}

/** Files that the engine can rebuild from a session's history. */
const REBUILDABLE_SESSION_RUNTIME_ENTRIES = new Set(['events.jsonl', 'updates.jsonl', 'rewind_points.jsonl', 'signals.json', 'terminal']);

/** Backs up a session folder, then deletes the files that the engine can rebuild. Throws if either step fails. */
function backupAndClearZaruSessionRuntime(sessionDir: string, backupDir: string) {
  if (!statSync(sessionDir).isDirectory()) throw new Error('Zaru session path is not a directory');
  mkdirSync(dirname(backupDir), { recursive: true });
  cpSync(sessionDir, backupDir, { recursive: true, force: false, errorOnExist: true });
  for (const name of readdirSync(sessionDir))
    if (REBUILDABLE_SESSION_RUNTIME_ENTRIES.has(name) || name.endsWith('.lock'))
      rmSync(join(sessionDir, name), { recursive: true, force: true });
}

/** Repairs the session of a working folder; false when there is nothing to repair. */
export function repairZaruSessionRuntime(cwd: string | undefined, sessionId: string, homeDir = homedir()): boolean {
  const id = sessionId.trim();
  if (!cwd || !/^[0-9a-f-]{36}$/i.test(id)) return false;
  const sessionDir = zaruSessionFolder({ cwd, sessionId: id, homeDir });
  if (!existsSync(sessionDir)) return false;
  const backup = `${id}-auto-repair-${Date.now()}-${randomUUID().slice(0, 8)}`;
  backupAndClearZaruSessionRuntime(sessionDir, join(homeDir, '.zaru', 'backup-sessions', backup));
  return true;
}
