import { type BookkeepingEntryBody, bookkeepingApi, financeRequest, type LedgerEntryRow } from '../../api';
import { isRefusal, type SaveCall, statusOf } from '../../kit';

/** The path for deleting an entry, by its source. */
export const LEDGER_SOURCE_PATHS: Record<LedgerEntryRow['source'], string> = {
  journal: '/fund/fund-journal',
  accrual: '/accrual-records',
  advance: '/advance-payments',
};

/**
 * Books an entry, a document or a settlement exactly once. An attempt whose response was lost may have been booked: if the user has edited
 * the form since, that booking is deleted first, at the path that `pathOf` gives.
 */
export function bookingOnce<Body, Booked>(create: (body: Body, key: string) => Promise<Booked>, pathOf: (booked: Booked) => string) {
  const unconfirmed = new Map<string, Body>();

  async function deleteIfBooked(key: string, entry: Body): Promise<void> {
    // Repeating the key makes the server return the entry that it booked the first time.
    const booked = await create(entry, key).catch(ignoring(isRefusal));
    if (booked)
      await financeRequest(pathOf(booked), { method: 'DELETE', headers: { 'Idempotency-Key': `${key}-back` } }).catch(ignoring(isGone));
    unconfirmed.delete(key);
  }

  return async (entry: Body, { requestKey }: SaveCall): Promise<Booked> => {
    for (const [key, earlier] of unconfirmed) if (key !== requestKey) await deleteIfBooked(key, earlier);
    unconfirmed.set(requestKey, entry);
    try {
      return await create(entry, requestKey);
    } catch (error) {
      if (isRefusal(error)) unconfirmed.delete(requestKey);
      throw error;
    }
  };
}

/** Books one draft of quick entry. */
export const newBooking = () =>
  bookingOnce(
    (entry: BookkeepingEntryBody, key) => bookkeepingApi.createEntry(entry, key),
    ({ source, id }) => `${LEDGER_SOURCE_PATHS[source]}/${id}`,
  );

const isGone = (error: unknown) => statusOf(error) === 404;
const ignoring = (isExpected: (error: unknown) => boolean) => (error: unknown) => {
  if (!isExpected(error)) throw error;
};
