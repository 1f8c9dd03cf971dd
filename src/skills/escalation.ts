/*
 * Hands a failed step to a web agent where its policy allows this, and turns what the agent did
 * into the step's trace entry. `maybeEscalateFailedStep` fills in the step's variables,
 * `escalateFailedStep` decides and builds the task, and `escalate` runs it once, or twice if the
 * model called a tool wrongly. The prompts at the end are assembled from the recorded clues, and
 * parts without content drop out. Text passes through `run.conceal` before it reaches the agent,
 * and a step whose value holds a secret is not handed over at all.
 */
import type { StepLocator } from '../../common/skill/pageOperations';
import type { AgentAudit, Recovery, TraceEntry } from '../../common/skill/run';
import { failurePolicyOf, isBlockingFailure } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { recordOf } from '../../common/skill/values';
import { stoppedSentence } from '../../common/skill/verdict';
import { WebAgentError } from '../../common/webAgent';
import { TimeoutError, withTimeout } from '../withTimeout';
import { progressIntent } from './progress';
import type { SkillRun } from './skillRun';
import { mayHaveActed } from './stepFrame';
import { holdsSecret, resolveStepInputs } from './variables';
import type { AgentEvent } from './webAgent';

/**
 * The limit for one attempt. A step that gets a second try starts a new one, so it can take up to
 * twice as long.
 */
const takeoverMs = 120_000;
/** Enough to open a folded menu, to act on the target and to finish. */
const maxActions = 3;

/**
 * Either field may carry the word. Without a result the answer is false, so the failure is treated
 * as one of execution.
 */
export const isLocatorFailure = (result?: TraceEntry) =>
  [result?.reason, result?.status].some(word => word === 'miss' || word === 'ambiguous');

/**
 * A secret must not reach the model or the page's own scripts, so its step is never handed over, nor is one whose site may not get what it would
 * give to it.
 */
export const shouldUseTendril = (step: BrowserSkillStep, result: TraceEntry, run: SkillRun) =>
  result.ok === false &&
  result.reason !== 'foreign-site' &&
  failurePolicyOf(step) === 'ai' &&
  !mayHaveActed(result) &&
  !holdsSecret(step.value, run);

/** What the agent did to the page, from what it reported. */
function tendrilAudit(events: AgentEvent[]): AgentAudit {
  // Other stages only tell of progress and are not actions on the page.
  const actions = events
    .filter(event => event?.stage === 'tool')
    .map(event => {
      // The tool may be named in the detail itself or in a nested `function`: { function: { name:
      // 'click', arguments: { index: 1 } } } gives the tool click with the target { index: 1 }.
      const detail = recordOf(event.detail);
      const called = recordOf(detail.function);
      return {
        tool: String(detail.name || detail.tool || called.name || 'unknown'),
        target: detail.arguments ?? detail.args ?? called.arguments ?? null,
        evidence: String(event.text || detail.description || ''),
      };
    });
  return { actions, actionCount: actions.length };
}

interface EscalationTask {
  step: BrowserSkillStep;
  /**
   * For a forEach step without a locator of its own, this is the locator of its list.
   */
  locator?: StepLocator;
  intent: string;
  /** The target was not found, or it was found and something else failed. */
  recoveryKind: 'locator' | 'execution';
  /**
   * Quoted in the prompt only if the target was found; a lost target gets advice on searching
   * instead.
   */
  recoveryError: string;
}
interface Takeover extends Recovery {
  ok: boolean;
  error?: string;
  /** The model has called a tool wrongly. Another try usually works. */
  isMalformed?: boolean;
}

