import type { WebContents } from 'electron';
import type { ActionResult, StepLocator } from '../../../common/skill/pageOperations';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { escalate, isLocatorFailure, shouldUseTendril, type Takeover, toRecovery } from '../escalation';
import { progressIntent } from '../progress';
import type { SkillRun } from '../skillRun';
import { addressOf } from '../transport';
import { subst } from '../variables';
import {
  askDialog,
  limitOf,
  locatorFailureEvidence,
  prepareInteractiveTarget,
  retryUntilOptionExists,
  stateBefore,
  waitForDialog,
  waitForDialogClosed,
  waitForNavigationEffect,
  waitForTarget,
} from '../waits';
import { entryOf } from './entry';

type Answer = { status: string; count?: number; error?: string } & Omit<ActionResult, 'error'>;

export const dialogMissing = '等不到弹窗出现（上一步可能没成功打开弹窗）';
export const dialogStillOpen = '点击后弹窗在等待时间内没有关闭，无法确认操作已经提交；已停止，避免继续误操作';
/** Messages for the error codes that the page returns for a failed action. */
const actionErrors: Record<string, string> = {
  'input-value-mismatch': '页面上的内容与要填写的不一致',
  'not-a-select': '目标不是下拉框',
  'option-not-found': '下拉框里没有要选的选项',
  'select-value-mismatch': '页面上选中的选项与要选择的不一致',
};
/** A page that blocks on a click, usually to show its own dialog, may still act on it later. */
export const unanswered = {
  ok: false,
  reason: 'timeout',
  isUnanswered: true,
  error: '点击后网页没有回应，可能有提示框在等待确认；已停止，避免重复点击',
};
export const isToggleForInput = ({ action, locator }: BrowserSkillStep) => action === 'input' && Boolean(locator?.toggle);
export const operationOf = (action: string) => (action === 'input' || action === 'select' ? action : 'click');
export const usesDialog = ({ locator, waitForDialog: waits }: BrowserSkillStep) => locator?.scope === 'dialog' || Boolean(waits);

