/*
 * Exchanges the runtime token for a sign-in address for each running service and leaves the
 * outcome on the service itself, in initialLoginUrl and federatedLogin. A missing token, a lost
 * connection, a refusal or an unusable address is recorded there and logged as a warning instead
 * of being thrown. One service's failure therefore does not reject the joint request for the
 * others.
 */
import { rethrowConnectionError } from '../lostConnection';
import type { Canvas } from './canvas';
import { runningPreviewServices } from './canvasContext';
import { serviceOrigin } from './previewAddresses';
import type { FederatedLogin, PreviewService } from './previewServices';
import { reasonOf } from './startupError';

/**
 * Covers both outcomes: `url` is read on success, and `error` may be a sentence or an object with
 * its own code.
 */
interface Refusal {
  code?: string;
  error?: string | { message?: string; code?: string };
  requestId?: string;
  url?: string;
}

/**
 * A platform that sends no response within this time takes the same failure path as a lost
 * connection.
 */
const limitMs = 15_000;

/** Requests sign-in addresses for the previews' first pages from the platform. Without one, a preview opens signed out. */
export function createFederatedLogin({ context, deps, appendLog }: Canvas) {
  async function preparePreviewServiceFederatedLogin(service: PreviewService, runtimeToken: string) {
    const { label } = service;
    const warn = (message: string) => appendLog({ level: 'warning', source: 'app', message, tabTitle: label });
    // Cleared first, so that a failed attempt does not leave the address of an earlier one.
    service.initialLoginUrl = '';
    // Set only when the platform refused. The catch block prefers it to its generic record, which
    // would lose the HTTP status, the requestId and whether a retry makes sense.
    let refused: FederatedLogin | undefined;
    try {
      const token = String(runtimeToken ?? '').trim();
      if (!token) throw new Error('当前预览缺少应用开发会话');
      const response = await fetch(`${deps.httpBase()}/api/code-runtime/development/preview-login-url`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({ targetUrl: service.url }),
        signal: AbortSignal.timeout(limitMs),
      }).catch(rethrowConnectionError);
      const answer = ((await response.json().catch(() => undefined)) ?? {}) as Refusal;
      // Returns instead of throwing, because the catch block would replace this status with
      // `failed`. Only a top-level code is recognised here; one nested in `error` is treated as an
      // ordinary refusal.
      if (response.status === 403 && answer.code === 'APPLICATION_API_KEY_REQUIRED') {
        const message = typeof answer.error === 'string' ? answer.error : '';
        service.federatedLogin = {
          status: 'administrator_action_required',
          code: answer.code,
          message,
          httpStatus: 403,
          projectCodeRelated: false,
        };
        return warn(message || '当前应用尚未签发有效 API Key，请联系企业管理员开通');
      }
      if (!response.ok) {
        refused = readRefusal(answer, response);
        const { message, code, requestId } = refused;
        // The fallback code tells the user nothing and is left out. A code `X` with request `r1`
        // gives the message, then `错误码 X`, then `requestId r1`.
        const known = code !== 'PREVIEW_LOGIN_FAILED' && code;
        throw new Error([message, known && `错误码 ${code}`, requestId && `requestId ${requestId}`].filter(Boolean).join('；'));
      }
      const url = String(answer.url ?? '').trim();
      if (!serviceOrigin(service) || serviceOrigin({ url }) !== serviceOrigin(service)) throw new Error('平台返回的预览自动登录地址无效');
      service.initialLoginUrl = url;
      service.federatedLogin = { status: 'ready' };
    } catch (error) {
      const message = reasonOf(error);
      service.federatedLogin = refused ?? {
        status: 'failed',
        code: 'PREVIEW_LOGIN_PREPARATION_FAILED',
        message,
        retryable: false,
        projectCodeRelated: false,
      };
      warn(`预览自动登录暂不可用，已继续打开普通预览。${message}`);
    }
  }

  return {
    preparePreviewServiceFederatedLogin,
    preparePreviewFederatedLogin: (runtimeToken: string) =>
      Promise.all(runningPreviewServices(context).map(service => preparePreviewServiceFederatedLogin(service, runtimeToken))),
  };
}
export type FederatedLoginRequests = ReturnType<typeof createFederatedLogin>;

/**
 * A code inside `error` wins over the top-level one. A 503 with an empty body becomes
 * `PREVIEW_LOGIN_FAILED` with retryable true; a 404 is not retryable.
 */
function readRefusal({ error, code, requestId }: Refusal, { status, headers }: Response): FederatedLogin {
  const reported = typeof error === 'object' && error ? error : { message: error as string | undefined };
  return {
    status: 'failed',
    httpStatus: status,
    code: reported.code || code || 'PREVIEW_LOGIN_FAILED',
    message: reported.message || `预览自动登录准备失败（${status}）`,
    requestId: requestId || headers.get('x-qiwu-request-id') || '',
    retryable: status >= 500,
    projectCodeRelated: false,
  };
}
