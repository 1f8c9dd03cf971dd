/*
 * Keeps where the user is in a library, what is selected and which dialog is open, and loads the
 * data to show there. The position stores only the id of the space; the space itself is looked up
 * in the loaded library on each render, and the column levels are derived from it and the path.
 * Each level then fetches its own folders and items through `useLevel`, under keys that begin with
 * the browser's instance id, so two browsers don't share entries.
 */
import { useEffect, useId, useState } from 'react';
import { enterpriseApi } from '../../../api';
import type { KnowledgeDataSource, KnowledgeFolder, KnowledgeSource, KnowledgeSpace } from '../../../api/library';
import { useRecord } from '../../../kit';
import { knowledgeData, type TypeFilter } from '../knowledgeItems';
import { buildColumns, type Entry, keyOf, type Level, lastSpace, type Position } from './position';

export type ViewMode = 'columns' | 'grid' | 'list';

/**
 * One value holds the open dialog, so two can't be open at once, and `kind` decides which data may
 * come with it.
 */
type BrowserDialog =
  | { kind: 'space'; space?: KnowledgeSpace }
  | { kind: 'folder'; folder?: KnowledgeFolder }
  | { kind: 'item'; source?: KnowledgeSource }
  | { kind: 'import' }
  | { kind: 'move'; entries: Entry[] }
  | { kind: 'deleted' };

export interface BrowserOptions {
  dataSource: KnowledgeDataSource;
  title: string;
  readOnly?: boolean;
}

/** The state of one browser. Only the user's own library remembers its last space, since both sources share one storage key. */
export function useBrowserState({ dataSource, title, readOnly }: BrowserOptions) {
  const remembers = dataSource === 'self';
  // The initializer function reads the storage on the first render only. Just the space is
  // restored; the path starts at its top level.
  const [position, setPosition] = useState<Position>(() => ({ spaceId: remembers ? lastSpace.read() : undefined, path: [] }));
  const [mode, setMode] = useState<ViewMode>('columns');
  const [filter, setFilter] = useState({ type: 'all' as TypeFilter, keyword: '' });
  const [query, setQuery] = useState('');
  /** Absent outside selection mode. */
  const [selection, setSelection] = useState<ReadonlyMap<string, Entry>>();
  const [dialog, setDialog] = useState<BrowserDialog>();

  const library = useRecord(knowledgeData, dataSource, () => loadLibrary(dataSource), { failureText: `${title}加载失败` });
  const spaces = library.value?.spaces ?? [];
  const space = spaces.find(({ id }) => id === position.spaceId);
  // A missing space can be told only after loading. Until then a restored id has no match either,
  // and must not be dropped for that.
  const spaceIsGone = library.value !== undefined && position.spaceId !== undefined && !space;
  // Falls back to the list of spaces, and forgets the stored id so that the next visit doesn't run
  // into the same missing space.
  useEffect(() => {
    if (!spaceIsGone) return;
    if (remembers) lastSpace.remove();
    setPosition({ path: [] });
  }, [spaceIsGone, remembers]);

  /** Without a space, the list of spaces. */
  function goTo(spaceId: string | undefined, path: KnowledgeFolder[] = []) {
    // Returning to the list of spaces passes no id, so the last opened space stays remembered.
    if (remembers && spaceId) lastSpace.write(spaceId);
    // The selection holds entries by key, independent of the path, and so survives moving between
    // folders. A change of space ends selection mode.
    if (spaceId !== position.spaceId) setSelection(undefined);
    setPosition({ spaceId, path });
    setQuery('');
  }

  function toggle(entry: Entry) {
    setSelection(selected => {
      // State is replaced by a copy, never altered in place. Copying undefined gives an empty map,
      // so toggling outside selection mode starts it with this entry.
      const next = new Map(selected);
      // `delete` returns false if the key wasn't there, which is the case where the entry has to
      // be added.
      if (!next.delete(keyOf(entry))) next.set(keyOf(entry), entry);
      return next;
    });
  }

  return {
    instance: useId(),
    dataSource,
    title,
    editable: !readOnly,
    library,
    spaces,
    bases: library.value?.knowledgeBases ?? [],
    space,
    path: position.path,
    item: position.item,
    levels: space ? buildColumns(space, position.path) : [],
    setPosition,
    goTo,
    mode,
    setMode,
    filter,
    setFilter,
    query,
    setQuery,
    selection,
    setSelection,
    toggle,
    dialog,
    setDialog,
  };
}
export type BrowserState = ReturnType<typeof useBrowserState>;

/**
 * Both lists are requested at once and merged into one object; if either request fails, the whole
 * load fails.
 */
async function loadLibrary(dataSource: KnowledgeDataSource) {
  const [listed, bases] = await Promise.all([
    enterpriseApi.listKnowledgeSpaces({ dataSource }),
    enterpriseApi.listKnowledgeBases({ dataSource }),
  ]);
  return { ...listed, ...bases };
}

/**
 * Level data counts as fresh for 600,000 ms, which is ten minutes.
 */
const levelOptions = { failureText: '目录内容加载失败', freshMs: 600_000 };

/** The folders and items of one level, cached until something changes. */
export function useLevel({ instance, dataSource, filter: { type, keyword } }: BrowserState, { key, spaceId, parentId }: Level) {
  // The filter's names differ from the server's in two cases: 'all' sends no type, and 'link' is
  // sent as 'url'.
  const sourceType = type === 'all' ? undefined : type === 'link' ? 'url' : type;
  // The filter applies to items alone. It is part of the items' key but not of the folders' key,
  // so typing a keyword doesn't load the folders again.
  const folders = useLevelFolders(instance, dataSource, spaceId, parentId);
  const items = useRecord(
    knowledgeData,
    `${instance}:${key}:${type}:${keyword}`,
    () => enterpriseApi.listKnowledgeSources({ dataSource, spaceId, folderId: parentId, sourceType, keyword }),
    levelOptions,
  );
  return {
    folders: folders.value?.folders,
    sources: items.value?.sources,
    loading: folders.loading || items.loading,
    reload: () => Promise.all([folders.reload(), items.reload()]),
  };
}

/**
 * Lists the folders of a level without its items. Calls with the same instance, source and ids use
 * the same key and thus the same record as `useLevel`.
 */
export const useLevelFolders = (instance: string, dataSource: KnowledgeDataSource, spaceId: string, parentId: string) =>
  useRecord(
    knowledgeData,
    `${instance}:${spaceId}:${parentId}`,
    () => enterpriseApi.listKnowledgeFolders({ dataSource, spaceId, parentId }),
    levelOptions,
  );
