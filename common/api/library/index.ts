import { operation, type PageQuery } from '../contract';

interface SourceFilters {
  dataSource?: string;
  knowledgeBaseId?: string;
  spaceId?: string;
  /** The empty text asks for the top level, which differs from asking for no folder. */
  folderId?: string;
  entityId?: string;
  sourceType?: string;
  brandId?: string;
  productId?: string;
  keyword?: string;
}

interface ItemSearch extends PageQuery {
  dataSource?: string;
  spaceId?: string;
  q?: string;
  type?: string;
  imageOnly?: boolean;
}

interface KnowledgeSearch {
  q?: string;
  brandId?: string;
  productId?: string;
  spaceId?: string;
  folderId?: string;
  entityId?: string;
  limit?: number;
}

interface EntityFilters {
  spaceId?: string;
  folderId?: string;
  entityType?: string;
  keyword?: string;
}

/** The knowledge library, with the brands and products that its entries refer to. */
export const knowledgeTable = {
  listKnowledgeBases: operation('GET /api/enterprise/knowledge-bases'),
  listKnowledgeSpaces: operation('GET /api/enterprise/knowledge-spaces'),
  createKnowledgeSpace: operation('POST /api/enterprise/knowledge-spaces'),
  updateKnowledgeSpace: operation('PATCH /api/enterprise/knowledge-spaces/*id'),
  restoreKnowledgeSpace: operation('POST /api/enterprise/knowledge-spaces/*id/restore'),

  listKnowledgeFolders: operation('GET /api/enterprise/knowledge-folders'),
  createKnowledgeFolder: operation('POST /api/enterprise/knowledge-folders'),
  updateKnowledgeFolder: operation('PATCH /api/enterprise/knowledge-folders/*id'),
  deleteKnowledgeFolder: operation('DELETE /api/enterprise/knowledge-folders/*id'),
  restoreKnowledgeFolder: operation('POST /api/enterprise/knowledge-folders/*id/restore'),
  moveKnowledgeFolder: operation('PATCH /api/enterprise/knowledge-folders/*id/move'),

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
  ),
  getKnowledgeSource: operation(
    'GET /api/enterprise/knowledge-sources/*id',
    (id: string, { dataSource, spaceId }: { dataSource?: string; spaceId?: string } = {}) => ({
      path: { id },
      query: { dataSource, spaceId },
    }),
  ),
  createKnowledgeSource: operation('POST /api/enterprise/knowledge-sources'),
  createKnowledgeSourceFromFile: operation('POST /api/enterprise/knowledge-sources/upload'),
  createKnowledgeSourcesFromImages: operation('POST /api/enterprise/knowledge-sources/from-images'),
  updateKnowledgeSource: operation('PATCH /api/enterprise/knowledge-sources/*id'),
  recognizeKnowledgeSource: operation('POST /api/enterprise/knowledge-sources/*id/recognize'),
  restoreKnowledgeSource: operation('POST /api/enterprise/knowledge-sources/*id/restore'),
  moveKnowledgeSource: operation('PATCH /api/enterprise/knowledge-sources/*id/move'),
  reorderKnowledgeSource: operation('PATCH /api/enterprise/knowledge-sources/*id/reorder', (id: string, sortOrder: number) => ({
    path: { id },
    body: { sortOrder },
  })),
  deleteKnowledgeSource: operation('DELETE /api/enterprise/knowledge-sources/*id'),

  batchDeleteKnowledgeItems: operation('POST /api/enterprise/knowledge-items/batch-delete'),
  batchMoveKnowledgeItems: operation('PATCH /api/enterprise/knowledge-items/batch-move'),
  searchKnowledgeItems: operation(
    'GET /api/enterprise/knowledge-items/search',
    ({ dataSource, spaceId, q, type, imageOnly, page, pageSize }: ItemSearch = {}) => ({
      query: { dataSource, spaceId, q, type, imageOnly: imageOnly ? '1' : undefined, page, pageSize },
    }),
  ),
  searchKnowledge: operation(
    'GET /api/enterprise/knowledge-search',
    ({ q, brandId, productId, spaceId, folderId, entityId, limit }: KnowledgeSearch = {}) => ({
      query: { q, brandId, productId, spaceId, folderId, entityId, limit },
      alwaysQuery: true,
    }),
  ),

  listKnowledgeEntities: operation(
    'GET /api/enterprise/knowledge-entities',
    ({ spaceId, folderId, entityType, keyword }: EntityFilters = {}) => ({ query: { spaceId, folderId, entityType, keyword } }),
  ),
  createKnowledgeEntity: operation('POST /api/enterprise/knowledge-entities'),
  updateKnowledgeEntity: operation('PATCH /api/enterprise/knowledge-entities/*id'),
  analyzeKnowledgeImport: operation('POST /api/enterprise/knowledge-imports/analyze'),
  approveKnowledgeImport: operation('POST /api/enterprise/knowledge-imports/*id/approve'),

  listProducts: operation('GET /api/enterprise/products'),
};
