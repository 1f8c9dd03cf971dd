/** Which library is read: the account's own, the brand libraries that a team has added, or the mirror of the sibling service. */
export type KnowledgeDataSource = 'self' | 'public' | 'dudarez';

export interface KnowledgeSpace {
  id: string;
  name: string;
  description?: string;
  /** Marks the space that every account starts with; it can't be renamed or deleted. */
  isDefault?: boolean;
  avatarUrl?: string;
  iconUrl?: string;
  logoUrl?: string;
  coverImage?: string;
  icon?: string;
  coverColor?: string;
  folderCount?: number;
  itemCount?: number;
}

export interface KnowledgeFolder {
  id: string;
  name: string;
  spaceId: string;
  /** Empty at the top level of the space. */
  parentId?: string;
  /** `custom`, `dudarez-folder` for folders that the sibling service keeps in sync, or a type ending in `-root`. */
  folderType: string;
  iconImage?: string;
  childCount?: number;
  itemCount?: number;
}

/** One item of the library: a file, an image, a text or a link. */
export interface KnowledgeSource {
  id: string;
  title: string;
  spaceId: string;
  /** Empty at the top level of the space. */
  folderId?: string;
  knowledgeBaseId: string;
  /** `link` is an older name of `url`. */
  sourceType: 'file' | 'text' | 'url' | 'link' | 'image';
  scopeType?: KnowledgeBase['type'];
  /** Plain text, Markdown or HTML. Lists may carry only its beginning. */
  content?: string;
  summary?: string;
  tags?: string[];
  isActive: boolean;
  status: 'processing' | 'ready' | 'error';
  /** `indexed` once the assistant can cite the item. */
  syncStatus?: string;
  filePath?: string;
  objectKey?: string;
  url?: string;
  originalFileName?: string;
  fileSize?: number;
  mimeType?: string;
  sortOrder?: number;
  updatedAt: string;
}

export interface KnowledgeBase {
  id: string;
  name: string;
  type: 'design' | 'enterprise';
}

export interface KnowledgeStorageUsage {
  usedBytes: number;
  /** 0 or less: no limit. */
  limitBytes: number;
  unlimited: boolean;
}

/** A space, folder or item that can be restored. */
export interface DeletedKnowledgeEntry {
  kind: 'space' | 'folder' | 'source';
  id: string;
  name: string;
  /** The path to which it is restored: the names of its space and folders. */
  location: string;
  deletedAt: string;
}

/** A subject that items describe, such as a product or a shop. */
export interface KnowledgeEntity {
  id: string;
  name: string;
  entityType: string;
  spaceId?: string;
  folderId?: string;
  description?: string;
}
