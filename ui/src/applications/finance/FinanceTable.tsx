import { type BodyProps, DataTable, type DataTableProps, type EmptyTexts } from '../../kit';

/** A ledger as the finance pages show it: centred columns that share the width, one line each. */
export function FinanceTable<Row>({ empty, ...table }: DataTableProps<Row> & BodyProps<Row> & { empty: EmptyTexts }) {
  return <DataTable<Row> dense equalWidth align="center" {...table} empty={{ ...empty, 'data-finance-table-empty': '' }} />;
}
