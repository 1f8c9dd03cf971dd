import { pageBridge } from '../../common/browser/pageBridge';
import { isRecord } from '../../common/looseValues';
import type { AgentProgressEvent, LlmRelayReply, LlmRelayRequest } from '../../common/webAgent';
import type { Ipc } from '../ipc';
import { rethrowConnectionError } from '../lostConnection';
import type { AgentRoutes } from './routes';

/** The only request that an agent may make. */
function isChatCompletion(method: unknown, address: unknown, base: string): boolean {
  return method === 'POST' && address === `${base.replace(/\/+$/, '')}/chat/completions`;
}

/** What an agent reports from its page. The page can send the same messages, so nothing else reaches the windows that show them. */
const pageStages = ['step', 'tool', 'task-done'];
const [maxTextLength, maxDetailLength] = [200, 2000];
function progressOf(event: unknown): AgentProgressEvent | undefined {
  const { stage, text, detail = null } = isRecord(event) ? event : {};
  if (typeof stage !== 'string' || !pageStages.includes(stage)) return undefined;
  const isShort = (JSON.stringify(detail) ?? '').length <= maxDetailLength;
  return { stage, text: String(text ?? '').slice(0, maxTextLength), detail: isShort ? detail : null };
}

/** Relays the agents' model calls and progress. Only the main frame of a page with a running task is served. */
export function handleAgentPages({ ipc, routes, llmProxyBaseUrl }: { ipc: Ipc; routes: AgentRoutes; llmProxyBaseUrl(): string }) {
  async function relay(pageId: number, request: unknown): Promise<LlmRelayReply> {
    const route = routes.get(pageId);
    if (!route) return { ok: false, error: '无进行中的浏览器 AI 任务' };
    const leaves = async () => !(await route.staysOnPage()) || route.stopped;
    const stopped: LlmRelayReply = { ok: false, error: '任务已停止' };
    // Delay the model call while a new tab or document opens: the agent may be about to move there.
    if (await leaves()) return stopped;
    const { url, method = 'POST', headers, body } = (isRecord(request) ? request : {}) as Partial<LlmRelayRequest>;
    if (!isChatCompletion(method, url, llmProxyBaseUrl())) return { ok: false, error: '非法的模型请求目标' };
    try {
      const sent = new Headers(isRecord(headers) ? headers : undefined);
      sent.set('authorization', `Bearer ${route.deviceToken}`);
      sent.set('content-type', 'application/json');
      const answer = await fetch(String(url), { method, headers: sent, body, redirect: 'error' }).catch(rethrowConnectionError);
      const { ok, status, statusText } = answer;
      const reply = await answer.text();
      if (await leaves()) return stopped; // it may also have opened while the model was thinking
      route.onReply?.(reply);
      return { ok, status, statusText, body: reply, contentType: answer.headers.get('content-type') || 'application/json' };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  }

  ipc.handleFrom(pageBridge.agentLlmFetch, (caller, request) => relay(caller.id, request));
  ipc.listenFrom(pageBridge.agentProgress, (caller, given) => {
    const route = routes.get(caller.id);
    const event = progressOf(given);
    if (route && !route.stopped && event) route.onProgress?.(event);
  });
}
