import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isRecord, trimmed } from '../../common/looseValues';
import { isSameSecret } from '../isSameSecret';

export type BridgeRecord = Record<string, unknown>;
/** A thrown error is returned to the model as a message, with the error's `statusCode` or 500. */
type BridgeHandler = (request: BridgeRecord) => unknown;

interface SubagentControl {
  action: 'pause';
  subagentId: string;
  requestedAt: number;
  instruction: string;
}

interface PendingInteraction {
  response: ServerResponse;
  timer: NodeJS.Timeout;
  sessionId: string;
  executionId: string;
}

const defaultWaitMs = 600_000;
const maxBodyLength = 256 * 1024;
const unauthorised = '本地编程能力鉴权失败';

const text = (value: unknown) => String(value ?? '');

/** The answer that leaves the decision to the model. */
const autonomousAnswer = {
  decision: 'delegate',
  reason: 'timeout',
  instruction: '请根据当前上下文自行判断并继续执行，不再等待用户选择。',
};

export type CodeInteractionBridge = ReturnType<typeof createCodeInteractionBridge>;

/**
 * Connects the engine's code tools to the application: JSON over HTTP on the loopback address, protected by a secret generated at start.
 * Plans and questions are held until the user answers; other requests go to the handlers.
 */
export function createCodeInteractionBridge() {
  let server: Server | undefined;
  let starting: Promise<string> | undefined;
  let url = '';
  let secret = '';
  let notify: (notice: BridgeRecord) => void = () => {};
  const pending = new Map<string, PendingInteraction>();
  const controls = new Map<string, SubagentControl[]>();
  const handlers: Partial<Record<'publish' | 'repository' | 'previewDiagnostics' | 'previewControl', BridgeHandler>> = {};
  const routes = {
    '/publish': { handler: () => handlers.publish, missing: '当前客户端未启用正式发布工具', failed: '正式发布失败' },
    '/repository': { handler: () => handlers.repository, missing: '当前客户端未启用应用协作能力', failed: '应用协作失败' },
    '/preview-control': { handler: () => handlers.previewControl, missing: '当前客户端未启用预览控制能力', failed: '预览控制失败' },
  };

  function reply(response: ServerResponse, status: number, value: unknown) {
    if (response.writableEnded || response.destroyed) return;
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value ?? {}));
  }

  function isAuthorised({ headers }: IncomingMessage) {
    return !!secret && isSameSecret(headers.authorization ?? '', `Bearer ${secret}`);
  }

  async function answerWith(
    response: ServerResponse,
    handler: BridgeHandler | undefined,
    request: BridgeRecord,
    { missing, failed }: { missing: string; failed: string },
  ) {
    if (!handler) return reply(response, 503, { error: missing });
    try {
      reply(response, 200, await handler(request));
    } catch (error) {
      const { statusCode, message } = (error ?? {}) as { statusCode?: number; message?: string };
      reply(response, Number(statusCode) || 500, { error: message || failed });
    }
  }

  /** Removes a pending request from the list; the caller must respond to it. */
  function take(requestId: string) {
    const held = pending.get(requestId);
    if (!held) return undefined;
    clearTimeout(held.timer);
    pending.delete(requestId);
    return held;
  }

  function hold(response: ServerResponse, body: BridgeRecord) {
    const requestId = text(body.requestId) || randomUUID();
    const request = { ...body, requestId };
    const configuredMs = Number(process.env.QIWU_CODE_INTERACTION_TIMEOUT_MS || Number.NaN);
    const waitMs = Number.isFinite(configuredMs) && configuredMs >= 20 ? configuredMs : defaultWaitMs;
    const timer = setTimeout(() => {
      take(requestId);
      reply(response, 200, { answer: autonomousAnswer });
      notify({ ...request, lifecycle: 'resolved', resolution: 'timeout' });
    }, waitMs).unref();
    const held = { response, timer, sessionId: text(body.sessionId), executionId: text(body.executionId) };
    pending.set(requestId, held);
    response.on('close', () => {
      if (pending.get(requestId) === held) take(requestId);
    });
    notify(request);
  }

  /** Returns undefined if the body is too long, after destroying the connection. */
  async function readBody(request: IncomingMessage) {
    request.setEncoding('utf8');
    let body = '';
    for await (const piece of request) {
      body += piece;
      if (body.length > maxBodyLength) return void request.destroy();
    }
    return body;
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { method, url: path = '' } = request;
    const query = new URLSearchParams(path.split('?')[1]);
    if (method === 'GET' && path.startsWith('/subagent-controls')) {
      if (!isAuthorised(request)) return reply(response, 401, { error: unauthorised });
      return reply(response, 200, { controls: consumeSubagentControls(query.get('sessionId')) });
    }
    if (method === 'GET' && path.startsWith('/preview-diagnostics')) {
      if (!isAuthorised(request)) return reply(response, 401, { error: '预览诊断工具鉴权失败' });
      const asked = { sessionId: query.get('sessionId') ?? '', executionId: query.get('executionId') ?? '' };
      return answerWith(response, handlers.previewDiagnostics, asked, {
        missing: '当前客户端未启用预览诊断',
        failed: '读取预览诊断失败',
      });
    }
    const route = Object.hasOwn(routes, path) ? routes[path as keyof typeof routes] : undefined;
    if (method !== 'POST' || !(route || path === '/interaction')) return reply(response, 404, { error: 'not_found' });
    const body = await readBody(request);
    if (body === undefined) return;
    let record: unknown;
    try {
      record = JSON.parse(body || '{}');
    } catch {
      return reply(response, 400, { error: 'invalid_json' });
    }
    if (!isAuthorised(request)) return reply(response, 401, { error: unauthorised });
    if (!isRecord(record)) return reply(response, 400, { error: 'invalid_json' });
    if (route) return answerWith(response, route.handler(), record, route);
    hold(response, record);
  }

  async function listen() {
    const own = createServer((request, response) => {
      answer(request, response).catch(() => response.destroy()); // the client disconnected mid-request
    });
    // A question may wait longer than the server's default request timeout.
    own.requestTimeout = 0;
    await new Promise<void>((done, fail) => own.once('error', fail).listen(0, '127.0.0.1', done));
    own.unref();
    server = own;
    secret = randomUUID();
    url = `http://127.0.0.1:${(own.address() as AddressInfo).port}`;
    return url;
  }

  function consumeSubagentControls(sessionId: unknown): SubagentControl[] {
    const waiting = controls.get(trimmed(sessionId)) ?? [];
    controls.delete(trimmed(sessionId));
    return waiting;
  }

  const setHandler = (name: keyof typeof handlers) => (handler?: BridgeHandler) => {
    handlers[name] = typeof handler === 'function' ? handler : undefined;
  };

  return {
    /** Resolves to the address. If the bridge is already running, only the callback is replaced. */
    start(onNotice: (notice: BridgeRecord) => void = () => {}): Promise<string> {
      notify = onNotice;
      starting ??= listen().catch(error => {
        starting = undefined;
        throw error;
      });
      return starting;
    },
    async stop() {
      await starting?.catch(() => {}); // the caller of `start` gets that error
      const running = server;
      [server, starting, url, secret] = [undefined, undefined, '', ''];
      controls.clear();
      for (const requestId of [...pending.keys()]) reply(take(requestId)!.response, 503, { error: '客户端已关闭' });
      if (running)
        await new Promise<void>(done => {
          running.close(() => done());
          running.closeIdleConnections();
        });
    },
    /** Answers a pending plan or question; returns undefined if it is no longer pending. */
    resolveInteraction({ requestId: id, answer: given }: { requestId?: unknown; answer?: unknown }) {
      const requestId = text(id);
      const held = take(requestId);
      if (!held) return undefined;
      reply(held.response, 200, { answer: given });
      return { requestId, sessionId: held.sessionId, executionId: held.executionId };
    },
    /** Ends the pending tool calls of a stopped session. */
    cancelSession(sessionId: string) {
      controls.delete(sessionId);
      for (const [requestId, held] of [...pending])
        if (held.sessionId === sessionId) reply(take(requestId)!.response, 409, { error: '会话已停止' });
    },
    requestSubagentCancel(request: { sessionId?: unknown; subagentId?: unknown }) {
      const [sessionId, subagentId] = [trimmed(request.sessionId), trimmed(request.subagentId)];
      if (!sessionId || !subagentId) return { queued: false };
      const waiting = controls.get(sessionId) ?? [];
      controls.set(sessionId, waiting);
      if (!waiting.some(control => control.subagentId === subagentId))
        waiting.push({
          action: 'pause',
          subagentId,
          requestedAt: Date.now(),
          instruction: `用户已手动暂停 subagent ${subagentId}。请立即调用 kill_command_or_subagent 停止该子任务，不再等待它，然后继续主任务。`,
        });
      return { queued: true };
    },
    consumeSubagentControls,
    setPublishHandler: setHandler('publish'),
    setRepositoryHandler: setHandler('repository'),
    setPreviewDiagnosticsHandler: setHandler('previewDiagnostics'),
    setPreviewControlHandler: setHandler('previewControl'),
    getPublishSecret: () => secret,
    getUrl: () => url,
  };
}
