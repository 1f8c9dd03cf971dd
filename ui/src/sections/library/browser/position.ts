// A browser's position in the library, and how changes to folders and items affect it.
import {
  isSystemFolder,
  type KnowledgeFolder,
  type KnowledgeSource,
  type KnowledgeSpace,
  knowledgeRootFolderId,
} from '../../../api/library';
import { accountStorage } from '../../../kit';

export type Entry = { type: 'folder'; folder: KnowledgeFolder } | { type: 'source'; source: KnowledgeSource };

export const idOf = (entry: Entry): string => (entry.type === 'folder' ? entry.folder.id : entry.source.id);
export const keyOf = (entry: Entry): string => `${entry.type}:${idOf(entry)}`;
export const nameOf = (entry: Entry): string => (entry.type === 'folder' ? entry.folder.name : entry.source.title);
export const isChangeable = (entry: Entry): boolean => entry.type === 'source' || !isSystemFolder(entry.folder);

export interface Position {
  spaceId?: string;
  /** The folders opened from the top level of the space downwards. */
  path: KnowledgeFolder[];
  item?: KnowledgeSource;
}

/** The position after entries were deleted or moved: the path ends before the first of them, and the open item is closed. */
export function without({ spaceId, path }: Position, entries: Entry[]): Position {
  const firstRemoved = path.findIndex(folder => containsFolder(entries, folder));
  return { spaceId, path: firstRemoved < 0 ? path : path.slice(0, firstRemoved) };
}

const containsFolder = (entries: Entry[], { id }: KnowledgeFolder): boolean =>
  entries.some(entry => entry.type === 'folder' && entry.folder.id === id);

/** A folder can't be moved into itself or its descendants. `target` is the path down to the receiving folder. */
export const canMoveInto = (entries: Entry[], target: KnowledgeFolder[]): boolean =>
  !target.some(folder => containsFolder(entries, folder));

export interface Level {
  key: string;
  spaceId: string;
  /** The path to the folder of this level; empty at the top level. */
  trail: KnowledgeFolder[];
  parentId: string;
  title: string;
  /** The folder of this level that is next on the path. */
  highlightId?: string;
}

/** The top level of the space, then one level for each folder of the path. */
export function buildColumns(space: KnowledgeSpace, path: KnowledgeFolder[]): Level[] {
  return [{ id: knowledgeRootFolderId, name: space.name }, ...path].map(({ id, name }, index) => ({
    key: `${space.id}:${id}`,
    spaceId: space.id,
    trail: path.slice(0, index),
    parentId: id,
    title: name,
    highlightId: path[index]?.id,
  }));
}

const lastSpaceKey = 'qwumi.enterprise.knowledge.space';

/** The space opened last, which the next visit opens again. */
export const lastSpace = {
  read(): string | undefined {
    const spaceId = accountStorage().get<{ spaceId?: unknown } | null>(lastSpaceKey, null)?.spaceId;
    return typeof spaceId === 'string' ? spaceId : undefined;
  },
  write: (spaceId: string) => accountStorage().set(lastSpaceKey, { spaceId }),
  remove: () => accountStorage().remove(lastSpaceKey),
};
