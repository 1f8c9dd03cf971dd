import {
  type AgentProgressEvent,
  agentActionTools,
  type LlmRelayReply,
  type LlmRelayRequest,
  type WebAgentOutcome,
  type WebAgentRun,
} from '../../common/webAgent';

interface ExecutionResult {
  success: boolean;
  data: unknown;
}
interface Agent extends EventTarget {
  readonly status: string;
  readonly task?: string;
  readonly history?: unknown[];
  execute(task: string): Promise<ExecutionResult>;
  pushObservation(text: string): void;
  dispose(): void;
}
declare global {
  interface Window {
    __qiwuAgent?: { llm?(request: LlmRelayRequest): Promise<LlmRelayReply>; progress?(event: AgentProgressEvent): void };
    __qiwuTendrilInstance?: Agent | null;
    __qiwuTendrilStopped?: boolean;
  }
}
type AgentClass = new (config: Record<string, unknown>) => Agent;

const textLimit = 180;
const detailLimit = 1600;
const noRelay = '这个网页没有连接到 AI 助手，请刷新网页后重试';

function summarize(subject: unknown): string {
  if (!subject) return '';
  if (typeof subject === 'string') return subject;
  const fields = subject as Record<string, unknown>;
  const named = ['thought', 'action', 'description', 'title', 'name', 'tool'].find(name => fields[name]);
  const text = named ? String(fields[named]) : JSON.stringify(subject);
  return text.length > textLimit ? `${text.slice(0, textLimit)}…` : text;
}

function report(stage: string, subject: unknown) {
  try {
    const json = JSON.stringify(subject) ?? 'null';
    window.__qiwuAgent?.progress?.({ stage, text: summarize(subject), detail: json.length > detailLimit ? null : JSON.parse(json) });
  } catch {
    // a failure to report progress must not affect the task
  }
}

/** The agent's next or last step, without the request that was sent to the model. */
function lastStep({ task, history }: Agent): unknown {
  const step = history?.findLast(entry => (entry as { type?: string }).type === 'step') as
    | { reflection?: { next_goal?: string }; action?: { name: string } }
    | undefined;
  return step ? { description: step.reflection?.next_goal || step.action?.name, tool: step.action?.name } : { description: task };
}

/** A model call that failed, with the reason that the user reads. */
class RelayError extends Error {}

/** The error message in the model server's response. */
function reasonOf(reply: LlmRelayReply): string {
  if ('error' in reply && reply.error) return reply.error;
  try {
    const { error } = JSON.parse('body' in reply ? reply.body : '');
    const reason = typeof error === 'string' ? error : error?.message;
    if (reason) return String(reason).slice(0, textLimit);
  } catch {
    // only the status is reported
  }
  return `LLM 代发失败 ${reply.status ?? ''}`;
}

/** The codes of what a model does wrong now and then. */
const malformed = ['invalid_tool_args', 'invalid_response'];

/** Why the agent could not continue. Its own message is technical; the underlying error is usually more useful. */
function readFailure(text: string, { history }: Agent): Omit<WebAgentOutcome, 'status'> {
  if (text.includes('Step count exceeded')) return { text: '步骤太多，没有在限定的步数内完成任务' };
  const error = history?.findLast(entry => (entry as { type?: string }).type === 'error') as
    | { rawResponse?: Error & { type?: string } }
    | undefined;
  const { cause, type = '' } = error?.rawResponse ?? {};
  if (cause instanceof RelayError) return { text: `AI 服务暂时不可用：${cause.message}` };
  if (type === 'network_error') return { text: 'AI 服务暂时不可用：没有响应，请稍后重试' };
  return {
    text: `浏览器 AI 任务出错：${text}${cause instanceof Error ? `（${cause.message.slice(0, textLimit)}）` : ''}`,
    ...(malformed.includes(type) && { isMalformed: true }),
  };
}

