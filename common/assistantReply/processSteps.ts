// The execution process of a reply as a list of steps. Every function returns a new list.

import type { ProcessStep } from '../api/chat';

const maxSteps = 200;
/** A longer detail is truncated at the beginning. */
export const maxDetailLength = 24_000;

export const newestSteps = (steps: ProcessStep[]) => (steps.length > maxSteps ? steps.slice(-maxSteps) : steps);
export const withoutRunningPrefix = (text: string) => text.replace(/^正在/, '');

export const toolStep = (id: string, label: string, status: ProcessStep['status']): ProcessStep => ({
  id,
  kind: 'tool',
  runText: `正在${label}`,
  doneText: label,
  status,
});

export const reasoningStep = (id: string, detail: string, status: ProcessStep['status']): ProcessStep => ({
  id,
  kind: 'thinking',
  runText: '正在分析问题',
  doneText: '分析问题',
  detail,
  detailMode: 'stream',
  status,
});

export function closeOpenSteps(steps: ProcessStep[]): ProcessStep[] {
  if (!steps.some(step => step.status === 'running')) return steps;
  return steps.map(step => (step.status === 'running' ? { ...step, status: 'done' } : step));
}

export const appendStep = (steps: ProcessStep[], step: ProcessStep) => newestSteps([...closeOpenSteps(steps), step]);

/** Adds a progress line; the same line twice in a row is one step. */
export function addThinkingStep(steps: ProcessStep[], text: string): ProcessStep[] {
  const runText = text.trim();
  const last = runningThought(steps);
  if (!runText || (last && !last.detail && last.runText === runText)) return steps;
  const id = nextId(steps, 'thinking', steps.filter(step => isNumbered(step, 'thinking')).length);
  return appendStep(steps, { id, kind: 'thinking', ...thoughtTexts(runText), status: 'running' });
}

export function addReasoningChunk(steps: ProcessStep[], text: string): ProcessStep[] {
  if (!text) return steps;
  const last = runningThought(steps);
  if (last && isNumbered(last, 'reasoning'))
    return steps.with(-1, { ...last, detail: addDetail(last.detail, text, 'stream'), detailMode: 'stream' });
  const id = nextId(steps, 'reasoning', steps.filter(step => isNumbered(step, 'reasoning')).length);
  return appendStep(steps, reasoningStep(id, text, 'running'));
}

/** Renames the running thought and adds to its detail, or begins a new one. */
export function setThinkingLine(steps: ProcessStep[], runText: string, detail = ''): ProcessStep[] {
  const last = runningThought(steps);
  if (last) {
    const added = detail ? { detail: addDetail(last.detail, detail, 'stream'), detailMode: 'stream' as const } : {};
    return steps.with(-1, { ...last, ...thoughtTexts(runText), ...added });
  }
  const id = nextId(steps, 'reasoning', steps.filter(step => step.kind === 'thinking').length);
  return appendStep(steps, { id, kind: 'thinking', ...thoughtTexts(runText), detail, detailMode: 'stream', status: 'running' });
}

/** Adds a step, or merges it into the one with the same id, joining their details. Other steps are not closed. */
export function upsertProcessStep(steps: ProcessStep[], step: ProcessStep, mode: 'stream' | 'line' = 'line'): ProcessStep[] {
  const index = steps.findIndex(known => known.id === step.id);
  if (index < 0)
    return newestSteps([...steps, step.detail ? { ...step, detail: addDetail('', step.detail, mode), detailMode: mode } : step]);
  const known = steps[index];
  const separator = mode === 'stream' && known.detailMode === 'line' && known.detail && step.detail ? '\n' : '';
  const detail = addDetail((known.detail ?? '') + separator, step.detail ?? '', mode);
  return steps.with(index, { ...known, ...step, detail, detailMode: mode });
}

/** The last step, if it is a thought that still runs. */
export function runningThought(steps: ProcessStep[]): ProcessStep | undefined {
  const last = steps.at(-1);
  return last?.kind === 'thinking' && last.status === 'running' ? last : undefined;
}

const thoughtTexts = (runText: string) => ({ runText, doneText: withoutRunningPrefix(runText) || '思考' });
const isNumbered = (step: ProcessStep, name: string) => step.id === name || step.id.startsWith(`${name}-`);

function nextId(steps: ProcessStep[], name: string, count: number): string {
  const id = count === 0 ? name : `${name}-${count + 1}`;
  // After old steps have been dropped, the count alone could produce an id that is still in use.
  return steps.some(step => step.id === id) ? nextId(steps, name, count + 1) : id;
}

function addDetail(known = '', added: string, mode: 'stream' | 'line'): string {
  const joined = mode === 'stream' ? known + added : [known, added.trimEnd()].filter(Boolean).join('\n');
  return joined.slice(-maxDetailLength);
}
