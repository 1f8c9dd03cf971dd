/*
 * Checks how a stream of assistant events becomes the state of a reply: its steps, text, status
 * and error. Most cases replay a list of events and compare the steps in a short text form. The
 * others cover rebuilding a state from its own events, the limit on steps, the joining of details
 * and the reading of status words.
 */
import { expect, test } from 'vitest';
import type { AssistantStreamEvent, ProcessStep } from '../api/chat';
import { normalizeReplyStatus, replayStreamSnapshot, replyProcessSteps, replyToSnapshotEvents, toolStep, upsertProcessStep } from '.';

const thinking = (message: string) => ({ type: 'thinking', message }) as const;
const reasoning = (text: string) => ({ type: 'reasoning', text }) as const;
const delta = (text: string) => ({ type: 'delta', text }) as const;
const tool = (id: string) => ({ type: 'tool_start', id, label: '查询' }) as const;
const replay = (events: AssistantStreamEvent[]) => replayStreamSnapshot({ events });
/**
 * Writes a step as id, status and detail, leaving out an empty detail, so that expected lists stay
 * readable.
 */
const outline = (steps: ProcessStep[]) => steps.map(({ id, status, detail }) => [id, status, detail].filter(Boolean).join(' '));

// Each row holds a title, the events, the complete list of expected steps and the state fields to
// compare.
test.each<[string, AssistantStreamEvent[], string[], object]>([
  ['a repeated line is one step', [thinking('正在想'), thinking('正在想')], ['thinking running'], {}],
  [
    'the same line after a tool is a new step',
    [thinking('甲'), tool('t'), thinking('甲')],
    ['thinking done', 't done', 'thinking-2 running'],
    {},
  ],
  ['text before a tool is not the answer', [delta('先查'), tool('t'), delta('答案')], ['t done'], { content: '答案' }],
  [
    'reasoning is joined until a tool starts',
    [reasoning('一'), reasoning('二'), tool('t'), reasoning('三')],
    ['reasoning done 一二', 't done', 'reasoning-2 running 三'],
    {},
  ],
  ['a restarted tool moves to the end', [tool('a'), tool('b'), tool('a')], ['b done', 'a running'], {}],
  ['an end without text keeps the text', [delta('答'), { type: 'done' }], [], { status: 'done', content: '答' }],
  ['an end with text replaces it', [delta('答'), { type: 'done', text: '全文' }], [], { content: '全文' }],
  ['a stop leaves steps open', [tool('t'), { type: 'aborted' }], ['t running'], { status: 'aborted' }],
  [
    'a timeout keeps the text',
    [delta('半'), { type: 'timeout', message: '超时' }],
    [],
    { status: 'error', content: '半', errorMessage: '超时' },
  ],
])('%s', (_behaviour, events, steps, fields) => {
  const state = replay(events);
  expect(outline(state.processSteps)).toEqual(steps);
  // Compares only the fields named in the row; the steps above must match completely.
  expect(state).toMatchObject(fields);
});

test('a state can be rebuilt from its own events, and shown without steps', () => {
  const state = replay([thinking('想'), tool('a'), { type: 'tool_done', id: 'a' }, tool('b'), reasoning('因为'), delta('所以')]);
  // The steps are left out of the comparison, which covers only the remaining fields of the
  // rebuilt state.
  const { processSteps: _steps, ...kept } = state;
  expect(replay(replyToSnapshotEvents(state))).toMatchObject(kept);
  // With an empty step list the steps are derived from the rest of the state: tools first, then
  // the reasoning, which is done although it was the last running thought.
  expect(outline(replyProcessSteps({ ...state, processSteps: [] }))).toEqual(['a done', 'b running', 'reasoning done 因为']);
});

test('only the newest 200 steps are kept, each with a unique id', () => {
  // Of 205 different lines the first five are dropped, so the oldest one left is number 5. Since
  // the count then stays at 200, ids based on it alone would repeat.
  const steps = replay(Array.from({ length: 205 }, (_, index) => thinking(`第 ${index} 步`))).processSteps;
  expect([new Set(steps.map(({ id }) => id)).size, steps[0].runText]).toEqual([200, '第 5 步']);
  // Adding one more step by upsert obeys the same limit and pushes out number 5.
  expect(upsertProcessStep(steps, toolStep('new', '查询', 'done'))[0].runText).toBe('第 6 步');
});

test('streamed detail begins a new line after line details', () => {
  const lines = ['一', '二'].reduce<ProcessStep[]>(
    (steps, detail) => upsertProcessStep(steps, { ...toolStep('t', '查', 'done'), detail }),
    [],
  );
  // The first two details were added in line mode. The switch to streaming has to insert the line
  // break itself, because streamed text is otherwise appended directly.
  expect(upsertProcessStep(lines, { ...lines[0], detail: '三' }, 'stream')[0].detail).toBe('一\n二\n三');
});

test('status words are read in any letter case', () => {
  // Covers upper case, a hyphen in place of the underscore, and an unknown word, which reads as
  // idle.
  expect(['COMPLETED', 'loop-limit', 'Pending', 'other'].map(word => normalizeReplyStatus(word))).toEqual([
    'done',
    'loop_limit',
    'running',
    'idle',
  ]);
  // With the second argument set, even a completed status reads as aborted.
  expect(normalizeReplyStatus('completed', true)).toBe('aborted');
});
