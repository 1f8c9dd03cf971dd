import { useEffect, useRef, useState } from 'react';
import type { BookkeepingEntryDraft, BookkeepingOptions } from '../../api';
import { useChanges, useLatest, useToday } from '../../kit';
import { changeDraft, newManualDraft, noOptions, prefill } from './bookkeeping';

/** The entry that is filled in: a new one, or one of a batch that the AI has read, which are confirmed one by one. */
export function useEntryDraft(loaded: BookkeepingOptions | undefined) {
  const options = loaded ?? noOptions;
  const [entered, setDraft] = useState(() => newManualDraft('income'));
  const { changed, settle } = useChanges(entered);
  const today = useToday();
  const [batch, setBatch] = useState<{ drafts: BookkeepingEntryDraft[]; position: number }>({ drafts: [], position: 0 });
  const [focusSignal, setFocusSignal] = useState(0);
  const { drafts, position } = batch;
  const isRead = drafts.length > 0;
  // What the AI has read without a date lacks one.
  const draft = isRead ? entered : { ...entered, entryDate: entered.entryDate || today };

  // The options prefill what is still empty. When they are read again, what the user has emptied stays so.
  const prefilled = useRef(false);
  const isChanged = useLatest(changed);
  useEffect(() => {
    if (!loaded || (prefilled.current && isChanged.current)) return;
    prefilled.current = true;
    const fill = (current: BookkeepingEntryDraft) => prefill(current, loaded, isRead);
    setDraft(fill);
    settle(fill);
  }, [loaded, isRead, settle, isChanged]);

  function show(batch: { drafts: BookkeepingEntryDraft[]; position: number }) {
    const next = batch.drafts[batch.position] ?? newManualDraft(draft.entryType || 'income');
    const filled = prefill(next, options, batch.drafts.length > 0);
    setBatch(batch);
    setDraft(filled);
    settle(filled);
    setFocusSignal(signal => signal + 1);
  }

  return {
    draft,
    /** Something would be lost without this entry. */
    unsaved: changed || isRead,
    position,
    total: drafts.length || 1,
    isLast: position + 1 >= drafts.length,
    /** Changes when the form shows another entry. */
    focusSignal,
    change: (change: Partial<BookkeepingEntryDraft>) => setDraft(current => changeDraft(current, change, options, isRead)),
    attach: (urls: string[]) => setDraft(current => ({ ...current, voucherUrls: [...current.voucherUrls, ...urls] })),
    showRead: (found: BookkeepingEntryDraft[]) =>
      show({ drafts: found.map(one => ({ ...one, voucherUrls: one.voucherUrls ?? [] })), position: 0 }),
    showNext: () => show({ drafts, position: position + 1 }),
    showNew: () => show({ drafts: [], position: 0 }),
  };
}
