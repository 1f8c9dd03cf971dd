import type { WebContents } from 'electron';
import type { ActionResult, LoadingState, StepLocator } from '../../../common/skill/pageOperations';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { escalate, isLocatorFailure, shouldUseTendril, toRecovery } from '../escalation';
import { progressIntent } from '../progress';
import type { SkillRun } from '../skillRun';
import { addressOf } from '../transport';
import { holdsSecret, resolveStepInputs, subst } from '../variables';
import {
  askDialog,
  awaitTypedSearch,
  limitOf,
  locatorFailureEvidence,
  mergeLoadingBaselines,
  noteExpectedTexts,
  prepareInteractiveTarget,
  retryUntilOptionExists,
  waitForDialog,
  waitForDialogClosed,
  waitForNavigationEffect,
  waitForTarget,
} from '../waits';
import { waitMs } from '../waitTimes';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';
import { foreignSite, sitesFor } from './secretSites';
import { keepTypedFields } from './typedFields';

type Answer = { status: string; count?: number; error?: string; site?: string; loadingState?: LoadingState } & Omit<ActionResult, 'error'>;

const dialogMissing = '等不到弹窗出现（上一步可能没成功打开弹窗）';
const dialogStillOpen = '点击后弹窗在等待时间内没有关闭，无法确认操作已经提交；已停止，避免继续误操作';
/** Messages for the error codes that the page returns for a failed action. */
const actionErrors: Record<string, string> = {
  'input-value-mismatch': '页面上的内容与要填写的不一致',
  'input-read-only': '这个输入框是只读的，不能直接填写',
  'input-too-long': '要填写的内容超过了输入框允许的长度',
  'not-a-select': '目标不是下拉框',
  'option-not-found': '下拉框里没有要选的选项',
  'select-value-mismatch': '页面上选中的选项与要选择的不一致',
};
/** After these answers nothing has happened on the page, so the action can be tried in another way. */
const harmlessMisses = ['miss', 'ambiguous', 'occluded', 'offscreen'];
const isToggleForInput = ({ action, locator }: BrowserSkillStep) => action === 'input' && Boolean(locator?.toggle);
const operationOf = (action: string) => (action === 'input' || action === 'select' ? action : 'click');
const usesDialog = ({ locator, waitForDialog: waits }: BrowserSkillStep) => locator?.scope === 'dialog' || Boolean(waits);

/** What the stages of one interaction share. */
type Interaction = ReturnType<typeof createInteraction>;

function createInteraction(step: BrowserSkillStep, run: SkillRun, page: WebContents) {
  const locator: StepLocator = step.locator ?? {};
  const action = operationOf(step.action);
  const value = subst(step.value, run.vars);
  const entry = entryOf(step);
  const input = { value, optionText: step.optionText ?? '', isRecorded: Boolean(step.ui), onlyAt: sitesFor(step, run, value) };
  const wanted = locator.toggle ? locator.wantChecked : undefined;
  const report = (stage: string, reason: string) => run.progress({ stage, stepId: step.id, intent: step.intent ?? '', reason });
  return {
    ...{ step, run, page, locator, action, value, entry, report },
    intent: progressIntent(step),
    isClick: action === 'click',
    skip(message: string, reason: string, path = 'skipped'): TraceEntry {
      report('step-skipped', message);
      return entry({ path, ok: true, skipped: true, reason });
    },
    /** Undefined unless the step sets a toggle and the page can read its state. */
    async toggleState() {
      if (typeof wanted !== 'boolean') return undefined;
      const answer = await run.operate(page, { kind: 'checkState', locator });
      return answer.status === 'ok' ? { isWanted: answer.checked === wanted, isConsistent: answer.consistent } : undefined;
    },
    act: (deadline: number): Promise<Answer> =>
      retryUntilOptionExists(run, deadline, () => run.fastStep(page, { kind: 'act', action, locator, ...input })),
  };
}

