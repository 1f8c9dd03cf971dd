import { type RefObject, useEffect, useRef, useState } from 'react';
import type { BookkeepingEntryDraft, BookkeepingOptions } from '../../api';
import { useChanges, useLatest, useToday } from '../../kit';
import { changeDraft, listMissingDraftFields, newManualDraft, noOptions, prefill } from './bookkeeping';

interface Batch {
  drafts: BookkeepingEntryDraft[];
  position: number;
}
const noBatch: Batch = { drafts: [], position: 0 };

/** The entry that is filled in: a new one, or one of a batch that the AI has read, which are confirmed one by one. */
export function useEntryDraft(loaded: BookkeepingOptions | undefined, panel: RefObject<HTMLElement | null>) {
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

  /** The user's changes since a booking began, in order, for each entry after it. The last one is being typed. */
  const ahead = useRef<Partial<BookkeepingEntryDraft>[][]>([]);
  const isBooking = useRef(false);
  /** Something was entered since the amount was last selected. */
  const isTyping = useRef(false);
  function focusAmount() {
    isTyping.current = false;
    setFocusSignal(signal => signal + 1);
  }

  /** A new entry, prefilled and then with what the user has already entered for it. */
  function takeNext(entryType?: BookkeepingEntryDraft['entryType']) {
    const filled: BookkeepingEntryDraft = prefill(newManualDraft(entryType || 'income'), options);
    const next = (ahead.current.shift() ?? []).reduce<BookkeepingEntryDraft>((made, change) => changeDraft(made, change, options), filled);
    return { filled, next };
  }

  function show(batch: Batch) {
    const read = batch.drafts[batch.position];
    const filled = read && prefill(read, options, true);
    const started = filled ? { filled, next: filled } : takeNext(draft.entryType);
    setBatch(batch);
    setDraft(started.next);
    settle(started.filled);
    focusAmount();
  }
  const showNext = () => show(isLast ? noBatch : { drafts, position: position + 1 });

  /** The shown entry came back, and the user has changed nothing of it since. */
  const isReturned = useRef(false);
  /** Shows an entry that needs the user's attention. What is typed without looking at it doesn't belong to it, so no field has the focus. */
  function interrupt(shown: BookkeepingEntryDraft) {
    isBooking.current = false;
    setDraft(shown);
    isReturned.current = true;
    if (panel.current?.contains(document.activeElement)) panel.current.focus({ preventScroll: true });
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
      isTyping.current = true;
      isReturned.current = false;
      if (isBooking.current) ahead.current.at(-1)!.push(change);
      setDraft(current => changeDraft(current, change, options, isRead));
    },
    attach: (urls: string[]) => setDraft(current => ({ ...current, voucherUrls: [...current.voucherUrls, ...urls] })),
    /** Entries that aren't booked yet come first. */
    showRead(found: BookkeepingEntryDraft[]) {
      const read = found.map(one => ({ ...one, voucherUrls: one.voucherUrls ?? [] }));
      if (!isRead) return show({ drafts: read, position: 0 });
      setBatch({ drafts: [...drafts, ...read], position });
      focusAmount();
    },
    showNext,
    reset: () => show(noBatch),

    /** A key was pressed while no field had the focus. */
    typeBlindly() {
      isTyping.current ||= isReturned.current;
    },
    /** The user has typed what doesn't belong to the shown entry, and confirms that. */
    isOverlooked: () => isReturned.current && isTyping.current && document.activeElement === panel.current,
    /** The amount is selected, so that typing replaces it with that of the next entry. In a batch, that one is filled in already. */
    startBooking() {
      isReturned.current = false;
      if (inBatch) return;
      isBooking.current = true;
      if (ahead.current.length === 0) ahead.current.push([]);
      focusAmount();
    },
    /** The user confirms the next entry while the one before it is still being booked. */
    confirmNext() {
      const { amount }: Partial<BookkeepingEntryDraft> = Object.assign({}, ...(ahead.current.at(-1) ?? []));
      if (!isBooking.current || amount === undefined) return;
      ahead.current.push([]);
      focusAmount();
    },
    /** Shows the entry after a booked one, or returns it if the user has confirmed it. */
    endBooking(booked: BookkeepingEntryDraft): BookkeepingEntryDraft | undefined {
      if (inBatch) return void showNext();
      const { filled, next } = takeNext(booked.entryType);
      const dated = { ...next, entryDate: next.entryDate || today };
      const isConfirmed = ahead.current.length > 0;
      if (isConfirmed && listMissingDraftFields(dated, options).length === 0) return dated;
      setBatch(noBatch);
      settle(filled);
      if (isConfirmed) return void interrupt(next);
      isBooking.current = false;
      setDraft(next);
      if (!isTyping.current) focusAmount();
    },
    /** After a failure the entry is as it was sent; those after it wait. */
    takeBack(sent: BookkeepingEntryDraft) {
      if (inBatch) focusAmount();
      else interrupt(sent);
    },
  };
}
