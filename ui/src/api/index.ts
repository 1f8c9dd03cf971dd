export type * from '../../../common/api';
export { type Client, toQuery } from './client';
export {
  assetApi,
  authApi,
  collaborationApi,
  enterpriseApi,
  feedbackApi,
  getMyQuota,
  listUserLedger,
  onboardingApi,
} from './clients';
export * from './diagnostics';
export * from './finance';
export {
  ApiError,
  type ApiRequestOptions,
  apiRequest,
  authExpiredEvent,
  buildListQuery,
  clearAuthToken,
  codeProjectDeletedEvent,
  collaborationRequest,
  dispatchAuthExpired,
  fetchBlob,
  getAuthToken,
  ledgerRequest,
  postFormData,
  serverOrigin,
  setAuthToken,
} from './request';
export * from './streams';
export { scheduledTaskApi } from './tasks';
export * from './uploads';
