/*
 * Declares the requests and answers of the knowledge library: spaces contain folders, folders
 * contain sources, and entities and products can be referred to by filters. Most operations pass
 * one object through, while a few list and search operations build their query by hand to encode
 * flags and folder ids. Folders and sources can be deleted, restored and moved singly, or deleted
 * and moved in batches. A folder counts as system-managed by its type alone, either the one fixed
 * name or any type ending in "-root"; a folder without a type does not.
 */
import { operation, type PageQuery } from '../contract';
import type {
  DeletedKnowledgeEntry,
  KnowledgeBase,
  KnowledgeDataSource,
  KnowledgeEntity,
  KnowledgeFolder,
  KnowledgeSource,
  KnowledgeSpace,
  KnowledgeStorageUsage,
} from './records';

/** Represents the top level of a space wherever a list request expects a folder id. */
export const knowledgeRootFolderId = 'root';

/** Folders managed by the system or the sibling service are never renamed, moved or deleted. */
export const isSystemFolder = ({ folderType }: Pick<KnowledgeFolder, 'folderType'>): boolean =>
  folderType === 'dudarez-folder' || Boolean(folderType?.endsWith('-root'));

/**
 * Used for both creating and updating a space, so an update is typed to carry the name as well,
 * even when only the description changes.
 */
export type SpaceFields = Pick<KnowledgeSpace, 'name' | 'description'>;

/** The location of a new item; without `folderId`, the top level of the space. */
export interface KnowledgePlace {
  /**
   * All three location fields are optional, so the compiler does not notice a request that names
   * no place at all.
   */
  knowledgeBaseId?: string;
  spaceId?: string;
  folderId?: string;
}

/**
 * An update takes these as a `Partial`, but creation takes them as they are. Moving and reordering
 * have operations of their own.
 */
export type SourceFields = KnowledgePlace &
  Pick<KnowledgeSource, 'sourceType' | 'scopeType' | 'url' | 'title' | 'content' | 'tags' | 'isActive'>;

/** The fields for creating an item from an uploaded file. */
export interface FileSourceFields extends KnowledgePlace {
  title: string;
  filePath: string;
  originalFileName: string;
  fileSize: number;
  mimeType: string;
  tags?: string[];
  isActive?: boolean;
}

/**
 * The space is required even for a move within the same space. Batch moves combine this with
 * `KnowledgeBatch`, so a single target applies to the whole selection.
 */
export interface MoveTarget {
  targetSpaceId: string;
  /** Absent: the top level. */
  targetFolderId?: string;
}

/** The ids of folders and items. */
export interface KnowledgeBatch {
  /**
   * Folder ids and item ids are kept in separate lists, since a bare id does not tell which kind
   * it names. The answer to a batch has a `failed` count beside the successes, so a call that
   * returns normally may have handled only part of the selection.
   */
  folders: string[];
  sources: string[];
}

/**
 * The first half of a two-step import. Analysis returns a job and a preview; approval takes a
 * title, content and tags and answers with the created source. The title and content come from
 * `preview`, but the tags are under `importJob`.
 */
export interface KnowledgeImportAnalysis {
  importJob: { id: string; tags: string[] };
  preview: { title: string; content: string };
}

export interface KnowledgeSearchAnswer {
  /**
   * Mixes folders and items in one list, so tell them apart before reading fields that only one of
   * them has.
   */
  items: (KnowledgeFolder | KnowledgeSource)[];
  total: number;
  /**
   * Optional, so fall back to `total` when the split by kind is absent.
   */
  counts?: { folder: number; source: number };
}

/**
 * Mixed into the filters of several read operations, so that the same data source can be named for
 * spaces, folders, items and searches.
 */
interface InDataSource {
  dataSource?: KnowledgeDataSource;
}

interface FolderFilters extends InDataSource {
  spaceId: string;
  /** Absent: the folders of every level. */
  parentId?: string;
}

/**
 * The operation wraps a given `folderId` in a one-element array and leaves an absent one
 * undefined. The test is against undefined and not for falsiness, so "" becomes [""] and keeps its
 * meaning as the top level, while "f1" becomes ["f1"]. A truthiness test would turn a top-level
 * listing into one of all folders.
 */
interface SourceFilters extends InDataSource {
  knowledgeBaseId?: string;
  spaceId?: string;
  /** An empty string selects the top level; if absent, the items of all folders are listed. */
  folderId?: string;
  entityId?: string;
  sourceType?: string;
  brandId?: string;
  productId?: string;
  keyword?: string;
}

