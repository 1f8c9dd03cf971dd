/*
 * Loads what the picker lists for a place or a search and brings both kinds of answer into one
 * shape. The server narrows the items roughly by type, then a filter here settles which ones fit.
 * The two paths differ in scope: a folder gives subfolders and items, a search gives items alone.
 */
import { enterpriseApi } from '../../api';
import { type KnowledgeFolder, type KnowledgeSource, knowledgeRootFolderId } from '../../api/library';

export type PickerMediaType = 'image' | 'video' | 'file' | 'content';

/**
 * Used in the search field, in the messages for empty lists and for items without a name.
 */
export const mediaNouns: Record<PickerMediaType, string> = { image: '图片', video: '视频', file: '文件', content: '内容' };

export interface PickerListing {
  folders: KnowledgeFolder[];
  items: KnowledgeSource[];
}

/** The items that fit the media type, each with its address in `url`. */
function itemsOfType(sources: KnowledgeSource[], mediaType: PickerMediaType): KnowledgeSource[] {
  // Works on copies, so the server's answer keeps its own `url`. The address is filled in first
  // because the filter tests it.
  return sources
    .map(source => ({ ...source, url: source.url || source.filePath }))
    .filter(({ url, mimeType, content, summary, title }) => {
      // A text needs no address, but something to show.
      if (mediaType === 'content') return content || summary || title;
      // Without a video type the ending decides, in either case of letters: "clip.MP4" passes and
      // "notes.pdf" doesn't. Images and files need just an address.
      return url && (mediaType !== 'video' || mimeType?.startsWith('video/') || /\.(mp4|mov|webm|m4v)$/i.test(url));
    });
}

/**
 * Videos are asked for as files and sorted out by the filter. Files and texts have no entry, so
 * their request names no type.
 */
const sourceTypes: Partial<Record<PickerMediaType, string>> = { image: 'image', video: 'file' };

/** One folder of a space, or with a search the matches in the whole space. A failed call lists nothing. */
export async function loadPickerListing(
  { spaceId, folderId = knowledgeRootFolderId, search }: { spaceId: string; folderId?: string; search: string },
  mediaType: PickerMediaType,
): Promise<PickerListing> {
  if (search) {
    // Asks for a single page, so at most 60 matches are requested, before the filter takes out
    // those that don't fit.
    const query = { q: search, spaceId, type: 'source', imageOnly: mediaType === 'image', page: 1, pageSize: 60 } as const;
    const found = await enterpriseApi.searchKnowledgeItems(query).catch(() => undefined);
    return { folders: [], items: itemsOfType((found?.items ?? []) as KnowledgeSource[], mediaType) };
  }
  // Each call has its own catch, so if the folders fail to load the items still appear, and the
  // other way round.
  const [level, contents] = await Promise.all([
    enterpriseApi.listKnowledgeFolders({ spaceId, parentId: folderId }).catch(() => undefined),
    enterpriseApi.listKnowledgeSources({ spaceId, folderId, sourceType: sourceTypes[mediaType] }).catch(() => undefined),
  ]);
  return { folders: level?.folders ?? [], items: itemsOfType(contents?.sources ?? [], mediaType) };
}
