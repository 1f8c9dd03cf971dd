import { useSyncExternalStore } from 'react';
import { currentBeijingValue } from '../format/beijingTime';
import { onComingBack } from './comingBack';

const checkEveryMs = 20_000;

/** The current day in Beijing. A page that stays open is rendered again on the next day. */
export const useToday = (): string => useSyncExternalStore(watchClock, () => currentBeijingValue('date'));

function watchClock(check: () => void): () => void {
  const timer = setInterval(check, checkEveryMs);
  // Timers are slow in a hidden window and stand still while the computer sleeps.
  const stop = onComingBack(check);
  return () => {
    clearInterval(timer);
    stop();
  };
}
