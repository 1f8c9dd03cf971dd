/*
 * Keeps one user's notices in memory, the latest added first, and mirrors them to page storage
 * under a key for that user. Changes to entries go through `put`, which caps the list, stores it
 * and calls the subscribers; a change of user loads another list instead. `setNoticeOwner` has to
 * run before notices are added if they are to last: without an owner nothing is stored, and the
 * next owner's stored list replaces what was collected. Ids prevent duplicates: a known id updates
 * its entry, and a cleared one is ignored.
 */
import type { Qiwu } from '../../../../common/bridge';
import type { NoticeTarget } from '../../api';
import { jsonStorage } from '../../kit';
import { onUpdateAvailable, qiwu } from '../desktop';

export interface DesktopNotice {
  id: string;
  title: string;
  body: string;
  type: 'message' | 'task' | 'system' | 'update';
  /** Milliseconds since the epoch. */
  at: number;
  read: boolean;
  /** It reports a failure. */
  failed?: boolean;
  /** Where a click leads. */
  target?: NoticeTarget;
}

export interface NewNotice extends Partial<Omit<DesktopNotice, 'title'>> {
  title: string;
  /** `false` suppresses the system notification. */
  system?: boolean;
}

interface NoticeOwner {
  userId: string;
  enterpriseId: string;
  enterpriseName: string;
}

interface UpdateAnnouncement {
  latestVersion?: string;
  notes?: string;
}
interface Options {
  bridge?: Pick<Qiwu, 'systemNotify' | 'onAppNotification'>;
  onUpdate?(callback: (update: UpdateAnnouncement) => void): unknown;
}

const maxNotices = 100;
/** How many ids of cleared entries are remembered, since the server keeps sending those entries. */
const maxCleared = 500;
const serverPrefixes = ['enterprise-notification-', 'enterprise-task-'];
/**
 * Scheduled runs count as resent although they have no server id, so clearing remembers them while
 * pruning never drops them.
 */
const isResentByServer = (id: string) => id.startsWith('scheduled-run-') || serverNoticeId(id) !== undefined;
const noticeStorageKey = 'qiwu-desktop-notices-v2';
const clearedStorageKey = 'qiwu-desktop-notices-cleared';

/** The server's id of an entry that came from there. */
export function serverNoticeId(id: string): string | undefined {
  const prefix = serverPrefixes.find(start => id.startsWith(start));
  // `enterprise-task-7` gives `7`; a bare prefix gives undefined rather than an empty id.
  return prefix && (id.slice(prefix.length) || undefined);
}

