import { type BookkeepingEntryBody, bookkeepingApi, financeRequest, type LedgerEntryRow } from '../api';
import type { SaveCall } from '../kit';

const paths: Record<LedgerEntryRow['source'], string> = {
  journal: '/fund/fund-journal',
  accrual: '/accrual-records',
  advance: '/advance-payments',
};

/** Books an entry once, whatever becomes of the answers. One whose answer was lost gives way to what the user made of it since. */
export const bookEntry = (entry: BookkeepingEntryBody, call: SaveCall): Promise<LedgerEntryRow> =>
  call.store(
    undefined,
    key => bookkeepingApi.createEntry(entry, key),
    async ({ source, id }) => {
      const headers = { 'Idempotency-Key': `replaced-${source}-${id}` };
      await financeRequest(`${paths[source]}/${id}`, { method: 'DELETE', headers });
      return bookkeepingApi.createEntry(entry, call.requestKey);
    },
  );