/**
 * Pages through folders and items together, unlike `KnowledgeSearch`, which returns only sources
 * and is bounded by `limit`.
 */
interface ItemSearch extends PageQuery, InDataSource {
  spaceId?: string;
  q?: string;
  type?: 'folder' | 'source';
  /**
   * Sent as "1" when true. False becomes undefined, just like an absent value, so there is no way
   * to ask for everything except images.
   */
  imageOnly?: boolean;
}

interface KnowledgeSearch {
  q?: string;
  brandId?: string;
  productId?: string;
  spaceId?: string;
  folderId?: string;
  entityId?: string;
  /**
   * Caps the number of results instead of paging; the answer holds only `sources`, without a
   * total, so a full list does not show whether more exist.
   */
  limit?: number;
}

/**
 * The operation copies these four fields by name into its query, so a filter added here also has
 * to be added there or it is silently dropped.
 */
interface EntityFilters {
  spaceId?: string;
  folderId?: string;
  entityType?: string;
  keyword?: string;
}

/** The knowledge library, with the products that its entries refer to. */
export const knowledgeTable = {
  listKnowledgeBases: operation('GET /api/enterprise/knowledge-bases').takes<InDataSource>().returns<{ knowledgeBases: KnowledgeBase[] }>(),
  listKnowledgeSpaces: operation('GET /api/enterprise/knowledge-spaces')
    .takes<InDataSource>()
    .returns<{ spaces: KnowledgeSpace[]; knowledgeStorageUsage?: KnowledgeStorageUsage }>(),
  createKnowledgeSpace: operation('POST /api/enterprise/knowledge-spaces')
    .takes<SpaceFields>()
    .keyed()
    .returns<{ space: KnowledgeSpace }>(),
  updateKnowledgeSpace: operation('PATCH /api/enterprise/knowledge-spaces/*id').takes<SpaceFields>().returns<{ space: KnowledgeSpace }>(),
  deleteKnowledgeSpace: operation('DELETE /api/enterprise/knowledge-spaces/*id').takes<undefined>().returns<object>(),
  restoreKnowledgeSpace: operation('POST /api/enterprise/knowledge-spaces/*id/restore').takes<undefined>().unkeyed().returns<object>(),

  listKnowledgeFolders: operation('GET /api/enterprise/knowledge-folders').takes<FolderFilters>().returns<{ folders: KnowledgeFolder[] }>(),
  createKnowledgeFolder: operation('POST /api/enterprise/knowledge-folders')
    .takes<Omit<KnowledgeFolder, 'id'>>()
    .keyed()
    .returns<{ folder: KnowledgeFolder }>(),
  updateKnowledgeFolder: operation('PATCH /api/enterprise/knowledge-folders/*id')
    .takes<{ name: string }>()
    .returns<{ folder: KnowledgeFolder }>(),
  deleteKnowledgeFolder: operation('DELETE /api/enterprise/knowledge-folders/*id').takes<undefined>().returns<object>(),
  restoreKnowledgeFolder: operation('POST /api/enterprise/knowledge-folders/*id/restore').takes<undefined>().unkeyed().returns<object>(),
  moveKnowledgeFolder: operation('PATCH /api/enterprise/knowledge-folders/*id/move').takes<MoveTarget>().returns<object>(),

  listKnowledgeSources: operation(
    'GET /api/enterprise/knowledge-sources',
    ({ dataSource, knowledgeBaseId, spaceId, folderId, entityId, sourceType, brandId, productId, keyword }: SourceFilters = {}) => ({
      query: {
        dataSource,
        knowledgeBaseId,
        spaceId,
        folderId: folderId === undefined ? undefined : [folderId],
        entityId,
        sourceType,
        brandId,
        productId,
        keyword,
      },
    }),
  ).returns<{ sources: KnowledgeSource[] }>(),
  getKnowledgeSource: operation(
    'GET /api/enterprise/knowledge-sources/*id',
    (id: string, { dataSource, spaceId }: InDataSource & { spaceId?: string } = {}) => ({
      path: { id },
      query: { dataSource, spaceId },
    }),
  ).returns<{ source: KnowledgeSource }>(),
  createKnowledgeSource: operation('POST /api/enterprise/knowledge-sources')
    .takes<SourceFields>()
    .keyed()
    .returns<{ source: KnowledgeSource }>(),
  createKnowledgeSourceFromFile: operation('POST /api/enterprise/knowledge-sources/upload')
    .takes<FileSourceFields>()
    .keyed()
    .returns<{ source: KnowledgeSource }>(),
  createKnowledgeSourcesFromImages: operation('POST /api/enterprise/knowledge-sources/from-images')
    .takes<KnowledgePlace & { imageUrls: string[] }>()
    .keyed()
    .returns<{ sources: KnowledgeSource[] }>(),
  updateKnowledgeSource: operation('PATCH /api/enterprise/knowledge-sources/*id')
    .takes<Partial<SourceFields>>()
    .returns<{ source: KnowledgeSource }>(),
  recognizeKnowledgeSource: operation('POST /api/enterprise/knowledge-sources/*id/recognize')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  restoreKnowledgeSource: operation('POST /api/enterprise/knowledge-sources/*id/restore').takes<undefined>().unkeyed().returns<object>(),
  moveKnowledgeSource: operation('PATCH /api/enterprise/knowledge-sources/*id/move').takes<MoveTarget>().returns<object>(),
  reorderKnowledgeSource: operation('PATCH /api/enterprise/knowledge-sources/*id/reorder', (id: string, sortOrder: number) => ({
    path: { id },
    body: { sortOrder },
  })).returns<object>(),
  deleteKnowledgeSource: operation('DELETE /api/enterprise/knowledge-sources/*id').takes<undefined>().returns<object>(),

  batchDeleteKnowledgeItems: operation('POST /api/enterprise/knowledge-items/batch-delete')
    .takes<KnowledgeBatch>()
    .unkeyed()
    .returns<{ deleted: number; failed: number }>(),
  batchMoveKnowledgeItems: operation('PATCH /api/enterprise/knowledge-items/batch-move')
    .takes<KnowledgeBatch & MoveTarget>()
    .returns<{ moved: number; failed: number }>(),
  listDeletedKnowledgeItems: operation('GET /api/enterprise/knowledge-items/deleted')
    .takes<PageQuery & { kind?: string }>()
    .returns<{ items: DeletedKnowledgeEntry[]; total: number }>(),
  searchKnowledgeItems: operation(
    'GET /api/enterprise/knowledge-items/search',
    ({ dataSource, spaceId, q, type, imageOnly, page, pageSize }: ItemSearch = {}) => ({
      query: { dataSource, spaceId, q, type, imageOnly: imageOnly ? '1' : undefined, page, pageSize },
    }),
  ).returns<KnowledgeSearchAnswer>(),
  searchKnowledge: operation(
    'GET /api/enterprise/knowledge-search',
    ({ q, brandId, productId, spaceId, folderId, entityId, limit }: KnowledgeSearch = {}) => ({
      query: { q, brandId, productId, spaceId, folderId, entityId, limit },
      alwaysQuery: true,
    }),
  ).returns<{ sources: KnowledgeSource[] }>(),

  listKnowledgeEntities: operation(
    'GET /api/enterprise/knowledge-entities',
    ({ spaceId, folderId, entityType, keyword }: EntityFilters = {}) => ({ query: { spaceId, folderId, entityType, keyword } }),
  ).returns<{ entities: KnowledgeEntity[] }>(),
  createKnowledgeEntity: operation('POST /api/enterprise/knowledge-entities')
    .takes<Omit<KnowledgeEntity, 'id'>>()
    .keyed()
    .returns<{ entity: KnowledgeEntity }>(),
  updateKnowledgeEntity: operation('PATCH /api/enterprise/knowledge-entities/*id')
    .takes<Partial<KnowledgeEntity>>()
    .returns<{ entity: KnowledgeEntity }>(),
  analyzeKnowledgeImport: operation('POST /api/enterprise/knowledge-imports/analyze')
    .takes<FileSourceFields>()
    .unkeyed()
    .returns<KnowledgeImportAnalysis>(),
  approveKnowledgeImport: operation('POST /api/enterprise/knowledge-imports/*id/approve')
    .takes<{ title: string; content: string; tags: string[] }>()
    .keyed()
    .returns<{ source: KnowledgeSource }>(),

  listProducts: operation('GET /api/enterprise/products').takes<undefined>().returns<{ products: KnowledgeEntity[] }>(),
};
