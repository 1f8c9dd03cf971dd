import type { WebContents } from 'electron';
import type { StepLocator } from '../../../common/skill/pageOperations';
import { progressIntent } from '../progress';
import type { SkillRun } from '../skillRun';
import { waitForTarget } from '../waits';
import { waitMs } from '../waitTimes';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';

export const hover: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const durationMs = Math.floor(Number(step.durationMs ?? 2000));
  if (!(durationMs >= 0 && durationMs <= 60_000)) return entry({ ok: false, error: '悬停时长必须在 0 到 60000 毫秒之间' });
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step), durationMs });
  await waitForTarget(run, page, step, step.locator);
  const answer = await run.fastStep(page, { kind: 'hover', locator: step.locator });
  if (answer.status !== 'ok') return entry(outcomeOf(answer, '未找到要悬停的目标元素'));

  let nativeInput: Partial<NativeMove> = { inputEventSent: false, cdpSent: false };
  // A point inside a frame is relative to the frame, not to the page.
  if (!step.locator?.inFrame) {
    const { ok, error, focusedBefore, ...sent } = await dispatchNativeMouseMove(run, page, answer, step.locator);
    if (!ok) {
      return entry({
        ok: false,
        reason: 'native-input-failed',
        error: `鼠标悬停事件发送失败：${error || '当前浏览器不支持原生鼠标事件'}`,
      });
    }
    nativeInput = { focused: focusedBefore, ...sent };
  }
  await run.waitDuration(durationMs);
  return entry({ ok: true, matchedText: answer.matchedText, durationMs, nativeInput });
};

interface NativeMove {
  focused: boolean;
  inputEventSent: boolean;
  inputEventApplied: boolean;
  cdpSent: boolean;
  cdpApplied: boolean;
}

/**
 * Moves the real mouse over a target, which is the only way to trigger the page's `:hover` rules. An accepted event can still have no
 * effect, so the page is checked each time, and the second method is used only if the first had none. The point is in page coordinates,
 * before zoom.
 */
async function dispatchNativeMouseMove(run: SkillRun, page: WebContents, { x, y }: { x: number; y: number }, locator?: StepLocator) {
  const errors: string[] = [];
  const focusedBefore = page.isFocused();
  const zoom = page.getZoomFactor();
  const inView = { x: Math.round(x * zoom), y: Math.round(y * zoom) };
  const isHovered = async () => {
    await run.waitDuration(waitMs.afterMouseMove);
    const state = await run.operate(page, { kind: 'hoverState', locator });
    return state.status === 'ok' && state.hovered;
  };
  const move = { inputEventSent: false, inputEventApplied: false, cdpSent: false, cdpApplied: false };

  if (!focusedBefore) errors.push('原生输入: 目标页面没有焦点，鼠标事件无法可靠生效');
  else {
    try {
      page.sendInputEvent({ type: 'mouseMove', ...inView, movementX: 0, movementY: 0 });
      move.inputEventSent = true;
      move.inputEventApplied = await isHovered();
      if (!move.inputEventApplied) errors.push('原生输入: mouseMove 已发送，但目标没有进入 :hover 状态');
    } catch (error) {
      if (run.signal.aborted) throw error;
      errors.push(`原生输入: ${(error as Error).message}`);
    }
  }
  if (!move.inputEventApplied) {
    const attaches = !page.debugger.isAttached();
    try {
      if (attaches) page.debugger.attach('1.3');
      // Whether this command takes page pixels or view pixels depends on the browser engine, so try both.
      for (const place of zoom === 1 ? [inView] : [inView, { x, y }]) {
        const event = { type: 'mouseMoved', ...place, button: 'none', buttons: 0, pointerType: 'mouse' };
        await run.withRunAbort(page.debugger.sendCommand('Input.dispatchMouseEvent', event));
        move.cdpSent = true;
        move.cdpApplied = await isHovered();
        if (move.cdpApplied) break;
      }
      if (!move.cdpApplied) errors.push('CDP: mouseMoved 已发送，但目标没有进入 CSS :hover 状态');
    } catch (error) {
      if (run.signal.aborted) throw error;
      errors.push(`CDP: ${(error as Error).message}`);
    } finally {
      if (attaches) {
        try {
          page.debugger.detach();
        } catch {
          // the debugger was detached when the page closed
        }
      }
    }
  }
  const error = errors.join('；');
  run.log(
    `鼠标悬停 focused=${focusedBefore} ${Object.entries(move)
      .map(([name, value]) => `${name}=${value}`)
      .join(' ')}${error && ` ${error}`}`,
  );
  return { ok: move.inputEventApplied || move.cdpApplied, focusedBefore, ...move, error };
}
