/*
 * Sends a heartbeat for a development session at once and then every five minutes, and asks the
 * platform on demand whether the session has ended. Both paths go through one request function,
 * which sends nothing once the startup generation or the token in the shared context has moved on.
 * One timer is kept in the context, so starting again first clears the previous one.
 */
import { rethrowConnectionError } from '../lostConnection';
import { withTimeout } from '../withTimeout';
import type { Canvas } from './canvas';
import { reasonOf } from './startupError';

const heartbeatMs = 5 * 60_000;
const heartbeatLimitMs = 15_000;
const answerLimitMs = 3000;

/** Keeps a canvas's development session alive at the server. */
export function createPreviewHeartbeat({ context, deps: { httpBase }, appendLog }: Canvas) {
  function startPreviewHeartbeat(token: string, generation = context.startupGeneration) {
    stopPreviewHeartbeat();
    if (!token) return;
    const beat = () => void sendPreviewHeartbeat(token, generation);
    // `setInterval` first fires after a full interval, so the first beat is sent here.
    beat();
    context.heartbeatTimer = setInterval(beat, heartbeatMs).unref();
  }
  /** Resolves to the platform's status, or to undefined if it could not be reached. */
  async function sendPreviewHeartbeat(token: string, generation = context.startupGeneration): Promise<number | undefined> {
    if (!token || generation !== context.startupGeneration || token !== context.token) return undefined;
    let answered: number | undefined;
    try {
      const { ok, status } = await fetch(`${httpBase()}/api/code-runtime/development/heartbeat`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}` },
        signal: AbortSignal.timeout(heartbeatLimitMs),
      }).catch(rethrowConnectionError);
      // Recorded before the check below throws, so a 401 is logged as a warning and still returned
      // as 401.
      answered = status;
      if (!ok) throw new Error(`开发会话续期失败（${status}）`);
    } catch (error) {
      const message = '预览开发会话暂时无法续期；平台会继续重试，不影响当前页面使用';
      appendLog({ level: 'warning', source: 'app', message, detail: reasonOf(error) });
    }
    return answered;
  }
  /** Whether the platform no longer accepts the session. Without an answer, it counts as alive. */
  async function hasSessionEnded() {
    const status = await withTimeout(sendPreviewHeartbeat(context.token), answerLimitMs).catch(() => undefined);
    // A 401 or 404 means ended; a 503, or `undefined` for no answer, does not.
    return status !== undefined && status >= 400 && status < 500;
  }
  function stopPreviewHeartbeat() {
    clearInterval(context.heartbeatTimer);
    context.heartbeatTimer = undefined;
  }

  return { startPreviewHeartbeat, stopPreviewHeartbeat, hasSessionEnded };
}
