import { useState } from 'react';
import { type Ledger, type Outcome, type Page, type SaveCall, useLedger, useSave } from '../../kit';

interface LegalLedgerOptions<Row, Filters> {
  /** All filters of the query. */
  filters: Filters;
  load(query: Filters & { page: number; pageSize: number }): Promise<Page<Row>>;
  /** Returns the row with its new status. */
  change(row: Row, status: string, call: SaveCall): Promise<Row>;
  remove(row: Row): Promise<unknown>;
  /** Fallback texts for failures without a server message. */
  failures: { load: string; change: string; remove: string };
}

export interface LegalLedger<Row, Filters = object> {
  ledger: Ledger<Row, Filters>;
  changeStatus(row: Row, status: string): Promise<void>;
  remove(row: Row): Promise<Outcome>;
  /** The error of the last change of status, shown above the table. */
  error?: string;
  setError(error?: string): void;
}

/** A ledger whose rows change their status in place and are deleted from the list. */
export function useLegalLedger<Row extends { id: string }, Filters extends object>(
  name: string,
  { filters, load, change, remove, failures }: LegalLedgerOptions<Row, Filters>,
): LegalLedger<Row, Filters> {
  const [error, setError] = useState<string>();
  const ledger = useLedger(name, load, filters, { failure: 'notice', failureText: failures.load });
  const changing = useSave(name, ({ row, status }: { row: Row; status: string }, call) => change(row, status, call), {
    idOf: ({ row }) => row.id,
    report: 'caller',
    failure: failures.change,
    inPlace: true,
  });
  const removing = useSave(name, remove, { idOf: row => row.id, report: 'caller', failure: failures.remove });

  return {
    ledger,
    error,
    setError,
    async changeStatus(row, status) {
      const outcome = await changing.run({ row, status });
      setError(outcome.ok ? undefined : outcome.error);
      if (outcome.ok) ledger.replace(outcome.value);
    },
    remove: removing.run,
  };
}
