import { operation, type PageQuery } from '../contract';

/** Image and video creation. */
export const creationTable = {
  listTemplates: operation('GET /api/enterprise/generation/templates'),
  listAvailableTemplates: operation('GET /api/enterprise/generation/templates/available'),
  getTask: operation('GET /api/enterprise/generation/tasks/:taskId'),
  getRecord: operation('GET /api/enterprise/generation/records/:recordId'),
  listRecords: operation('GET /api/enterprise/generation/records'),
  getScenario: operation('GET /api/enterprise/scenario'),

  getVideoGenerationOptions: operation('GET /api/enterprise/video-generation/options'),
  listVideoGenerationTemplates: operation('GET /api/enterprise/video-generation/templates'),
  listVideoGenerationTemplateTags: operation('GET /api/enterprise/video-generation/template-tags'),
  getVideoGenerationTemplate: operation('GET /api/enterprise/video-generation/templates/:id'),
  listVideoGenerationTasksPaged: operation('GET /api/enterprise/video-generation/tasks').takes<
    PageQuery & { view?: string; scope?: string }
  >(),
  getVideoGenerationTask: operation('GET /api/enterprise/video-generation/tasks/:taskId'),
  createVideoGenerationTask: operation('POST /api/enterprise/video-generation/tasks'),
  retryVideoGenerationTask: operation('POST /api/enterprise/video-generation/tasks/:taskId/retry'),
  getVideoGenerationRecordTasks: operation('GET /api/enterprise/video-generation/records/:recordId/tasks'),
  createVideoSubtitleEraseTasks: operation('POST /api/enterprise/video-generation/subtitle-erase-tasks', (taskIds: string[]) => ({
    body: { taskIds },
  })),
  createVideoCreationConversation: operation('POST /api/enterprise/video-generation/conversations'),
  getVideoCreationConversation: operation('GET /api/enterprise/video-generation/conversations/:id'),
};

export interface VideoConversationMessage {
  content?: string;
  action?: string;
  retry?: boolean;
}

export interface VideoConversationEvent {
  type: string;
  error?: string;
  [field: string]: unknown;
}

/** Reached through `streamVideoConversation`. */
export const creationStreams = {
  streamVideoConversation: operation('POST /api/enterprise/video-generation/conversations/:id/messages/stream')
    .takes<Required<VideoConversationMessage>>()
    .streams<VideoConversationEvent>(),
};
