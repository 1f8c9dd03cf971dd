/*
 * Sends one JSON request with the device token and turns a refusal into an Error, marking a
 * deleted project with a code that callers can test.
 */
import { httpBase } from '../env';

/** Asks the platform in the device's name. A refusal rejects with the platform's own sentence. */
export async function desktopAgentJson(path: string, deviceToken: string, init: { method: string; body: string }): Promise<unknown> {
  const response = await fetch(httpBase() + path, {
    ...init,
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${deviceToken}` },
  });
  // An unreadable body counts as an empty object, so the HTTP status still decides the outcome.
  const answer = (await response.json().catch(() => ({}))) as { error?: unknown };
  if (response.ok) return answer;
  const told = typeof answer?.error === 'string' && answer.error;
  const projectId = /^\/api\/desktop-agent\/code\/projects\/([^/]+)/.exec(path)?.[1];
  // A 404 alone is not enough, since other things can be missing too.
  if (response.status === 404 && projectId && told && /(项目|应用).*(不存在|删除)/.test(told))
    throw Object.assign(new Error(`CODE_PROJECT_DELETED:${decodeURIComponent(projectId)}:应用已被删除`), { code: 'CODE_PROJECT_DELETED' });
  throw new Error(told || `平台请求失败（${response.status}）`);
}
