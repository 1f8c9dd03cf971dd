/*
 * Waits for a pause in typing, calls `load` and keeps its options as state. `open` and `type` both
 * go through `ask`, which ends the previous request before starting another, while `asked`
 * remembers the latest text without causing a render.
 */
import { useEffect, useRef, useState } from 'react';
import type { Choice } from './fields';

const typingPauseMs = 250;

/** Options that a server finds for the typed text; only the response for the latest text is used. */
export function useFetchedChoices(load?: (typed: string, signal: AbortSignal) => Promise<Choice[]>) {
  const [state, setState] = useState<{ options: Choice[]; loading: boolean; error?: string }>({ options: [], loading: false });
  const asked = useRef<{ typed: string; failed?: boolean; timer: ReturnType<typeof setTimeout>; call: AbortController }>(undefined);

  const stop = () => {
    clearTimeout(asked.current?.timer);
    asked.current?.call.abort();
  };
  useEffect(() => stop, []);

  function ask(typed: string, waitMs: number) {
    if (!load) return;
    // Without this, a slow response for an older text could replace the options of a newer one.
    stop();
    const call = new AbortController();
    const timer = setTimeout(async () => {
      try {
        const options = await load(typed, call.signal);
        if (!call.signal.aborted) setState({ options, loading: false });
      } catch (failure) {
        // By now `asked` may belong to a newer request, which must not be marked as failed.
        if (call.signal.aborted) return;
        asked.current!.failed = true;
        setState({ options: [], loading: false, error: (failure instanceof Error && failure.message) || '选项加载失败，请重试' });
      }
    }, waitMs);
    asked.current = { typed, timer, call };
    setState(old => ({ options: old.options, loading: true }));
  }

  return {
    ...state,
    /** Also asks again after a failure. */
    open: () => (!asked.current || asked.current.failed) && ask(asked.current?.typed ?? '', 0),
    type(typed: string) {
      const text = typed.trim();
      const { typed: last, failed } = asked.current ?? { typed: '' };
      // After `ab`, typing `ab ` asks nothing unless the last request failed.
      if (text !== last || failed) ask(text, typingPauseMs);
    },
  };
}
