import { useMemo, useState } from 'react';
import { isEqual } from './isEqual';

interface Place<Filters> {
  /** What the screen gives. */
  start: Filters;
  /** What the user has chosen over it. */
  changes: Partial<Filters>;
  page: number;
  pageSize: number;
}

/** The filters and the page that a ledger shows. Filters that change from outside lead to page 1 and keep the user's other choices. */
export function useLedgerPlace<Filters extends object>(start: Filters, startPageSize: number) {
  const [stored, setPlace] = useState<Place<Filters>>({ start, changes: {}, page: 1, pageSize: startPageSize });
  let place = stored;
  if (!isEqual(stored.start, start)) {
    place = { ...stored, start, changes: retainedChanges(stored, start), page: 1 };
    setPlace(place);
  }
  const filters = useMemo(() => ({ ...place.start, ...place.changes }) as Filters, [place.start, place.changes]);
  const moves = useMemo(
    () => ({
      filter(change: Partial<Filters>) {
        setPlace(now => {
          const before = { ...now.start, ...now.changes };
          return isEqual({ ...before, ...change }, before) ? now : { ...now, changes: { ...now.changes, ...change }, page: 1 };
        });
      },
      clearFilters: () => setPlace(now => ({ ...now, changes: {}, page: 1 })),
      goTo: (page: number, pageSize?: number) => setPlace(now => ({ ...now, page: Math.max(1, page), pageSize: pageSize ?? now.pageSize })),
    }),
    [],
  );
  return { start: place.start, page: place.page, pageSize: place.pageSize, filters, narrowed: isNarrowed(place), moves };
}

/** Keeps the user's filter choices, except for filters that have just been changed from outside. */
function retainedChanges<Filters extends object>({ start, changes }: Place<Filters>, next: Filters): Partial<Filters> {
  const entries = Object.entries(changes) as [keyof Filters, unknown][];
  return Object.fromEntries(entries.filter(([key]) => isEqual(start[key], next[key]))) as Partial<Filters>;
}

const isBlank = (value: unknown) => value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);

function isNarrowed<Filters extends object>({ start, changes }: Place<Filters>): boolean {
  const entries = Object.entries(changes) as [keyof Filters, unknown][];
  return entries.some(([key, value]) => !isEqual(value, start[key]) && !(isBlank(value) && isBlank(start[key])));
}
