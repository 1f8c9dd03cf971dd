import { assetsBase, assetsTable } from '../../../common/api/assets';
import { authTable, type EnterpriseSession, type ScanLoginTicket } from '../../../common/api/auth';
import { collaborationTable } from '../../../common/api/collaboration';
import { enterpriseTable } from '../../../common/api/enterprise';
import { feedbackTable } from '../../../common/api/feedback';
import { onboardingTable } from '../../../common/api/onboarding';
import { usageTable, walletTable } from '../../../common/api/wallet';
import { type Client, createClient, type Transport, toQuery } from './client';
import {
  ApiError,
  apiRequest,
  clearAuthToken,
  collaborationRequest,
  fetchBlob,
  getAuthToken,
  ledgerRequest,
  postFormData,
  readJson,
  serverOrigin,
  setAuthToken,
  withToken,
} from './request';
import { sendForm } from './sendForm';

/** The default transport: sends the member's token, and signs the user out on a 401. */
export const standard: Transport = { json: apiRequest, file: fetchBlob, form: postFormData };

/** One method for each operation of every product area. */
export const enterpriseApi = createClient(enterpriseTable, standard);
export const onboardingApi = createClient(onboardingTable, standard);
export const walletApi = createClient(walletTable, standard);
export const { getMyQuota, listUserLedger } = createClient(usageTable, { ...standard, json: ledgerRequest });

/** Failures of these never sign the user out. */
const light: Transport = {
  ...standard,
  json: (path, { body, ...options }) =>
    collaborationRequest(path, { ...options, ...(body !== undefined && { body: JSON.stringify(body) }) }),
};
export const collaborationApi = createClient(collaborationTable, light);

const auth = createClient(authTable, standard);

async function storingToken<Answer extends object>(request: Promise<Answer>): Promise<Answer> {
  const answer = await request;
  if ('token' in answer && typeof answer.token === 'string') setAuthToken(answer.token);
  return answer;
}

/** The only client that writes the stored token. */
export const authApi = {
  ...auth,
  register: (...args: Parameters<typeof auth.register>) => storingToken(auth.register(...args)),
  login: (...args: Parameters<typeof auth.login>) => storingToken(auth.login(...args)),
  acceptEnterpriseInvite: (inviteCode: string) => storingToken(auth.acceptEnterpriseInvite(inviteCode)),
  switchEnterprise: (enterpriseId: string): Promise<EnterpriseSession> => storingToken(auth.switchEnterprise(enterpriseId)),
  async pollScanLogin(id: string, storeToken = true): Promise<ScanLoginTicket> {
    const ticket = await auth.pollScanLogin(id);
    if (storeToken && ticket.session) setAuthToken(ticket.session.token);
    return ticket;
  },
  /** The account and team of a sign-in that is not the page's own. */
  async getMeAs(token: string): Promise<EnterpriseSession> {
    const response = await fetch(`${serverOrigin}/api/enterprise/auth/me`, { headers: { Authorization: `Bearer ${token}` } });
    const answer = await readJson(response);
    if (!response.ok) throw new ApiError(answer, response.status);
    return answer as unknown as EnterpriseSession;
  },
  /** Signs this computer out regardless of the server's response, unless another account has signed in meanwhile. */
  async logout(): Promise<object> {
    const token = getAuthToken();
    try {
      return await auth.logout();
    } finally {
      if (getAuthToken() === token) clearAuthToken();
    }
  },
};

/** The two image calls never sign the user out and fail with their own texts. */
export const feedbackApi = {
  ...createClient(feedbackTable, standard),
  async uploadImage(file: File, signal?: AbortSignal): Promise<{ id: string }> {
    const form = new FormData();
    form.append('file', file);
    const headers = { Authorization: `Bearer ${getAuthToken()}` };
    const response = await sendForm(`${serverOrigin}/api/feedback/images`, { method: 'POST', headers, body: form, signal });
    const answer = await readJson(response);
    if (!response.ok) throw new Error(String(answer.error || '图片上传失败，请重试'));
    return answer as { id: string };
  },
  async image(id: string, signal?: AbortSignal): Promise<Blob> {
    const headers = { Authorization: `Bearer ${getAuthToken()}` };
    const response = await fetch(`${serverOrigin}/api/feedback/images/${encodeURIComponent(id)}`, { headers, signal });
    if (!response.ok) throw new Error('图片加载失败，请重试');
    return response.blob();
  },
};

const assets = createClient(assetsTable, standard);

/** The asset service. An export that the server refuses never becomes a file. */
export const assetApi: Client<typeof assetsTable> = {
  ...assets,
  async exportAssets(filters = {}) {
    const response = await fetch(`${serverOrigin}${assetsBase}/assets/export?${toQuery(filters)}`, { headers: withToken() });
    if (response.ok) return response.blob();
    throw new Error(String((await readJson(response)).error || `导出失败：${response.status}`));
  },
};
