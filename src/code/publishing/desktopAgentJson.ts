import { noConnection, rethrowConnectionError } from '../../lostConnection';

export type DesktopAgentJson = ReturnType<typeof createDesktopAgentJson>;

/**
 * JSON requests to the server, authenticated as this device. A rejected request throws an error with the response's fields and `status`.
 */
export const createDesktopAgentJson =
  (httpBase: () => string) =>
  // biome-ignore lint/suspicious/noExplicitAny: each caller expects its own response shape
  async (path: string, deviceToken: string, init: RequestInit = {}): Promise<any> => {
    const headers = new Headers({ 'Content-Type': 'application/json', Authorization: `Bearer ${deviceToken}` });
    new Headers(init.headers).forEach((value, name) => {
      headers.set(name, value);
    });
    const response = await fetch(httpBase() + path, { ...init, headers }).catch(rethrowConnectionError);
    const parsed: unknown = await response.json().catch(error => {
      // An answer that broke off says nothing about what the server did.
      if (response.ok && !(error instanceof SyntaxError)) throw new Error(noConnection, { cause: error });
    });
    const answer = (parsed && typeof parsed === 'object' ? parsed : {}) as Record<string, unknown>;
    if (response.ok) return answer;
    const reason = typeof answer.error === 'string' ? answer.error : '';
    const [, projectId] = /^\/api\/desktop-agent\/code\/projects\/([^/?]+)/.exec(path) ?? [];
    const isDeleted = response.status === 404 && projectId && /(项目|应用)(不存在|已被删除)/.test(reason);
    const message = isDeleted ? `CODE_PROJECT_DELETED:${projectId}:应用已被删除` : reason || `平台请求失败（${response.status}）`;
    throw Object.assign(new Error(message), answer, { message, status: response.status }, isDeleted && { code: 'CODE_PROJECT_DELETED' });
  };
