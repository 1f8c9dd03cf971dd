import { type BodyProps, DataTable, type DataTableProps, type EmptyTexts } from '../../kit';

/** A ledger as the finance pages show it: centred columns of equal width. */
export function FinanceTable<Row>({ empty, ...table }: DataTableProps<Row> & BodyProps<Row> & { empty: EmptyTexts }) {
  return <DataTable<Row> equalWidth spareCell align="center" {...table} empty={{ ...empty, 'data-finance-table-empty': '' }} />;
}
