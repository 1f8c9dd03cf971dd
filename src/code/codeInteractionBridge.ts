/*
 * Runs a loopback HTTP service through which the tools of a coding task reach the application. A
 * task is admitted with its session and execution IDs and gets a token; a request must present the
 * token together with the same IDs. GET requests carry the IDs in the query, POST requests in the
 * JSON body. Most routes answer at once through a handler set from outside, while `/interaction`
 * leaves the response open until it is resolved or cancelled.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord, recordOf } from '../../common/looseValues';
import { bearerToken, createLoopbackService, readBody, reply } from '../loopbackService';
import { createPendingInteractions } from './pendingInteractions';
import { createSubagentControls } from './subagentControls';

export type BridgeRecord = Record<string, unknown>;
interface TaskIds {
  sessionId: string;
  executionId: string;
}
/** A thrown error is returned to the model as a message, with the error's `statusCode` or 500. */
type BridgeHandler = (request: BridgeRecord) => unknown;

const maxBodyBytes = 256 * 1024;
const unauthorised = '本地编程能力鉴权失败';

export type CodeInteractionBridge = ReturnType<typeof createCodeInteractionBridge>;

/**
 * Connects the engine's code tools to the application. Each task has a secret of its own, with which its tools can act for this task only.
 * Plans and questions are held until the user answers; other requests go to the handlers.
 */
export function createCodeInteractionBridge() {
  const service = createLoopbackService<TaskIds>(handleRequest);
  // `pending` gets a wrapper that reads this variable at each notice, so a later `start` can
  // replace the callback without rebuilding anything.
  let notify: (notice: BridgeRecord) => void = () => {};
  const pending = createPendingInteractions(notice => notify(notice));
  const controls = createSubagentControls();
  const handlers: Partial<Record<'publish' | 'repository' | 'previewDiagnostics' | 'previewControl', BridgeHandler>> = {};
  // The handlers are looked up at request time. They are set after the bridge is created, so
  // storing their values here would keep them undefined.
  const routes = {
    '/publish': { handler: () => handlers.publish, missing: '当前客户端未启用正式发布工具', failed: '正式发布失败' },
    '/repository': { handler: () => handlers.repository, missing: '当前客户端未启用应用协作能力', failed: '应用协作失败' },
    '/preview-control': { handler: () => handlers.previewControl, missing: '当前客户端未启用预览控制能力', failed: '预览控制失败' },
  };

  // The token alone is not enough: the IDs in the request must equal those it was admitted with,
  // which stops one task from naming another's session.
  function isAuthorised(request: IncomingMessage, { sessionId, executionId }: Partial<Record<keyof TaskIds, unknown>>) {
    const task = service.callerWith(bearerToken(request));
    return !!task && sessionId === task.sessionId && executionId === task.executionId;
  }

  async function handleRequest(request: IncomingMessage, response: ServerResponse) {
    const { method, url: path = '' } = request;
    // Without a question mark the second part is undefined, which gives empty parameters.
    const query = new URLSearchParams(path.split('?')[1]);
    const asked = { sessionId: query.get('sessionId') ?? '', executionId: query.get('executionId') ?? '' };
    if (method === 'GET' && path.startsWith('/subagent-controls')) {
      if (!isAuthorised(request, asked)) return reply(response, 401, { error: unauthorised });
      return reply(response, 200, { controls: controls.consume(asked.sessionId) });
    }
    if (method === 'GET' && path.startsWith('/preview-diagnostics')) {
      if (!isAuthorised(request, asked)) return reply(response, 401, { error: '预览诊断工具鉴权失败' });
      return respondWith(response, handlers.previewDiagnostics, asked, {
        missing: '当前客户端未启用预览诊断',
        failed: '读取预览诊断失败',
      });
    }
    // The whole path has to match, so a POST with a query string is answered with 404.
    // `Object.hasOwn` keeps inherited property names from counting as routes.
    const route = Object.hasOwn(routes, path) ? routes[path as keyof typeof routes] : undefined;
    if (method !== 'POST' || !(route || path === '/interaction')) return reply(response, 404, { error: 'not_found' });
    // The IDs are in the body, so it must be read and parsed before the caller can be authorised.
    // Malformed JSON is therefore answered with 400 before the token is looked at.
    const body = await readBody(request, maxBodyBytes);
    let record: unknown;
    try {
      record = JSON.parse(body || '{}');
    } catch {
      return reply(response, 400, { error: 'invalid_json' });
    }
    if (!isAuthorised(request, recordOf(record))) return reply(response, 401, { error: unauthorised });
    if (!isRecord(record)) return reply(response, 400, { error: 'invalid_json' });
    if (route) return respondWith(response, route.handler(), record, route);
    // No reply is sent here: the response now belongs to `pending`, and the tool call waits on it.
    pending.hold(response, record);
  }

  // Anything but a function removes the handler, after which its route answers 503.
  const setHandler = (name: keyof typeof handlers) => (handler?: BridgeHandler) => {
    handlers[name] = typeof handler === 'function' ? handler : undefined;
  };

  return {
    /** Resolves to the address. If the bridge is already running, only the callback is replaced. */
    start(onNotice: (notice: BridgeRecord) => void = () => {}): Promise<string> {
      notify = onNotice;
      return service.start();
    },
    async stop() {
      controls.clear();
      // Held calls are ended while the service is still running; once it has stopped, there is no
      // connection left to answer them on.
      pending.cancelAll();
      await service.stop();
    },
    resolveInteraction: pending.resolve,
    /** Ends the pending tool calls of a stopped session. */
    cancelSession(sessionId: string) {
      controls.clearSession(sessionId);
      pending.cancelSession(sessionId);
    },
    requestSubagentCancel: controls.requestCancel,
    consumeSubagentControls: controls.consume,
    setPublishHandler: setHandler('publish'),
    setRepositoryHandler: setHandler('repository'),
    setPreviewDiagnosticsHandler: setHandler('previewDiagnostics'),
    setPreviewControlHandler: setHandler('previewControl'),
    /** Admits the tools of one task until `end` is called. */
    admitTask(ids: TaskIds) {
      // The IDs given here are the ones isAuthorised later compares with those in each request.
      const { token, end } = service.admit(ids);
      return { secret: token, userWait: pending.waitOf(ids.executionId), end };
    },
    getUrl: service.origin,
  };
}

async function respondWith(
  response: ServerResponse,
  handler: BridgeHandler | undefined,
  request: BridgeRecord,
  { missing, failed }: { missing: string; failed: string },
) {
  if (!handler) return reply(response, 503, { error: missing });
  try {
    // Awaited inside the try, so a handler that throws and one that rejects are treated alike.
    reply(response, 200, await handler(request));
  } catch (error) {
    // Anything can be thrown, even null. An error with `statusCode` 409 gives 409, a plain Error
    // gives 500 with its message, and a thrown undefined gives 500 with the route's `failed` text.
    const { statusCode, message } = (error ?? {}) as { statusCode?: number; message?: string };
    reply(response, Number(statusCode) || 500, { error: message || failed });
  }
}
