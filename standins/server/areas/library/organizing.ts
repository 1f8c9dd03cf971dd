/*
 * Changes the structure of a team's library: its spaces, folders and sources. Each handler first
 * gets the manager's shelf, looks up its target among the rows that are still visible, and then
 * changes the stored row. Deleting stamps only the chosen row, and the shelf hides whatever lies
 * beneath it, so restoring that row brings its contents back. Batches run the same single steps
 * and count refusals, and the list of deleted entries shows what can be restored directly.
 */
import {
  type DeletedKnowledgeEntry,
  isSystemFolder,
  type KnowledgeBatch,
  knowledgeTable,
  type MoveTarget,
} from '../../../../common/api/library';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { baseIdOf, requiredName, type Shelf, type Shelves } from './shelves';

/**
 * Makes a new timestamp on each call, which later gives the order of the deleted list.
 */
const deleted = () => ({ deletedAt: new Date().toISOString() });

/**
 * Looks up a folder that may be changed. A deleted or hidden folder is refused as not found before
 * the system check runs.
 */
function ownFolder(shelf: Shelf, id: string) {
  const folder = shelf.folder(id);
  if (isSystemFolder(folder)) throw new Refusal(403, '系统目录不能修改', 'SYSTEM_FOLDER');
  return folder;
}

/**
 * The default space is protected because place falls back to it when a request names no space.
 */
function ownSpace(shelf: Shelf, id: string) {
  const space = shelf.space(id);
  if (space.isDefault) throw new Refusal(403, '默认资料库不能修改', 'DEFAULT_SPACE');
  return space;
}

/** Space names must be unique, because clients match spaces to knowledge bases by name. */
function freeSpaceName(shelf: Shelf, typed: string, ownId?: string): string {
  const name = requiredName(typed, '资料库名称');
  // Deleted spaces do not hold on to their names. On a rename or restore, ownId keeps the space
  // from clashing with itself.
  if (shelf.liveSpaces().some(space => space.name === name && space.id !== ownId)) throw new Refusal(409, '已有同名资料库', 'NAME_TAKEN');
  return name;
}

/** Serves creating, renaming, moving, deleting and restoring. */
export function serveOrganizing(kit: ServerKit, shelves: Shelves) {
  const { spaces, folders, sources } = shelves;
  /** Builds a handler for managers that returns an empty response. */
  const act = (work: (shelf: Shelf, id: string, body: MoveTarget) => unknown) => (call: Pick<Call, 'token' | 'params' | 'body'>) => {
    // The result of the work is dropped, so stored rows do not reach the client. Deletes and
    // restores ignore the body.
    work(shelves.managing(call), call.params.id, call.body);
    return {};
  };
  // Only the folder's own row is marked. Its contents keep their state, so a source deleted
  // earlier stays deleted when the folder comes back.
  const deleteFolder = (shelf: Shelf, id: string) => folders.change(shelf.owner, ownFolder(shelf, id).id, deleted());
  const deleteSource = (shelf: Shelf, id: string) => sources.change(shelf.owner, shelf.source(id).id, deleted());
  // The place supplies space, folder and knowledge base together, so the three cannot drift apart.
  // Without a target folder the source lands at the top level.
  const moveSource = (shelf: Shelf, id: string, target: MoveTarget) =>
    sources.change(shelf.owner, shelf.source(id).id, shelf.place(target.targetSpaceId, target.targetFolderId));

  // Moves a folder with everything below it. All checks come before the first change, so a refused
  // move leaves the rows as they were.
  function moveFolder(shelf: Shelf, id: string, target: MoveTarget) {
    ownFolder(shelf, id);
    const { spaceId, folderId } = shelf.place(target.targetSpaceId, target.targetFolderId);
    // True for the folder itself and for anything below it. When folder-products is moved, the
    // chain of folder-longjing is folder-longjing, folder-products, so it counts as inside.
    const isInside = (otherId?: string) => shelf.chain(otherId).some(folder => folder.id === id);
    // Without this check the parent links would form a ring, and chain would call itself without
    // end.
    if (isInside(folderId)) throw new Refusal(400, '不能把文件夹移动到它自己或它的子文件夹中', 'INSIDE_ITSELF');
    // Each row carries its own space id, so the whole subtree has to be rewritten. Deleted rows
    // are included, so they can later be restored in the new space.
    for (const folder of folders.all(shelf.owner)) if (isInside(folder.id)) folder.spaceId = spaceId;
    for (const source of sources.all(shelf.owner))
      if (isInside(source.folderId)) Object.assign(source, { spaceId, knowledgeBaseId: baseIdOf(spaceId) });
    // Only the moved folder gets a new parent. The folders below keep their links, which preserves
    // the shape of the subtree.
    folders.change(shelf.owner, id, { parentId: folderId });
  }

  // Clears the deletion mark if the space and all folders above are still there. Otherwise the row
  // would count as restored but stay hidden. An empty parent id means the top level, where only
  // the space matters.
  function restore(shelf: Shelf, row: { spaceId: string; deletedAt?: string }, parentId?: string) {
    if (!shelf.placeExists(row.spaceId, parentId)) throw new Refusal(409, '请先恢复它所在的文件夹或资料库', 'PLACE_DELETED');
    row.deletedAt = undefined;
    kit.records.save();
  }

  kit.serve(knowledgeTable, {
    createKnowledgeSpace(call) {
      const shelf = shelves.managing(call);
      return { space: spaces.add(shelf.owner, { name: freeSpaceName(shelf, call.body.name), description: call.body.description }) };
    },
    updateKnowledgeSpace(call) {
      const shelf = shelves.managing(call);
      const { id } = ownSpace(shelf, call.params.id);
      return {
        space: spaces.change(shelf.owner, id, { name: freeSpaceName(shelf, call.body.name, id), description: call.body.description }),
      };
    },
    deleteKnowledgeSpace: act((shelf, id) => spaces.change(shelf.owner, ownSpace(shelf, id).id, deleted())),
    restoreKnowledgeSpace: act((shelf, id) => {
      // Another space may have taken the name in the meantime, so it is checked again before the
      // mark is cleared.
      freeSpaceName(shelf, spaces.find(shelf.owner, id).name, id);
      spaces.change(shelf.owner, id, { deletedAt: '' });
    }),

    createKnowledgeFolder(call) {
      const shelf = shelves.managing(call);
      // An empty folder id from place becomes the parent id of a top-level folder.
      const { spaceId, folderId: parentId } = shelf.place(call.body.spaceId, call.body.parentId);
      return {
        folder: folders.add(shelf.owner, { spaceId, parentId, name: requiredName(call.body.name, '文件夹名称'), folderType: 'custom' }),
      };
    },
    updateKnowledgeFolder(call) {
      const shelf = shelves.managing(call);
      return {
        folder: folders.change(shelf.owner, ownFolder(shelf, call.params.id).id, { name: requiredName(call.body.name, '文件夹名称') }),
      };
    },
    deleteKnowledgeFolder: act(deleteFolder),
    moveKnowledgeFolder: act(moveFolder),
    restoreKnowledgeFolder: act((shelf, id) => restore(shelf, folders.find(shelf.owner, id), folders.find(shelf.owner, id).parentId)),

    deleteKnowledgeSource: act(deleteSource),
    moveKnowledgeSource: act(moveSource),
    restoreKnowledgeSource: act((shelf, id) => restore(shelf, sources.find(shelf.owner, id), sources.find(shelf.owner, id).folderId)),
    reorderKnowledgeSource(call) {
      const shelf = shelves.managing(call);
      // A missing or non-numeric order becomes 0.
      sources.change(shelf.owner, shelf.source(call.params.id).id, { sortOrder: Number(call.body.sortOrder) || 0 });
      return {};
    },

    batchDeleteKnowledgeItems(call) {
      const shelf = shelves.managing(call);
      const { done, failed } = eachOf(shelf, call.body, deleteFolder, deleteSource);
      return { deleted: done, failed };
    },
    batchMoveKnowledgeItems(call) {
      const { done, failed } = eachOf(
        shelves.managing(call),
        call.body,
        (shelf, id) => moveFolder(shelf, id, call.body),
        (shelf, id) => moveSource(shelf, id, call.body),
      );
      return { moved: done, failed };
    },
    listDeletedKnowledgeItems(call) {
      // The kind is filtered before paging, so the pages are cut from matching entries only.
      const entries = deletedEntries(shelves, shelves.managing(call)).filter(
        ({ kind }) => !call.filters.kind || kind === call.filters.kind,
      );
      const { items, total } = pageOf(entries, call);
      return { items, total };
    },
  });
}