/** Clicks, types or selects once the page is ready, and checks that the action took effect. */
export const interact: PageStepHandler = async (step, run, page) => {
  const interaction = createInteraction(step, run, page);
  const { locator, value, intent, isClick, entry, report, skip, toggleState, act } = interaction;

  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent });
  if (isToggleForInput(step)) return skip('输入步骤错误指向勾选控件，已阻止跨控件类型执行', 'invalid-input-on-toggle');
  await waitForTarget(run, page, step, locator);
  if (isClick) await awaitTypedSearch(run, page);

  const toggle = await toggleState();
  if (toggle?.isWanted && toggle.isConsistent) return skip('勾选状态已符合演示时的状态', 'already-in-target-state', 'fast');
  if (usesDialog(step) && !(await waitForDialog(run, page, step))) {
    report('step-failed', '等不到弹窗出现');
    return entry({ ok: false, error: dialogMissing });
  }

  const lostText = isClick ? await keepTypedFields(run, page) : '';
  if (lostText) return entry({ ok: false, reason: 'input-overwritten', error: lostText });
  if (isClick) await noteExpectedTexts(run, page);
  const readiness = isClick ? await prepareInteractiveTarget(run, page, locator) : undefined;
  const baseline = await readBaseline(interaction);
  const deadline = Date.now() + limitOf(step.waitForMs);
  const isReady = readiness === undefined || readiness.status === 'ok';
  const result: Answer = isReady ? await act(deadline) : readiness;
  if (result.status === 'ok') return awaitEffects(interaction, result, baseline);
  if (result.status === 'foreign-site') return entry({ ok: false, reason: result.status, error: foreignSite(result, step, run, value) });
  if (result.status === 'timeout' || result.status === 'no-page') return entry(outcomeOf(result, failureMessage(result, intent)));

  if ((await toggleState())?.isWanted) return skip('定位失败但勾选状态已正确', 'state-already-correct', 'fast');
  const isHarmless = harmlessMisses.includes(result.status);
  const recovered = isHarmless ? ((await retryAfterHover(interaction, deadline)) ?? (await skipIfOptional(interaction))) : undefined;
  if (recovered) return recovered;

  const evidence = await locatorFailureEvidence(run, page, locator, readiness);
  const failure = entry({ ok: false, reason: result.status || 'miss', evidence, error: failureMessage(result, intent, evidence.similar) });
  return shouldUseTendril(step, failure, run) ? handToAgent(interaction, failure) : failure;
};

/** The page's state before the action, against which its effects are detected. */
async function readBaseline({ step, run, page, locator, isClick }: Interaction) {
  const submitsDialog = isClick && locator.scope === 'dialog' && !run.nextLocator;
  const dialog = submitsDialog ? await askDialog(run, page, step) : undefined;
  return { expectsDialogToClose: dialog?.status === 'ok' && dialog.present, url: addressOf(page) };
}

/** After a successful action, waits for the navigation or the closing of the dialog that it should cause. */
async function awaitEffects(
  { step, run, page, locator, action, value, intent, entry }: Interaction,
  { matchedText, typed, loadingState }: Answer,
  baseline: Awaited<ReturnType<typeof readBaseline>>,
): Promise<TraceEntry> {
  run.lastInteractionUrl = baseline.url;
  if (action === 'input') {
    run.lastTypedAt = Date.now();
    // A secret isn't compared again: by then, the page may be another one.
    if (typed !== undefined && !holdsSecret(value, run)) run.typedFields.push({ locator, item: run.listItem, value: typed, intent });
  }
  run.pendingLoadingBaseline = mergeLoadingBaselines(loadingState, step.loadingBaseline);
  const navigation =
    step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, baseline.url) } : {};
  if (baseline.expectsDialogToClose && !(await waitForDialogClosed(run, page, step))) {
    return entry({ ok: false, matchedText, reason: 'dialog-result-timeout', error: dialogStillOpen });
  }
  return entry({ ok: true, matchedText, ...navigation });
}

