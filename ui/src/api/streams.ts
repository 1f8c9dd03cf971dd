/*
 * Posts a request and reads the answer as server-sent events while it arrives. openStream yields
 * the body or throws the server's refusal, readBlocks cuts the text at blank lines, dataLines
 * takes the payload of a block, and tryEvent parses it and calls the listener. The two exported
 * stream functions differ in how they end: the contract review just resolves, while the video
 * conversation returns its last closing event or throws it as an error.
 */
import { fillPath } from '../../../common/api/contract';
import { creationStreams, type VideoConversationEvent, type VideoConversationMessage } from '../../../common/api/creation';
import { type ContractReviewRequest, type ContractReviewStreamEvent, legalStreams } from '../../../common/api/legal';
import { failureText, readJson, serverOrigin, withToken } from './request';

/** Passes on the JSON value of each event until the stream ends; invalid events are skipped. */
export async function readSseEvents<Event = unknown>(stream: ReadableStream<Uint8Array>, onEvent: (event: Event) => void): Promise<void> {
  await readBlocks(stream, block => {
    // Data lines of one block form one value: '{"b":' and '2}' are joined by a line break, which
    // JSON allows there.
    const data = dataLines(block).map(line => line.trim());
    if (data.length > 0) tryEvent(data.join('\n'), onEvent);
  });
}

export async function streamContractReview(
  body: ContractReviewRequest,
  onEvent: (event: ContractReviewStreamEvent) => void,
  signal?: AbortSignal,
): Promise<void> {
  await readSseEvents(await openStream(fillPath(legalStreams.streamContractReview.route), body, signal), onEvent);
}

/** Returns the event that ended the reply. */
export async function streamVideoConversation(
  conversationId: string,
  message: VideoConversationMessage,
  onEvent: (event: VideoConversationEvent) => void,
  signal?: AbortSignal,
): Promise<VideoConversationEvent> {
  const path = fillPath(creationStreams.streamVideoConversation.route, { id: conversationId });
  const body = { content: message.content ?? '', action: message.action ?? 'chat', retry: message.retry === true };
  // Returned as it is when the stream ends without a done or error event.
  let final: VideoConversationEvent = { type: 'done' };
  await readBlocks(await openStream(path, body, signal), block => {
    const [data] = dataLines(block);
    if (data === undefined) return;
    tryEvent<VideoConversationEvent>(data.trimStart(), event => {
      // Noted before the listener runs, because tryEvent swallows what the listener throws.
      if (event.type === 'done' || event.type === 'error') final = event;
      onEvent(event);
    });
  });
  // Thrown only after the stream has ended, so the listener has already received the error event.
  if (final.type === 'error') throw new Error(String(final.error || '脚本生成失败'));
  return final;
}

async function openStream(path: string, body: unknown, signal?: AbortSignal): Promise<ReadableStream<Uint8Array>> {
  const headers = withToken({ 'Content-Type': 'application/json' });
  const response = await fetch(serverOrigin + path, { method: 'POST', headers, body: JSON.stringify(body), signal });
  if (response.ok && response.body) return response.body;
  throw new Error(failureText(await readJson(response), response.status));
}

async function readBlocks(stream: ReadableStream<Uint8Array>, onBlock: (block: string) => void) {
  const reader = stream.getReader();
  const decoder = new TextDecoder();
  let buffer = '';
  for (let ended = false; !ended; ) {
    const { done, value } = await reader.read();
    ended = done;
    // Streaming mode holds back a character whose bytes are split between two chunks; the last
    // call, without a value, flushes the decoder.
    buffer += decoder.decode(value, { stream: !done });
    const blocks = buffer.split('\n\n');
    // The last piece may be incomplete and waits for the next chunk: 'a\n\nb' passes on 'a' and
    // keeps 'b'.
    buffer = blocks.pop() ?? '';
    for (const block of blocks) onBlock(block);
  }
  // A last event needs no blank line after it.
  if (buffer.trim()) onBlock(buffer);
}

const dataLines = (block: string) =>
  block
    .split('\n')
    .filter(line => line.startsWith('data:'))
    .map(line => line.slice('data:'.length));

function tryEvent<Event>(text: string, onEvent: (event: Event) => void) {
  try {
    onEvent(JSON.parse(text));
  } catch {
    // an invalid event, or an error in the listener, must not end the stream
  }
}
