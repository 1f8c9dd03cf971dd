/*
 * Folds the progress events of a coding task, one at a time and in order, into the state of a
 * reply. Text collects in the content as a possible answer; when a tool call or a thought follows,
 * that text moves into the process steps and the content starts empty again. What is left in the
 * content at the end is therefore the answer. Each fold returns a state and leaves the one it was
 * given unchanged, so it can be used in a reduce.
 */
import type { ProcessStep } from '../../../../../common/api/chat';
import {
  type AssistantReplyState,
  closeOpenSteps,
  runningThought,
  setThinkingLine,
  toolLabel,
  toolStep,
  upsertProcessStep,
} from '../../../../../common/assistantReply';

type ProgressEvent = Record<string, unknown>;

/**
 * These events return the very same state object, so they do not even set the status to running.
 */
const silentKinds = new Set([
  'engine_event',
  'subagent',
  'interaction',
  'interaction_resolved',
  'release_submitted',
  'execution_turns',
  'available_commands',
]);
/**
 * Progress lines keep their beginning, while the answer below keeps its end when it grows beyond
 * its limit.
 */
const maxMessageLength = 2000;
const maxContentLength = 120_000;
const firstThought = '正在分析需求与应用';
const nextThought = '正在思考下一步';
/**
 * A status missing here leaves a known call as it was and counts as running for a new one.
 */
const toolStatuses: Record<string, ProcessStep['toolStatus']> = {
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
  canceled: 'cancelled',
  completed: 'completed',
};

/**
 * The first non-empty string wins, and whitespace counts as text, so pieces of a streamed answer
 * keep their spaces.
 */
const textOf = (...values: unknown[]) => values.find((value): value is string => typeof value === 'string' && value !== '') ?? '';
const withoutResult = (steps: ProcessStep[]) => steps.filter(step => step.id !== 'result');

/** The reply of an AI-programming task after one more progress event. */
export function foldCodeTaskProgress(state: AssistantReplyState, event: ProgressEvent): AssistantReplyState {
  // The stream field takes precedence over the type.
  const kind = textOf(event.stream, event.type) || 'progress';
  if (silentKinds.has(kind)) return state;
  const running = { ...state, status: 'running' as const };
  const text = textOf(event.message, event.text);
  const withLine = (id: string, label: string, detail: string) => ({
    ...running,
    processSteps: upsertProcessStep(state.processSteps, { ...toolStep(id, label, 'running'), detail: detail.slice(0, maxMessageLength) }),
  });
  switch (kind) {
    // The answer is not cut like a progress line: a snapshot joins all its pieces into one event.
    case 'text':
      return { ...running, content: (state.content + text).slice(-maxContentLength) };
    case 'tool_call':
    case 'tool_call_update':
      return foldToolCall(state, event, kind === 'tool_call_update');
    case 'response_end':
      return foldResponseEnd(running, textOf(event.stopReason));
    case 'thought':
      return foldThought(running, text);
    case 'stdout':
    case 'stderr':
      return withLine('implementation', '修改和验证应用', text);
    default:
      return withLine(`progress-${kind}`, '执行开发任务', text || textOf(event.name));
  }
}

function foldToolCall(state: AssistantReplyState, event: ProgressEvent, isUpdate: boolean): AssistantReplyState {
  const callId = textOf(event.toolCallId, event.tool_call_id).trim();
  const name = textOf(event.name, event.toolName).trim();
  const label = toolLabel(name) ?? (name ? `调用 ${name}` : '调用工具');
  // A call with id 1 becomes "tool-call:1"; without an id, read_file becomes "tool:read_file", so
  // repeated calls of that tool share one id.
  const id = callId ? `tool-call:${callId}` : `tool:${name.toLowerCase() || label}`;
  const known = state.processSteps.find(step => step.id === id);
  // An update for an unknown call without a name has nothing to show as a title.
  if (isUpdate && !known && !name) return state;

  const toolStatus = toolStatuses[textOf(event.status).toLowerCase()] ?? known?.toolStatus ?? 'running';
  // An update often carries no name. The titles of the known step are then spread over the generic
  // ones, so the line keeps its wording.
  const step: ProcessStep = {
    ...toolStep(id, label, toolStatus === 'running' ? 'running' : 'done'),
    ...(known && !name && { runText: known.runText, doneText: known.doneText }),
    ...(callId && { toolCallId: callId }),
    toolStatus,
  };
  // A repeated start of a call with a known id counts as an update too; otherwise it would clear
  // the content and replace the detail.
  if (isUpdate || (known && callId)) return { ...state, processSteps: upsertProcessStep(state.processSteps, step) };
  // Calls with an id may run side by side, so only their own updates end them.
  const earlier = withoutResult(state.processSteps).map((other): ProcessStep => (other.toolCallId ? other : { ...other, status: 'done' }));
  return {
    ...state,
    status: 'running',
    content: '',
    processSteps: upsertProcessStep(earlier, { ...step, detail: state.content }, 'stream'),
  };
}

/**
 * A stop for tool use means the text so far was not the answer, so it moves into the steps. A
 * normal end keeps the content and adds the result step; other reasons add nothing.
 */
function foldResponseEnd(state: AssistantReplyState, stopReason: string): AssistantReplyState {
  if (stopReason === 'tool_use' || stopReason === 'pause_turn') {
    const prepared = moveContentIntoProcess(state);
    return { ...prepared, processSteps: closeOpenSteps(prepared.processSteps) };
  }
  if (stopReason !== 'end_turn') return state;
  return { ...state, processSteps: upsertProcessStep(closeOpenSteps(state.processSteps), toolStep('result', '整理开发结果', 'done')) };
}

function foldThought(state: AssistantReplyState, thought: string): AssistantReplyState {
  // The remark is moved before the open steps are closed, so it can still join the running
  // thought, and the new thought comes after it. The check below reads the original state because
  // the prepared one has its content emptied.
  const prepared = state.content ? moveContentIntoProcess({ ...state, processSteps: withoutResult(state.processSteps) }) : state;
  const steps = state.content ? closeOpenSteps(prepared.processSteps) : prepared.processSteps;
  return { ...prepared, processSteps: addThought(steps, thought) };
}

function addThought(steps: ProcessStep[], thought: string): ProcessStep[] {
  // A running thought keeps its title while text is added; when none is running, the next one gets
  // the follow-up title.
  if (steps.some(step => step.kind === 'thinking')) return setThinkingLine(steps, runningThought(steps)?.runText ?? nextThought, thought);
  return setThinkingLine(steps, firstThought, thought).map(step => (step.id === 'reasoning' ? { ...step, id: 'analysis' } : step));
}

/** Text followed by more work was an interim remark, not the answer; it becomes the detail of a thinking step. */
function moveContentIntoProcess(state: AssistantReplyState): AssistantReplyState {
  const remark = state.content.trim();
  if (!remark) return { ...state, content: '' };
  // The line break separates the remark from thoughts already in the same step; a step without
  // detail would otherwise start with an empty line.
  const separator = runningThought(state.processSteps)?.detail ? '\n' : '';
  return { ...state, content: '', processSteps: addThought(state.processSteps, separator + remark) };
}
