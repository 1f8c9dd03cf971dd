/*
 * Checks how `askModel` chooses between the fixed rules and a model, using a local HTTP server in
 * the model's place. The helper points the environment at that server and records what it
 * receives, so the tests can check both the answer and the request.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { askModel, readModelJson } from './model';

// Settings are read on each call, so a leftover address would send a later test to a closed
// server.
afterEach(() => vi.unstubAllEnvs());

/** A fake model with a fixed reply; returns the requests that it received. */
async function openModel(status: number, content: string) {
  const asked: { path?: string; key?: string; body: { messages: { content: unknown }[] } }[] = [];
  const server = createServer(async (request, response) => {
    const text = Buffer.concat(await request.toArray()).toString();
    asked.push({ path: request.url, key: request.headers.authorization, body: JSON.parse(text) });
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify({ choices: [{ message: { content } }] }));
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  // The trailing slash is deliberate input: the expected path has no double slash.
  vi.stubEnv('OPENAI_BASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`);
  vi.stubEnv('OPENAI_API_KEY', 'k');
  return { asked, close: () => server.close() };
}

/**
 * The rules' answer differs from the model's, so the result shows who answered.
 */
const question = { task: '读出品种', text: '龙井', read: readModelJson<{ tea: string }>, rules: () => ({ tea: '规则' }) };

test('without a configured model the rules answer', async () => {
  vi.stubEnv('OPENAI_BASE_URL', '');
  expect(await askModel(question)).toEqual({ tea: '规则' });
});

test('a configured model answers, pictures included', async () => {
  // Prose and a code fence surround the JSON, which the reader must cut out.
  const model = await openModel(200, '好的：\n```json\n{"tea":"碧螺春"}\n```');
  expect(await askModel({ ...question, images: ['data:image/png;base64,x'] })).toEqual({ tea: '碧螺春' });
  expect(model.asked[0]).toMatchObject({ path: '/v1/chat/completions', key: 'Bearer k' });
  // One text part and one picture part.
  expect(model.asked[0].body.messages[1].content).toHaveLength(2);
  model.close();
});

test.each([
  ['refuses', 500, '{}'],
  ['gives an unusable reply', 200, '我不知道'],
])('a model that %s is reported as a failure, not replaced by the rules', async (_case, status, content) => {
  const model = await openModel(status, content);
  // `askModel` logs the failure before it throws.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(askModel(question)).rejects.toMatchObject({ status: 502, code: 'MODEL_UNAVAILABLE' });
  model.close();
});
