import { useEffect, useRef, useState } from 'react';
import type { BookkeepingEntryDraft, BookkeepingOptions } from '../../api';
import { useChanges, useLatest, useToday } from '../../kit';
import { changeDraft, newManualDraft, noOptions, prefill } from './bookkeeping';

interface Batch {
  drafts: BookkeepingEntryDraft[];
  position: number;
}
const noBatch: Batch = { drafts: [], position: 0 };

/** The entry that is filled in: a new one, or one of a batch that the AI has read, which are confirmed one by one. */
export function useEntryDraft(loaded: BookkeepingOptions | undefined) {
  const options = loaded ?? noOptions;
  const [entered, setDraft] = useState(() => newManualDraft('income'));
  const { changed, settle } = useChanges(entered);
  const today = useToday();
  const [batch, setBatch] = useState(noBatch);
  const [focusSignal, setFocusSignal] = useState(0);
  const { drafts, position } = batch;
  const isRead = drafts.length > 0;
  const inBatch = drafts.length > 1;
  const isLast = position + 1 >= drafts.length;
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

  /** Receives what the user enters while an entry is being booked: it belongs to the next one. */
  const next = useRef<Partial<BookkeepingEntryDraft>>(undefined);
  /** The same from a booking that failed. */
  const waiting = useRef<Partial<BookkeepingEntryDraft>>({});
  const focusAmount = () => setFocusSignal(signal => signal + 1);

  function show(batch: Batch, typed: Partial<BookkeepingEntryDraft> = {}) {
    const started = batch.drafts[batch.position] ?? newManualDraft(draft.entryType || 'income');
    const filled = prefill(started, options, batch.drafts.length > 0);
    setBatch(batch);
    setDraft(changeDraft(filled, typed, options));
    settle(filled);
    waiting.current = {};
  }
  function showNext(typed?: Partial<BookkeepingEntryDraft>) {
    show(isLast ? noBatch : { drafts, position: position + 1 }, typed);
  }

  /** Selects the amount, so that typing replaces it with that of the next entry. Returns what to call with the outcome. */
  function startBooking() {
    const typed: Partial<BookkeepingEntryDraft> = {};
    // The next entry of a batch is filled in already.
    if (!inBatch) {
      next.current = typed;
      focusAmount();
    }
    return (isBooked: boolean) => {
      next.current = undefined;
      const isTyping = Object.keys(typed).length > 0;
      const ahead = { ...waiting.current, ...typed };
      if (isBooked) showNext(ahead);
      else if (isTyping) {
        setDraft(entered);
        waiting.current = ahead;
        // What the user goes on typing doesn't belong to the entry that failed.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      }
      if (!isTyping && (isBooked || inBatch)) focusAmount();
    };
  }

  return {
    draft,
    /** Something would be lost without this entry. */
    unsaved: changed || isRead,
    isRead,
    position,
    total: drafts.length || 1,
    isLast,
    /** Changes when the amount is to be focused and selected. */
    focusSignal,
    change(change: Partial<BookkeepingEntryDraft>) {
      Object.assign(next.current ?? {}, change);
      setDraft(current => changeDraft(current, change, options, isRead));
    },
    attach: (urls: string[]) => setDraft(current => ({ ...current, voucherUrls: [...current.voucherUrls, ...urls] })),
    /** Entries that aren't booked yet come first. */
    showRead(found: BookkeepingEntryDraft[]) {
      const read = found.map(one => ({ ...one, voucherUrls: one.voucherUrls ?? [] }));
      if (isRead) setBatch({ drafts: [...drafts, ...read], position });
      else show({ drafts: read, position: 0 });
      focusAmount();
    },
    skip() {
      showNext();
      focusAmount();
    },
    reset() {
      show(noBatch);
      focusAmount();
    },
    startBooking,
  };
}
