import { useCallback, useRef, useState } from 'react';
import { toast } from '../layout/toast';
import { sentenceOf } from './outcome';
import { useLatest } from './useLatest';

interface Turned {
  on: boolean;
  busy: boolean;
  /** The stored state when the user pressed; a different stored state since then comes from a newer load. */
  before: boolean;
}

/**
 * Optimistic switches, which show their new state before the server responds. `shown` maps the stored state to the one to draw. A failure
 * reverts the switch, and the state in the response overrides the requested one.
 */
export function useInstantSwitch(
  save: (id: string, on: boolean) => Promise<unknown>,
  options: { success?: string; failure?: string } = {},
): { shown(id: string, stored: boolean): boolean; busy(id: string): boolean; turn(id: string, on: boolean): void } {
  const latest = useLatest({ save, options });
  const turned = useRef(new Map<string, Turned>());
  const stored = useRef(new Map<string, boolean>());
  const [, redraw] = useState(0);

  const turn = useCallback(
    async (id: string, on: boolean) => {
      if (turned.current.get(id)?.busy) return;
      const { save, options } = latest.current;
      const before = stored.current.get(id) ?? !on;
      const put = (entry?: Turned) => {
        if (entry) turned.current.set(id, entry);
        else turned.current.delete(id);
        redraw(count => count + 1);
      };
      put({ on, busy: true, before });
      try {
        const answered = await save(id, on);
        put({ on: typeof answered === 'boolean' ? answered : on, busy: false, before });
        if (options.success) toast.success(options.success);
      } catch (error) {
        put();
        toast.error(sentenceOf(error, options.failure ?? '设置失败'));
      }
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
