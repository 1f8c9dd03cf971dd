/*
 * Turns messages and tools into a request body, sends it, reads the tool call out of the reply and
 * runs that tool. The steps depend on their order: the body is adapted to the model before the
 * host's hook sees it, and the arguments are repaired, parsed and checked before the tool gets
 * them. Failures become an `InvokeError` whose kind decides about retries, while a stop by the
 * user passes through unchanged.
 */
import { isAbort, orAbort, startTimer, stopTimer, toJsonText } from '../clean';
import { checkAgainst } from '../schema';
import type { AgentTool, Body, LLMOptions, TokenUsage } from '../types';
import { InvokeError } from './InvokeError';
import { modelPatch } from './modelPatch';
import type { Reply } from './normalizeResponse';

export interface Message {
  role: 'system' | 'user';
  content: string;
}

// biome-ignore lint/suspicious/noExplicitAny: the tool's own schema has checked the arguments
export type CallTool = Pick<AgentTool, 'description' | 'inputSchema'> & { execute(args: any): Promise<unknown> };

export interface InvokeOptions {
  /**
   * Without a name the model must still call a tool but may choose which.
   */
  toolChoiceName?: string;
  /** Repairs the parsed reply before it is read. */
  normalizeResponse?(reply: Reply): Reply;
}

export interface InvokeResult {
  toolCall: { name: string; args: unknown };
  toolResult: unknown;
  usage: TokenUsage;
  rawResponse: unknown;
  rawRequest: unknown;
}

/**
 * These four fields are optional for the host but always set here, so the client needs no defaults
 * of its own.
 */
export type LLMConfig = LLMOptions & Required<Pick<LLMOptions, 'apiKey' | 'maxRetries' | 'disableNamedToolChoice' | 'customFetch'>>;

/** A model that hasn't responded by then counts as unreachable, so that no task waits forever. */
const answerLimitMs = 180_000;

/** One chat-completions request with one tool that the model has to call, and the run of that tool. */
export class OpenAIClient {
  constructor(
    readonly config: LLMConfig,
    readonly limitMs = answerLimitMs,
  ) {}

  async invoke(
    messages: Message[],
    tools: ReadonlyMap<string, CallTool>,
    signal: AbortSignal,
    options: InvokeOptions = {},
  ): Promise<InvokeResult> {
    // A stop between two attempts ends here, before a new request is built.
    signal.throwIfAborted();
    const rawRequest = this.buildBody(messages, tools, options.toolChoiceName);
    const rawResponse = await this.ask(rawRequest, signal);
    const { tool, name, args } = readCall(rawResponse, tools, options.normalizeResponse);
    let toolResult: unknown;
    try {
      toolResult = await tool.execute(args);
    } catch (cause) {
      // An abort stays unwrapped so that `withRetry` recognises it as a stop.
      if (isAbort(cause)) throw cause;
      throw new InvokeError('TOOL_EXECUTION_ERROR', `Tool execution failed: ${messageOf(cause)}`, { cause, rawResponse });
    }
    return { toolCall: { name, args }, toolResult, usage: readUsage(rawResponse), rawResponse, rawRequest };
  }

  /**
   * The host's hook runs last and can override everything, including the changes made for the
   * model.
   */
  private buildBody(messages: Message[], tools: ReadonlyMap<string, CallTool>, toolName?: string): Body {
    const { model, temperature, disableNamedToolChoice, baseURL, transformRequestBody } = this.config;
    const listed: unknown[] = [];
    for (const [name, { description, inputSchema }] of tools)
      listed.push({ type: 'function', function: { name, description, parameters: inputSchema } });
    const body: Body = {
      model,
      messages,
      tools: listed,
      parallel_tool_calls: false,
      tool_choice: toolName && !disableNamedToolChoice ? { type: 'function', function: { name: toolName } } : 'required',
    };
    if (temperature !== undefined) body.temperature = temperature;
    // Comes after the temperature is set, because a family may fill it in only where it is
    // undefined or may delete it.
    modelPatch(body, baseURL);
    try {
      // A hook that changes the body in place and returns nothing works as well, since the same
      // body is then used.
      return transformRequestBody?.(body) ?? body;
    } catch (cause) {
      throw new InvokeError('CONFIG_ERROR', `transformRequestBody failed: ${messageOf(cause)}`, { cause });
    }
  }

