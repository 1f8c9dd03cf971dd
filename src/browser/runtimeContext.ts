/*
 * Answers two requests from pages by querying the server with the device's token. Both handlers
 * hand the caller's origin to one shared function, which checks origin and token, sends the
 * request and returns the parsed body. The token is put only into the request's header.
 */
import { pageBridge } from '../../common/browser/pageBridge';
import type { Ipc } from '../ipc';

interface Options {
  ipc: Ipc;
  /** Origin of the server. */
  serverBase(): string;
  deviceToken(): string | undefined;
}

const limitMs = 10_000;

/** Gives platform-hosted applications their runtime context. An application is identified by its document's origin. */
export function handleRuntimeContext({ ipc, serverBase, deviceToken }: Options) {
  async function ask(
    path: string,
    deploymentOrigin: string,
    query: Record<string, string>,
    headers: Record<string, string>,
    failure: string,
  ) {
    // Stops opaque origins ('null') and unencrypted ones before the token is read or a request is
    // sent.
    if (!deploymentOrigin.startsWith('https://')) throw new Error('应用部署域名不合法');
    const token = deviceToken();
    if (!token) throw new Error('栖梧 AI 桌面端尚未登录企业');
    const address = new URL(`${serverBase()}/api/public/code-runtime/${path}`);
    // `deploymentOrigin` comes last, so no entry of `query` can replace it.
    address.search = new URLSearchParams({ ...query, deploymentOrigin }).toString();
    const response = await fetch(address, {
      headers: { Accept: 'application/json', Authorization: `Bearer ${token}`, ...headers },
      signal: AbortSignal.timeout(limitMs),
    });
    const body = (await response.json().catch(() => ({}))) as { error?: unknown } | null; // an empty response counts as an empty record
    // A text in `error` is passed on as the reason; a 500 with an HTML body parses to `{}` and
    // yields `failure`.
    if (!response.ok) throw new Error((typeof body?.error === 'string' && body.error) || failure);
    return body as unknown;
  }

  ipc.handleAt(pageBridge.runtimeAccess, origin => ask('desktop-access', origin, {}, {}, '桌面端应用权限校验失败'));
  ipc.handleAt(pageBridge.runtimeContext, (origin, given) => {
    // Anything but a string counts as empty, and the length is measured after trimming.
    const sessionId = typeof given === 'string' ? given.trim() : '';
    if (!sessionId || sessionId.length > 200) throw new Error('运行会话不合法');
    return ask('context', origin, { sessionId }, { 'X-QIWU-Desktop-Runtime': '1' }, '运行上下文读取失败');
  });
}
