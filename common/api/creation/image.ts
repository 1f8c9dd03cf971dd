import { operation, type PageQuery } from '../contract';
import type { GenerationTaskStatus, RecordsScope } from './status';

export interface ImageGenerationTemplate {
  id: string;
  name: string;
  description?: string;
  iconUrl?: string;
  workflow?: string;
  systemKey?: string;
  promptLabel?: string;
  promptPlaceholder?: string;
  referenceLabel?: string;
  /** The template's own references, sent with every creation. */
  referenceImages?: string[];
  /** Empty: every model. */
  modelIds?: string[];
  defaultModelId?: string;
  allowedAspectRatios?: string[];
  /** The only ratio, used when `allowedAspectRatios` is empty. */
  aspectRatio?: string;
  allowCustomAspectRatio?: boolean;
  /** Empty: every resolution. */
  allowedResolutions?: string[];
  imageCountOptions?: number[];
  imageCount?: number;
  allowCustomImageCount?: boolean;
  transparentDefault?: boolean;
}

export interface ImageResolutionOption {
  id: string;
  label?: string;
  creditsPerImage?: number;
}

export interface ImageModelOption {
  id: string;
  name: string;
  creditsPerImage?: number;
  resolutions?: ImageResolutionOption[];
  supportsCustomAspectRatio?: boolean;
  /** Long side divided by short side; 0 or absent: no limit. */
  maxAspectRatio?: number;
  supportsTransparent?: boolean;
}

export interface ImageSizeOption {
  /** The size in pixels, such as 1200x675. */
  id: string;
  name?: string;
  /** Such as 16:9. */
  ratio?: string;
}

export interface GenerationOptions {
  imageModelOptions?: ImageModelOption[];
  imageRatios?: ImageSizeOption[];
  /** The fallback when `imageRatios` is absent. */
  sizes?: ImageSizeOption[];
  imageCountOptions?: { options?: number[] };
}

/** A creation, or with `recordId` and sources a modification. */
export interface ImageGenerationRequest {
  templateId?: string;
  size?: string;
  count: number;
  userPrompt: string;
  referenceImages?: string[];
  modelId?: string;
  resolution?: string;
  transparent?: true;
  smartRetrievalEnabled?: boolean;
  includeMemberProfile?: boolean;
  memberProfileRecordIds?: string[];
  recordId?: string;
  /** The mask URL of each source image, keyed by its item id, or by its URL if it has none. */
  sourceMaskUrls?: Record<string, string>;
  skipKnowledgeRetrieval?: true;
  sourceItemIds?: string[];
  sourceImageUrls?: string[];
}

export interface ImageTaskItem {
  id: string;
  status: GenerationTaskStatus;
  resultImageUrl?: string;
}

export interface ImageGenerationTask {
  id: string;
  status: GenerationTaskStatus;
  recordId?: string;
  templateId?: string;
  templateName?: string;
  userPrompt?: string;
  size?: string;
  aspectRatio?: string;
  imageCount?: number;
  resolution?: string;
  modelId?: string;
  referenceImages?: string[];
  /** 0 to 100. */
  progress?: number;
  errorMessage?: string;
  createdAt?: string;
  /** One for each picture. */
  taskItems?: ImageTaskItem[];
  /** The results of a task without items. */
  resultImages?: string[];
}

/** One creation with its later modifications. */
export interface ImageGenerationRecord {
  id: string;
  userPrompt?: string;
  tasks?: ImageGenerationTask[];
  latestTask?: ImageGenerationTask;
  updatedAt?: string;
}

/** Lets the server read a task that the sibling assistant service started for a chat session. */
export interface SiblingTaskQuery {
  velinOwnerId?: string;
  velinAgentId?: string;
  velinSessionId?: string;
}

export const imageTable = {
  listTemplates: operation('GET /api/enterprise/generation/templates')
    .takes<undefined>()
    .returns<{ templates: ImageGenerationTemplate[] }>(),
  listAvailableTemplates: operation('GET /api/enterprise/generation/templates/available')
    .takes<undefined>()
    .returns<{ templates: ImageGenerationTemplate[] }>(),
  getTask: operation('GET /api/enterprise/generation/tasks/:taskId').takes<SiblingTaskQuery>().returns<{ task: ImageGenerationTask }>(),
  getRecord: operation('GET /api/enterprise/generation/records/:recordId').takes<undefined>().returns<{ record: ImageGenerationRecord }>(),
  listRecords: operation('GET /api/enterprise/generation/records')
    .takes<PageQuery & { keyword?: string; scope?: RecordsScope }>()
    .returns<{ records: ImageGenerationRecord[]; page?: number; total?: number; hasMore?: boolean }>(),
};

/** Called outside `enterpriseApi`, so a 401 response doesn't sign the user out. */
export const imageGenerationTable = {
  loadGenerationOptions: operation('GET /api/enterprise/generation/options', (modelIds: string[] = []) => ({
    query: { modelIds: modelIds.join(',') },
  })).returns<GenerationOptions>(),
  createImageGenerationTask: operation('POST /api/enterprise/generation/tasks')
    .takes<ImageGenerationRequest>()
    .keyed()
    .returns<{ task: ImageGenerationTask }>(),
};
