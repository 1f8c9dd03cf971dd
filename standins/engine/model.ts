/*
 * Sends a conversation to a chat completions server and assembles the reply into one message.
 * Streamed events and a plain JSON reply go through the same merging step, which also reports text
 * and thoughts to the listener as they arrive. Busy or unreachable servers are asked again after a
 * pause; other error statuses throw.
 */
import { setTimeout as wait } from 'node:timers/promises';

export interface ToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

/**
 * An assistant message may carry tool_calls; each is answered by a tool message whose tool_call_id
 * repeats the call's id.
 */
export interface Message {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string | null;
  tool_calls?: ToolCall[];
  tool_call_id?: string;
}

export interface ToolDefinition {
  name: string;
  description?: string;
  parameters: unknown;
}

export interface ModelSettings {
  model: string;
  baseUrl: string;
  key: string;
}

interface Listener {
  text(piece: string): void;
  thought(piece: string): void;
}

interface Delta {
  content?: string | null;
  reasoning_content?: string | null;
  tool_calls?: (Partial<ToolCall> & { index?: number })[];
}

/** Requests the next message from an OpenAI-compatible server, streamed if the server supports it. */
export async function askModel(
  { model, baseUrl, key }: ModelSettings,
  messages: Message[],
  tools: ToolDefinition[],
  listener: Listener,
  signal?: AbortSignal,
): Promise<Message> {
  const functions = tools.map(tool => ({ type: 'function', function: tool }));
  const response = await fetchWithRetry(`${baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` },
    body: JSON.stringify({ model, messages, stream: true, ...(functions.length > 0 && { tools: functions }) }),
    signal,
  });
  if (!response.ok) throw new Error(`API error (status ${response.status}): ${(await response.text()).slice(0, 1000)}`);

  let content = '';
  const calls: ToolCall[] = [];
  const accept = (delta: Delta = {}) => {
    if (delta.reasoning_content) listener.thought(delta.reasoning_content);
    if (delta.content) {
      content += delta.content;
      listener.text(delta.content);
    }
    for (const [position, piece] of (delta.tool_calls ?? []).entries()) {
      // Streamed pieces name the call they belong to; a complete message may have no index, so the
      // position in the list serves instead.
      const index = piece.index ?? position;
      // The first piece creates the call, and later ones extend it: '{"path":' and '"a"}' at index
      // 0 join to '{"path":"a"}'. The arguments are valid JSON only once the stream has ended.
      calls[index] ??= { id: piece.id || `call_${Date.now()}_${index}`, type: 'function', function: { name: '', arguments: '' } };
      calls[index].function.name += piece.function?.name ?? '';
      calls[index].function.arguments += piece.function?.arguments ?? '';
    }
  };
  if (response.headers.get('content-type')?.includes('text/event-stream')) {
    for await (const chunk of serverEvents(response)) {
      // An error can still arrive inside a stream that began with a success status.
      if (chunk.error) throw new Error(`API error (status 200): ${JSON.stringify(chunk.error).slice(0, 1000)}`);
      accept(chunk.choices?.[0]?.delta);
    }
  } else {
    accept((await response.json()).choices?.[0]?.message);
  }
  // Indexes 0 and 2 without 1 would leave a hole in the array, which is removed here.
  const made = calls.filter(Boolean);
  // tool_calls is left out rather than left empty, because the agent loop takes its mere presence
  // as a request to run tools.
  return { role: 'assistant', content: content || null, ...(made.length > 0 && { tool_calls: made }) };
}

/** Retries if the server is busy or unreachable. */
async function fetchWithRetry(url: string, request: RequestInit) {
  // Makes at most four requests, with 13 seconds of pauses between them. The last one's response
  // or error goes to the caller as it is.
  for (const delayMs of [1000, 3000, 9000]) {
    const response = await fetch(url, request).catch(() => undefined);
    if (response && response.status !== 429 && response.status !== 503) return response;
    // An aborted request also ends up here as undefined; the signal then makes the wait reject, so
    // no further request is sent.
    await wait(delayMs, undefined, { signal: request.signal ?? undefined });
  }
  return fetch(url, request);
}

async function* serverEvents(response: Response) {
  let rest = '';
  // The decoder stream joins characters whose bytes are split between two chunks.
  for await (const text of response.body!.pipeThrough(new TextDecoderStream()) as unknown as AsyncIterable<string>) {
    const lines = (rest + text).split('\n');
    // A chunk can end in the middle of a line, so the last part is kept until the rest of it
    // arrives.
    rest = lines.pop()!;
    for (const line of lines) {
      const data = /^data:\s*(.*?)\s*$/.exec(line)?.[1];
      if (data === '[DONE]') return;
      if (data) yield JSON.parse(data);
    }
  }
}
