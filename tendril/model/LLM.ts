/*
 * Checks the configuration, fills in its defaults and wraps the single request of `OpenAIClient`
 * in a retry loop. `invoke` passes one attempt as a function to `withRetry`, which runs it until
 * it succeeds or fails for good, and reports each repeat as an event.
 */
import { isAbort, sleep } from '../clean';
import type { LLMOptions } from '../types';
import { InvokeError } from './InvokeError';
import { type CallTool, type InvokeOptions, type InvokeResult, type LLMConfig, type Message, OpenAIClient } from './OpenAIClient';

/**
 * `attempt` starts at 1 for the first retry. `maxAttempts` counts retries, so there can be one
 * more request than it says.
 */
export interface RetryDetail {
  attempt: number;
  maxAttempts: number;
  lastError: unknown;
}

/**
 * An empty string is refused like a missing value.
 */
export function assertModel({ baseURL, model }: LLMOptions) {
  if (!baseURL || !model) throw new Error('[Tendril] LLM configuration required. Please provide: baseURL, model.');
}

function parseLLMConfig(config: LLMOptions): LLMConfig {
  assertModel(config);
  const { baseURL, model, apiKey, temperature, maxRetries, transformRequestBody, disableNamedToolChoice, customFetch } = config;
  if (temperature !== undefined)
    console.warn(
      '[Tendril] LLMConfig.temperature is deprecated and will be removed in a future version. Use transformRequestBody to set it only for models you have verified accept it.',
    );
  return {
    baseURL,
    model,
    apiKey: apiKey ?? '',
    temperature,
    maxRetries: maxRetries ?? 2,
    transformRequestBody,
    disableNamedToolChoice: disableNamedToolChoice ?? false,
    customFetch: customFetch ?? fetch,
  };
}

/** Calls the model and retries where that can help; dispatches `retry` with a `RetryDetail` before each new attempt. */
export class LLM extends EventTarget {
  readonly config: LLMConfig;
  private readonly client: OpenAIClient;

  constructor(config: LLMOptions) {
    super();
    this.config = parseLLMConfig(config);
    this.client = new OpenAIClient(this.config);
  }

  invoke(messages: Message[], tools: ReadonlyMap<string, CallTool>, signal: AbortSignal, options?: InvokeOptions): Promise<InvokeResult> {
    const maxAttempts = this.config.maxRetries;
    return withRetry(
      () => this.client.invoke(messages, tools, signal, options),
      maxAttempts,
      (attempt, lastError) => this.dispatchEvent(new CustomEvent<RetryDetail>('retry', { detail: { attempt, maxAttempts, lastError } })),
    );
  }
}

async function withRetry<T>(attempt: () => Promise<T>, maxRetries: number, onRetry: (count: number, error: unknown) => void) {
  for (let failures = 1; ; failures++) {
    try {
      return await attempt();
    } catch (error) {
      // With `maxRetries` at 2, failures 1 and 2 lead to a new attempt and failure 3 is thrown.
      // Errors other than `InvokeError`, such as those from the repair of a reply, are retried
      // too.
      if (isAbort(error) || (error instanceof InvokeError && !error.retryable) || failures > maxRetries) throw error;
      console.warn('[LLM] Trying again after:', error);
      onRetry(failures, error);
      // The pause does not watch the signal. A stop during it takes effect when the next attempt
      // begins with `throwIfAborted`.
      await sleep(0.1);
    }
  }
}
