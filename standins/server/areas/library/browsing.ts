/*
 * Answers the read-only calls of the knowledge library: bases, spaces, folders, sources and
 * searches. Each handler gets a shelf from shelves.reading(call) and filters its live folders and
 * sources in memory. The small helpers at the top define what a missing filter means, so the
 * handlers agree on it. Long content is shortened in the source list and the item search, while a
 * single source and the assistant's search return it whole.
 */
import { type KnowledgeSource, knowledgeRootFolderId, knowledgeTable } from '../../../../common/api/library';
import type { ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { baseIdOf, type Shelves } from './shelves';

/**
 * 2 GiB, or 2,147,483,648 bytes, reported in the same unit as usedBytes.
 */
const limitBytes = 2 * 1024 ** 3;
const listedCharacters = 300;

/**
 * An undefined filter accepts each level. The root folder's id is turned into an empty string,
 * which is also what an item without a parent counts as. Other ids match direct children only, not
 * deeper ones.
 */
const isOnLevel = (asked: string | undefined, parentId = '') =>
  asked === undefined || parentId === (asked === knowledgeRootFolderId ? '' : asked);
/**
 * An empty string means no filter here, whereas isOnLevel treats only undefined that way.
 */
const fits = (asked: string | undefined, value: string) => !asked || asked === value;
/**
 * Returns a copy, so the shortening never reaches the stored source.
 */
const listed = (source: KnowledgeSource) => ({ ...source, content: source.content?.slice(0, listedCharacters) });

/**
 * Matches against the full content, so a hit may lie beyond the excerpt that the list shows.
 */
const sourceMatches = (typed: string | undefined, { title, originalFileName, summary, content, tags = [] }: KnowledgeSource) =>
  matches(typed, title, originalFileName, summary, content, ...tags);

/** Listing and searching. */
export function serveBrowsing(kit: ServerKit, shelves: Shelves) {
  kit.serve(knowledgeTable, {
    listKnowledgeBases: call => ({
      knowledgeBases: shelves
        .reading(call)
        .liveSpaces()
        .map(({ id, name }) => ({ id: baseIdOf(id), name, type: 'enterprise' as const })),
    }),

    listKnowledgeSpaces(call) {
      const shelf = shelves.reading(call);
      const [folders, sources] = [shelf.liveFolders(), shelf.liveSources()];
      // These counts cover folders and sources at each depth of the space.
      const spaces = shelf.liveSpaces().map(space => ({
        ...space,
        folderCount: folders.filter(folder => folder.spaceId === space.id).length,
        itemCount: sources.filter(source => source.spaceId === space.id).length,
      }));
      // Puts default spaces first. The sort is stable, so the others keep their order.
      spaces.sort((a, b) => Number(b.isDefault ?? false) - Number(a.isDefault ?? false));
      // A source without a file size counts as the UTF-8 length of its content, so three Chinese
      // characters add 9 bytes.
      const usedBytes = sources.reduce((sum, { fileSize, content = '' }) => sum + (fileSize ?? Buffer.byteLength(content)), 0);
      return { spaces, knowledgeStorageUsage: { usedBytes, limitBytes, unlimited: false } };
    },

    listKnowledgeFolders(call) {
      const shelf = shelves.reading(call);
      const [all, sources] = [shelf.liveFolders(), shelf.liveSources()];
      // Children are counted in the unfiltered list, because the filtered one may hold only the
      // parent level.
      const folders = all
        .filter(folder => fits(call.filters.spaceId, folder.spaceId) && isOnLevel(call.filters.parentId, folder.parentId))
        .map(folder => ({
          ...folder,
          childCount: all.filter(child => child.parentId === folder.id).length,
          itemCount: sources.filter(source => source.folderId === folder.id).length,
        }));
      // Numeric comparison puts “第2章” before “第10章”.
      return { folders: folders.sort((a, b) => a.name.localeCompare(b.name, 'zh-CN', { numeric: true })) };
    },

    listKnowledgeSources(call) {
      const { spaceId, folderId, knowledgeBaseId, sourceType, keyword } = call.filters;
      // A stored type of link is compared as url, so the url filter finds both.
      const sources = shelves
        .reading(call)
        .liveSources()
        .filter(
          source => fits(spaceId, source.spaceId) && fits(knowledgeBaseId, source.knowledgeBaseId) && isOnLevel(folderId, source.folderId),
        )
        .filter(source => fits(sourceType, source.sourceType === 'link' ? 'url' : source.sourceType) && sourceMatches(keyword, source));
      return { sources: sources.sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0)).map(listed) };
    },

    getKnowledgeSource: call => ({ source: shelves.reading(call).source(call.params.id) }),

    searchKnowledgeItems(call) {
      const shelf = shelves.reading(call);
      const { spaceId, q, type, imageOnly } = call.filters;
      const folders = shelf.liveFolders().filter(folder => fits(spaceId, folder.spaceId) && matches(q, folder.name));
      const sources = shelf
        .liveSources()
        .filter(source => fits(spaceId, source.spaceId) && (!imageOnly || source.sourceType === 'image') && sourceMatches(q, source));
      // Folders come before sources in one sequence, so a page can contain the end of one and the
      // start of the other.
      const { items, total } = pageOf([...(type === 'source' ? [] : folders), ...(type === 'folder' ? [] : sources.map(listed))], call);
      // The counts ignore the type filter. With 3 folders and 5 sources found, they stay 3 and 5
      // even when only sources are asked for.
      return { items, total, counts: { folder: folders.length, source: sources.length } };
    },

    /** Searches the items that the assistant may cite, which are the enabled ones. */
    searchKnowledge(call) {
      const { q, spaceId, folderId, limit } = call.filters;
      const sources = shelves
        .reading(call)
        .liveSources()
        .filter(
          source => source.isActive && fits(spaceId, source.spaceId) && isOnLevel(folderId, source.folderId) && sourceMatches(q, source),
        );
      // A missing, zero or non-numeric limit becomes 10.
      return { sources: sources.slice(0, Number(limit) || 10) };
    },
  });
}
