import { sendForm } from './sendForm';

const tokenKey = 'qiwuhe-enterprise-auth-token';
const feedbackDraftKey = 'qiwu-feedback-draft';
export const authExpiredEvent = 'qiwuhe-enterprise-auth-expired';
export const codeProjectDeletedEvent = 'qiwuhe-code-project-deleted';

/** Fixed when the UI is built; empty means the page's own origin. */
export const serverOrigin: string = import.meta.env.VITE_SERVER_ORIGIN ?? '';

const storedToken = () => (typeof localStorage === 'undefined' ? '' : (localStorage.getItem(tokenKey) ?? ''));

/** The sign-in of the user whose data the page shows. The stored one can be replaced at any time, by another tab. */
let pageToken: string | undefined;
export function bindSignIn(token: string | undefined): void {
  pageToken = token;
}
/** The stored sign-in, if it is not the page's own. */
export const replacedSignIn = (): string | undefined =>
  pageToken !== undefined && storedToken() !== pageToken ? storedToken() : undefined;

/** Empty while somebody else's sign-in is stored: nothing may be sent under it. */
export function getAuthToken(): string {
  return replacedSignIn() ? '' : storedToken();
}

/** An empty token changes nothing. */
export function setAuthToken(token: string): void {
  if (token) localStorage.setItem(tokenKey, token);
}

/** Also drops the feedback draft, which belongs to the account. A sign-in that replaced the page's own stays. */
export function clearAuthToken(): void {
  sessionStorage.removeItem(feedbackDraftKey);
  if (!replacedSignIn()) localStorage.removeItem(tokenKey);
}

export function dispatchAuthExpired(): void {
  window.dispatchEvent(new Event(authExpiredEvent));
}

let renewal: Promise<boolean> | undefined;
let pendingRenewal: Promise<boolean> | undefined;
/** Refused requests wait for this promise; they are sent again if it resolves to true. */
export function awaitRenewal(next: Promise<boolean> | undefined): void {
  renewal = next;
  pendingRenewal = next;
  void next?.then(() => {
    if (pendingRenewal === next) pendingRenewal = undefined;
  });
}
/** Whether refused requests are waiting for the user to sign in again. */
export const isRenewing = (): boolean => pendingRenewal !== undefined;

/** An error response from the server, with its message. */
export class ApiError extends Error {
  override readonly name = 'ApiError';
  status: number;
  code?: string;
  details?: unknown;
  conflicts?: unknown;

  constructor(answer: Record<string, unknown>, status: number) {
    super(failureText(answer, status));
    this.status = status;
    if (typeof answer.code === 'string') this.code = answer.code;
    const details = answer.details ?? answer.errors;
    if (details !== undefined) this.details = details;
  }
}

/** The HTTP status of an error, also of one that caused it; undefined if there was no response. */
export function statusOf(error: unknown): number | undefined {
  const { status, cause } = (error ?? {}) as { status?: unknown; cause?: unknown };
  if (typeof status === 'number') return status;
  return cause ? statusOf(cause) : undefined;
}

/** An error of the browser or of a program, not a response. */
export const isTechnical = (error: unknown): boolean =>
  error instanceof DOMException || error instanceof TypeError || error instanceof SyntaxError;

/** Nobody knows whether the server made a change: its response was lost, or it reported a fault of its own. */
export function isUnanswered(error: unknown): boolean {
  const status = statusOf(error);
  // 501: the server doesn't know the operation.
  if (status !== undefined) return status >= 500 && status !== 501;
  return isTechnical(error instanceof Error && error.cause !== undefined ? error.cause : error);
}

export type ApiRequestOptions = Omit<RequestInit, 'body'> & { body?: unknown };

/** Sends JSON and returns the parsed record; a response without one counts as an empty record. */
export async function apiRequest<Answer = Record<string, unknown>>(path: string, options: ApiRequestOptions = {}): Promise<Answer> {
  const headers = withOwn(withToken({ 'Content-Type': 'application/json' }), options.headers);
  const response = await fetch(serverOrigin + path, { ...options, headers, body: toText(options.body) });
  const answer = await readJson(response);
  if (response.ok) return answer as Answer;
  if (await isRenewed(path, response, headers)) return apiRequest(path, options);
  const error = new ApiError(answer, response.status);
  if (response.status === 404 && path.startsWith('/api/enterprise/code/') && /(?:项目|应用)(?:不存在|已被删除)/.test(error.message)) {
    window.dispatchEvent(new CustomEvent(codeProjectDeletedEvent, { detail: { projectId: projectIdOf(path, options.body) } }));
    error.code = 'CODE_PROJECT_DELETED';
  }
  if (answer.conflicts !== undefined) error.conflicts = answer.conflicts;
  throw error;
}

