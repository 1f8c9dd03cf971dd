/*
 * Feeds one event stream to the reader in pieces of several sizes and expects the same events each
 * time.
 */
import { expect, test } from 'vitest';
import { readSseEvents } from '.';

/** A body whose bytes arrive in chunks of the given size. */
function bodyOf(text: string, pieceSize: number) {
  const bytes = new TextEncoder().encode(text);
  return new ReadableStream<Uint8Array>({
    start(controller) {
      for (let at = 0; at < bytes.length; at += pieceSize) controller.enqueue(bytes.slice(at, at + pieceSize));
      controller.close();
    },
  });
}

test.each([1, 4, 1000])('events arrive whole in pieces of %i bytes', async size => {
  // In order: a multi-byte value, a note, invalid JSON, a value over two data lines, and a last
  // event without a closing blank line.
  const text = 'event: x\ndata: {"茶":"龙井"}\n\n: note\n\ndata: no json\n\ndata: {"b":\ndata: 2}\n\ndata:{"last":true}';
  const events: unknown[] = [];
  await readSseEvents(bodyOf(text, size), event => {
    events.push(event);
    if (events.length === 1) throw new Error('a page that fails must not end the stream');
  });
  expect(events).toEqual([{ 茶: '龙井' }, { b: 2 }, { last: true }]);
});
