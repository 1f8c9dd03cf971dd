import type { BridgeConnection, BridgeRequest } from './loopbackBridge';

/** Sends a request to a bridge of the main process; a failure is thrown with the bridge's message. */
export async function askBridge<Answer>({ url, token }: BridgeConnection, request: BridgeRequest, signal?: AbortSignal): Promise<Answer> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
    body: JSON.stringify(request),
    signal,
  }).catch(error => {
    signal?.throwIfAborted();
    throw new Error(`无法连接电脑助手：${error.cause?.message ?? error.message}`);
  });
  const answer = (await response.json().catch(() => ({}))) as { error?: string };
  if (!response.ok) throw new Error(answer.error || `电脑助手拒绝了请求（${response.status}）`);
  return answer as Answer;
}