/** The user's notices: one list for all their teams, kept in page storage. */
export function createNoticeStore({ bridge, onUpdate }: Options) {
  let list: DesktopNotice[] = [];
  let owner: NoticeOwner | undefined;
  let cleared = new Set<string>();
  let installed = false;
  const subscribers = new Set<() => void>();

  const notify = () => {
    for (const each of [...subscribers]) each();
  };
  const keyOf = (start: string, userId: string) => `${start}:${encodeURIComponent(userId)}`;
  function put(next: DesktopNotice[]) {
    // New entries are put in front, so with 101 entries the cut drops the one at the old end. The
    // array is replaced, never altered in place, which lets readers detect a change by comparing
    // references.
    list = next.slice(0, maxNotices);
    if (owner) jsonStorage.set(keyOf(noticeStorageKey, owner.userId), list);
    notify();
  }
  /** Applies `change` to every entry; stores nothing if none changed. */
  function change(change: (notice: DesktopNotice) => DesktopNotice) {
    const next = list.map(change);
    // Relies on the callback returning the same object for an entry it leaves alone; a fresh copy
    // would count as a change.
    if (next.some((notice, index) => notice !== list[index])) put(next);
  }
  // The padding keeps the suffix at five characters: a random 0.5 is `0.i` in base 36, so `at`
  // 1000 gives `n-1000-i0000`.
  const randomId = (at: number) => `n-${at}-${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;

  /** A target without a team gets the team in which it was created. */
  function fillNoticeTarget(target: NoticeTarget | undefined, type: DesktopNotice['type']): NoticeTarget | undefined {
    // Update notices and links to settings are left without a team, and so is everything while
    // there is no owner.
    if (!target || target.enterpriseId || type === 'update' || target.section === 'settings' || !owner) return target;
    return { ...target, enterpriseId: owner.enterpriseId, enterpriseName: owner.enterpriseName };
  }

  function addDesktopNotice({ system = true, ...input }: NewNotice) {
    const type = input.type ?? 'message';
    const target = fillNoticeTarget(input.target, type);
    const known = input.id ? list.find(({ id }) => id === input.id) : undefined;
    if (known) {
      // A repeat can turn an entry read but never unread again, and replaces the target only if it
      // brings one. Title, body and time keep their first values, and no system notification is
      // sent.
      const next = { ...known, read: known.read || input.read === true, ...(target && { target }) };
      if (next.read !== known.read || !isSame(next.target, known.target)) change(notice => (notice === known ? next : notice));
      return;
    }
    if (input.id && cleared.has(input.id)) return;
    const at = input.at ?? Date.now();
    const { id = randomId(at), title, body = '', read = false, failed } = input;
    put([{ id, title, body, type, at, read, ...(failed && { failed }), ...(target && { target }) }, ...list]);
    if (system) bridge?.systemNotify({ title, body: input.body, target: target && { ...target } }).catch(() => {});
  }

  return {
    addDesktopNotice,
    listDesktopNotices: () => list,
    subscribeDesktopNotices(callback: () => void): () => void {
      subscribers.add(callback);
      return () => void subscribers.delete(callback);
    },
    setNoticeOwner(next: NoticeOwner | undefined) {
      const valid = next?.userId && next.enterpriseId ? next : undefined;
      const changed = valid?.userId !== owner?.userId;
      owner = valid;
      // Switching teams keeps the same list, because the storage key holds only the user; just
      // later targets get the new team.
      if (!changed) return;
      list = valid ? readList(jsonStorage.get(keyOf(noticeStorageKey, valid.userId), [])) : [];
      const gone = valid ? jsonStorage.get<unknown>(keyOf(clearedStorageKey, valid.userId), []) : [];
      cleared = new Set(Array.isArray(gone) ? gone : []);
      notify();
    },
    countUnreadNotices: () => list.filter(notice => !notice.read).length,
    countAppUnreadNotices(): Record<string, number> {
      const counts: Record<string, number> = {};
      // Two unread entries for an application `crm` give `{ crm: 2 }`; applications without unread
      // entries have no key.
      for (const { read, target } of list)
        if (!read && target?.section === 'apps' && target.appKey) counts[target.appKey] = (counts[target.appKey] ?? 0) + 1;
      return counts;
    },
    markNoticeRead: (id: string) => change(notice => (notice.id === id && !notice.read ? { ...notice, read: true } : notice)),
    markAllNoticesRead: () => put(list.map(notice => ({ ...notice, read: true }))),
    markAppNoticesRead(appKey: string) {
      const key = appKey.trim();
      if (!key) return;
      const isUnreadOfApplication = ({ read, target }: DesktopNotice) => !read && target?.section === 'apps' && target.appKey === key;
      change(notice => (isUnreadOfApplication(notice) ? { ...notice, read: true } : notice));
    },
    retargetNotice: (id: string, target: NoticeTarget) =>
      change(notice => (notice.id === id && !isSame(notice.target, target) ? { ...notice, target } : notice)),
    /** Empties the list. Entries from the server stay hidden, although the server keeps sending them. */
    clearDesktopNotices() {
      // Only ids that can come again are remembered. New ones are appended, so past 500 those from
      // the earliest clearings are forgotten first.
      cleared = new Set([...cleared, ...list.map(({ id }) => id).filter(isResentByServer)].slice(-maxCleared));
      if (owner) jsonStorage.set(keyOf(clearedStorageKey, owner.userId), [...cleared]);
      put([]);
    },
    knownServerNoticeIds(teamId: string): string[] {
      const mine = list.filter(({ target }) => !target?.enterpriseId || target.enterpriseId === teamId);
      return [...new Set(mine.map(({ id }) => serverNoticeId(id)).filter(id => id !== undefined))];
    },
    /** Drops what the server has deleted; entries of other teams stay. */
    pruneServerNotices(userId: string, teamId: string, deletedIds: string[]) {
      // Deletions reported for a user or team that is no longer current are ignored.
      if (owner?.userId !== userId || owner.enterpriseId !== teamId || deletedIds.length === 0) return;
      const kept = list.filter(({ id, target }) => {
        const serverId = serverNoticeId(id);
        return (target?.enterpriseId && target.enterpriseId !== teamId) || !serverId || !deletedIds.includes(serverId);
      });
      if (kept.length < list.length) put(kept);
    },
    /** Subscribes to the main process's notices and new versions; call once per page. */
    installNoticeBridge() {
      // Without a bridge the flag stays false; with one, later calls do nothing, so an event is
      // not entered twice.
      if (installed || !bridge) return;
      installed = true;
      bridge.onAppNotification(({ title, body, target, at }) => {
        const filled = fillNoticeTarget(target as NoticeTarget | undefined, 'system');
        // Goes past `addDesktopNotice`: a fresh id makes each event a new entry, and no system
        // notification is requested.
        put([{ id: randomId(at), title, body, type: 'system', at, read: false, ...(filled && { target: filled }) }, ...list]);
      });
      // The id is built from the version, so announcing 1.2.0 twice leaves one entry,
      // `n-upd-1.2.0`, which stays read once read.
      onUpdate?.(({ latestVersion = '', notes }) =>
        addDesktopNotice({
          id: `n-upd-${latestVersion}`,
          title: `发现新版本 ${latestVersion}`,
          body: notes || '前往 设置 → 关于 查看更新',
          type: 'update',
          system: false,
          target: { section: 'settings', settingsSection: 'about' },
        }),
      );
    },
  };
}

/**
 * Key order matters here: the same fields in another order count as different, which costs only an
 * extra write.
 */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

function readList(stored: unknown): DesktopNotice[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(notice => typeof notice?.id === 'string' && typeof notice.title === 'string').slice(0, maxNotices);
}

/** The notices of this window. */
export const noticeStore = createNoticeStore({ bridge: qiwu, onUpdate: onUpdateAvailable });
export const { addDesktopNotice, markAppNoticesRead } = noticeStore;
