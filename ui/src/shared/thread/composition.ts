import { useEffect } from 'react';

/** What an input method composes is garbled when its text is replaced, so whatever replaces it waits. */
export function createComposition() {
  let composing = false;
  let waiting: (() => void)[] = [];
  return {
    /** Calls `act` once nothing is being composed. */
    whenComposed(act: () => void): void {
      if (composing) waiting.push(act);
      else act();
    },
    setComposing(next: boolean): void {
      composing = next;
      if (next) return;
      const due = waiting;
      waiting = [];
      for (const act of due) act();
    },
  };
}

/** The properties of the element around a text box that report to a composition. */
export function useComposition({ setComposing }: Pick<ReturnType<typeof createComposition>, 'setComposing'>) {
  useEffect(() => () => setComposing(false), [setComposing]); // a box that is removed doesn't tell its end
  return { onCompositionStart: () => setComposing(true), onCompositionEnd: () => setComposing(false) };
}
