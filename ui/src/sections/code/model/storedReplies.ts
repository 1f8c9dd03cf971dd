/*
 * Converts between a run's end and the message stored for it. codeTaskFinalMessage writes: it
 * folds the snapshot into a reply and puts the text, status and lasting steps into one message.
 * parseCodeReply, codeReplyMeta and readProcessSteps read such messages back, and also accept
 * older ones whose state is written into the text or whose steps exist only as raw events. The
 * format mark in the metadata links both sides, since it tells the reader not to search the text
 * for narration.
 */
import type { ProcessStep } from '../../../../../common/api/chat';
import type { CodeSessionMessage, NewCodeSessionMessage } from '../../../../../common/api/code';
import { type AssistantReplyState, newestSteps, replyProcessSteps } from '../../../../../common/assistantReply';
import { type CodeTaskResult, type CodeTaskSnapshot, unconfirmedStops } from '../../../../../common/codeTask';
import { failedText, foldEvents, mergeCodeTaskSnapshot, stoppedText } from './progress';

type Metadata = CodeSessionMessage['metadata'];

const finalAnswerFormat = 'final_answer_v2';
const maxStoredDetailLength = 4000;
const stalledText = '本次执行失败，请重试';
const transientSteps = ['prepare', 'replying'];
/**
 * Typed as unknown so that includes accepts whatever value was stored.
 */
const toolStatuses: unknown[] = ['running', 'completed', 'failed', 'cancelled'];

/**
 * Captures the number of turns, which parseCodeReply uses when the metadata has none.
 */
const loopLimitMarker = /^【任务未完成：已达最大步数\s+(\d+)\s*轮】\s*/;
const continueHint = /\s*（如需继续，可让我在此基础上接着做。?）\s*$/;
const stallMarker = /^【执行失败：疑似卡住】/;

/**
 * Steps are stored as done whatever state they were in, because the run has ended. The negative
 * slice keeps the last 4000 characters of a detail, its newest part.
 */
export function persistableProcessSteps(reply: AssistantReplyState): ProcessStep[] {
  const lasting = replyProcessSteps(reply).filter(({ id }) => !transientSteps.includes(id));
  return newestSteps(lasting).map(({ detail, ...step }) => ({
    ...step,
    ...(detail && { detail: detail.slice(-maxStoredDetailLength) }),
    status: 'done',
  }));
}

/** The one message that an ended run leaves in its session. */
export function codeTaskFinalMessage(snapshot: CodeTaskSnapshot): NewCodeSessionMessage | undefined {
  // A running snapshot has no final message yet, so callers must handle undefined.
  const { executionId, status, result, error, unanswered, resourceDeviceId } = snapshot;
  if (status === 'running') return undefined;
  const { state } = mergeCodeTaskSnapshot(snapshot);
  const processSteps = persistableProcessSteps(state);
  // The execution id serves as idempotency key, so building the message again for the same run
  // gives the same key.
  const message = (role: 'assistant' | 'system', content: string, metadata: Metadata) => ({
    role,
    content,
    idempotencyKey: executionId,
    metadata: {
      sourceExecutionId: executionId,
      ...metadata,
      ...(processSteps.length > 0 && { processSteps }),
      ...(resourceDeviceId && { resourceDeviceId }),
    },
  });
  // The trim only tests for blank text; the content is stored with its own spacing.
  if (status === 'completed')
    return message('assistant', result?.content.trim() ? result.content : '已完成', {
      executionStatus: result?.status === 'loop_limit' ? 'loop_limit' : 'completed',
      contentFormat: finalAnswerFormat,
      ...(result?.maxTurns && { maxTurns: result.maxTurns }),
    });
  // A stopped reply shows only its partial text.
  const shown = [state.content, unanswered && unconfirmedStops[unanswered]].filter(text => text?.trim()).join('\n\n');
  const partial = shown && { partialContent: shown };
  if (status === 'aborted')
    return message('assistant', error || stoppedText, { executionStatus: 'stopped', replyStatus: 'stopped', ...partial });
  // The raw error stays the message content, marker included, so that parseCodeReply can recognise
  // the stall later. A false value here spreads to nothing.
  const stalled = stallMarker.test(error ?? '') && { failureCode: 'code_task_stalled', errorMessage: stalledText };
  return { ...message('system', error || failedText, { executionStatus: 'failed', ...partial, ...stalled }), status: 'failed' };
}

interface ParsedCodeReply {
  content: string;
  executionStatus: 'completed' | 'loop_limit' | 'failed';
  maxTurns?: number;
}

const positive = (value: unknown) => (typeof value === 'number' && value > 0 ? value : undefined);

/** Reads a stored reply, also one in which an older runner wrote its state into the text. */
export function parseCodeReply({ content, metadata = {} }: { content: string; metadata?: Metadata }): ParsedCodeReply {
  // Checked first, because a stalled run's text is replaced as a whole and needs no further
  // reading.
  if (stallMarker.test(content)) return { content: stalledText, executionStatus: 'failed' };
  // Has to read the marker from the full content, since the next step removes it.
  const limit = loopLimitMarker.exec(content);
  const body = content.replace(loopLimitMarker, '').replace(continueHint, '').trim();
  const text = metadata.contentFormat === finalAnswerFormat ? body : withoutNarration(body);
  if (!limit && metadata.executionStatus !== 'loop_limit') return { content: text, executionStatus: 'completed' };
  // Without a marker, Number(undefined) is NaN, which positive turns into undefined.
  return { content: text, executionStatus: 'loop_limit', maxTurns: positive(metadata.maxTurns) ?? positive(Number(limit?.[1])) };
}

