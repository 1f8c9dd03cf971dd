import { randomUUID } from 'node:crypto';
import type { BrowserBookmark, BrowserBookmarkFolder, BrowserBookmarks } from '../../common/bridge/browser';
import { browserBridge } from '../../common/bridge/browser';
import { isWebAddress } from '../../common/browser/address';
import { isRecord } from '../../common/looseValues';
import type { Ipc } from '../ipc';
import type { Store } from '../shell';

const max = { bookmarks: 300, folders: 60 };
const text = (value: unknown, limit: number) => (typeof value === 'string' ? value.trim().slice(0, limit) : '');

/** Reads the valid bookmarks and folders from the stored state. */
function read({ browserBookmarks, browserBookmarkFolders }: ReturnType<Store['getState']>): BrowserBookmarks {
  const folders = (browserBookmarkFolders ?? []).flatMap((value): BrowserBookmarkFolder[] =>
    isRecord(value) && text(value.id, 80) ? [{ id: text(value.id, 80), name: text(value.name, 60) || '未命名' }] : [],
  );
  const bookmarks = (browserBookmarks ?? []).flatMap(value => toBookmark(value, folders) ?? []);
  return { bookmarks, folders };
}

function toBookmark(value: unknown, folders: readonly BrowserBookmarkFolder[]): BrowserBookmark | undefined {
  if (!isRecord(value) || !isWebAddress(value.url)) return undefined;
  const folderId = folders.some(({ id }) => id === value.folderId) ? (value.folderId as string) : null;
  const favicon = isWebAddress(value.favicon) ? value.favicon : '';
  return { url: value.url, title: text(value.title, 200) || value.url, favicon, folderId };
}

/** Moves an entry to just before another one. */
function moveBefore<Entry>(list: readonly Entry[], moved: Entry | undefined, before: Entry | undefined): Entry[] | undefined {
  if (!moved || !before) return undefined;
  if (moved === before) return [...list];
  const others = list.filter(entry => entry !== moved);
  others.splice(others.indexOf(before), 0, moved);
  return others;
}

/** The user's bookmarks and their folders, kept in the local state. Every change returns the updated lists. */
export function handleBookmarks({ ipc, store }: { ipc: Ipc; store: Pick<Store, 'getState' | 'saveState'> }) {
  const current = () => read(store.getState());

  /** `make` returns the changes, or an error message. */
  function change(make: (now: BrowserBookmarks) => Partial<BrowserBookmarks> | string) {
    const now = current();
    const made = make(now);
    if (typeof made === 'string') return { ok: false, error: made, ...now };
    const next = { ...now, ...made };
    store.saveState({ browserBookmarks: next.bookmarks, browserBookmarkFolders: next.folders });
    return { ok: true, ...next };
  }
  const noBookmark = '没有这个书签';
  const noFolder = '没有这个文件夹';

  ipc.handle(browserBridge.getBookmarks, current);
  ipc.handle(browserBridge.addBookmark, added =>
    change(({ bookmarks, folders }) => {
      const bookmark = toBookmark(added, folders);
      if (!bookmark) return '只能收藏网页地址';
      const known = bookmarks.some(({ url }) => url === bookmark.url);
      if (known) return { bookmarks: bookmarks.map(other => (other.url === bookmark.url ? bookmark : other)) };
      return bookmarks.length < max.bookmarks ? { bookmarks: [...bookmarks, bookmark] } : `最多保存 ${max.bookmarks} 个书签`;
    }),
  );
  ipc.handle(browserBridge.removeBookmark, url =>
    change(({ bookmarks }) => ({ bookmarks: bookmarks.filter(bookmark => bookmark.url !== url) })),
  );
  const update = (url: unknown, patch: object | undefined) =>
    change(({ bookmarks, folders }) => {
      const bookmark = bookmarks.find(bookmark => bookmark.url === url);
      const updated = bookmark && toBookmark({ ...bookmark, ...patch }, folders);
      if (!updated) return bookmark ? '只能收藏网页地址' : noBookmark;
      if (updated.url !== url && bookmarks.some(other => other.url === updated.url)) return '这个网址已经收藏';
      return { bookmarks: bookmarks.map(other => (other === bookmark ? updated : other)) };
    });
  ipc.handle(browserBridge.updateBookmark, change => update(change?.url, change?.patch));
  ipc.handle(browserBridge.moveBookmark, move => update(move?.url, { folderId: move?.folderId }));
  ipc.handle(browserBridge.reorderBookmark, order =>
    change(({ bookmarks }) => {
      const find = (url?: string) => bookmarks.find(bookmark => bookmark.url === url);
      const ordered = moveBefore(bookmarks, find(order?.fromUrl), find(order?.toUrl));
      return ordered ? { bookmarks: ordered } : noBookmark;
    }),
  );

  ipc.handle(browserBridge.createFolder, name => {
    const id = randomUUID();
    const answer = change(({ folders }) =>
      folders.length < max.folders
        ? { folders: [...folders, { id, name: text(name, 60) || '新文件夹' }] }
        : `最多创建 ${max.folders} 个文件夹`,
    );
    return answer.ok ? { ...answer, id } : answer;
  });
  ipc.handle(browserBridge.renameFolder, renamed =>
    change(({ folders }) => {
      const name = text(renamed?.name, 60);
      if (!name) return '请填写文件夹名称';
      if (!folders.some(({ id }) => id === renamed.id)) return noFolder;
      return { folders: folders.map(folder => (folder.id === renamed.id ? { ...folder, name } : folder)) };
    }),
  );
  ipc.handle(browserBridge.reorderFolder, order =>
    change(({ folders }) => {
      const find = (id?: string) => folders.find(folder => folder.id === id);
      const ordered = moveBefore(folders, find(order?.fromId), find(order?.toId));
      return ordered ? { folders: ordered } : noFolder;
    }),
  );
  // The folder's bookmarks move to the top level.
  ipc.handle(browserBridge.removeFolder, removed =>
    change(({ folders, bookmarks }) => ({
      folders: folders.filter(({ id }) => id !== removed),
      bookmarks: bookmarks.map(bookmark => (bookmark.folderId === removed ? { ...bookmark, folderId: null } : bookmark)),
    })),
  );
}
