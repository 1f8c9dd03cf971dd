import type { WebContents } from 'electron';
import { calledAs } from '../../../common/skill/fieldName';
import { toFieldDate } from '../../../common/skill/notation';
import type { ActionResult, LoadingState, StepLocator } from '../../../common/skill/pageOperations';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { choosesSuggestion } from '../../../common/skill/typedTexts';
import { act } from '../act';
import { escalate, isLocatorFailure, shouldUseTendril, toRecovery } from '../escalation';
import { progressIntent } from '../progress';
import { locatorFailureEvidence, type Prepared, prepareInteractiveTarget } from '../ready';
import { askUntil, limitOf } from '../settle';
import { refusalByField } from '../site/answer';
import type { SkillRun } from '../skillRun';
import { noteTyped, openCalendar } from '../typedFields';
import { holdsSecret, resolveStepInputs } from '../variables';
import { waitMs } from '../waitTimes';
import { entryOf, replyResult } from './entry';
import type { PageStepHandler } from './handler';
import { followSuggestion } from './suggestion';

type Answer = { status: string; count?: number; error?: string; loadingState?: LoadingState; recovered?: string } & Omit<
  ActionResult,
  'error'
>;

/** Messages for the error codes that the page returns for a failed action. */
const actionErrors: Record<string, string> = {
  'input-value-mismatch': '页面上的内容与要填写的不一致',
  'input-read-only': '这个输入框是只读的，不能直接填写',
  'input-too-long': '要填写的内容超过了输入框允许的长度',
  'not-a-select': '目标不是下拉框',
  'option-not-found': '下拉框里没有要选的选项',
  'select-value-mismatch': '页面上选中的选项与要选择的不一致',
  'target-disabled': '它是灰色的，网页现在不允许操作',
};
const covered = '它被其他内容挡住了';
/** After these answers nothing has happened on the page, so the action can be tried in another way. */
const harmlessMisses = ['miss', 'ambiguous', 'occluded', 'offscreen'];
const isToggleForInput = ({ action, locator }: BrowserSkillStep) => action === 'input' && Boolean(locator?.toggle);

/** What the stages of one interaction share. */
type Interaction = ReturnType<typeof createInteraction>;

function createInteraction(step: BrowserSkillStep, run: SkillRun, page: WebContents) {
  const locator: StepLocator = { ...step.locator, ...calledAs(step) };
  const { action, value } = step;
  const entry = entryOf(step);
  const next = run.nextLocator;
  // A recorded text has the click before it. A date in place of a calendar's day hasn't: some calendars take it only while the field has the focus.
  const isConfirmed = !step.ui && !!locator.css && next?.css === locator.css && next.frameUrl === locator.frameUrl;
  const suggests = action === 'input' && (isConfirmed || choosesSuggestion({ locator: next }));
  // Older recordings don't tell whether a field was read-only. Those with a calendar often are.
  const isPicked = Boolean(step.ui && (step.ui.readOnly || toFieldDate('month', String(value))));
  const input = { value, optionText: step.optionText ?? '', isPicked, isDoubleClick: step.ui?.doubleClick, suggests };
  const wanted = locator.toggle ? locator.wantChecked : undefined;
  const report = (stage: string, reason: string) => run.progress({ stage, stepId: step.id, intent: step.intent ?? '', reason });
  let endsAt: number | undefined;
  return {
    ...{ step, run, page, locator, action, value, input, isConfirmed, entry, report },
    intent: progressIntent(step),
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
    /** Options that depend on another field are loaded from the server, so a selection is tried until its option exists. */
    operate() {
      endsAt ??= Date.now() + limitOf(step.waitForMs);
      return askUntil<Answer>(run, {
        limitMs: endsAt - Date.now(),
        everyMs: waitMs.look,
        ask: () => run.fastStep(page, { kind: 'act', action, locator, ...input }),
        isGood: ({ error }) => error !== 'option-not-found',
      });
    },
  };
}

/** Clicks, types or selects once the page is ready, and checks that the action took effect. */
export const interact: PageStepHandler = async (given, run, page) => {
  const step = await followSuggestion(given, run, page);
  if (typeof step === 'string') return entryOf(given)({ ok: false, reason: 'ambiguous', error: step });
  const interaction = createInteraction(step, run, page);
  const { locator, value, input, isConfirmed, intent, action, skip, toggleState } = interaction;
  if (isToggleForInput(step)) return skip('输入步骤错误指向勾选控件，已阻止跨控件类型执行', 'invalid-input-on-toggle');

  // Only a date stays shown in its field: an editable table uses one field for all its cells.
  const isDate = action === 'input' && isConfirmed && toFieldDate('date', String(value)) !== undefined;
  let readiness: Prepared | undefined;
  return act<Answer>(step, run, page, {
    async isNeedless() {
      const toggle = await toggleState();
      return toggle?.isWanted && toggle.isConsistent ? skip('勾选状态已符合演示时的状态', 'already-in-target-state', 'fast') : undefined;
    },
    async perform() {
      const first: Answer | undefined =
        action === 'click' ? await run.operate(page, { kind: 'act', action, locator, needsReach: true, ...input }) : undefined;
      if (first && !harmlessMisses.includes(first.status)) return first;
      readiness = first && (await prepareInteractiveTarget(run, page, locator, first));
      if (isDate) await run.operate(page, openCalendar(locator, run.listItem));
      const answer = readiness === undefined || readiness.status === 'ok' ? await interaction.operate() : readiness;
      if (!harmlessMisses.includes(answer.status) || (await toggleState())?.isWanted) return answer;
      return (await operateAfterHover(interaction)) ?? answer;
    },
    failure: failureMessage({ status: '' }, intent),
    recover: answer => recover(interaction, answer, readiness),
    conclude({ typed, document, recovered }) {
      // A secret isn't compared again: by then, the page may be another one.
      const isCompared = typed !== undefined && !holdsSecret(value, run);
      const field = { locator, item: run.listItem, value: typed ?? '', document, intent, isPicked: input.isPicked };
      if (action === 'input') noteTyped(run, isCompared ? { ...field, isConfirmed: isDate } : undefined);
      return recovered ? { recovered } : {};
    },
  });
};

