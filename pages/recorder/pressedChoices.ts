import { isShown, recordedElement } from '../locator';
import type { Inputs } from './inputs';
import type { RecorderSession } from './session';
import { isOnFloatingSurface } from './surfaces';

/** Many lists select an option on mouse down or up, and are removed before the browser can send a click. */
export function createPressedChoices({ report, describe }: RecorderSession, { baselineFor }: Pick<Inputs, 'baselineFor'>) {
  let pressed: { element: Element; isReleased: boolean; record(): void } | undefined;

  /** Records a released press that no click followed, if its element has been removed. */
  function flush() {
    if (!pressed?.isReleased) return;
    if (!isShown(pressed.element)) pressed.record();
    pressed = undefined;
  }

  return {
    flush,
    /** The element is described now, while it is still there. */
    onPress(target: Element) {
      flush();
      const element = recordedElement(target);
      pressed = undefined;
      if (!element || !isOnFloatingSurface(element)) return;
      const step = { type: 'click' as const, ...describe(element), loadingBaseline: baselineFor(element) };
      pressed = { element, isReleased: false, record: () => report(step) };
    },
    onRelease() {
      if (!pressed) return;
      pressed.isReleased = true;
      setTimeout(flush); // the click, if any, fires before this
    },
    /** Called when a click follows after all, or the recording ends. */
    forget() {
      pressed = undefined;
    },
  };
}
