import { operation, type PageQuery } from '../contract';
import type { GenerationTaskStatus, RecordsScope } from './status';

export interface PromptKeywordGroup {
  label: string;
  options: (string | { name?: string })[];
  /** `single` allows one option; any other value allows several. */
  selectionMode?: string;
}

/** List entries may have fewer fields than a template fetched by its id. */
export interface VideoGenerationTemplate {
  id: string;
  name: string;
  description?: string;
  /** `same-style`: its video is remade with the member's own pictures. Anything else is a scene template. */
  templateType?: string;
  /** `script`: a same-style creation begins with writing a script. */
  sameStyleMode?: string;
  /** The labels of the pictures that a same-style creation needs. */
  slots?: string[];
  tags?: string[];
  prompt?: string;
  referenceVideoUrl?: string;
  coverImageUrl?: string;
  iconUrl?: string;
  uploadLabel?: string;
  promptLabel?: string;
  promptPlaceholder?: string;
  defaultModelId?: string;
  defaultAspectRatio?: string;
  defaultResolution?: string;
  defaultDurationSeconds?: number;
  supportedModelIds?: string[];
  supportedAspectRatios?: string[];
  supportedResolutions?: string[];
  promptKeywordGroups?: PromptKeywordGroup[];
}

export interface VideoTemplateTag {
  key: string;
  name: string;
}

export interface VideoResolutionOption {
  id: string;
  label?: string;
  creditsPerSecond?: number;
}

export interface VideoModelOption {
  id: string;
  name: string;
  aspectRatios?: string[];
  resolutions?: VideoResolutionOption[];
  /** Seconds. */
  durations?: number[];
  defaultAspectRatio?: string;
  defaultResolution?: string;
  defaultDurationSeconds?: number;
  /** The minimum price of one video. */
  minCredits?: number;
  /** Defaults to true. */
  supportsReferenceImages?: boolean;
  supportsReferenceVideo?: boolean;
  supportsFirstLastFrame?: boolean;
  maxReferenceImageCount?: number;
}

export interface VideoGenerationOptions {
  models: VideoModelOption[];
  defaultModelId?: string;
}

/** How a team's scenario presents the video templates. */
export interface VideoScenario {
  videoInspirationMode?: string;
  videoHeroTemplateId?: string;
  videoHeroTitle?: string;
  videoHeroSubtitle?: string;
  videoHeroImageUrl?: string;
}

/** A video's template, model, materials and output settings; everything except the prompt. */
export interface VideoConfiguration {
  templateId?: string;
  modelId?: string;
  referenceImages?: string[];
  referenceVideoUrl?: string;
  firstFrameUrl?: string;
  lastFrameUrl?: string;
  aspectRatio?: string;
  resolution?: string;
  durationSeconds?: number;
}

export interface VideoGenerationRequest extends VideoConfiguration {
  prompt: string;
  creationConversationId?: string;
  promptKeywordSelections?: { label: string; options: string[] }[];
  /** The slot label of each reference image, in the same order. */
  referenceImageLabels?: string[];
}

/** One version of a video. */
export interface VideoGenerationTask extends VideoConfiguration {
  id: string;
  /** Groups the versions of one creation; absent: the task's own id. */
  recordId?: string;
  status: GenerationTaskStatus;
  /** `subtitle_erase` for an erase version; any other value is a generation. */
  operationType?: string;
  templateName?: string;
  prompt?: string;
  /** 0 to 100. */
  progress?: number;
  resultVideoUrl?: string;
  resultCoverImageUrl?: string;
  coverImageUrl?: string;
  errorMessage?: string;
  /** Defaults to true. */
  retryable?: boolean;
  createdAt?: string;
}

/** A script that is being written with the assistant. */
export interface VideoCreationConversation extends VideoConfiguration {
  id: string;
  status: 'chatting' | 'prompt_ready';
  finalPrompt?: string;
  modelName?: string;
}

export interface VideoScriptMessage {
  id: string;
  role: 'user' | 'assistant';
  content: string;
  createdAt?: string;
}

