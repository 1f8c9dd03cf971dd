/*
 * Holds the shared contracts between the agent, its tools, its prompts and its host. One flat
 * config combines the options for the model, the page and the loop. A running task is described in
 * two forms: history entries, from which the prompt is rebuilt, and activities, which tell what is
 * happening at the moment.
 */
import type { PageController } from './PageController';
import type { Schema } from './schema';
import type { TendrilCore } from './TendrilCore';

/**
 * `execute` needs the agent as its `this`, so call it with `execute.call(agent, input, options)`
 * if the tool is held on its own.
 */
export interface AgentTool {
  description: string;
  inputSchema: Schema;
  // biome-ignore lint/suspicious/noExplicitAny: each tool names its own input; the schema has checked it
  execute(this: TendrilCore, input: any, options: { signal: AbortSignal }): Promise<unknown>;
}

export type Body = Record<string, unknown> & { model: string };

export interface LLMOptions {
  baseURL: string;
  model: string;
  apiKey?: string;
  /** Deprecated: many models refuse it. */
  temperature?: number;
  maxRetries?: number;
  /**
   * May return undefined as well as a body, so a caller has to handle both.
   */
  transformRequestBody?(body: Body): Body | undefined;
  disableNamedToolChoice?: boolean;
  customFetch?: typeof fetch;
}

export interface PageOptions {
  enableMask?: boolean;
  /** Pixels around the viewport within which elements are listed; -1 lists the whole page. */
  viewportExpansion?: number;
  /**
   * An entry can be a function, which lets the element be looked up later than the moment the
   * config is written.
   */
  interactiveBlacklist?: (Element | (() => Element))[];
  interactiveWhitelist?: (Element | (() => Element))[];
  includeAttributes?: string[];
  keepSemanticTags?: boolean;
  highlightOpacity?: number;
  highlightLabelOpacity?: number;
}

export interface LoopOptions {
  /** Up to `maxSteps` + 1 steps run. */
  maxSteps?: number;
  /** Seconds before every step but the first. */
  stepDelay?: number;
  language?: string;
  /**
   * Replaces the whole default prompt, so `language` then has no effect on the system prompt.
   */
  customSystemPrompt?: string;
  instructions?: { system?: string; getPageInstructions?(url: string): string | undefined | null };
  experimentalLlmsTxt?: boolean;
  /**
   * Receives the page's content without its header and footer, on every build of the user prompt.
   */
  transformPageContent?(content: string): Promise<string> | string;
  customTools?: Record<string, AgentTool | null>;
  experimentalScriptExecutionTool?: boolean;
  pageController?: PageController;
  onBeforeTask?(agent: TendrilCore): unknown;
  onBeforeStep?(agent: TendrilCore, stepIndex: number): unknown;
  onAfterStep?(agent: TendrilCore, history: AgentHistoryEntry[]): unknown;
  onAfterTask?(agent: TendrilCore, result: ExecutionResult): unknown;
  onDispose?(agent: TendrilCore): unknown;
}

export interface TendrilConfig extends LLMOptions, PageOptions, LoopOptions {
  promptForNextTask?: boolean;
}

export type AgentStatus = 'idle' | 'running' | 'completed' | 'stopped' | 'error';

export interface TokenUsage {
  promptTokens: number;
  completionTokens: number;
  totalTokens: number;
  cachedTokens?: number;
  reasoningTokens?: number;
}

export interface Reflection {
  evaluation_previous_goal?: string;
  memory?: string;
  next_goal?: string;
}

/**
 * Told apart by `type`. Only `step` entries count towards the step number, and `error` and `retry`
 * entries are not written into the prompt.
 */
export type AgentHistoryEntry =
  | {
      type: 'step';
      stepIndex: number;
      reflection: Reflection;
      /**
       * `output` is put into the prompt by string interpolation, so a plain object would appear as
       * [object Object].
       */
      action: { name: string; input: Record<string, unknown>; output: unknown };
      usage: TokenUsage;
      rawResponse: unknown;
      rawRequest: unknown;
    }
  | { type: 'observation'; content: string }
  | { type: 'error'; message: string; rawResponse?: unknown }
  | { type: 'retry'; message: string; attempt: number; maxAttempts: number }
  | { type: 'user_takeover' };

export interface ExecutionResult {
  success: boolean;
  data: string;
  history: AgentHistoryEntry[];
}

/**
 * `executed` repeats the tool and its input, so a listener can show it without having kept the
 * matching `executing`.
 */
export type AgentActivity =
  | { type: 'thinking' }
  | { type: 'executing'; tool: string; input: unknown }
  | { type: 'executed'; tool: string; input: unknown; output: unknown; duration: number }
  | { type: 'retrying'; attempt: number; maxAttempts: number }
  | { type: 'error'; message: string };
