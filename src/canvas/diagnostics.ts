/*
 * Turns a canvas context into a plain report for the model: the state of its services and tabs,
 * the recent errors, the stage that failed and advice for that stage. Log messages and details,
 * service errors and health and login messages go through redact with the context's token. The
 * token and app id themselves appear only as booleans.
 */
import { publicText } from '../engine';
import type { CanvasContext } from './canvasContext';
import { withoutToken } from './canvasLog';
import type { PreviewService } from './previewServices';

/**
 * Counts raw log entries before filtering: if the last 120 hold 3 errors, only those 3 are
 * reported, however many came earlier.
 */
const lookedAt = 120;
const maxLength = 6000;

/** Removes engine names and credentials from text meant for the model. */
export function redact(value: unknown, token: string) {
  // The cut comes last, because a credential split at the length limit might no longer match the
  // patterns.
  return withoutToken(publicText(value), token)
    .replace(/\bBearer\s+[^\s'"]+/gi, 'Bearer [已托管]')
    .replace(/(QIWU_API_KEY|(?:VITE_)?QIWU_CODE_DEV_TOKEN)(\s*[=:]\s*)[^\s'"]+/gi, '$1$2[已托管]')
    .replace(/(?<![\w-])qiwu_(key|at|code)_[\w-]+/g, '[已脱敏凭证]')
    .slice(0, maxLength);
}

/**
 * Stands in for describePreview's report when a folder has no canvas, and shares its preview,
 * projectMatches and projectCodeRelated fields.
 */
export const notOpen = {
  preview: 'not_open',
  projectMatches: false,
  projectCodeRelated: false,
  message: '当前应用尚未打开桌面端预览',
  action: '请自行打开本轮固定应用的预览，然后重新诊断',
} as const;

/** Describes the preview for the model, including whether a failure comes from the application or the platform. */
export function describePreview(context: CanvasContext) {
  const { token, appId, tabs, logs } = context;
  const clean = (text: unknown) => redact(text, token);
  const services = context.services.map(service => describeService(service, clean));
  // The status test also catches failed requests that were logged at a harmless level; entries
  // without a status count as 0.
  const errors = logs
    .slice(-lookedAt)
    .filter(({ level, status = 0 }) => level === 'error' || level === 'warning' || status >= 400)
    .map(({ timestamp, level, source, message, detail, url, method, status, tabTitle }) => ({
      ...{ timestamp, level, source, message: clean(message), detail: clean(detail), url, method, status, tabTitle },
    }));
  // The order sets the precedence. If one service's sign-in failed and the log also holds an `api`
  // error, the stage is `federated_login` and projectCodeRelated is false, so the model is not
  // sent to change the application's code.
  const failedStage = services.some(({ federatedLogin: { status } }) => status === 'failed' || status === 'administrator_action_required')
    ? 'federated_login'
    : services.some(({ error, health }) => error || health.status === 'failed')
      ? 'service_startup'
      : errors.some(({ source }) => source === 'api')
        ? 'application_request'
        : null;
  // Startup takes precedence over running services. Tab paths lose their query and hash, so
  // `/orders?id=7#top` is reported as `/orders`.
  return {
    preview: context.startupActive ? 'starting' : services.some(({ running }) => running) ? 'running' : 'stopped',
    projectMatches: true,
    failedStage,
    projectCodeRelated: failedStage === 'service_startup' || failedStage === 'application_request',
    runtimeInjection: {
      QIWU_RUNTIME_API_BASE_URL: Boolean(token),
      QIWU_APP_ID: Boolean(appId),
      QIWU_API_KEY: Boolean(token),
      valuesExposed: false,
    },
    application: { appIdConfigured: Boolean(appId), credentialConfigured: context.credentialConfigured },
    services,
    tabs: tabs.map(({ title, serviceId, loading, path }) => ({ title, serviceId, loading, path: path.replace(/[?#].*$/s, '') || '/' })),
    errors,
    guidance: guidance[failedStage ?? 'none'],
  };
}

const codeGuidance = '请根据 failedStage 和最近错误修复，修复后重新打开预览验证';
/**
 * Keyed by failedStage, with `none` for null; a new stage needs an entry here.
 */
const guidance = {
  federated_login: '应用服务已启动；请按联合登录的错误码、requestId 和 action 排查平台链路，不要通过修改应用认证方案规避',
  service_startup: codeGuidance,
  application_request: codeGuidance,
  none: '桌面端当前未捕获到预览错误',
};

/**
 * Without a health result, a service with a process counts as `checking` and one without as
 * `stopped`. Running needs both a process and a detected address, so a server that has started but
 * has no address yet is not running.
 */
function describeService(service: PreviewService, clean: (text: unknown) => string) {
  const { id, label, relativePath, kind, process, port, backendPort, url, launchDiagnostics: launch, startedAt } = service;
  const health = service.health ?? { status: process ? ('checking' as const) : ('stopped' as const) };
  const login = service.federatedLogin ?? { status: 'not_attempted' as const };
  return {
    id,
    label,
    relativePath,
    kind,
    processId: process?.pid ?? null,
    frontendPort: port ?? null,
    backendPort: backendPort ?? null,
    proxyTarget: backendPort ? `http://127.0.0.1:${backendPort}` : null,
    configuredUrl: launch?.preferredUrl ?? '',
    detectedUrl: url,
    command: launch?.command ?? service.command,
    arguments: launch?.args.slice(0, 20) ?? [],
    startedAt: startedAt ?? null,
    startupDurationMs: health.durationMs ?? null,
    running: Boolean(process && url),
    health: { ...health, ...(health.message && { message: clean(health.message) }) },
    error: clean(service.error),
    federatedLogin: { ...login, ...(login.message && { message: clean(login.message) }) },
  };
}
