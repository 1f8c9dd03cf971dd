import { expect, test } from 'vitest';
import { createAddresses, createEnv } from './env';

test.each([
  [
    'a development run ignores a leftover production file',
    { QIWU_APP_DEV: '1', QIWU_API_DEV: '' },
    '{"env":"prod"}',
    'dev',
    'http://127.0.0.1:5555',
  ],
  [
    'an address of the UI server alone means development',
    { QIWU_APP_DEV_URL: 'http://x' },
    '{"env":"prod"}',
    'dev',
    'http://127.0.0.1:5555',
  ],
  ['only the exact text means production', {}, '{"env":"PROD"}', 'dev', 'http://127.0.0.1:5555'],
  ['a broken file means development', {}, '{', 'dev', 'http://127.0.0.1:5555'],
  ['production takes the origin of the build', {}, '{"env":"prod"}', 'prod', 'https://built-in'],
  ['production can be pointed elsewhere', { QIWU_API_PROD: 'https://other' }, '{"env":"prod"}', 'prod', 'https://other'],
  ['a development package knows its own server', {}, '{"env":"dev"}', 'dev', 'https://dev', { dev: 'https://dev', prod: '' }],
])('%s', (_behaviour, variables, file, build, origin, built = { dev: '', prod: 'https://built-in' }) => {
  const env = createEnv(variables, file, built);
  expect([env.BUILD_ENV, env.SERVER_BASE_URL]).toEqual([build, origin]);
});

test('ids and tokens are encoded as a single URL segment', () => {
  const { apiBase, wsUrl, codeLlmProxyBaseUrl } = createAddresses({ SERVER_BASE_URL: 'HTTPS://host//', API_NAMESPACE: 'desktop-agent' });
  expect(apiBase()).toBe('HTTPS://host/api/desktop-agent');
  expect(wsUrl('a+b/c=')).toBe('wsS://host/api/desktop-agent/ws?token=a%2Bb%2Fc%3D');
  expect(codeLlmProxyBaseUrl(' \t')).toBe('HTTPS://host/api/desktop-agent/code-llm-proxy/v1');
  expect(codeLlmProxyBaseUrl('a /b')).toBe('HTTPS://host/api/desktop-agent/code-llm-proxy/contexts/a%20%2Fb/v1');
});
