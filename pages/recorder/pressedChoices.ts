import { isShown, recordedElement } from '../locator';
import type { Inputs } from './inputs';
import type { RecorderSession } from './session';
import { floatingSurfaceOf } from './surfaces';

/** Many lists take a choice when the button goes down or up, and are gone before the browser can send a click. */
export function createPressedChoices({ report, describe }: RecorderSession, { baselineFor }: Pick<Inputs, 'baselineFor'>) {
  let pressed: { element: Element; record(): void } | undefined;
  return {
    /** The element is described now, while it is still there. */
    onPress(target: Element) {
      const element = recordedElement(target);
      pressed = undefined;
      if (!element || !floatingSurfaceOf(element)) return;
      const step = { type: 'click' as const, ...describe(element), loadingBaseline: baselineFor(element) };
      pressed = { element, record: () => report(step) };
    },
    onRelease() {
      const released = pressed;
      // The click, if there is one, comes before this timer.
      setTimeout(() => {
        if (released && pressed === released && !isShown(released.element)) released.record();
      });
    },
    /** A click has come after all, or the recording is over. */
    forget() {
      pressed = undefined;
    },
  };
}
