import { useEffect, useRef, useState } from 'react';
import type { Choice } from './fields';

const typingPauseMs = 250;

/** Options that a server finds for the typed text; only the response for the latest text is used. */
export function useFetchedChoices(load?: (typed: string, signal: AbortSignal) => Promise<Choice[]>) {
  const [state, setState] = useState<{ options: Choice[]; loading: boolean; error?: string }>({ options: [], loading: false });
  const asked = useRef<{ typed?: string; timer: ReturnType<typeof setTimeout>; call: AbortController }>(undefined);

  const stop = () => {
    clearTimeout(asked.current?.timer);
    asked.current?.call.abort();
  };
  useEffect(() => stop, []);

  function ask(typed: string, waitMs: number) {
    if (!load) return;
    stop();
    const call = new AbortController();
    const timer = setTimeout(async () => {
      try {
        const options = await load(typed, call.signal);
        if (!call.signal.aborted) setState({ options, loading: false });
      } catch (failure) {
        if (call.signal.aborted) return;
        // Allow a retry with the same text.
        asked.current!.typed = undefined;
        setState({ options: [], loading: false, error: (failure instanceof Error && failure.message) || '选项加载失败，请重试' });
      }
    }, waitMs);
    asked.current = { typed, timer, call };
    setState(old => ({ options: old.options, loading: true }));
  }

  return {
    ...state,
    open: () => asked.current?.typed === undefined && ask('', 0),
    type: (typed: string) => asked.current && asked.current.typed !== typed.trim() && ask(typed.trim(), typingPauseMs),
  };
}