/** The target may be in a closed menu: hovers its recorded ancestors and acts again. */
async function operateAfterHover({ step, run, page, report, operate }: Interaction): Promise<Answer | undefined> {
  const ancestorTexts = (step.ui?.ancestors ?? []).map(({ text }) => text).filter(Boolean);
  if (ancestorTexts.length === 0) return undefined;
  const revealed = await run.operate(page, { kind: 'hoverReveal', ancestorTexts });
  if (revealed.status !== 'ok' || !(revealed.hovered > 0)) return undefined;
  await run.waitDuration(waitMs.afterHover);
  const again = await operate();
  if (again.status === 'ok') report('step-recovered', '悬停父菜单后命中');
  return again.status === 'ok' || again.status === 'timeout' ? { ...again, recovered: 'hover' } : undefined;
}

/** The result of an action that the page hasn't carried out: it may not have been needed, or the web agent may do it. */
async function recover(interaction: Interaction, answer: Answer, readiness?: Prepared): Promise<TraceEntry> {
  const { step, run, page, locator, intent, entry, skip, toggleState } = interaction;
  const { status } = answer;
  if (status === 'timeout' || status === 'no-page' || status === 'foreign-site')
    return entry(replyResult(answer, failureMessage(answer, intent)));
  if ((await toggleState())?.isWanted) return skip('定位失败但勾选状态已正确', 'state-already-correct', 'fast');
  const skipped = harmlessMisses.includes(status) ? await skipIfOptional(interaction) : undefined;
  if (skipped) return skipped;

  const evidence = await locatorFailureEvidence(run, page, locator, readiness);
  const isDisabled = status === 'miss' && evidence.isDisabled;
  const refused = isDisabled && (await refusalByField(step, run, page));
  if (refused) return entry({ ...refused, evidence });
  const why = { ...answer, ...(isDisabled && { error: 'target-disabled' }) };
  const isCovered = evidence.count === 0 && evidence.matches.length > 0;
  const failure = entry({
    ...{ ok: false, reason: status || 'miss', evidence },
    error: failureMessage(why, intent, evidence.similar),
    ...(status === 'miss' && !whyFailed(why, evidence.similar) && { notFound: isCovered ? covered : notFound(locator) }),
  });
  return shouldUseTendril(step, failure, run) ? handToAgent(interaction, failure) : failure;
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

/** What isn't there. A page that hasn't loaded, or asks for a sign-in, is the better reason, see `explainMiss`. */
function notFound(locator: StepLocator): string {
  const nameOf = ({ text, domText, ariaLabel, labelText, placeholder }: Partial<StepLocator>) =>
    (text || domText || ariaLabel || labelText || placeholder || '').trim().slice(0, 48);
  const shown = nameOf(locator);
  const row = nameOf(locator.anchors?.find(({ relation }) => relation === 'sameRow')?.locator ?? {});
  return shown ? `页面上没有找到${row && `「${row}」的`}「${shown}」` : '页面上没有找到这个元素';
}

/** Why a page hasn't carried out an action, as far as its answer says; may be empty. */
function whyFailed({ status, error }: Answer, similar: string[]): string {
  if (error) return Object.hasOwn(actionErrors, error) ? actionErrors[error] : error;
  if (similar.length > 0) return `页面上只有${similar.map(text => `“${text}”`).join('、')}，请重新选择元素`;
  return status === 'occluded' ? covered : '';
}

function failureMessage(answer: Answer, intent: string, similar: string[] = []) {
  if (answer.status === 'ambiguous') return `定位到 ${answer.count || '多个'} 个“${intent}”候选元素，请配置元素匹配方式`;
  const why = whyFailed(answer, similar);
  return `未能完成「${intent}」${why && `：${why}`}`;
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
    const perform = () => run.operate(page, { kind: 'act', action: 'click', locator: { ...locator, toggle: false } });
    await act(step, run, page, { locator: null, isSearched: false, perform, failure: '' });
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
