import { useEffect, useEffectEvent, useRef } from 'react';
import { isActiveStatus } from '../../../api/creation';

/** Calls back each time one of the tasks has started or ended. */
export function useActiveTasks(tasks: { id: string; status?: string }[], onChange: () => void): void {
  const active = tasks
    .filter(({ status }) => isActiveStatus(status))
    .map(({ id }) => id)
    .join();
  const known = useRef('');
  const report = useEffectEvent(onChange);
  useEffect(() => {
    if (known.current === active) return;
    known.current = active;
    report();
  }, [active]);
}
