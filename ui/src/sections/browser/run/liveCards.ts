import type { BrowserRunCard } from '../../../../../common/api/browser';

/**
 * The newest state of each card that this page has changed. The chat's copy lags behind: its reloads are throttled, and can be
 * dropped or arrive out of order.
 */
export function createLiveCards() {
  const cards = new Map<string, BrowserRunCard>();
  const listeners = new Set<() => void>();
  return {
    get: (messageId: string) => cards.get(messageId),
    set(messageId: string, card: BrowserRunCard) {
      cards.set(messageId, card);
      for (const listener of listeners) listener();
    },
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
export type LiveCards = ReturnType<typeof createLiveCards>;
