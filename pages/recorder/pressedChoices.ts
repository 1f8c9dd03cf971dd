import { isShown, recordedElement } from '../locator';
import type { Inputs } from './inputs';
import type { RecorderSession } from './session';
import { floatingSurfaceOf } from './surfaces';

/** Many lists take a choice when the button goes down or up, and are gone before the browser can send a click. */
export function createPressedChoices({ report, describe }: RecorderSession, { baselineFor }: Pick<Inputs, 'baselineFor'>) {
  let pressed: { element: Element; isReleased: boolean; record(): void } | undefined;

  /** Records a released press that no click has followed, if its element has gone. */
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
      if (!element || !floatingSurfaceOf(element)) return;
      const step = { type: 'click' as const, ...describe(element), loadingBaseline: baselineFor(element) };
      pressed = { element, isReleased: false, record: () => report(step) };
    },
    onRelease() {
      if (!pressed) return;
      pressed.isReleased = true;
      setTimeout(flush); // the click, if there is one, comes before this
    },
    /** A click has come after all, or the recording is over. */
    forget() {
      pressed = undefined;
    },
  };
}