/** Older runners return plain text. */
export function parseCodeRunResult(value: Partial<CodeTaskResult> | string): ParsedCodeReply {
  // A structured result states its own status, so its text is taken as it is, without removing
  // markers or narration.
  if (typeof value !== 'string') {
    const executionStatus = value.status === 'loop_limit' ? 'loop_limit' : 'completed';
    return { content: value.content ?? '', executionStatus, maxTurns: positive(value.maxTurns) };
  }
  const parsed = parseCodeReply({ content: value });
  // For a plain-text result, a stall surfaces as an exception rather than as a reply.
  if (parsed.executionStatus === 'failed') throw new Error(stalledText);
  return parsed;
}

/**
 * Kept without the g flag, because test would otherwise remember its position from one text to the
 * next.
 */
const narrationPatterns = [
  /\bLet me\b/i,
  /\bNow I(?:'ll| will)\b/i,
  /\bI(?:'ll| will)\s+(?:first|start|check|create|inspect|run|write)\b/i,
  /(?:现在|接下来)(?:立即|开始|先|我会)/,
];
// The marker "All n files have been created … Here's a summary:" ends at the first of these.
const summaryMarkers = [/\bHere(?:'s| is)\s+(?:a\s+)?summary:\s*/gi, /(?:以下是|下面是)(?:最终)?(?:结果|总结|完成情况)[:：]\s*/g];

/**
 * Counts different patterns, not hits: "Let me" used three times counts once and leaves the text
 * alone.
 */
function withoutNarration(text: string): string {
  if (narrationPatterns.filter(pattern => pattern.test(text)).length < 2) return text;
  const ends = summaryMarkers.flatMap(marker => [...text.matchAll(marker)].map(found => found.index + found[0].length));
  // Cuts after the last marker found. Without a marker the 0 keeps the whole text, and if nothing
  // follows the marker the original text is returned rather than an empty reply.
  return text.slice(Math.max(0, ...ends)).trim() || text;
}

/**
 * replyStatus takes precedence, and executionStatus is read only where it is missing.
 */
export const isStoppedReply = ({ metadata }: Pick<CodeSessionMessage, 'metadata'>) =>
  ['stopped', 'aborted'].includes(String(metadata.replyStatus ?? metadata.executionStatus));

/** The metadata from which the notice below a reply is made. */
export function codeReplyMeta(message: CodeSessionMessage, parsed: ParsedCodeReply, continued: boolean) {
  // A failed message stays failed even if its metadata says stopped; the parsed status applies
  // when neither holds.
  const replyStatus = message.status === 'failed' ? 'failed' : isStoppedReply(message) ? 'stopped' : parsed.executionStatus;
  // The spreads come after the message's own metadata, so the derived values replace stored ones
  // of the same name.
  return {
    ...message.metadata,
    replyStatus,
    ...(parsed.executionStatus === 'failed' && { failureCode: 'code_task_stalled', errorMessage: parsed.content }),
    ...(parsed.maxTurns && { maxTurns: parsed.maxTurns }),
    continued,
  };
}

export function readProcessSteps({ processSteps, codeTaskEvents, partialContent }: Metadata) {
  const steps = newestSteps(Array.isArray(processSteps) ? processSteps.flatMap(readStep) : []);
  // The raw events are folded only when no usable step was stored, and their text is then the
  // fallback for the partial content.
  const rebuilt = steps.length === 0 && Array.isArray(codeTaskEvents) ? foldEvents(codeTaskEvents) : undefined;
  return {
    steps: rebuilt ? persistableProcessSteps(rebuilt) : steps,
    partialContent: typeof partialContent === 'string' ? partialContent : (rebuilt?.content ?? ''),
  };
}

/**
 * Returns an array so that flatMap can drop unusable entries: null, or steps without either text.
 */
function readStep(stored: Partial<ProcessStep> | null, position: number): ProcessStep[] {
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const [runText, doneText] = [text(stored?.runText), text(stored?.doneText)];
  if (!stored || (!runText && !doneText)) return [];
  // Either text stands in for the other. A missing id is made from the position in the stored
  // list, counting dropped entries: an id-less step after one dropped entry becomes "persisted-2".
  return [
    {
      id: text(stored.id) || `persisted-${position + 1}`,
      kind: stored.kind === 'thinking' ? 'thinking' : 'tool',
      runText: runText || doneText,
      doneText: doneText || runText,
      ...(text(stored.toolCallId) && { toolCallId: stored.toolCallId }),
      ...(toolStatuses.includes(stored.toolStatus) && { toolStatus: stored.toolStatus }),
      ...(text(stored.detail) && { detail: stored.detail?.slice(-maxStoredDetailLength) }),
      status: 'done',
    },
  ];
}