/** Relays the agent's model calls through the main process, which adds the credential. */
function relayFetch(base: string) {
  const pageFetch = window.fetch.bind(window);
  return async (input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> => {
    if (window.__qiwuTendrilStopped) throw new Error('任务已停止');
    const url = input instanceof Request ? input.url : String(input);
    if (!url.startsWith(base)) return pageFetch(input, init);
    const llm = window.__qiwuAgent?.llm;
    // The prompt holds the page's content, so it is never sent in another way.
    if (!llm) throw new RelayError(noRelay);
    const headers = Object.fromEntries(new Headers(init.headers));
    const reply = await llm({ url, method: init.method ?? 'POST', headers, body: typeof init.body === 'string' ? init.body : undefined });
    if (!reply.ok) throw new RelayError(reasonOf(reply));
    const { body, status, statusText, contentType } = reply as Extract<LlmRelayReply, { status: number }>;
    return new Response(body, {
      status: status || 200,
      statusText: statusText ?? '',
      headers: { 'content-type': contentType || 'application/json' },
    });
  };
}

/**
 * A native dialog would block the page, and the agent with it, until the user answers, so dialogs are reported to the agent instead. A
 * confirmation is accepted when the agent repeats the same action. Returns the function that restores the native dialogs.
 */
function interceptDialogs(observe: (text: string) => void) {
  const { alert, confirm, prompt } = window;
  const refused = new Set<string>();
  window.alert = text => observe(`网页提示：“${text ?? ''}”`);
  window.confirm = (question = '') => {
    const isRepeated = refused.has(question);
    refused.add(question);
    observe(`网页询问：“${question}”，${isRepeated ? '已确认。' : '已取消。如果任务需要确认，请再操作一次。'}`);
    return isRepeated;
  };
  window.prompt = question => {
    observe(`网页要求输入：“${question ?? ''}”，已取消。`);
    return null;
  };
  return () => Object.assign(window, { alert, confirm, prompt });
}

/** Runs the web agent in this page until its task has ended, replacing any agent that is still there. */
export default async function runWebAgent(
  { task, progress, config, maxActions }: WebAgentRun,
  { Tendril }: { Tendril: AgentClass },
): Promise<WebAgentOutcome> {
  if (!window.__qiwuAgent?.llm) return { status: 'failed', text: noRelay };
  window.__qiwuTendrilStopped = false;
  try {
    window.__qiwuTendrilInstance?.dispose();
  } catch {
    // it had already ended
  }
  const agent = new Tendril({
    ...config,
    customFetch: relayFetch(config.baseURL),
    // No user is present to answer a question.
    customTools: { ask_user: null },
    onBeforeStep: (running: Agent) => report('step', lastStep(running)),
    onAfterTask: (running: Agent) => report('task-done', lastStep(running)),
  });
  // Not an assignment: a setter defined by the page would receive the agent before it runs.
  Reflect.defineProperty(window, '__qiwuTendrilInstance', { value: agent, configurable: true, writable: true });
  // Restore the dialogs on dispose, not when the task ends: the next agent may have replaced them by then.
  agent.addEventListener(
    'dispose',
    interceptDialogs(text => agent.pushObservation(text)),
  );
  const end = () => {
    agent.dispose();
    if (window.__qiwuTendrilInstance === agent) window.__qiwuTendrilInstance = null;
  };

  const limited = new Promise<WebAgentOutcome>(resolve => {
    let actions = 0;
    agent.addEventListener('activity', event => {
      const { type, tool, input, output } = (event as CustomEvent<Record<string, unknown>>).detail;
      if (type !== 'executed' || !agentActionTools.includes(String(tool))) return;
      actions++;
      report('tool', { name: tool, arguments: input, description: output });
      if (!maxActions || actions < maxActions) return;
      // The page gets a moment to react to the last action.
      setTimeout(() => {
        if (window.__qiwuTendrilInstance === agent) window.__qiwuTendrilStopped = true;
        resolve({ status: 'completed', text: '已完成该步操作（单步限制）' });
      }, 400);
    });
  });
  const finished = agent.execute(task).then(({ success, data }): WebAgentOutcome => {
    const text = typeof data === 'string' ? data : JSON.stringify({ success, data });
    if (agent.status === 'error') return { status: 'failed', ...readFailure(text, agent) };
    return { status: agent.status === 'stopped' ? 'stopped' : success ? 'completed' : 'failed', text };
  });
  if (progress) agent.pushObservation(progress); // starting the task has removed earlier ones
  try {
    return await Promise.race([limited, finished]);
  } finally {
    end();
  }
}
