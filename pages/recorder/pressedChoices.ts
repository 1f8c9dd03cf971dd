import type { RecordEvent } from '../../common/recording';
import { isShown, recordedElement } from '../locator';
import type { Inputs } from './inputs';
import type { RecorderSession } from './session';
import { isOnFloatingSurface } from './surfaces';

/** A pointer that moves further than this between press and release drags. */
const maxMove = 4;

interface Press {
  element: Element;
  x: number;
  y: number;
  release?: 'here' | 'elsewhere';
  /** The step for an element on a list or panel, described while that is still there. */
  choice?: Omit<RecordEvent, 'ts' | 'url'>;
  /** Ends the watch for it. */
  wasTakenOut(): boolean;
}

/**
 * The browser sends no click if the page takes the pressed element out of the document. Many lists are removed as soon as an option is
 * pressed; charts and diagrams put their parts back in another order.
 */
export function createPressedChoices({ report, describe }: RecorderSession, { baselineFor }: Pick<Inputs, 'baselineFor'>) {
  let pressed: Press | undefined;
  const stepOf = (element: Element) => ({ type: 'click' as const, ...describe(element), loadingBaseline: baselineFor(element) });

  /** Records a released press that no click has followed, if the page is the cause. */
  function flush() {
    if (!pressed?.release) return;
    const { element, release, choice } = pressed;
    const isPutBack = pressed.wasTakenOut() && release === 'here' && isShown(element);
    if (isPutBack || (choice && !isShown(element))) report(choice ?? stepOf(element));
    pressed = undefined;
  }
  function forget() {
    pressed?.wasTakenOut();
    pressed = undefined;
  }

  return {
    flush,
    onPress(target: Element, { clientX: x, clientY: y }: PointerEvent) {
      flush();
      forget();
      const element = recordedElement(target);
      if (!element) return;
      const choice = isOnFloatingSurface(element) ? stepOf(element) : undefined;
      pressed = { element, x, y, choice, wasTakenOut: watchRemoval(target) };
    },
    onRelease({ clientX, clientY }: PointerEvent) {
      if (!pressed) return;
      pressed.release = Math.hypot(pressed.x - clientX, pressed.y - clientY) <= maxMove ? 'here' : 'elsewhere';
      setTimeout(flush); // the click, if any, fires before this
    },
    /** Called when a click follows after all, or the recording ends. */
    forget,
  };
}

/** Watches until the returned function is called, which tells whether the element has been taken out of its document, if only for a moment. */
function watchRemoval(element: Element): () => boolean {
  let isRemoved = false;
  const note = (changes: MutationRecord[]) => {
    isRemoved ||= changes.some(({ removedNodes }) => Array.from(removedNodes).some(node => node.contains(element)));
  };
  const observer = new MutationObserver(note);
  observer.observe(element.ownerDocument, { childList: true, subtree: true });
  return () => {
    note(observer.takeRecords());
    observer.disconnect();
    return isRemoved;
  };
}
