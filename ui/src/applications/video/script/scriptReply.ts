/*
 * Folds the events of a streamed answer, one after the other, into the state that is shown while
 * it arrives. The fold changes nothing in place: it returns a new reply, or the same object when
 * an event has nothing to add, so it fits both a reducer and a state setter.
 */
import type { VideoConversationEvent } from '../../../../../common/api/creation';

/** A reply of the assistant while it arrives. */
export interface ArrivingReply {
  content: string;
  statusText: string;
  reasoning: string;
  reasoningRunning: boolean;
  reasoningSummary: string;
  reasoningCollapsed: boolean;
}

const thinking = (status: string) => ({ statusText: status, reasoningSummary: status, reasoningRunning: true, reasoningCollapsed: false });

export const emptyReply: ArrivingReply = { content: '', reasoning: '', ...thinking('正在思考') };
/** A reply that arrives as a whole. */
export const awaitedReply: ArrivingReply = { ...emptyReply, statusText: '正在整理脚本…', reasoningRunning: false };

export function withEvent(reply: ArrivingReply, { type, message, text }: VideoConversationEvent): ArrivingReply {
  const statusOr = (otherwise: string) => (typeof message === 'string' ? message : otherwise);
  // Text and reasoning gathered so far are kept; only the status changes, and the reasoning is
  // unfolded again.
  if (type === 'stage' || type === 'thinking') return { ...reply, ...thinking(statusOr('正在思考')) };
  // Starting from the empty reply drops the earlier draft, so the deltas that follow don't get
  // appended to it.
  if (type === 'replace_start') return { ...emptyReply, ...thinking(statusOr('正在优化视频方案')) };
  if (typeof text !== 'string') return reply;
  if (type === 'reasoning') return { ...reply, reasoning: reply.reasoning + text, reasoningRunning: true, reasoningSummary: '思考中' };
  if (type !== 'delta') return reply;
  // Once the answer itself arrives, its reasoning is discarded and folded away.
  return {
    ...reply,
    content: reply.content + text,
    reasoning: '',
    reasoningRunning: false,
    reasoningSummary: '思考完成',
    reasoningCollapsed: true,
  };
}