/** Hands the single failed step to the web agent. */
export async function escalate(task: EscalationTask, run: SkillRun): Promise<Takeover> {
  const { step, intent, recoveryKind } = task;
  const { agent, deviceToken } = run.services;
  run.progress({
    stage: 'escalate',
    stepId: step.id,
    intent,
    reason: recoveryKind === 'locator' ? '未找到唯一目标元素，AI 正在尝试重新定位' : '该节点配置为执行失败时让 AI 介入',
  });

  // Turns every outcome into a result, so a failing agent doesn't reject the run. The events
  // belong to one attempt: a second one doesn't report the actions of the first.
  async function attempt(text: string): Promise<Takeover> {
    const events: AgentEvent[] = [];
    try {
      const work = agent.runTask(text, {
        deviceToken: deviceToken(),
        signal: run.signal,
        broadcastProgressToMainWindow: run.options.broadcastProgressToMainWindow !== false,
        maxActions,
        page: run.browser.getActiveWebContents() ?? undefined,
        onProgress(event) {
          // The audit and the progress listeners get the same copy, so a later change to the
          // agent's event can't alter what was recorded.
          const copy = copyOf(event);
          events.push(copy);
          run.progress({ stage: 'escalate-step', stepId: step.id, ev: copy });
        },
      });
      // The wait ends with the work, with a stop of the run or with the time limit. In the last
      // case the agent is told to stop, since giving up the wait alone would leave it acting on
      // the page.
      await run.withRunAbort(withTimeout(work, takeoverMs, { onTimeout: () => agent.stopTask() }));
      return { ok: true, intervention: true, events, audit: tendrilAudit(events) };
    } catch (failure) {
      const error = failure instanceof TimeoutError ? 'AI 接管超时，已跳过该步' : String((failure as Error)?.message ?? failure);
      const isMalformed = failure instanceof WebAgentError && failure.isMalformed;
      // A failed attempt carries no events or actions; those it had have already gone out as
      // progress. A stop of the run outranks the error, because the agent may fail merely as a
      // consequence of it.
      return {
        ...{ ok: false, intervention: true, events: [], audit: tendrilAudit([]), isMalformed },
        error: run.signal.aborted ? stoppedSentence : error,
      };
    }
  }

  // Masked as a whole, because the intent, the locator and the notes can hold secrets too, not
  // just the value.
  const first = await attempt(run.conceal(taskText(task, run.flow.spec.notes)));
  // Only a malformed tool call is worth a second try. A stop, a timeout or an agent that gave up
  // is final.
  if (first.ok || run.signal.aborted || !first.isMalformed) return first;
  run.progress({ stage: 'escalate-retry', stepId: step.id, reason: first.error });
  return { ...(await attempt(run.conceal(shortTaskText(task)))), retried: true };
}

/**
 * Going through JSON drops functions and undefined fields and fails on cycles. Such an event is
 * kept as text under the stage unknown, so it isn't counted as a tool call.
 */
function copyOf(event: AgentEvent): AgentEvent {
  try {
    return JSON.parse(JSON.stringify(event));
  } catch {
    return { stage: 'unknown', message: String(event) };
  }
}

/** Hands a failed step to the web agent where its policy says so; otherwise the result stays as it is. */
export const maybeEscalateFailedStep = async (step: BrowserSkillStep, result: TraceEntry, run: SkillRun, intentSuffix = '') =>
  result.ok === false ? escalateFailedStep(resolveStepInputs(step, run.vars), result, run, intentSuffix) : result;

/** The same for a step that is already filled in. */
export async function escalateFailedStep(
  step: BrowserSkillStep,
  result: TraceEntry,
  run: SkillRun,
  intentSuffix = '',
): Promise<TraceEntry> {
  // Besides the policy, two cases keep their result: a step that the agent has had already, and a
  // loop or branch that an inner step has stopped, which would otherwise be handed over as a
  // whole.
  if (result.path === 'escalated' || !shouldUseTendril(step, result, run) || result.children?.some(isBlockingFailure)) return result;
  const takeover = await escalate(
    {
      step,
      locator: step.locator ?? (step.action === 'forEach' ? step.over : undefined),
      intent: (step.intent || progressIntent(step)) + intentSuffix,
      recoveryKind: isLocatorFailure(result) ? 'locator' : 'execution',
      recoveryError: result.error ?? '',
    },
    run,
  );
  // The fields of the first failure stay, such as its reason; only the outcome is replaced. A
  // success empties the error, a failure takes the agent's error first, then the step's own.
  return {
    ...result,
    path: 'escalated',
    ok: takeover.ok,
    escalate: takeover.ok ? '已由 AI 接管完成' : takeover.error,
    error: takeover.ok ? '' : takeover.error || result.error || 'AI 介入后仍未完成',
    recovery: toRecovery(takeover),
  };
}

/**
 * Leaves out `ok` and `isMalformed`, which only steer the takeover, and fills in what a first
 * attempt doesn't set.
 */
export const toRecovery = ({ events, audit, retried = false, error = '' }: Takeover): Recovery => ({
  intervention: true,
  events,
  audit,
  retried,
  error,
});

// ---- the agent's prompt

const lines = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join('\n');
/**
 * Zero and false count as values, so a field can be filled with them.
 */
const hasValue = (value: unknown) => value !== undefined && value !== null && value !== '';
const valueLine = ({ value }: BrowserSkillStep) =>
  hasValue(value) && `需要填写的值：${typeof value === 'string' ? value : JSON.stringify(value)}`;

