import { isElement } from '../locator';
import type { Layers } from '../overlay/layers';
import { createPickBoxes } from '../overlay/pickBoxes';
import type { Bar } from './bar';

const auxiliaryKinds = 'a, button, [role], input, select, textarea, label, li, td, th, div, span';

interface PendingPick {
  operated: Element;
  /** Called without an element if the user gives up or clicks something that can't help. */
  onPicked(auxiliary?: Element): void;
}

/** While it is active, the user's next click picks an element that distinguishes the operated one from its duplicates. */
export function createAuxiliaryPick(layers: Layers, bar: Bar) {
  const boxes = createPickBoxes(layers, '__qiwu_rec_auxiliary_selection');
  let pendingRepeatAuxiliary: PendingPick | undefined;

  function auxiliaryAt({ target }: Event, { operated }: PendingPick): Element | undefined {
    const element = isElement(target) ? (target.closest(auxiliaryKinds) ?? target) : undefined;
    const isUseless = element === document.body || element === document.documentElement || element === operated;
    return isUseless ? undefined : element;
  }

  /** Ends the pick without an answer. */
  function close(): PendingPick | undefined {
    const ended = pendingRepeatAuxiliary;
    pendingRepeatAuxiliary = undefined;
    boxes.closeAuxiliarySelection();
    if (ended) bar.setPicking(false);
    return ended;
  }

  return {
    start(pick: PendingPick) {
      pendingRepeatAuxiliary = pick;
      bar.setPicking(true);
      boxes.showAuxiliarySelection(pick.operated);
    },
    isActive: () => pendingRepeatAuxiliary !== undefined,
    onPointerMove(event: Event) {
      if (pendingRepeatAuxiliary) boxes.highlightAuxiliaryCandidate(auxiliaryAt(event, pendingRepeatAuxiliary));
    },
    onClick(event: Event) {
      const ended = close();
      ended?.onPicked(auxiliaryAt(event, ended));
    },
    redraw: boxes.redrawAuxiliarySelection,
    cancel: () => close()?.onPicked(),
    close,
  };
}
export type AuxiliaryPick = ReturnType<typeof createAuxiliaryPick>;
