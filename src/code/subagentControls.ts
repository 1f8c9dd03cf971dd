import { trimmed } from '../../common/looseValues';

interface SubagentControl {
  action: 'pause';
  subagentId: string;
  requestedAt: number;
  instruction: string;
}

/** Queues the user's requests to cancel sub-agents, per chat session, until the engine's tools fetch them. */
export function createSubagentControls() {
  const controls = new Map<string, SubagentControl[]>();
  return {
    requestCancel(request: { sessionId?: unknown; subagentId?: unknown }) {
      const [sessionId, subagentId] = [trimmed(request.sessionId), trimmed(request.subagentId)];
      if (!sessionId || !subagentId) return { queued: false };
      const waiting = controls.get(sessionId) ?? [];
      controls.set(sessionId, waiting);
      if (!waiting.some(control => control.subagentId === subagentId))
        waiting.push({
          action: 'pause',
          subagentId,
          requestedAt: Date.now(),
          instruction: `用户已手动暂停 subagent ${subagentId}。请立即调用 kill_command_or_subagent 停止该子任务，不再等待它，然后继续主任务。`,
        });
      return { queued: true };
    },
    consume(sessionId: unknown): SubagentControl[] {
      const waiting = controls.get(trimmed(sessionId)) ?? [];
      controls.delete(trimmed(sessionId));
      return waiting;
    },
    clearSession: (sessionId: string) => void controls.delete(sessionId),
    clear: () => controls.clear(),
  };
}