type Step = (shelf: Shelf, id: string) => unknown;

/** Processes items first, then folders from the deepest up, so that no entry fails because its parent was already deleted. */
function eachOf(shelf: Shelf, { folders = [], sources = [] }: KnowledgeBatch, onFolder: Step, onSource: Step) {
  // The order is fixed before any step runs. An unknown id has an empty chain, sorts last and then
  // counts as a failure.
  const innerFirst = [...folders].sort((a, b) => shelf.chain(b).length - shelf.chain(a).length);
  const steps = [...sources.map(id => () => onSource(shelf, id)), ...innerFirst.map(id => () => onFolder(shelf, id))];
  let failed = 0;
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      // Only refusals count as failed entries. Any other error ends the batch, and the steps
      // already done are not undone.
      if (!(error instanceof Refusal)) throw error;
      failed++;
    }
  }
  return { done: steps.length - failed, failed };
}

/** The entries that can be restored, newest deletion first. Entries inside a deleted folder or space are not listed. */
function deletedEntries({ spaces, folders, sources }: Shelves, shelf: Shelf): DeletedKnowledgeEntry[] {
  const { owner } = shelf;
  function inside(kind: 'folder' | 'source', row: { id: string; spaceId: string; deletedAt?: string }, name: string, parentId?: string) {
    // The place check also guarantees that the space lookup on the next line succeeds.
    if (!row.deletedAt || !shelf.placeExists(row.spaceId, parentId)) return [];
    // The chain runs from the nearest folder outwards, so it is reversed to read from the space
    // down, as in "常用资料 / 产品资料 / 明前龙井".
    const location = [shelf.space(row.spaceId), ...shelf.chain(parentId).reverse()].map(level => level.name).join(' / ');
    return [{ kind, id: row.id, name, location, deletedAt: row.deletedAt }];
  }
  return [
    ...spaces
      .all(owner)
      .flatMap(({ id, name, deletedAt }) => (deletedAt ? [{ kind: 'space' as const, id, name, location: '', deletedAt }] : [])),
    ...folders.all(owner).flatMap(folder => inside('folder', folder, folder.name, folder.parentId)),
    ...sources.all(owner).flatMap(source => inside('source', source, source.title, source.folderId)),
  ].sort((a, b) => b.deletedAt.localeCompare(a.deletedAt));
}
