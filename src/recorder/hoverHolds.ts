import type { WebContents } from 'electron';
import type { HoverPreview } from '../../common/recording';
import { attachDebugger } from '../withDebugger';

interface Hold {
  page: WebContents;
  forcedNodeIds: number[];
  /** Gives the page's debugger back. */
  detach(): void;
}

const replayMs = 80;

/** Keeps hover popups open, by moving the real pointer or by forcing the page's `:hover` rules. */
export function createHoverHolds({ isRecording, log }: { isRecording(): boolean; log(message: string): void }) {
  /** Each page's active or pending hold; the latest request wins. */
  const holds = new Map<number, { hold?: Hold }>();

  async function forceRecordedHover(page: WebContents, selector: string): Promise<Hold | undefined> {
    const client = page.debugger;
    let detach = () => {};
    try {
      detach = attachDebugger(page);
      await client.sendCommand('DOM.enable');
      await client.sendCommand('CSS.enable');
      const { root } = await client.sendCommand('DOM.getDocument', { depth: -1, pierce: true });
      const { nodeId } = await client.sendCommand('DOM.querySelector', { nodeId: root.nodeId, selector });
      if (!nodeId) throw new Error('悬停元素已离开页面');
      await client.sendCommand('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: ['hover'] });
      return { page, forcedNodeIds: [nodeId], detach };
    } catch (error) {
      detach();
      log(`冻结录制悬停状态失败：${(error as Error).message}`);
      return undefined;
    }
  }

  async function release({ page, forcedNodeIds, detach }: Hold) {
    if (page.isDestroyed() || !page.debugger.isAttached()) return;
    for (const nodeId of forcedNodeIds) {
      const nothing = { nodeId, forcedPseudoClasses: [] };
      await page.debugger.sendCommand('CSS.forcePseudoState', nothing).catch(() => {}); // the node was removed, along with its forced state
    }
    detach();
  }

  async function clearHoverHold(pageId?: number) {
    const entries = pageId === undefined ? Array.from(holds) : Array.from(holds).filter(([id]) => id === pageId);
    for (const [id] of entries) holds.delete(id);
    await Promise.all(entries.map(([, { hold }]) => hold && release(hold)));
  }

  function movePointer(page: WebContents, x: number, y: number) {
    if (page.isDestroyed()) return void clearHoverHold(page.id);
    try {
      page.focus();
      const zoom = page.getZoomFactor(); // the point is in page coordinates, so apply the zoom
      page.sendInputEvent({ type: 'mouseMove', x: Math.round(x * zoom), y: Math.round(y * zoom), movementX: 0, movementY: 0 });
    } catch (error) {
      log(`恢复录制悬停状态失败：${(error as Error).message}`);
    }
  }

  return {
    clearHoverHold,
    async preview(page: WebContents, { x: givenX, y: givenY, hold, selector, inFrame }: Partial<HoverPreview>) {
      const [x, y] = [Math.round(Number(givenX)), Math.round(Number(givenY))];
      if (inFrame === true || !(x >= 0 && y >= 0 && Number.isFinite(x + y))) return;
      const { id } = page;
      // Registered synchronously, so that any later request supersedes it.
      const request: { hold?: Hold } = {};
      const cleared = clearHoverHold(id);
      if (hold === true) holds.set(id, request);
      await cleared;
      if (hold === false) return;
      if (hold !== true) {
        movePointer(page, x, y);
        setTimeout(() => isRecording() && movePointer(page, x, y), replayMs);
        return;
      }
      const forced = holds.get(id) === request && selector ? await forceRecordedHover(page, String(selector)) : undefined;
      if (holds.get(id) === request && forced && isRecording()) request.hold = forced;
      else {
        if (holds.get(id) === request) holds.delete(id);
        if (forced) await release(forced);
      }
    },
  };
}
