import type { WebContents } from 'electron';

export interface AgentEvent {
  stage: string;
  text?: string;
  detail?: unknown;
  [field: string]: unknown;
}

/** The in-page web agent, on the browser of one runner. */
export interface WebAgent {
  /** Resolves when the agent has done what was asked; otherwise fails with its own words. */
  runTask(
    task: string,
    options: {
      deviceToken?: string;
      signal?: AbortSignal;
      broadcastProgressToMainWindow?: boolean;
      /** The task ends after so many actions on the page. */
      maxActions?: number;
      onProgress?(event: AgentEvent): void;
    },
  ): Promise<unknown>;
  stopTask(): unknown;
  /** Whether it works and shows it in the main window. */
  isMainWindowProgressVisible(): boolean;
  /** The agent goes along to another tab. */
  migrateToWebContents(page: WebContents, tab: Record<string, unknown>): unknown;
}
