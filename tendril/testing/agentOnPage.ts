import type { Page, Route } from 'playwright';
import type { Tendril } from '../Tendril';
import type { AgentHistoryEntry, TendrilConfig } from '../types';

declare global {
  interface Window {
    /** The agent under test. */
    agent?: Tendril;
  }
}

/** What a fake model sees of a step, with helpers for finding elements. */
interface Sight {
  step: number;
  system: string;
  prompt: string;
  body: Record<string, unknown>;
  /** The number of the first element whose line holds the text. */
  find(text: string): number;
}

/** An action by its name, or a whole reply in place of one. */
type Answer = Record<string, unknown> | { reply: unknown; status?: number } | { text: string; status?: number } | { error: string };
export type Model = (sight: Sight) => Answer | Promise<Answer>;

export interface Run {
  success: boolean;
  data: string;
  status: string;
  history: AgentHistoryEntry[];
}

/** Evaluates an expression as the host does: in the page's main world, bypassing its content security policy. */
export async function evaluate<T = unknown>(page: Page, expression: string): Promise<T> {
  const session = await page.context().newCDPSession(page);
  try {
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  } finally {
    await session.detach().catch(() => {});
  }
}

/** Injects the built agent into the page, with a model that responds from the test. The agent is `agent` in the page. */
export async function putAgent(page: Page, script: string, model: Model, config: Partial<TendrilConfig> & { hooks?: string } = {}) {
  let step = 0;
  const answer = async (text: string) => {
    const body = JSON.parse(text);
    const [system, user] = body.messages as { content: string }[];
    const prompt = user!.content;
    const find = (wanted: string) => {
      const line = prompt.split('\n').find(candidate => /^\s*\*?\[\d+\]</.test(candidate) && candidate.includes(wanted));
      if (!line) throw new Error(`No element "${wanted}" in:\n${prompt}`);
      return Number(/\[(\d+)\]/.exec(line)![1]);
    };
    return toReply(await model({ step: step++, system: system!.content, prompt, body, find }));
  };
  // Use a bare binding: the page may have changed the built-ins that higher-level mechanisms rely on.
  const session = await page.context().newCDPSession(page);
  await session.send('Runtime.enable');
  await session.send('Runtime.addBinding', { name: 'askModel' });
  session.on('Runtime.bindingCalled', async ({ payload }) => {
    const reply = await answer(payload).catch(error => ({ error: String(error) }));
    await session.send('Runtime.evaluate', { expression: `window.onModelReply(${JSON.stringify(reply)})` }).catch(() => {});
  });
  await evaluate(page, script);
  const { hooks = '', ...options } = config;
  await evaluate(
    page,
    `void (window.agent = new Tendril({ baseURL: '/model', model: 'scripted', language: 'zh-CN', ...${JSON.stringify(options)}, ${hooks}
      customFetch: (url, { body }) => new Promise((resolve, reject) => {
        window.onModelReply = ({ status, text, error }) => error ? reject(new Error(error)) : resolve(new Response(text, { status }));
        window.askModel(body);
      }) }))`,
  );
}

export function execute(page: Page, task: string): Promise<Run> {
  return evaluate<Run>(
    page,
    `agent.execute(${JSON.stringify(task)}).then(result => new Promise(done => queueMicrotask(() =>
      done(JSON.parse(JSON.stringify({ ...result, status: agent.status }))))))`,
  );
}

function toReply(answer: Answer): { status: number; text: string } | { error: string } {
  if ('error' in answer) return { error: String(answer.error) };
  if ('reply' in answer) return { status: Number(answer.status ?? 200), text: JSON.stringify(answer.reply) };
  if ('text' in answer) return { status: Number(answer.status ?? 200), text: String(answer.text) };
  const { evaluation_previous_goal, memory, next_goal, ...action } = answer;
  return { status: 200, text: JSON.stringify(calling({ evaluation_previous_goal, memory, next_goal, action })) };
}

/** A model's reply that calls the agent's tool. */
export const calling = (args: unknown, name = 'AgentOutput') => ({
  choices: [{ finish_reason: 'tool_calls', message: { tool_calls: [{ function: { name, arguments: JSON.stringify(args) } }] } }],
  usage: { prompt_tokens: 10, completion_tokens: 5, total_tokens: 15 },
});

/** Serves a site from a folder, or from a function of the path. All other requests, and pictures, are blocked. */
export async function serve(
  page: Page,
  origin: string,
  source: string | ((path: string) => string | undefined),
  headers: Record<string, string> = {},
) {
  await page.route('**/*', route => route.abort());
  const isLeftOut = (route: Route) => typeof source === 'string' && /^(image|font|media)$/.test(route.request().resourceType());
  await page.route(`${origin}/**`, async (route: Route) => {
    if (isLeftOut(route)) return route.abort();
    const path = decodeURIComponent(new URL(route.request().url()).pathname);
    if (typeof source === 'string') return route.fulfill({ path: source + path, headers }).catch(() => route.fulfill({ status: 404 }));
    const html = source(path);
    return html === undefined
      ? route.fulfill({ status: 404 })
      : route.fulfill({ body: html, headers: { 'content-type': 'text/html; charset=utf-8', ...headers } });
  });
}
