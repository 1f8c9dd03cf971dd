/*
 * Applies the legal ledgers' shared table settings to DataTable, passing the ledger, columns,
 * commands and row click straight through.
 */
import { Box, type Column, type Command, DataTable, type EmptyTexts, FileIcon, type Ledger } from '../../kit';

/** The table of a ledger; a click on a row opens it. */
export function LegalLedgerTable<Row extends object>(table: {
  ledger: Ledger<Row>;
  columns: Column<Row>[];
  commands(row: Row): Command[];
  onRowClick(row: Row): void;
  empty: EmptyTexts;
}) {
  // empty follows the spread of table so that the default icon is added; a caller's own icon would
  // still win, being spread after it.
  return (
    <Box className="lc-next-table" sx={{ '&& [data-content]': { maxWidth: 260 } }}>
      <DataTable
        {...table}
        empty={{ icon: <FileIcon />, ...table.empty }}
        scroll={{ x: 1360 }}
        dense
        pager="always"
        whileLoading="replace"
        loadingText="正在加载…"
      />
    </Box>
  );
}
