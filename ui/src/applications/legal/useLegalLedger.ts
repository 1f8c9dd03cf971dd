import { useState } from 'react';
import { type Ledger, type Outcome, overStored, type Page, type SaveCall, useLedger, useSave } from '../../kit';

interface LegalLedgerOptions<Row, Filters> {
  /** All filters of the query. */
  filters: Filters;
  load(query: Filters & { page: number; pageSize: number }): Promise<Page<Row>>;
  status: { field: keyof Row; textOf?(status: string): string };
  /** Reads the row as it is stored now. */
  read(row: Row): Promise<Row>;
  /** Returns the row with its new status; the other fields are saved as they are stored. */
  change(row: Row, status: string, stored: Row, call: SaveCall): Promise<Row>;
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
  { filters, load, status: { field, textOf = String }, read, change, remove, failures }: LegalLedgerOptions<Row, Filters>,
): LegalLedger<Row, Filters> {
  const [error, setError] = useState<string>();
  const statusOf = (row: Row) => String(row[field] ?? '');
  const ledger = useLedger(name, load, filters, { failure: 'notice', failureText: failures.load });
  const changing = useSave(
    name,
    ({ row, status, stored }: { row: Row; status: string; stored: Row }, call) => change(row, status, stored, call),
    {
      idOf: ({ row }) => row.id,
      report: 'caller',
      failure: failures.change,
      inPlace: true,
    },
  );
  const removing = useSave(name, remove, { idOf: row => row.id, report: 'caller', failure: failures.remove });

  return {
    ledger,
    error,
    setError,
    async changeStatus(row, status) {
      let stored = row;
      const others = {
        read: async () => ({ status: statusOf((stored = await read(row))) }),
        labelOf: () => '状态',
        textOf: (value: unknown) => textOf(String(value)),
      };
      const merged = await overStored({ status: statusOf(row) }, { status }, others);
      if (!merged.ok) {
        setError(merged.error);
        return ledger.reload();
      }
      const outcome = await changing.run({ row, status: merged.value.value.status, stored });
      setError(outcome.ok ? undefined : outcome.error);
      if (outcome.ok) ledger.replace(outcome.value);
    },
    remove: removing.run,
  };
}
