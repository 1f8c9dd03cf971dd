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
    // what the user sees of the progress never decides about the task
  }
}

/** What the agent does next or did last, without what the model was sent. */
function lastStep({ task, history }: Agent): unknown {
  const step = history?.findLast(entry => (entry as { type?: string }).type === 'step') as
    | { reflection?: { next_goal?: string }; action?: { name: string } }
    | undefined;
  return step ? { description: step.reflection?.next_goal || step.action?.name, tool: step.action?.name } : { description: task };
}

/** What the model's server says about its refusal. */
function reasonOf(reply: LlmRelayReply): string {
  try {
    const { error } = JSON.parse('body' in reply ? reply.body : '');
    const reason = typeof error === 'string' ? error : error?.message;
    return reason ? `：${reason}` : '';
  } catch {
    return ''; // the status alone has to do
  }
}

/** Why the agent could not go on. Its own words are technical; what lies behind them is mostly more to the point. */
function failureText(text: string, { history }: Agent): string {
  if (text.includes('Step count exceeded')) return '步骤太多，没有在限定的步数内完成任务';
  const error = history?.findLast(entry => (entry as { type?: string }).type === 'error') as { rawResponse?: Error } | undefined;
  const cause = error?.rawResponse?.cause;
  return `浏览器 AI 任务出错：${text}${cause instanceof Error ? `（${cause.message.slice(0, textLimit)}）` : ''}`;
}

/** The agent's model calls leave the page through the main process, which adds the credential. */
function relayFetch(base: string) {
  const pageFetch = window.fetch.bind(window);
  return async (input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> => {
    if (window.__qiwuTendrilStopped) throw new Error('任务已停止');
    const url = input instanceof Request ? input.url : String(input);
    const llm = window.__qiwuAgent?.llm;
    if (!url.startsWith(base) || !llm) return pageFetch(input, init);
    const headers = Object.fromEntries(new Headers(init.headers));
    const reply = await llm({ url, method: init.method ?? 'POST', headers, body: typeof init.body === 'string' ? init.body : undefined });
    if (!reply.ok) throw new Error('error' in reply && reply.error ? reply.error : `LLM 代发失败 ${reply.status ?? ''}${reasonOf(reply)}`);
    const { body, status, statusText, contentType } = reply as Extract<LlmRelayReply, { status: number }>;
    return new Response(body, {
      status: status || 200,
      statusText: statusText ?? '',
      headers: { 'content-type': contentType || 'application/json' },
    });
  };
}

/**
 * A native dialog holds up the page, and the agent with it, until somebody at the computer answers. The agent hears of it
 * instead. What the page wants confirmed is confirmed when the agent does the same again. The answer gives the dialogs back.
 */
function takeDialogs(tell: (text: string) => void) {
  const { alert, confirm, prompt } = window;
  const refused = new Set<string>();
  window.alert = text => tell(`网页提示：“${text ?? ''}”`);
  window.confirm = (question = '') => {
    const isRepeated = refused.has(question);
    refused.add(question);
    tell(`网页询问：“${question}”，${isRepeated ? '已确认。' : '已取消。如果任务需要确认，请再操作一次。'}`);
    return isRepeated;
  };
  window.prompt = question => {
    tell(`网页要求输入：“${question ?? ''}”，已取消。`);
    return null;
  };
  return () => Object.assign(window, { alert, confirm, prompt });
}

/** Runs the web agent in this page until its task has ended; an agent that is still here makes room. */
export default async function runWebAgent(
  { task, config, maxActions }: WebAgentRun,
  { Tendril }: { Tendril: AgentClass },
): Promise<WebAgentOutcome> {
  window.__qiwuTendrilStopped = false;
  try {
    window.__qiwuTendrilInstance?.dispose();
  } catch {
    // it had ended by itself
  }
  const agent = new Tendril({
    ...config,
    customFetch: relayFetch(config.baseURL),
    // Nobody sits at this browser to answer a question.
    customTools: { ask_user: null },
    onBeforeStep: (running: Agent) => report('step', lastStep(running)),
    onAfterTask: (running: Agent) => report('task-done', lastStep(running)),
  });
  // Not an assignment: a setter of the page's own would be handed the agent before it runs.
  Reflect.defineProperty(window, '__qiwuTendrilInstance', { value: agent, configurable: true, writable: true });
  // Not when the task has ended: the next agent may have taken them by then.
  agent.addEventListener(
    'dispose',
    takeDialogs(text => agent.pushObservation(text)),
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
    if (agent.status === 'error') return { status: 'failed', text: failureText(text, agent) };
    return { status: agent.status === 'stopped' ? 'stopped' : success ? 'completed' : 'failed', text };
  });
  try {
    return await Promise.race([limited, finished]);
  } finally {
    end();
  }
}
