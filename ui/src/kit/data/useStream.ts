/*
 * Runs one cancellable request whose messages arrive while it is under way, and turns its end into
 * an `Outcome`. The ref `current` holds the stream's input, abort controller and promise: `run`
 * consults it to join, refuse or start, and `stop` aborts through it. `running` and `error` mirror
 * this for rendering.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { sentenceOf } from './errorTexts';
import { isEqual } from './isEqual';
import type { Outcome } from './outcome';
import { useLatest } from './useLatest';

/**
 * A streamed response. One runs at a time, and it is aborted on unmount. A stop is not a failure: `run` then ends without a value or an
 * `error`. A failure is shown in place.
 */
export function useStream<Input, Message, Value>(
  work: (input: Input, onMessage: (message: Message) => void, signal: AbortSignal) => Promise<Value>,
  onMessage: (message: Message) => void,
  failure: string,
): { run(input: Input): Promise<Outcome<Value>>; stop(): void; running: boolean; error?: string } {
  const latest = useLatest({ work, onMessage, failure });
  const current = useRef<{ input: Input; control: AbortController; end: Promise<Outcome<Value>> }>(undefined);
  const [running, setRunning] = useState(false);
  const [error, setError] = useState<string>();

  const stop = useCallback(() => current.current?.control.abort(), []);
  useEffect(() => stop, [stop]);

  const run = useCallback(
    (input: Input): Promise<Outcome<Value>> => {
      const running = current.current;
      // Equal input joins the stream under way; different input gets a failed outcome and leaves
      // `error` alone. An aborted stream no longer blocks a new one, even if its work hasn't
      // settled yet.
      if (running && !running.control.signal.aborted)
        return isEqual(running.input, input) ? running.end : Promise.resolve(nothing('另一个请求还在进行'));
      const control = new AbortController();
      const { signal } = control;
      const follow = async (): Promise<Outcome<Value>> => {
        const { work, failure } = latest.current;
        try {
          // Messages that arrive after an abort are dropped; for the others the callback is looked
          // up at that moment.
          const value = await work(input, message => !signal.aborted && latest.current.onMessage(message), signal);
          return signal.aborted ? nothing() : { ok: true, value };
        } catch (cause) {
          if (signal.aborted) return nothing();
          const sentence = sentenceOf(cause, failure);
          setError(sentence);
          return { ok: false, error: sentence, reported: false, cause };
        } finally {
          // After a stop, the next stream may have started already.
          if (current.current?.control === control) {
            current.current = undefined;
            setRunning(false);
          }
        }
      };
      setError(undefined);
      setRunning(true);
      // Starting in a microtask lets `current` be set before `work` runs, so that the `finally`
      // above can recognise its own stream.
      const end = Promise.resolve().then(follow);
      current.current = { input, control, end };
      return end;
    },
    [latest],
  );
  return { run, stop, running, error };
}

const nothing = (error = '') => ({ ok: false, error, reported: error === '', cause: undefined }) as const;