function cluesOf({ text, placeholder, ariaLabel, css }: StepLocator = {}): string[] {
  return [
    text && `按钮/元素当时的文字是「${text}」`,
    placeholder && `输入框占位符是「${placeholder}」`,
    ariaLabel && `无障碍标签是「${ariaLabel}」`,
    css && `CSS 选择器（可能已失效，仅作参考）：${css}`,
  ].filter((clue): clue is string => Boolean(clue));
}

/** In a narrower window the target often hides in a menu near its old place. */
function positionHint({ rect }: StepLocator = {}): string {
  // Steps recorded without a position get no hint.
  if (typeof rect?.x !== 'number') return '';
  const { x, y, vw } = rect;
  // With x = 100 and vw = 400 the share is 25%. A width of zero or none leaves it out, which also
  // avoids dividing by it.
  const share = vw && vw > 0 ? `，即水平方向约 ${Math.round((100 * x) / vw)}% 处` : '';
  const windowHint = vw ? `（当时窗口宽约 ${Math.round(vw)}px${share}）` : '';
  return `示范时它出现在页面的这个位置：距页面左边约 ${Math.round(x)}px、距顶部约 ${Math.round(y)}px${windowHint}`;
}

function describeSurroundings({ ui }: BrowserSkillStep): string {
  // An element without text is named by its tag; anything but an array gives an empty string,
  // which `lines` then drops.
  const names = (briefs?: { text?: string; tag?: string }[]) =>
    (Array.isArray(briefs) ? briefs : [])
      .map(brief => brief?.text || brief?.tag)
      .filter(Boolean)
      .join(' / ');
  const [ancestors, nearby] = [names(ui?.ancestors), names(ui?.nearby)];
  return lines(ancestors && `示范时它所在的容器（由内到外）：${ancestors}`, nearby && `示范时它附近的可点元素：${nearby}`);
}

function taskText({ step, locator, intent, recoveryKind, recoveryError }: EscalationTask, notes: unknown): string {
  const clues = cluesOf(locator);
  // Decides between advice on finding the target and the error of the failed execution.
  const isLost = recoveryKind === 'locator';
  return lines(
    '你现在只需完成网页操作里的「一小步」，做完就停：',
    `目标：${intent || step.action || '完成这一步'}`,
    valueLine(step),
    clues.length > 0 && `示范录制时的线索：\n- ${clues.join('\n- ')}`,
    positionHint(locator),
    describeSurroundings(step),
    hasValue(notes) && `背景说明：${notes}`,
    isLost
      ? '自动定位没有找到唯一目标，说明页面和示范时不一样。'
      : `元素已经定位，但确定性执行失败：${recoveryError || '当前环节未完成'}。请只尝试完成当前环节。`,
    isLost && '常见定位变化和对策：',
    '① 窗口比示范时窄 → 目标按钮被折叠收起了：先在上面那个原始位置【附近】找「更多」「···」「展开」「查看更多」「⋮」「▾」之类的入口，点开它，再在展开的菜单/面板里找目标；',
    '② 目标在页面可视区外 → 先滚动到它可能在的位置再找；',
    '③ 文字有细微变化 → 按语义找意思相同的按钮，不要死抠原文字；',
    '④ 目标在弹窗/抽屉/iframe 里 → 先确认当前是否有遮挡层需要处理。',
    '页面可能与示范时不同，请按当前页面自行判断定位，只做这一步，不要多做其它步骤。',
    '【怎么算做完 · 必读】完成这一个动作后，**必须立刻调用 `done` 工具**结束本次任务——这是唯一的结束方式。',
    '不要在动作成功后又重新分析一遍、再点一次：重复点击会把已完成的操作又撤销掉（例如复选框点两次等于没勾、开关点两次等于没开），是最严重的错误。',
    '动作只做一次；工具返回成功（如 "✅ Clicked element"）就说明已完成，**立即 `done`**。',
    '另外：如果你发现目标**已经处于期望状态**（复选框已勾选、选项已选中、面板已展开），那就不要再点了，直接调用 `done` 并说明"已处于目标状态"。',
  );
}

/**
 * For the try after a malformed tool call: position, surroundings and notes are left out, and the
 * demand to keep to the tool's parameters is added.
 */
function shortTaskText({ step, locator, intent }: EscalationTask): string {
  const clues = cluesOf(locator);
  return lines(
    '只做一个动作，做完立即调用 `done` 工具结束：',
    `目标：${intent || step.action || '完成这一步'}`,
    valueLine(step),
    clues.length > 0 && `线索：${clues.join('；')}`,
    '如果目标按钮看不到，可能被折叠在「更多/···/展开」里，点开后再找。',
    '动作只做一次，成功后立刻 `done`；重复点击会把操作撤销掉（复选框点两次=没勾）。',
    '严格按工具定义输出参数，不要多做其它步骤。',
  );
}
