export type * from '../../../common/api';
export { assetApi, authApi, collaborationApi, enterpriseApi, feedbackApi, getMyQuota, listUserLedger, onboardingApi } from './clients';
export * from './diagnostics';
export * from './finance';
export {
  ApiError,
  apiRequest,
  authExpiredEvent,
  awaitRenewal,
  bindSignIn,
  clearAuthToken,
  codeProjectDeletedEvent,
  dispatchAuthExpired,
  fetchBlob,
  getAuthToken,
  postFormData,
  replacedSignIn,
  serverOrigin,
  setAuthToken,
} from './request';
export * from './streams';
export { scheduledTaskApi } from './tasks';
export * from './uploads';
