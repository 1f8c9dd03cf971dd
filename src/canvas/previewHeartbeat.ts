import { rethrowConnectionError } from '../code';
import type { Canvas } from './canvas';
import { reasonOf } from './startupError';

const heartbeatMs = 5 * 60_000;
const heartbeatLimitMs = 15_000;

/** Keeps a canvas's development session alive at the server. */
export function createPreviewHeartbeat({ context, deps: { httpBase }, appendLog }: Canvas) {
  function startPreviewHeartbeat(token: string, generation = context.startupGeneration) {
    stopPreviewHeartbeat();
    if (!token) return;
    const beat = () => void sendPreviewHeartbeat(token, generation);
    beat();
    context.heartbeatTimer = setInterval(beat, heartbeatMs).unref();
  }
  async function sendPreviewHeartbeat(token: string, generation = context.startupGeneration) {
    if (!token || generation !== context.startupGeneration || token !== context.token) return;
    try {
      const { ok, status } = await fetch(`${httpBase()}/api/code-runtime/development/heartbeat`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}` },
        signal: AbortSignal.timeout(heartbeatLimitMs),
      }).catch(rethrowConnectionError);
      if (!ok) throw new Error(`开发会话续期失败（${status}）`);
    } catch (error) {
      const message = '预览开发会话暂时无法续期；平台会继续重试，不影响当前页面使用';
      appendLog({ level: 'warning', source: 'app', message, detail: reasonOf(error) });
    }
  }
  function stopPreviewHeartbeat() {
    clearInterval(context.heartbeatTimer);
    context.heartbeatTimer = undefined;
  }

  return { startPreviewHeartbeat, stopPreviewHeartbeat };
}
