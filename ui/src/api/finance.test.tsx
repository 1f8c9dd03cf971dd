/*
 * Checks how `financeRequest` turns responses and failed connections into envelopes or readable
 * errors; the response that a case wants travels in the query of its address.
 */
import { expect, test, vi } from 'vitest';
import { financeRequest, setAuthToken } from '.';

const respondingWith = (answer: object) => `/x?answer=${encodeURIComponent(JSON.stringify(answer))}`;

// `message` wins over `error`, and the status is named when an error body can't be parsed.
test.each([
  ['an error page', { status: 502, body: '<h1>' }, '请求失败 (502)'],
  ['an unreadable success', { body: '<h1>' }, '响应解析失败'],
  ['a message', { status: 400, body: { message: '金额有误', error: 'x' } }, '金额有误'],
  ['an error text', { status: 400, body: { error: '金额有误' } }, '金额有误'],
])('%s fails with a readable message', async (_case, answer, message) => {
  await expect(financeRequest(respondingWith(answer))).rejects.toThrow(message);
});

test('an empty response is an empty envelope, and a lost connection is explained', async () => {
  setAuthToken('t');
  expect(await financeRequest(respondingWith({ status: 200 }))).toEqual({});
  // An abort is a DOMException, not a TypeError, so its own message follows this prefix.
  await expect(financeRequest('/x', { signal: AbortSignal.abort() })).rejects.toThrow('网络错误，请确认后端服务已启动: ');
  vi.spyOn(window, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await expect(financeRequest('/x')).rejects.toThrow('网络错误，请确认后端服务已启动: 连接已断开');
});
