export type * from '../../../common/api';
export { BookingKey, type KeyedRequest, RequestKey } from '../../../common/api/requestKey';
export { assetApi, authApi, collaborationApi, enterpriseApi, feedbackApi, getMyQuota, listUserLedger, onboardingApi } from './clients';
export * from './diagnostics';
export { outsideHost } from './fileHosts';
export * from './finance';
export { newRequestKey } from './keyedRequests';
export {
  ApiError,
  apiRequest,
  authExpiredEvent,
  awaitRenewal,
  bindSignIn,
  clearAuthToken,
  codeProjectDeletedEvent,
  dispatchAuthExpired,
  getAuthToken,
  isRenewing,
  isTechnical,
  isUnanswered,
  readPublic,
  replacedSignIn,
  serverOrigin,
  setAuthToken,
  statusOf,
} from './request';
export * from './streams';
export { scheduledTaskApi } from './tasks';
export * from './uploads';
