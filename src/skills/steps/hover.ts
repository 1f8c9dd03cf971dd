import { act } from '../act';
import { movePointer, type NativeMove } from '../nativePointer';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** A menu that opens may push its entry away from under the pointer, and so may the next one that the pointer is on then. */
const maxTries = 3;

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
        const look = () => run.operate(page, { kind: 'hoverState', locator: step.locator });
        const isHovered = async () => {
          const state = await look();
          return state.status === 'ok' && state.hovered;
        };
        let move: Awaited<ReturnType<typeof movePointer>>;
        let tries = maxTries;
        do {
          const now = await look();
          move = await movePointer(run, page, now.status === 'ok' ? now : answer, isHovered);
        } while (!move.ok && --tries > 0);
        const { ok, error, ...sent } = move;
        const unsent = `鼠标悬停事件发送失败：${error || '当前浏览器不支持原生鼠标事件'}`;
        if (!ok) return { ok, reason: 'native-input-failed', error: unsent };
        nativeInput = sent;
      }
      await run.waitDuration(durationMs);
      return { durationMs, nativeInput };
    },
  });
};
