/** The parameters that the main process passes when it injects the web agent into a page. */
export interface WebAgentRun {
  task: string;
  /** What the model noted about its progress on the previous page, since the agent starts afresh on each one. */
  progress?: string;
  /** The agent's configuration; it carries no credential. */
  config: { baseURL: string; model: string; language: string };
  /** The run ends after so many actions on the page; 0 sets no limit. */
  maxActions: number;
}

/** How a run in one page ended. */
export interface WebAgentOutcome {
  status: 'completed' | 'stopped' | 'failed';
  text: string;
  /** The model has called a tool wrongly, or its answer couldn't be read. Another try usually works. */
  isMalformed?: boolean;
}

/** Why the agent hasn't completed a task. */
export class WebAgentError extends Error {
  readonly isMalformed: boolean;
  constructor({ text, isMalformed = false }: Pick<WebAgentOutcome, 'text' | 'isMalformed'>) {
    super(text || '浏览器 AI 任务未完成');
    this.isMalformed = isMalformed;
  }
}

/** One model call of the agent, relayed through the main process. */
export interface LlmRelayRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}
export type LlmRelayReply =
  { ok: boolean; status: number; statusText: string; body: string; contentType: string } | { ok: false; error: string; status?: undefined };

export interface AgentProgressEvent {
  stage: string;
  text?: string;
  detail?: unknown;
  [field: string]: unknown;
}

/** The tools by which the agent changes a page; these count towards a limit. */
export const agentActionTools = [
  'click_element_by_index',
  'input_text',
  'select_dropdown_option',
  'scroll',
  'scroll_horizontally',
  'execute_javascript',
];
