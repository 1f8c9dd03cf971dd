/*
 * Answers chat requests in the format of chat completions. With a configured model the request is
 * forwarded and the reply passed through as it arrives; otherwise `answerByRules` makes the
 * message, which is returned whole or cut into chunks that look like a model's stream.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { Refusal, Reply } from '../../kit';
import { modelSettings } from '../../model';
import { answerByRules, type ChatMessage, type ChatTool } from './rules';

export interface ChatRequest {
  messages?: ChatMessage[];
  tools?: ChatTool[];
  stream?: boolean;
  [option: string]: unknown;
}

// Only these options are forwarded: callers add provider-specific ones that other servers reject.
const commonOptions = [
  'messages',
  'tools',
  'tool_choice',
  'parallel_tool_calls',
  'stream',
  'stream_options',
  'temperature',
  'top_p',
  'max_tokens',
  'stop',
  'response_format',
];

/** One chat completion, streamed when asked for: from the configured model, else by fixed rules. */
export async function completeChat(request: ChatRequest, signal: AbortSignal, settings = modelSettings()): Promise<unknown> {
  if (settings) return askModel(request, signal, settings);
  const message = answerByRules(request.messages ?? [], request.tools ?? []);
  const finish_reason = message.tool_calls ? 'tool_calls' : 'stop';
  const id = `chat-${Date.now()}`;
  const usage = { prompt_tokens: 0, completion_tokens: 0, total_tokens: 0 };
  if (!request.stream) return { id, object: 'chat.completion', choices: [{ index: 0, message, finish_reason }], usage };

  async function* chunks() {
    const line = (delta: object, end: string | null = null) =>
      `data: ${JSON.stringify({ id, object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason: end }] })}\n\n`;
    yield line({ role: 'assistant' });
    // Pieces have up to 12 characters, so 25 characters become 12, 12 and 1. The `u` flag keeps
    // surrogate pairs such as emoji whole, and null content yields no pieces.
    for (const piece of message.content?.match(/[\s\S]{1,12}/gu) ?? []) {
      yield line({ content: piece });
      await wait(15);
    }
    // Tool calls are sent complete in a single chunk, each with the index that clients use to
    // assemble them.
    if (message.tool_calls) yield line({ tool_calls: message.tool_calls.map((call, index) => ({ index, ...call })) });
    yield line({}, finish_reason);
    yield 'data: [DONE]\n\n';
  }
  return new Reply(chunks(), { headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' } });
}

async function askModel(request: ChatRequest, signal: AbortSignal, { url, key, model }: NonNullable<ReturnType<typeof modelSettings>>) {
  // Testing for presence keeps values such as `false` and 0.
  const options = Object.fromEntries(commonOptions.flatMap(name => (name in request ? [[name, request[name]]] : [])));
  const answer = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${key}` },
    body: JSON.stringify({ ...options, model }),
    signal,
  }).catch(error => {
    // Only a failed connection or an abort ends here. An error status from the model is passed on
    // below with its body.
    throw new Refusal(502, `模型服务无法连接：${error.message}`, 'MODEL_UNREACHABLE');
  });
  const headers = { 'content-type': answer.headers.get('content-type') ?? 'application/json' };
  const body = answer.body as unknown as AsyncIterable<Buffer> | null;
  return new Reply(body ?? '', { status: answer.status, headers });
}
