/*
 * Opens the desktop client's element picker and tracks the pick in progress for the editors.
 * Target and anchor picks share one request routine and one error, but each has its own busy
 * state, set before the request and reset by the callback passed along.
 */
import { useState } from 'react';
import type { PickerOptions, PickerSelection } from '../../../../../common/browser/elementPicker';
import { qiwu } from '../../../host/desktop';
import { errorMessageOf } from '../../../kit';

const failures = {
  target: { nothing: '没有选到元素，请重新打开选择窗口。', broken: '元素选择窗口打开失败，请重试。' },
  anchor: { nothing: '没有选到辅助信息，请重新选择。', broken: '辅助信息选择窗口打开失败，请重试。' },
};

/** Lets the user point at elements of a live page. */
export function usePicking(url: string) {
  const [pickingTarget, setPickingTarget] = useState(false);
  // The slot whose anchor is being picked; undefined when none is, since 0 can be a slot.
  const [anchorSlot, setAnchorSlot] = useState<number>();
  const [error, setError] = useState('');

  /** Returns undefined on cancel or failure; after a failure `error` is set. */
  async function pick(kind: keyof typeof failures, options: PickerOptions, done: () => void): Promise<PickerSelection | undefined> {
    setError('');
    try {
      const answer = await qiwu?.browser.pickElement({ url, ...options });
      if (answer?.ok && answer.locator) return answer as unknown as PickerSelection;
      // Cancelling is silent. A missing client gives an undefined answer, which counts as nothing
      // picked and shows that message.
      if (!answer?.cancelled) setError(answer?.error || failures[kind].nothing);
    } catch (failure) {
      setError(errorMessageOf(failure, failures[kind].broken));
    } finally {
      // Runs on success, cancel and exception alike, so the busy state cannot get stuck once the
      // request settles.
      done();
    }
    return undefined;
  }

  return {
    available: qiwu?.browser.pickElement !== undefined,
    pickingTarget,
    anchorSlot,
    error,
    setError,
    pickTarget(options: PickerOptions) {
      setPickingTarget(true);
      return pick('target', options, () => setPickingTarget(false));
    },
    pickAnchor(slot: number, options: PickerOptions) {
      setAnchorSlot(slot);
      return pick('anchor', options, () => setAnchorSlot(undefined));
    },
  };
}
