import { Box, type Column, type Command, DataTable, type EmptyTexts, type Ledger } from '../../kit';

/** The table of a ledger; a click on a row opens it. */
export function LegalLedgerTable<Row extends object>(table: {
  ledger: Ledger<Row>;
  columns: Column<Row>[];
  commands(row: Row): Command[];
  onRowClick(row: Row): void;
  empty: EmptyTexts;
}) {
  return (
    <Box className="lc-next-table" sx={widths}>
      <DataTable {...table} align="left" dense pager="always" whileLoading="replace" loadingText="正在加载…" />
    </Box>
  );
}

/** Narrower in usual windows, so that the status of a row is in sight without scrolling. */
const widths = {
  '&& [data-content]': { maxWidth: { xs: 144, xl: 260 }, '@media (max-width: 1350px)': { maxWidth: 108 } },
} as const;
