/*
 * Puts plans and questions before the user and brings the answer back to the model. Both go
 * through one function, which sends them over the bridge with a kind and then waits, so the
 * model's call stays open until the user replies or the time is up. Questions are first brought
 * into a uniform shape, since models write them in different ways. A third tool reads whether the
 * user wants background tasks paused, without waiting for anyone.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { isRecord, listOf, trimmed } from '../../../common/looseValues';
import { codeTool, lenient, text } from './codeTool';
import type { Connections } from './connections';

/**
 * Half an hour, because a person has to read and decide; this is far longer than the limits for
 * machine requests.
 */
const waitMs = 30 * 60_000;
const defaultTitle = '实施计划';
/**
 * Refuses text made of spaces alone, but leaves the spaces around other text as they are.
 */
const shownText = z.string().refine(given => given.trim() !== '');
// Loose, because the page may know more of a question than the model is told.
const question = z.looseObject({
  id: z.string().describe('问题的标识，回答中以 questionId 返回'),
  question: shownText,
  options: z.array(z.looseObject({ label: shownText, description: z.string().optional() })).optional(),
  type: z.enum(['single', 'multiple']).optional().describe('multiple 表示可以选择多个选项'),
  required: z.boolean().optional().describe('false 表示用户可以跳过'),
});

/** A model may write a question, or an option, as plain text. What has no text can't be shown. */
function readQuestions(given: unknown): z.infer<typeof question>[] {
  const named = (key: string) => (entry: unknown) => (isRecord(entry) ? entry : { [key]: entry });
  const hasText = (key: string) => (entry: Record<string, unknown>) => trimmed(entry[key]) !== '';
  // Plain text becomes an object first, so that both forms can be filtered alike. Numbering
  // follows the filter and leaves no gaps: from ["", "Which colour?"] one question remains, with
  // the id question-1. Its options ["Red", "", { label: " Blue " }] would become Red and Blue.
  // Other fields of an entry are kept for the page.
  return listOf(given)
    .map(named('question'))
    .filter(hasText('question'))
    .map((entry, at) => ({
      ...entry,
      id: trimmed(entry.id) || `question-${at + 1}`,
      question: trimmed(entry.question),
      options: listOf(entry.options)
        .map(named('label'))
        .filter(hasText('label'))
        .map(option => ({ ...option, label: trimmed(option.label) })),
    }));
}

/** Shows something to the user and waits for the answer. */
async function ask({ settings, askBridge }: Connections, fields: object) {
  // Without a bridge there is nowhere to show anything, so this fails at once instead of waiting.
  if (!settings.bridgeUrl) throw new Error('当前客户端不支持交互式 Plan/QA');
  const { sessionId, executionId } = settings;
  const { answer } = await askBridge('/interaction', {
    body: { requestId: randomUUID(), sessionId, executionId, ...fields },
    limitMs: waitMs,
    failure: '用户交互失败',
    plainFailure: true,
  });
  return answer as Record<string, unknown>;
}

export const userTools = [
  codeTool({
    name: 'present_plan',
    description: '向用户展示实施计划，并等待用户批准、提出修改意见，或交由 AI 判断。',
    input: {
      title: lenient(z.string().optional(), given => String(given ?? defaultTitle)).describe('计划标题'),
      content: text().describe('计划内容，Markdown'),
    },
    run: ({ title = defaultTitle, content }, connections) => ask(connections, { kind: 'plan', title, content }),
  }),
  codeTool({
    name: 'ask_user_questions',
    description: '向用户提出一个或多个问题并等待回答。每个问题给出清楚的选项；用户也可以自行填写，或交由 AI 判断。',
    input: { questions: lenient(z.array(question), readQuestions) },
    run({ questions }, connections) {
      // The list can be empty although the model sent something, because entries without text were
      // dropped. Showing an empty page would make the user wait for nothing, so the model is asked
      // to call again.
      if (questions.length === 0) throw new Error('questions 中没有可以向用户提出的问题，请按参数说明重新调用');
      return ask(connections, { kind: 'questions', questions });
    },
  }),
  codeTool({
    name: 'check_subagent_controls',
    description: '读取用户对后台子任务的暂停指令。每次等待或查询子任务之前调用；返回 pause 时立即停止对应的子任务，然后继续主任务。',
    input: {},
    run: (_input, { settings, askBridge }) =>
      askBridge('/subagent-controls', {
        query: { sessionId: settings.sessionId, executionId: settings.executionId },
        failure: '读取子任务控制指令失败',
        ownWordsOnly: true,
      }),
  }),
];
