/*
 * Runs `aiAnalyze` against a local HTTP site and checks both the request that arrives there and
 * the value that comes back.
 */
import { expect, test } from 'vitest';
import { startSite } from '../../../tests/support/site';
import type { RunnerServices } from '../skillRun';
import { aiAnalyze } from './aiAnalyze';

test('the model reads the first 4000 characters, and its reply is trimmed', async () => {
  let asked = '';
  const site = await startSite(request => {
    // The authorization value holds a space itself, so splitting this line at spaces gives five
    // parts, with `Bearer` as the skipped third.
    asked = `${request.method} ${request.url} ${request.headers.authorization} ${request.headers['content-length']}`;
    return JSON.stringify({ choices: [{ message: { content: ' 12 元\n' } }] });
  });
  const run = (deviceToken?: string) => ({
    signal: new AbortController().signal,
    services: { deviceToken: () => deviceToken, llmProxyBaseUrl: () => `${site.origin}/v1` } as RunnerServices,
  });
  expect(await aiAnalyze('x'.repeat(10_000), '金额', run('t'))).toBe('12 元');
  const [method, path, , token, length] = asked.split(' ');
  expect([method, path, token]).toEqual(['POST', '/v1/chat/completions', 't']);
  // The length covers the whole JSON body: 4000 characters and the instructions fit, 10,000 would
  // not.
  expect(Number(length)).toBeLessThan(5000);
  await expect(aiAnalyze('', '', run())).rejects.toThrow('设备未绑定，无法调用模型');
  await site.close();
});
