/*
 * Starts real servers with one tiny area to test the path from request to disk and back. Two
 * servers share a data folder, so the second can only know what the first had written before it
 * responded.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startServer } from './index';
import { type Area, Refusal } from './kit';

const notes: Area = kit => {
  // The area keeps this reference, so `save` needs no name to find the pushed row.
  const list = kit.records.list<{ text: string }>('notes');
  kit.on(
    'GET /notes/:number',
    ({ params }) => list[Number(params.number)] ?? Promise.reject(new Refusal(404, '没有这条记录', 'NOT_FOUND')),
  );
  kit.on('POST /notes', ({ body }) => {
    list.push(body);
    kit.records.save();
    return { number: list.length - 1 };
  });
};

test('what a response confirms is on the disk, and refusals give a reason', async () => {
  const data = mkdtempSync(join(tmpdir(), 'server-'));
  // Port 0 lets the system pick a free port; `origin` then holds the actual address.
  const first = await startServer({ data, port: 0, areas: [notes] });
  await fetch(`${first.origin}/notes`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"text":"你好"}' });

  // The first server hasn't been closed: it could as well have crashed.
  const second = await startServer({ data, port: 0, areas: [notes] });
  expect(await (await fetch(`${second.origin}/notes/0`)).json()).toEqual({ text: '你好' });
  const missing = await fetch(`${second.origin}/notes/7`);
  expect([missing.status, await missing.json()]).toEqual([
    404,
    { error: '没有这条记录', code: 'NOT_FOUND', requestId: expect.any(String) },
  ]);
  // A path without a handler gives 501, unlike the 404 of a missing note.
  expect((await fetch(`${second.origin}/elsewhere`)).status).toBe(501);
  await second.close();
  await first.close();
});
