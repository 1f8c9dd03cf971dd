/*
 * Covers the pure functions behind the process display: reading steps from stored metadata,
 * folding the events of a coding task and choosing the status notice. Steps are compared as the
 * lines a reader would see, so titles and details are checked together.
 */
import { expect, test } from 'vitest';
import { freshReply } from '../../../../../common/assistantReply';
import { foldCodeTaskProgress } from './codeProgress';
import { replyStatusNotice } from './statusNotice';
import { processStepsFromMessage, processStepTitle } from './storedSteps';

/**
 * Joins title and detail into one string; a step without detail gives the title alone.
 */
const lines = (steps: ReturnType<typeof processStepsFromMessage>) =>
  steps.map(step => [processStepTitle(step, step.status === 'running'), step.detail].filter(Boolean).join('：'));

// The first case also checks that a null entry is dropped, that a step stored as running comes
// back finished, and that a detail equal to its running text disappears.
test.each([
  [
    'steps',
    { processSteps: [null, { id: 'a', kind: 'tool', runText: '正在查', doneText: '查', detail: '正在查', status: 'running' }] },
    ['查'],
  ],
  ['a snapshot', { processSnapshot: { events: [{ type: 'reasoning', text: '想' }, { type: 'done' }] } }, ['分析问题：想']],
  [
    'segments',
    { contentSegments: [{ type: 'Reasoning', text: '想' }, 7, { type: 'tool_call', tool: 'x' }, { type: 'text' }] },
    ['分析问题：想', '调用 x'],
  ],
  ['tool lists', { processSummary: '正在汇总', toolEvents: [{ name: 'read_file' }, {}] }, ['汇总：正在汇总', '读取文件', '调用工具']],
  ['nothing but its kind', { execution: 'native_agent_loop_stream' }, ['加载助手配置', '读取会话上下文', '准备可用工具', '思考']],
])('a message stored with %s', (_form, metadata, expected) => expect(lines(processStepsFromMessage(metadata))).toEqual(expected));

test('the progress of a coding task becomes steps, and only its last text the answer', () => {
  // These 3000 characters exceed the 2000 allowed for a progress line, so the final comparison
  // fails if the answer is cut like one.
  const answer = '完成'.repeat(1500);
  // The remark before the tool call must end up as the detail of that call. The update with an
  // unknown id must add no step, and "Canceled" must be understood despite its case and spelling.
  const state = [
    { stream: 'thought', text: '先看' },
    { stream: 'thought', text: '代码' },
    { stream: 'text', text: '我来读一下' },
    { stream: 'tool_call', toolCallId: '1', name: 'read_file' },
    { stream: 'tool_call_update', toolCallId: 'unknown', status: 'completed' },
    { stream: 'tool_call_update', toolCallId: '1', status: 'Canceled' },
    { stream: 'subagent' },
    { stream: 'thought', text: '再想' },
    { stream: 'text', text: answer },
    { stream: 'response_end', stopReason: 'end_turn' },
  ].reduce(foldCodeTaskProgress, freshReply());
  expect(lines(state.processSteps)).toEqual([
    '分析需求与应用：先看代码',
    '读取文件 · 已取消：我来读一下',
    '思考下一步：再想',
    '整理开发结果',
  ]);
  expect(state.content).toBe(answer);
});

// Only the listed fields are compared. A limit of 0 must give the question without a number, and
// recovering must win over a failed status.
test.each([
  [
    { replyStatus: 'loop_limit', maxTurns: 40 },
    { detail: '已达最大步数（40 步），任务尚未完成，是否继续？', actionable: true },
  ],
  [{ replyStatus: 'loop_limit', maxTurns: 0 }, { detail: '本次任务执行较久，是否继续？' }],
  [
    { replyStatus: 'loop_limit', continued: true },
    { kind: 'continued', actionable: false },
  ],
  [
    { executionStatus: 'failed', failureCode: 'code_task_stalled' },
    { title: '本次执行失败，请重试', detail: '' },
  ],
  [{ replyStatus: 'failed', connectionState: 'recovering' }, { kind: 'recovering' }],
])('the notice of %o', (metadata, notice) => expect(replyStatusNotice(metadata, { isLatest: true })).toMatchObject(notice));
