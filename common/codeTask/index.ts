/** The workspace page's request to run one message of a chat session. Texts may have surrounding white space. */
export interface CodeTaskRequest {
  /** The application's main folder. */
  cwd: string;
  workspacePaths?: string[];
  /** Those of the enabled folders that must not be changed. */
  readOnlyWorkspacePaths?: string[];
  task: string;
  sessionId: string;
  executionId?: string;
  projectId?: string;
  mode?: 'standard' | 'full';
  /** Descriptions of platform and enterprise interfaces; only the model reads them. */
  apiManifest?: unknown[];
  allowedDomains?: unknown[];
  externalApiApplication?: Record<string, unknown>;
  attachments?: CodeTaskAttachment[];
  maxTurns?: number;
  instructions?: string;
  modelId?: string;
  mediaUnderstandingEnabled?: boolean;
  releaseHistoryToolEnabled?: boolean;
  /** The folder is a copy made for a template submission. */
  templateWorkspace?: boolean;
  publishProjectToolEnabled?: boolean;
  templateSubmissionToolEnabled?: boolean;
  templateHistoryToolEnabled?: boolean;
}

export interface CodeTaskAttachment {
  name?: string;
  mimeType?: string;
  size?: number;
  /** Where the platform keeps the file, once the page has uploaded it. */
  url?: string;
  base64: string;
}

/** What the user reads of a task that ended before the server had answered what it submitted. */
export const unconfirmedStops = {
  release: '停止之前，发布请求已经发出，结果尚未确认，请查看“发布历史”',
  template: '停止之前，模板投稿已经发出，结果尚未确认，请查看“模板历史”',
};

/** The state of one execution; kept until the page has saved its outcome. */
export interface CodeTaskSnapshot {
  executionId: string;
  sessionId: string;
  projectId?: string;
  resourceDeviceId?: string;
  status: 'running' | 'completed' | 'failed' | 'aborted';
  startedAt: number;
  updatedAt: number;
  /** The number of progress events so far. A live event whose revision is not higher is already in `events`. */
  revision: number;
  /** Consecutive text fragments are merged into one event here. */
  events: CodeTaskProgressEvent[];
  result?: CodeTaskResult;
  error?: string;
  /** What was submitted and not answered yet; it may take effect however the task ends. */
  unanswered?: keyof typeof unconfirmedStops;
  /** Who started the task. */
  userId?: string;
  enterpriseId?: string;
}

export interface CodeTaskResult {
  content: string;
  status: 'completed' | 'loop_limit';
  /** The limit that ended the task. */
  maxTurns?: number;
}

/**
 * What a running task reports. The other fields depend on the stream. `foldCodeTaskProgress` (ui/src/shared/thread/process) adds it to the
 * reply; a stream that isn't named there is shown as a line with its `message` or `text`.
 */
export interface CodeTaskProgressEvent {
  executionId: string;
  sessionId: string;
  revision: number;
  stream?: string;
  [field: string]: unknown;
}

/** A plan or questions of the model that wait for the user; part of a progress event of the stream `interaction`. */
export interface CodeInteractionRequest {
  requestId: string;
  kind: 'plan' | 'questions';
  sessionId: string;
  executionId: string;
  title?: string;
  /** Markdown. */
  content?: string;
  questions?: CodeQuestion[];
}

interface CodeQuestion {
  id: string;
  question: string;
  options?: { label: string; description?: string }[];
  type?: 'single' | 'multiple';
  /** False lets the user skip the question. */
  required?: boolean;
}

/** The failure of a task whose application folder is gone; the code workspace then offers to choose another one. */
export const missingFolderText = '本地应用目录不存在或已被移除，请重新选择应用目录';

/** The failure of a pull into a folder that holds other work; where the user has chosen the folder, the code workspace asks what to do. */
export const unrelatedFolderText =
  '这个工作区的代码与应用的云端代码没有共同的历史，合并会把两套程序混在一起。请使用应用原来的目录，或为这个工作区单独新建应用';