export interface VideoConversationMessage {
  content?: string;
  action?: string;
  retry?: boolean;
}

export interface VideoConversationEvent {
  /** `stage`, `thinking`, `reasoning`, `delta`, `replace_start`, and at the end `done` or `error`. */
  type: string;
  /** A status sentence. */
  message?: string;
  /** A piece of the reasoning or of the reply. */
  text?: string;
  finalPrompt?: string;
  promptReady?: boolean;
  assistantMessage?: VideoScriptMessage;
  error?: string;
}

/** The price of one video. A model without a price per second charges its minimum for each second. */
export function estimateVideoCredits(model: VideoModelOption | undefined, resolutionId: string, seconds: number): number {
  const min = model?.minCredits ?? 0;
  const perSecond = model?.resolutions?.find(({ id }) => id === resolutionId)?.creditsPerSecond ?? min;
  return Math.max(min, Math.ceil(perSecond * seconds));
}

export const videoTable = {
  getScenario: operation('GET /api/enterprise/scenario').takes<undefined>().returns<{ scenario?: { miniProgram?: VideoScenario } }>(),
  getVideoGenerationOptions: operation('GET /api/enterprise/video-generation/options').takes<undefined>().returns<VideoGenerationOptions>(),
  listVideoGenerationTemplates: operation('GET /api/enterprise/video-generation/templates')
    .takes<undefined>()
    .returns<{ templates: VideoGenerationTemplate[] }>(),
  listVideoGenerationTemplateTags: operation('GET /api/enterprise/video-generation/template-tags')
    .takes<{ templateType?: string }>()
    .returns<{ tags: VideoTemplateTag[] }>(),
  getVideoGenerationTemplate: operation('GET /api/enterprise/video-generation/templates/:id')
    .takes<undefined>()
    .returns<{ template: VideoGenerationTemplate }>(),
  listVideoGenerationTasksPaged: operation('GET /api/enterprise/video-generation/tasks')
    .takes<PageQuery & { view?: 'tasks' | 'gallery'; scope?: RecordsScope }>()
    .returns<{ tasks: VideoGenerationTask[]; hasMore: boolean }>(),
  getVideoGenerationTask: operation('GET /api/enterprise/video-generation/tasks/:taskId')
    .takes<undefined>()
    .returns<{ task: VideoGenerationTask }>(),
  createVideoGenerationTask: operation('POST /api/enterprise/video-generation/tasks')
    .takes<VideoGenerationRequest>()
    .keyed({ record: ['creationConversationId'] })
    .returns<{ task: VideoGenerationTask }>(),
  retryVideoGenerationTask: operation('POST /api/enterprise/video-generation/tasks/:taskId/retry')
    .takes<undefined>()
    .keyed()
    .returns<{ task: VideoGenerationTask }>(),
  getVideoGenerationRecordTasks: operation('GET /api/enterprise/video-generation/records/:recordId/tasks')
    .takes<undefined>()
    .returns<{ tasks: VideoGenerationTask[] }>(),
  createVideoSubtitleEraseTasks: operation('POST /api/enterprise/video-generation/subtitle-erase-tasks', (taskIds: string[]) => ({
    body: { taskIds },
  }))
    .keyed({ record: ['taskIds'] })
    .returns<{ tasks: VideoGenerationTask[] }>(),
  createVideoCreationConversation: operation('POST /api/enterprise/video-generation/conversations')
    .takes<VideoGenerationRequest>()
    .unkeyed()
    .returns<{ conversation: VideoCreationConversation }>(),
  getVideoCreationConversation: operation('GET /api/enterprise/video-generation/conversations/:id')
    .takes<undefined>()
    .returns<{ conversation: VideoCreationConversation; messages: VideoScriptMessage[]; replying: boolean }>(),
};

/** The UI calls this through its `streamVideoConversation` function. */
export const creationStreams = {
  streamVideoConversation: operation('POST /api/enterprise/video-generation/conversations/:id/messages/stream')
    .takes<Required<VideoConversationMessage>>()
    .unkeyed()
    .streams<VideoConversationEvent>(),
};
