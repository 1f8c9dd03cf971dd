import type { WebContents } from 'electron';
import type { StepLocator } from '../../common/skill/pageOperations';
import { withDebugger } from '../withDebugger';
import type { SkillRun } from './skillRun';
import { waitMs } from './waitTimes';

export interface NativeMove {
  focused: boolean;
  inputEventSent: boolean;
  inputEventApplied: boolean;
  cdpSent: boolean;
  cdpApplied: boolean;
}

/**
 * Moves the real mouse to a point, which is the only way to trigger the page's `:hover` rules. An accepted event can still have no effect, so
 * the page is checked each time, and the second method is used only if the first had none. The point is in page coordinates, before zoom.
 */
export async function movePointer(
  run: SkillRun,
  page: WebContents,
  { x, y }: { x: number; y: number },
  hasEffect: () => Promise<boolean>,
): Promise<NativeMove & { ok: boolean; error: string }> {
  const errors: string[] = [];
  const focusedBefore = page.isFocused();
  const zoom = page.getZoomFactor();
  const inView = { x: Math.round(x * zoom), y: Math.round(y * zoom) };
  const isHovered = async () => {
    await run.waitDuration(waitMs.afterMouseMove);
    return hasEffect();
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
    try {
      await withDebugger(page, async port => {
        // Whether this command takes page pixels or view pixels depends on the browser engine, so try both.
        for (const place of zoom === 1 ? [inView] : [inView, { x, y }]) {
          const event = { type: 'mouseMoved', ...place, button: 'none', buttons: 0, pointerType: 'mouse' };
          await run.withRunAbort(port.sendCommand('Input.dispatchMouseEvent', event));
          move.cdpSent = true;
          move.cdpApplied = await isHovered();
          if (move.cdpApplied) break;
        }
      });
      if (!move.cdpApplied) errors.push('CDP: mouseMoved 已发送，但目标没有进入 CSS :hover 状态');
    } catch (error) {
      if (run.signal.aborted) throw error;
      errors.push(`CDP: ${(error as Error).message}`);
    }
  }
  const error = errors.join('；');
  run.log(
    `鼠标悬停 focused=${focusedBefore} ${Object.entries(move)
      .map(([name, value]) => `${name}=${value}`)
      .join(' ')}${error && ` ${error}`}`,
  );
  return { ok: move.inputEventApplied || move.cdpApplied, focused: focusedBefore, ...move, error };
}

/** Moves the mouse over the menu that hides a target, unless it is there already. Returns false if there is no such menu. */
export async function openMenuOf(run: SkillRun, page: WebContents, locator: StepLocator): Promise<boolean> {
  if (locator.inFrame) return false; // a point inside a frame is relative to the frame, not to the page
  const look = () => run.operate(page, { kind: 'hiddenUnder', locator });
  const menu = await look();
  if (menu.status !== 'ok' || menu.hovered) return menu.status === 'ok';
  await movePointer(run, page, menu, async () => {
    const now = await look();
    return now.status !== 'ok' || now.hovered;
  });
  return true;
}
