/*
 * Loads pages one at a time and reports each new state through a callback. A generation number
 * ties an answer to the list that asked for it, so resetting or disposing makes pending answers
 * void.
 */
import { type FeedbackItem, feedbackPageSize } from '../../../../../common/api/feedback';
import { sentenceOf } from '../../../kit';

export const unreadRecords = { items: [] as FeedbackItem[], page: 0, total: 0, loading: false, error: '', hasMore: true };
type FeedbackRecordsState = typeof unreadRecords;

/** The user's earlier feedback, one page after another. */
export function createFeedbackPager(
  list: (page: number) => Promise<{ items: FeedbackItem[]; total: number }>,
  onChange: (state: FeedbackRecordsState) => void,
) {
  let state = unreadRecords;
  let generation = 0;
  function set(change: Partial<FeedbackRecordsState>) {
    state = { ...state, ...change };
    onChange(state);
  }

  return {
    async next() {
      if (state.loading || !state.hasMore) return;
      const [own, page] = [generation, state.page + 1];
      set({ loading: true, error: '' });
      try {
        const { items, total } = await list(page);
        if (own !== generation) return;
        // If records shift between two loads, one can arrive twice. The map keeps its earlier
        // position but takes the newer content.
        const merged = new Map([...state.items, ...items].map(item => [item.id, item]));
        // Both conditions must hold: with a page size of 20 and a total of 40, page 2 is full, yet
        // 40 < 40 is false and loading ends.
        set({
          items: [...merged.values()],
          page,
          total,
          loading: false,
          hasMore: items.length === feedbackPageSize && page * feedbackPageSize < total,
        });
      } catch (error) {
        if (own === generation) set({ loading: false, error: sentenceOf(error, '加载失败，请重试') });
      }
    },
    update: (id: string, fields: Partial<FeedbackItem>) =>
      set({ items: state.items.map(item => (item.id === id ? { ...item, ...fields } : item)) }),
    reset() {
      generation++;
      set(unreadRecords);
    },
    dispose: () => void generation++,
  };
}
