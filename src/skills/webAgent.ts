import type { WebContents } from 'electron';

export interface AgentEvent {
  stage: string;
  text?: string;
  detail?: unknown;
  [field: string]: unknown;
}

/** The in-page web agent, on the browser of one runner. */
export interface WebAgent {
  /** Resolves when the agent has completed the task; otherwise rejects with the agent's message. */
  runTask(
    task: string,
    options: {
      deviceToken?: string;
      signal?: AbortSignal;
      broadcastProgressToMainWindow?: boolean;
      /** The maximum number of page actions. */
      maxActions?: number;
      /** Where the task begins; by default on the browser's active page. */
      page?: WebContents;
      onProgress?(event: AgentEvent): void;
    },
  ): Promise<unknown>;
  stopTask(): unknown;
  /** Whether the agent is running and showing its progress in the main window. */
  isMainWindowProgressVisible(): boolean;
  /** Moves the agent to another tab. */
  migrateToWebContents(page: WebContents, tab: Record<string, unknown>): unknown;
}
