import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { UserWait } from '../engine';
import { reply } from '../loopbackService';

interface PendingInteraction {
  response: ServerResponse;
  timer: NodeJS.Timeout;
  sessionId: string;
  executionId: string;
}

const defaultWaitMs = 600_000;
const text = (value: unknown) => String(value ?? '');

/** The answer that leaves the decision to the model. */
const autonomousAnswer = {
  decision: 'delegate',
  reason: 'timeout',
  instruction: '请根据当前上下文自行判断并继续执行，不再等待用户选择。',
};

/** Holds the responses to the model's plans and questions until the user answers or the wait times out. */
export function createPendingInteractions(notify: (notice: Record<string, unknown>) => void) {
  const pending = new Map<string, PendingInteraction>();
  const waitListeners = new Set<(executionId: string) => void>();
  const reportWait = ({ executionId }: PendingInteraction) => {
    for (const listener of waitListeners) listener(executionId);
  };

  /** Removes a pending request from the list; the caller must respond to it. */
  function take(requestId: string) {
    const held = pending.get(requestId);
    if (!held) return undefined;
    clearTimeout(held.timer);
    pending.delete(requestId);
    reportWait(held);
    return held;
  }

  function hold(response: ServerResponse, body: Record<string, unknown>) {
    const requestId = text(body.requestId) || randomUUID();
    const request = { ...body, requestId };
    const configuredMs = Number(process.env.QIWU_CODE_INTERACTION_TIMEOUT_MS || Number.NaN);
    const waitMs = Number.isFinite(configuredMs) && configuredMs >= 20 ? configuredMs : defaultWaitMs;
    const timer = setTimeout(() => {
      take(requestId);
      reply(response, 200, { answer: autonomousAnswer });
      notify({ ...request, lifecycle: 'resolved', resolution: 'timeout' });
    }, waitMs).unref();
    const held = { response, timer, sessionId: text(body.sessionId), executionId: text(body.executionId) };
    pending.set(requestId, held);
    reportWait(held);
    response.on('close', () => {
      if (pending.get(requestId) === held) take(requestId);
    });
    notify(request);
  }

  return {
    hold,
    /** The waits of one task for its user. */
    waitOf: (executionId: string): UserWait => ({
      isWaiting: () => [...pending.values()].some(held => held.executionId === executionId),
      onChange(listener) {
        const onWait = (id: string) => void (id === executionId && listener());
        waitListeners.add(onWait);
        return () => void waitListeners.delete(onWait);
      },
    }),
    /** Answers a pending plan or question; returns undefined if it is no longer pending. */
    resolve({ requestId: id, answer: given }: { requestId?: unknown; answer?: unknown }) {
      const requestId = text(id);
      const held = take(requestId);
      if (!held) return undefined;
      reply(held.response, 200, { answer: given });
      return { requestId, sessionId: held.sessionId, executionId: held.executionId };
    },
    cancelSession(sessionId: string) {
      for (const [requestId, held] of [...pending])
        if (held.sessionId === sessionId) reply(take(requestId)!.response, 409, { error: '会话已停止' });
    },
    cancelAll() {
      for (const requestId of [...pending.keys()]) reply(take(requestId)!.response, 503, { error: '客户端已关闭' });
    },
  };
}
