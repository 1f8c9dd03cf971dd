/*
 * Lets the model reach the user through the bridge. Plans and questions go through `ask`, whose
 * request stays open until the user answers or the wait ends; pauses of sub-agents are fetched
 * without waiting for the user.
 */
import { randomUUID } from 'node:crypto';
import type { Connections } from './connections';
import { type CodeTool, text } from './tool';

/**
 * Exceeds the bridge's default wait of 600,000 ms, so the bridge's timeout answer normally arrives
 * before this limit ends the request. A configured wait above 1,800,000 ms would reverse that.
 */
const waitMs = 30 * 60_000;

/** Shows something to the user and waits for the answer. */
async function ask({ settings, askBridge }: Connections, fields: object) {
  if (!settings.bridgeUrl) throw new Error('当前客户端不支持交互式 Plan/QA');
  const { sessionId, executionId } = settings;
  // A new id for each call keeps simultaneous plans and questions apart in the bridge's list of
  // pending requests.
  const { answer } = await askBridge('/interaction', {
    body: { requestId: randomUUID(), sessionId, executionId, ...fields },
    limitMs: waitMs,
    failure: '用户交互失败',
    plainFailure: true,
  });
  return answer as Record<string, unknown>;
}

export const userTools: CodeTool[] = [
  {
    name: 'present_plan',
    description: '向用户展示实施计划，并等待用户批准、提出修改意见，或交由 AI 判断。',
    properties: { title: { type: 'string', description: '计划标题' }, content: { type: 'string', description: '计划内容，Markdown' } },
    required: ['content'],
    // Only a missing or null title gets the default; an empty one is passed on as it is.
    run: ({ title, content }, connections) => ask(connections, { kind: 'plan', title: text(title ?? '实施计划'), content: text(content) }),
  },
  {
    name: 'ask_user_questions',
    description: '向用户提出一个或多个问题并等待回答。每个问题给出清楚的选项；用户也可以自行填写，或交由 AI 判断。',
    properties: {
      questions: {
        type: 'array',
        items: {
          type: 'object',
          properties: {
            id: { type: 'string', description: '问题的标识，回答中以 questionId 返回' },
            question: { type: 'string' },
            options: {
              type: 'array',
              items: {
                type: 'object',
                properties: { label: { type: 'string' }, description: { type: 'string' } },
                required: ['label'],
              },
            },
            type: { type: 'string', enum: ['single', 'multiple'], description: 'multiple 表示可以选择多个选项' },
            required: { type: 'boolean', description: 'false 表示用户可以跳过' },
          },
          required: ['id', 'question'],
        },
      },
    },
    required: ['questions'],
    // Anything but a list is sent as an empty list, which the bridge refuses at once instead of
    // showing it.
    run: ({ questions }, connections) => ask(connections, { kind: 'questions', questions: Array.isArray(questions) ? questions : [] }),
  },
  {
    name: 'check_subagent_controls',
    description: '读取用户对后台子任务的暂停指令。每次等待或查询子任务之前调用；返回 pause 时立即停止对应的子任务，然后继续主任务。',
    // Fetching also removes the controls from the queue, so the model must act on what it
    // receives.
    run: (_input, { settings, askBridge }) =>
      askBridge('/subagent-controls', {
        query: { sessionId: settings.sessionId, executionId: settings.executionId },
        failure: '读取子任务控制指令失败',
        ownWordsOnly: true,
      }),
  },
];
