import { useCallback, useRef, useState } from 'react';
import { useLatest } from './useLatest';
import { type SaveOptions, useSave } from './useSave';

interface Turned {
  on: boolean;
  busy: boolean;
  /** The stored state when the user pressed; a different stored state since then comes from a newer load. */
  before: boolean;
}
interface Turn {
  id: string;
  on: boolean;
}

/**
 * A `useSave` for switches that show their new state before the server responds. `shown` maps the stored state to the one to draw. A failure
 * reverts the switch, and the state in the response overrides the requested one.
 */
export function useInstantSwitch<Value>(
  refreshes: string | string[],
  save: (id: string, on: boolean) => Promise<Value>,
  options: Pick<SaveOptions<Turn, Value>, 'success' | 'failure' | 'inPlace'> = {},
): { shown(id: string, stored: boolean): boolean; busy(id: string): boolean; turn(id: string, on: boolean): void } {
  const { run } = useSave(refreshes, ({ id, on }: Turn) => save(id, on), { failure: '设置失败', ...options, idOf: ({ id }) => id });
  const latest = useLatest(run);
  const turned = useRef(new Map<string, Turned>());
  const stored = useRef(new Map<string, boolean>());
  const [, redraw] = useState(0);

  const turn = useCallback(
    async (id: string, on: boolean) => {
      if (turned.current.get(id)?.busy) return;
      const before = stored.current.get(id) ?? !on;
      const put = (entry?: Turned) => {
        if (entry) turned.current.set(id, entry);
        else turned.current.delete(id);
        redraw(count => count + 1);
      };
      put({ on, busy: true, before });
      const outcome = await latest.current({ id, on });
      if (outcome.ok) put({ on: typeof outcome.value === 'boolean' ? outcome.value : on, busy: false, before });
      else put();
    },
    [latest],
  );

  return {
    shown(id, storedNow) {
      stored.current.set(id, storedNow);
      const entry = turned.current.get(id);
      if (!entry) return storedNow;
      if (!entry.busy && storedNow !== entry.before) {
        turned.current.delete(id);
        return storedNow;
      }
      return entry.on;
    },
    busy: id => turned.current.get(id)?.busy ?? false,
    turn: (id, on) => void turn(id, on),
  };
}