/** Reads something that the server offers to everybody. The sign-in isn't sent. */
export async function readPublic<Answer>(path: string): Promise<Answer> {
  const response = await fetch(serverOrigin + path);
  const answer = await readJson(response);
  if (!response.ok) throw new ApiError(answer, response.status);
  return answer as Answer;
}

export async function fetchBlob(path: string): Promise<Blob> {
  const headers = withToken();
  const response = await fetch(serverOrigin + path, { headers });
  if (response.ok) return response.blob();
  if (await isRenewed(path, response, headers)) return fetchBlob(path);
  throw new ApiError(await readJson(response), response.status);
}

export async function postFormData<Answer = Record<string, unknown>>(path: string, form: FormData, own?: HeadersInit): Promise<Answer> {
  const headers = withOwn(withToken(), own);
  const response = await sendForm(serverOrigin + path, { method: 'POST', headers, body: form });
  const answer = await readJson(response);
  if (response.ok) return answer as Answer;
  if (await isRenewed(path, response, headers)) return postFormData(path, form, own);
  throw new ApiError(answer, response.status);
}

/** The lighter wrapper of the collaboration client: its failures never sign the user out. */
export async function collaborationRequest<Answer = Record<string, unknown>>(path: string, options: RequestInit = {}): Promise<Answer> {
  const headers = withOwn(withToken({ 'Content-Type': 'application/json' }), options.headers);
  const response = await fetch(serverOrigin + path, { ...options, headers });
  const answer = await readJson(response);
  if (response.status === 401 && (await hasExpiredAndIsRenewed())) return collaborationRequest(path, options);
  if (!response.ok) throw Object.assign(new Error(errorText(answer) || '请求失败'), { status: response.status });
  return answer as Answer;
}

export async function ledgerRequest<Answer = Record<string, unknown>>(path: string): Promise<Answer> {
  const response = await fetch(serverOrigin + path, { headers: withToken() });
  const answer = await readJson(response);
  if (!response.ok) throw new Error(failureText(answer, response.status));
  return answer as Answer;
}

export function withToken(headers: Record<string, string> = {}): Headers {
  if (replacedSignIn()) throw new Error('这个浏览器已换了账号或团队登录，本页不再发送内容');
  const token = getAuthToken();
  return new Headers(token ? { ...headers, Authorization: `Bearer ${token}` } : headers);
}

/** The caller's own headers win. */
export function withOwn(headers: Headers, own?: HeadersInit): Headers {
  new Headers(own).forEach((value, name) => {
    headers.set(name, value);
  });
  return headers;
}

/** The response's JSON record. A connection that breaks during reading is an error, not an empty response. */
export async function readJson(response: Response): Promise<Record<string, unknown>> {
  const text = await response.text();
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {}; // an empty body, or an error page from a proxy
  }
}

export function failureText(answer: Record<string, unknown>, status: number): string {
  return errorText(answer) || `请求失败：${status}`;
}

const errorText = (answer: Record<string, unknown>) => (typeof answer.error === 'string' ? answer.error : '');

const toText = (body: unknown) => (body === undefined || body === null || typeof body === 'string' ? body : JSON.stringify(body));

/** Ends an expired sign-in. Resolves to true once the same user has signed in again, so that the request can be repeated. */
async function isRenewed(path: string, response: Response, sent: Headers): Promise<boolean> {
  if (response.status !== 401) return false;
  const token = getAuthToken();
  // A late 401 of an earlier account must not sign out the one that has signed in since.
  if (sent.get('Authorization') === (token ? `Bearer ${token}` : null)) {
    clearAuthToken();
    dispatchAuthExpired();
  }
  // Signing in must not wait for itself.
  return !path.startsWith('/api/enterprise/auth/') && (await renewal) === true;
}

/** After a 401 of another service, asks the account's own server: only its answer ends a sign-in. True: repeat the request. */
export async function hasExpiredAndIsRenewed(): Promise<boolean> {
  await apiRequest('/api/enterprise/auth/me').catch(() => undefined);
  return isRenewing() && (await renewal) === true;
}

function projectIdOf(path: string, body: unknown): string {
  const [, segment] = /^\/api\/enterprise\/code\/projects\/([^/?]+)/.exec(path) ?? [];
  if (segment) {
    try {
      return decodeURIComponent(segment);
    } catch {
      return segment;
    }
  }
  if (!body || typeof body !== 'object' || body instanceof FormData) return '';
  const { projectId } = body as { projectId?: unknown };
  return typeof projectId === 'string' ? projectId : '';
}