/** Clicks, types or selects once the page is ready, and checks that the action took effect. */
export async function interact(step: BrowserSkillStep, run: SkillRun, page: WebContents): Promise<TraceEntry> {
  const intent = progressIntent(step);
  const locator: StepLocator = step.locator ?? {};
  const value = subst(step.value, run.vars);
  const action = operationOf(step.action);
  const isClick = action === 'click';
  const entry = entryOf(step);
  const tell = (stage: string, reason: string) => run.progress({ stage, stepId: step.id, intent: step.intent ?? '', reason });
  const skip = (told: string, reason: string, path = 'skipped'): TraceEntry => {
    tell('step-skipped', told);
    return entry({ path, ok: true, skipped: true, reason });
  };

  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent });
  if (isToggleForInput(step)) return skip('输入步骤错误指向勾选控件，已阻止跨控件类型执行', 'invalid-input-on-toggle');
  await waitForTarget(run, page, step, locator);

  const wanted = locator.toggle ? locator.wantChecked : undefined;
  const isToggle = typeof wanted === 'boolean';
  const checkState = async () => {
    const answer = await run.operate(page, { kind: 'checkState', locator });
    return answer.status === 'ok' ? { isWanted: answer.checked === wanted, agrees: answer.consistent } : undefined;
  };
  if (isToggle) {
    const state = await checkState();
    if (state?.isWanted && state.agrees) return skip('勾选状态已符合演示时的状态', 'already-in-target-state', 'fast');
  }
  if (usesDialog(step) && !(await waitForDialog(run, page, step))) {
    tell('step-failed', '等不到弹窗出现');
    return entry({ ok: false, error: dialogMissing });
  }

  const readiness = isClick ? await prepareInteractiveTarget(run, page, locator) : undefined;
  const before = await stateBefore(run, page, step, locator);
  const submitsDialog = isClick && locator.scope === 'dialog' && !run.nextLocator;
  const dialogBefore = submitsDialog ? await askDialog(run, page, step, before) : undefined;
  const urlBefore = addressOf(page);
  const deadline = Date.now() + limitOf(step.waitForMs);
  const act = (): Promise<Answer> =>
    retryUntilOptionExists(run, deadline, () =>
      run.fastStep(page, { kind: 'act', action, locator, value, optionText: step.optionText ?? '' }),
    );

  const isReady = readiness === undefined || readiness.status === 'ok';
  const result: Answer = isReady ? await act() : readiness;
  if (isClick && isReady && result.status === 'timeout') return entry(unanswered);
  if (result.status === 'ok') {
    run.lastInteractionUrl = urlBefore;
    if (action === 'input') run.lastTypedAt = Date.now();
    run.pendingLoadingBaseline = before;
    const { matchedText } = result;
    const navigation =
      step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, urlBefore) } : {};
    const wasOpen = dialogBefore?.status === 'ok' && dialogBefore.present;
    if (wasOpen && !(await waitForDialogClosed(run, page, step))) {
      return entry({ ok: false, matchedText, reason: 'dialog-result-timeout', error: dialogStillOpen });
    }
    return entry({ ok: true, matchedText, ...navigation });
  }

  if (isToggle && (await checkState())?.isWanted) return skip('定位失败但勾选状态已正确', 'state-already-correct', 'fast');

  const ancestorTexts = (step.ui?.ancestors ?? []).map(({ text }) => text).filter(Boolean);
  if (ancestorTexts.length > 0) {
    const revealed = await run.operate(page, { kind: 'hoverReveal', ancestorTexts });
    if (revealed.status === 'ok' && revealed.hovered > 0) {
      await run.waitDuration(500);
      const again = await act();
      if (isClick && again.status === 'timeout') return entry(unanswered);
      if (again.status === 'ok') {
        tell('step-recovered', '悬停父菜单后命中');
        return entry({ ok: true, matchedText: again.matchedText, recovered: 'hover' });
      }
    }
  }

  if (step.optional === true) {
    const next = run.nextLocator;
    const isShown = next && (next.text || next.css || next.xpath) ? await run.operate(page, { kind: 'exists', locator: next }) : undefined;
    const isVisible = isShown?.status === 'ok' && isShown.count > 0;
    if (isVisible || !next) {
      return skip(isVisible ? '内容已展开，无需点开' : '未找到该展开入口，已跳过', String(step.optionalReason || 'optional'));
    }
  }

  const reason = result.status || 'miss';
  const told =
    result.error && (Object.hasOwn(actionErrors, result.error) ? `${actionErrors[result.error]}（${result.error}）` : result.error);
  const failure = entry({
    ok: false,
    reason,
    evidence: await locatorFailureEvidence(run, page, locator, readiness),
    error:
      reason === 'ambiguous'
        ? `定位到 ${result.count || '多个'} 个“${intent}”候选元素，请配置元素匹配方式`
        : `未能完成「${intent}」${told ? `：${told}` : ''}`,
  });
  if (!shouldUseTendril(step, failure)) return failure;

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
  const state = isToggle ? await checkState() : undefined;
  if (state?.isWanted) return escalated({ ok: true, escalate: '已由AI接管完成（状态已核对）' });
  if (state?.agrees) {
    tell('step-fixup', 'AI 接管后状态不对，自动纠正一次');
    await run.operate(page, { kind: 'act', action: 'click', locator: { ...locator, toggle: false } });
    await run.waitDuration(400);
    const isFixed = (await checkState())?.isWanted === true;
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

  function escalated(outcome: Pick<TraceEntry, 'ok' | 'error'> & { escalate?: string }): TraceEntry {
    return entry({ path: 'escalated', reason, ...outcome, recovery: toRecovery(takeover as Takeover) });
  }
}
