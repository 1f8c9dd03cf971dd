import { type BookkeepingEntryBody, bookkeepingApi, financeRequest, type LedgerEntryRow } from '../../api';
import { isRefusal, type SaveCall, statusOf } from '../../kit';

/** Where an entry is deleted, by the store that it is in. */
export const LEDGER_SOURCE_PATHS: Record<LedgerEntryRow['source'], string> = {
  journal: '/fund/fund-journal',
  accrual: '/accrual-records',
  advance: '/advance-payments',
};

/**
 * Books a draft exactly once. An attempt whose response was lost may have been booked: if the user has edited the draft
 * since, that entry is deleted first.
 */
export function newBooking() {
  const unconfirmed = new Map<string, BookkeepingEntryBody>();

  async function deleteIfBooked(key: string, entry: BookkeepingEntryBody): Promise<void> {
    // Repeating the key makes the server return the entry that it booked the first time.
    const booked = await bookkeepingApi.createEntry(entry, key).catch(ignoring(isRefusal));
    if (booked) {
      const path = `${LEDGER_SOURCE_PATHS[booked.source]}/${booked.id}`;
      await financeRequest(path, { method: 'DELETE', headers: { 'Idempotency-Key': `${key}-back` } }).catch(ignoring(isGone));
    }
    unconfirmed.delete(key);
  }

  return async (entry: BookkeepingEntryBody, { requestKey }: SaveCall): Promise<LedgerEntryRow> => {
    for (const [key, earlier] of unconfirmed) if (key !== requestKey) await deleteIfBooked(key, earlier);
    unconfirmed.set(requestKey, entry);
    try {
      return await bookkeepingApi.createEntry(entry, requestKey);
    } catch (error) {
      if (isRefusal(error)) unconfirmed.delete(requestKey);
      throw error;
    }
  };
}

const isGone = (error: unknown) => statusOf(error) === 404;
const ignoring = (isExpected: (error: unknown) => boolean) => (error: unknown) => {
  if (!isExpected(error)) throw error;
};
