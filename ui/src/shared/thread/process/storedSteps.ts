/*
 * Rebuilds the process steps of a stored message and words the line shown for each step. The forms
 * are tried in a fixed order: stored steps, an event snapshot, content segments, and last the
 * separate reasoning or summary fields together with tool lists. Metadata is untyped, so entries
 * are checked before use and unusable ones are skipped. The title function also serves steps that
 * are still running.
 */
import type { AssistantStreamSnapshot, ProcessStep } from '../../../../../common/api/chat';
import {
  maxDetailLength,
  newestSteps,
  reasoningStep,
  replayStreamSnapshot,
  replyProcessSteps,
  toolLabel,
  toolStep,
  withoutRunningPrefix,
} from '../../../../../common/assistantReply';
import { isRecord } from '../../../../../common/looseValues';

type Fields = Record<string, unknown>;

/**
 * Blank strings are passed over, but the chosen one is returned untrimmed.
 */
const firstText = (...values: unknown[]) => values.find((value): value is string => typeof value === 'string' && value.trim() !== '');

const legacyPhases = [
  ['legacy-config', '加载助手配置'],
  ['legacy-context', '读取会话上下文'],
  ['legacy-tools', '准备可用工具'],
  ['legacy-thinking', '思考'],
];

/** The steps of a stored message, from whichever of its four forms the metadata has. */
export function processStepsFromMessage(metadata: Fields | undefined): ProcessStep[] {
  if (!metadata) return [];
  // An array here settles the matter even when it is empty; the older forms are then not
  // consulted.
  if (Array.isArray(metadata.processSteps)) return newestSteps(metadata.processSteps.filter(isStep)).map(toFinishedStep);
  const snapshot = metadata.processSnapshot as AssistantStreamSnapshot | undefined;
  if (Array.isArray(snapshot?.events)) return replyProcessSteps(replayStreamSnapshot(snapshot));
  const fromSegments = stepsFromContentSegments(metadata.contentSegments);
  // Segments that yield no step, such as plain text alone, fall through to the oldest form.
  return fromSegments.length > 0 ? fromSegments : newestSteps([...openingSteps(metadata), ...listedToolSteps(metadata)]);
}

function stepsFromContentSegments(segments: unknown): ProcessStep[] {
  if (!Array.isArray(segments)) return [];
  // The position counts skipped segments as well: a reasoning segment, a stray number and a tool
  // call without ids give "reasoning-0" and "tool-2".
  const steps = segments.flatMap((segment, position) => {
    if (!isRecord(segment)) return [];
    const type = String(segment.type).toLowerCase();
    if (type === 'reasoning') {
      const text = firstText(segment.content, segment.text);
      // Long reasoning keeps its end, and a segment without text gives no step.
      return text ? [reasoningStep(String(segment.id || `reasoning-${position}`), text.slice(-maxDetailLength), 'done')] : [];
    }
    if (type !== 'tool_call') return [];
    const name = firstText(segment.tool, segment.name)?.trim();
    const label = name ? (toolLabel(name) ?? `调用 ${name}`) : '调用工具';
    return [toolStep(String(segment.toolCallId || segment.tool_call_id || segment.id || `tool-${position}`), label, 'done')];
  });
  return newestSteps(steps);
}

const toolResultLabels = { completed: '已完成', failed: '失败', cancelled: '已取消' };
/**
 * These titles say little, so the running text is preferred when it has more to tell.
 */
const genericThoughts = new Set(['思考', '思考中', '处理', '完成']);

/** The line shown for a step; `active` is the step that is running now. */
export function processStepTitle(step: ProcessStep, active: boolean): string {
  // Markup is removed from tool titles only: "<b>a</b>" becomes "a" there but stays in a thought.
  const clean = (text = '') => (step.kind === 'tool' ? text.replace(/<[^>]*>|\*\*|`/g, '') : text).trim();
  const [runText, doneText] = [clean(step.runText), clean(step.doneText)];
  // A tool that has ended shows its outcome even if the caller still treats the step as active.
  if (step.toolStatus && step.toolStatus !== 'running') return `${doneText || runText} · ${toolResultLabels[step.toolStatus]}`;
  if (active) return runText || doneText;
  // For a thought with the running text "正在检索中…" and the generic title "完成", prefix, ellipsis and
  // the final "中" go, leaving "检索".
  const derived = withoutRunningPrefix(runText).replace(/(…|\.{3})$/, '');
  if (step.kind === 'thinking' && genericThoughts.has(doneText)) return derived.replace(/中$/, '') || doneText;
  return doneText || derived || '处理请求';
}

/**
 * Only the id and a title are checked. The other fields can still have any type, which is why the
 * detail is tested again when the step is finished.
 */
function isStep(value: unknown): value is ProcessStep {
  return isRecord(value) && typeof value.id === 'string' && firstText(value.runText, value.doneText) !== undefined;
}

/** A detail that only repeats the line is not expandable. */
function toFinishedStep({ detail, detailMode, ...step }: ProcessStep): ProcessStep {
  const text = typeof detail === 'string' ? detail.trim() : '';
  // With the title "查", the detail "正在查" is a repetition even if the running text is worded
  // differently.
  const repeatsLine = text === step.runText?.trim() || text === `正在${step.doneText?.trim()}`;
  return { ...step, status: 'done', ...(text && !repeatsLine && { detail, detailMode }) };
}

/**
 * Reasoning wins over a summary, and the fixed phases appear only when both are missing.
 */
function openingSteps(metadata: Fields): ProcessStep[] {
  const reasoning = firstText(metadata.reasoning, metadata.reasoningContent, metadata.reasoning_content);
  if (reasoning) return [reasoningStep('reasoning-history', reasoning.slice(-4000), 'done')];
  const summary = firstText(metadata.processSummary)?.trim();
  if (summary) {
    const doneText = withoutRunningPrefix(summary) || '处理请求';
    return [
      { id: 'process-summary-history', kind: 'thinking', runText: summary, doneText, detail: summary, detailMode: 'line', status: 'done' },
    ];
  }
  if (metadata.execution !== 'native_agent_loop_stream') return [];
  // The kind is set after the spread, so it replaces the one from toolStep.
  return legacyPhases.map(([id, text]) => ({ ...toolStep(id, text, 'done'), kind: 'thinking' }));
}

function listedToolSteps(metadata: Fields): ProcessStep[] {
  // The first array found is used even if it is empty; the lists are not merged, as they may name
  // the same calls.
  const listed: unknown[] = [metadata.todoToolEvents, metadata.toolEvents, metadata.toolCalls].find(Array.isArray) ?? [];
  return listed.flatMap((entry, position) => {
    if (!isRecord(entry)) return [];
    const name = firstText(entry.name, entry.tool) ?? '';
    // A label stored with the entry comes before the known label for the tool, then the bare name,
    // then the generic wording.
    return [toolStep(String(entry.id || `tool-${position}`), firstText(entry.label, toolLabel(name), name) ?? '调用工具', 'done')];
  });
}