/** The target may be in a closed menu: hovers its recorded ancestors and acts again. */
async function retryAfterHover({ step, run, page, intent, entry, report, act }: Interaction, deadline: number) {
  const ancestorTexts = (step.ui?.ancestors ?? []).map(({ text }) => text).filter(Boolean);
  if (ancestorTexts.length === 0) return undefined;
  const revealed = await run.operate(page, { kind: 'hoverReveal', ancestorTexts });
  if (revealed.status !== 'ok' || !(revealed.hovered > 0)) return undefined;
  await run.waitDuration(waitMs.afterHover);
  const again = await act(deadline);
  if (again.status === 'timeout') return entry(outcomeOf(again, failureMessage(again, intent)));
  if (again.status !== 'ok') return undefined;
  report('step-recovered', '悬停父菜单后命中');
  return entry({ ok: true, matchedText: again.matchedText, recovered: 'hover' });
}

/** Skips an optional step if the next step's target is already visible, or if there is no such target. */
async function skipIfOptional({ step, run, page, skip }: Interaction) {
  if (step.optional !== true) return undefined;
  const next = resolveStepInputs(run.nextLocator, run.vars);
  const found = next && (next.text || next.css || next.xpath) ? await run.operate(page, { kind: 'exists', locator: next }) : undefined;
  const isVisible = found?.status === 'ok' && found.count > 0;
  if (next && !isVisible) return undefined;
  return skip(isVisible ? '内容已展开，无需点开' : '未找到该展开入口，已跳过', String(step.optionalReason || 'optional'));
}

function failureMessage({ status, count, error }: Answer, intent: string, similar: string[] = []) {
  if (status === 'ambiguous') return `定位到 ${count || '多个'} 个“${intent}”候选元素，请配置元素匹配方式`;
  const passedOver = similar.length > 0 && `页面上只有${similar.map(text => `“${text}”`).join('、')}，请重新选择元素`;
  const detail = error ? (Object.hasOwn(actionErrors, error) ? actionErrors[error] : error) : passedOver;
  return `未能完成「${intent}」${detail ? `：${detail}` : ''}`;
}

/** Lets the web agent do the failed step. A toggle's state is checked afterwards, and corrected once if it is wrong. */
async function handToAgent({ step, run, page, locator, value, entry, report, toggleState }: Interaction, failure: TraceEntry) {
  const takeover = await escalate(
    {
      step: { ...step, value },
      locator: step.locator,
      intent: String(step.intent || step.action),
      recoveryKind: isLocatorFailure(failure) ? 'locator' : 'execution',
      recoveryError: failure.error ?? '',
    },
    run,
  );
  const escalated = (outcome: Pick<TraceEntry, 'ok' | 'error'> & { escalate?: string }) =>
    entry({ path: 'escalated', reason: failure.reason, ...outcome, recovery: toRecovery(takeover) });

  const toggle = await toggleState();
  if (toggle?.isWanted) return escalated({ ok: true, escalate: '已由AI接管完成（状态已核对）' });
  if (toggle?.isConsistent) {
    report('step-fixup', 'AI 接管后状态不对，自动纠正一次');
    await run.operate(page, { kind: 'act', action: 'click', locator: { ...locator, toggle: false } });
    await run.waitDuration(waitMs.afterToggle);
    const isFixed = (await toggleState())?.isWanted === true;
    return escalated({
      ok: isFixed,
      error: isFixed ? '' : 'AI 介入后状态仍不正确',
      escalate: isFixed ? 'AI接管后已自动纠正状态' : '状态仍不正确',
    });
  }
  return escalated({
    ok: takeover.ok,
    error: takeover.ok ? '' : takeover.error || failure.error,
    escalate: takeover.ok ? '已由AI接管完成' : takeover.error,
  });
}