  private async ask(body: Body, stop: AbortSignal): Promise<Reply> {
    const { baseURL, apiKey, customFetch } = this.config;
    // Kept apart from `stop` so that a timeout can be told from a stop: the first may be retried,
    // the second must end the task.
    const late = new AbortController();
    const limit = startTimer(() => late.abort(new Error(`No answer within ${this.limitMs / 1000} s`)), this.limitMs);
    const signal = AbortSignal.any([stop, late.signal]);
    // A relaying `fetch` may ignore the signal, so the wait itself is aborted.
    const within = <T>(work: Promise<T>) => orAbort(work, signal);
    // Rethrows a stop with its original reason, whatever error came up first. It returns normally
    // for other failures, and the caller then decides what they mean.
    const passAbort = (error: unknown) => {
      if (stop.aborted) throw stop.reason;
      if (isAbort(error)) throw error;
    };
    try {
      let response: Response;
      try {
        const headers: Record<string, string> = { 'Content-Type': 'application/json' };
        if (apiKey) headers.Authorization = `Bearer ${apiKey}`;
        const request = { method: 'POST', headers, body: toJsonText(body), signal };
        // `globalThis` is passed because the browser's own `fetch` throws when it is called as a
        // method of another object, such as the configuration.
        response = await within(customFetch.call(globalThis, `${baseURL}/chat/completions`, request));
      } catch (cause) {
        passAbort(cause);
        console.error('[LLM] Network request failed:', cause);
        throw new InvokeError('NETWORK_ERROR', 'Network request failed', { cause });
      }
      if (!response.ok) {
        // A body that is not JSON leaves `problem` undefined, so status 403 with `<p>` is still
        // reported, with its status text.
        const problem = await within(response.json()).catch(passAbort);
        throw refusal(response, problem);
      }
      let reply: unknown;
      try {
        reply = await within(response.json());
      } catch (cause) {
        passAbort(cause);
        // The time limit also covers reading the body. Without this check a body that stalls would
        // be reported as invalid JSON.
        if (late.signal.aborted) throw new InvokeError('NETWORK_ERROR', 'Network request failed', { cause });
        throw new InvokeError('INVALID_RESPONSE', 'Response body is not valid JSON', { cause });
      }
      return reply as Reply;
    } finally {
      // Runs on success and on failure, so no timer outlives its request.
      stopTimer(limit);
    }
  }
}

function refusal({ status, statusText }: Response, problem: unknown) {
  // `||` also replaces an empty message with the status text.
  const detail = (problem as { error?: { message?: string } } | undefined)?.error?.message || statusText;
  const options = { cause: problem };
  if (status === 401 || status === 403) return new InvokeError('AUTH_ERROR', `Authentication failed: ${detail}`, options);
  if (status === 429) return new InvokeError('RATE_LIMIT', `Rate limit exceeded: ${detail}`, options);
  // Status 502 ends up here and can be retried, while 404 falls through to `UNKNOWN` and cannot.
  if (status >= 500) return new InvokeError('SERVER_ERROR', `Server error: ${detail}`, options);
  return new InvokeError('UNKNOWN', `HTTP ${status}: ${detail}`, options);
}

function readCall(received: Reply, tools: ReadonlyMap<string, CallTool>, repair?: (reply: Reply) => Reply) {
  const rawResponse = received;
  const choice = received?.choices?.[0];
  if (!choice) throw new InvokeError('INVALID_SCHEMA', 'No choices in response', { cause: received });
  // Checked before the repair, so a reply that was cut off is refused and not patched up from half
  // its arguments. `stop` is accepted because a model may write the call as plain text.
  switch (choice.finish_reason) {
    case 'tool_calls':
    case 'function_call':
    case 'stop':
      break;
    case 'length':
      throw new InvokeError('CONTEXT_LENGTH', 'Response truncated: max tokens reached', { rawResponse });
    case 'content_filter':
      throw new InvokeError('CONTENT_FILTER', 'Content filtered by safety system', { rawResponse });
    default:
      throw new InvokeError('INVALID_SCHEMA', `Unexpected finish_reason: ${choice.finish_reason}`, { rawResponse });
  }

  // Only the first choice and its first tool call are read. The repair may have created that call
  // from the message text.
  const call = (repair ? repair(received) : received).choices?.[0]?.message?.tool_calls?.[0]?.function;
  if (!call?.name) throw new InvokeError('NO_TOOL_CALL', 'No tool call found in response', { rawResponse });
  const tool = tools.get(call.name);
  if (!tool) throw new InvokeError('UNKNOWN', `Tool "${call.name}" not found in tools`, { rawResponse });
  // Empty text is reported as missing arguments and not as broken JSON.
  if (!call.arguments) throw new InvokeError('INVALID_TOOL_ARGS', 'No tool call arguments found', { rawResponse });
  let args: unknown;
  try {
    args = JSON.parse(String(call.arguments));
  } catch (cause) {
    throw new InvokeError('INVALID_TOOL_ARGS', 'Failed to parse tool arguments as JSON', { cause, rawResponse });
  }
  const checked = checkAgainst(tool.inputSchema, args);
  if (!checked.ok) {
    console.error('[LLM] Tool arguments validation failed:', checked.problems.join('; '));
    throw new InvokeError('INVALID_TOOL_ARGS', 'Tool arguments validation failed', { cause: checked.problems, rawResponse });
  }
  // The tool gets the value that the schema check returned, not the parsed input.
  return { tool, name: call.name, args: checked.value };
}

/**
 * The three main counts fall back to 0, but the cached and reasoning counts stay undefined, so a
 * count that was not reported differs from a real 0.
 */
function readUsage({ usage }: Reply): TokenUsage {
  const count = (value: unknown) => (typeof value === 'number' ? value : undefined);
  const details = (name: string) => (usage?.[name] ?? {}) as Record<string, unknown>;
  return {
    promptTokens: count(usage?.prompt_tokens) ?? 0,
    completionTokens: count(usage?.completion_tokens) ?? 0,
    totalTokens: count(usage?.total_tokens) ?? 0,
    cachedTokens: count(details('prompt_tokens_details').cached_tokens),
    reasoningTokens: count(details('completion_tokens_details').reasoning_tokens),
  };
}

/**
 * Anything can be thrown, so a value that is not an `Error` is turned into text.
 */
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
