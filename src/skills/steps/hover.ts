import { act } from '../act';
import { movePointer, type NativeMove } from '../nativePointer';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

export const hover: PageStepHandler = async (step, run, page) => {
  const durationMs = Math.floor(Number(step.durationMs ?? 2000));
  if (!(durationMs >= 0 && durationMs <= 60_000)) return entryOf(step)({ ok: false, error: '悬停时长必须在 0 到 60000 毫秒之间' });
  return act(step, run, page, {
    perform: () => run.fastStep(page, { kind: 'hover', locator: step.locator }),
    failure: '未找到要悬停的目标元素',
    async conclude(answer) {
      let nativeInput: Partial<NativeMove> = { inputEventSent: false, cdpSent: false };
      // A point inside a frame is relative to the frame, not to the page.
      if (!step.locator?.inFrame && 'x' in answer) {
        const { ok, error, ...sent } = await movePointer(run, page, answer, async () => {
          const state = await run.operate(page, { kind: 'hoverState', locator: step.locator });
          return state.status === 'ok' && state.hovered;
        });
        const unsent = `鼠标悬停事件发送失败：${error || '当前浏览器不支持原生鼠标事件'}`;
        if (!ok) return { ok, reason: 'native-input-failed', error: unsent };
        nativeInput = sent;
      }
      await run.waitDuration(durationMs);
      return { durationMs, nativeInput };
    },
  });
};
