/*
 * Lists posted stock documents with filters and opens one of them in a drawer. The ledger holds
 * the filters and the loaded rows and is shared by the table and its toolbar. Choosing a row
 * stores it in `opened`; its id drives the loading of the full document, while the row itself
 * already supplies the drawer's heading. List and detail are read from the same place, either the
 * connected data source or the app's own documents. If the detail cannot be loaded, a notice on
 * the page takes the place of the drawer.
 */
import { useState } from 'react';
import { type ListedMovement, type StockMovementDocument, supplyChainApi } from '../../../api/supplyChain';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  ChoiceFilter,
  type Column,
  codeTable,
  DataTable,
  DetailGrid,
  FieldGroup,
  failingWith,
  type Ledger,
  ListPanel,
  ModulePage,
  NoticeAlert,
  OverlayFrame,
  oneLine,
  RegionalLoading,
  SearchField,
  ToggleButton,
  ToggleButtonGroup,
  ToneChip,
  useLedger,
  useRecord,
} from '../../../kit';
import { useSupplyChainDataSource } from '../dataSource';
import { moneyText, quantityText } from '../pieces/cellTexts';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData, useSupplyOptions, warehouseChoice, withEmpty } from '../pieces/supplyData';
import { Blocks } from '../pieces/workbench';
import { directions } from './movementForm';

const statuses = codeTable({ DRAFT: ['草稿'], COMPLETED: ['已记账'], REVERSED: ['已红冲'], VOIDED: ['已作废'] });
/**
 * An empty string means that the field does not narrow the list. The object also serves as the
 * type of the filters in the toolbar.
 */
const noFilters = { direction: '', keyword: '', warehouseId: '', dateFrom: '', dateTo: '' };

/**
 * `||` and not `??`, so an empty name falls back to the code as well.
 */
const warehouseOf = (document: ListedMovement | StockMovementDocument) => document.warehouseName || document.warehouseCode;
/**
 * The full text remains available as the tooltip when it is cut off. The width is in pixels.
 */
const cut = (text: string, maxWidth: number) => (
  <Box component="span" title={text} sx={{ display: 'block', maxWidth, ...oneLine }}>
    {text || '-'}
  </Box>
);

const columns: Column<ListedMovement>[] = [
  {
    title: '进还是出',
    cell({ direction }) {
      // A direction other than IN or OUT has no entry in `directions`, so it gets a muted label of
      // its own.
      const { label, tone } =
        direction === 'IN' || direction === 'OUT' ? directions[direction] : ({ label: '红冲', tone: 'muted' } as const);
      return <ToneChip label={label} tone={tone} />;
    },
  },
  { title: '日期', cell: row => row.businessDate.slice(0, 10) },
  { title: '货品', cell: row => <TwoLines below={row.lineCount > 1 && `共 ${row.lineCount} 种货`}>{cut(row.itemSummary, 180)}</TwoLines> },
  { title: '数量', align: 'right', cell: row => quantityText(row.totalQty) },
  { title: '金额', align: 'right', cell: row => moneyText(row.totalAmount) },
  { title: '仓库', cell: warehouseOf },
  { title: '备注', cell: row => cut(row.remark || row.reason, 140) },
];
/**
 * Simple mode leaves out only the status; the other columns are shared.
 */
const withStatus: Column<ListedMovement>[] = [
  ...columns,
  { title: '状态', cell: row => <ToneChip label={statuses.label(row.status) || '-'} /> },
];

/** Every document that has been posted. */
export function StockMovementRecordsPage({ simpleMode = false }: { simpleMode?: boolean }) {
  // Switches both calls below together. An id from one place must not be looked up in the other.
  const fromSource = useSupplyChainDataSource('movements');
  const list = fromSource ? supplyChainApi.listDataSourceMovements : supplyChainApi.listStockMovementDocuments;
  const read = fromSource ? supplyChainApi.getDataSourceMovement : supplyChainApi.getStockMovementDocument;
  const ledger = useLedger(supplyData, query => list(query), noFilters, { failure: 'notice', failureText: '出入库明细加载失败' });
  const [opened, open] = useState<ListedMovement>();
  // No id is passed until a row has been opened. The drawer shows a loading state until
  // `detail.value` arrives.
  const detail = useRecord(supplyData, opened?.id, id => read(id).catch(failingWith('单据明细加载失败')));
  const word = opened?.direction === 'OUT' ? '出库' : '入库';

  // Used when filters hide the rows, so it offers to clear them. `nothingYet` is for a list that
  // is empty without filters and points to the entry page instead.
  const nothingFits = {
    title: '这些条件下没有记录',
    description: '可能是日期选窄了，或者关键词写得太具体。清空条件再看看全部记录',
    actionLabel: '清空筛选条件',
    onAction: ledger.clearFilters,
  };
  const nothingYet = {
    title: '还没有任何出入库明细',
    description: '到「记出入库」传一张进货单或发货单，AI 帮你填好，这里就会有第一条记录',
  };
  // Opening the same row again leaves the id unchanged, so the record is reloaded explicitly. This
  // matters after a failure: the row stays in `opened` until the notice is closed, and choosing it
  // again then acts as a retry.
  function show(row: ListedMovement) {
    if (row.id === opened?.id) void detail.reload();
    open(row);
  }

  return (
    <ModulePage title="出入库明细" description="这里是你记过的每一笔进货和出货，可以按时间、仓库或商品名查。">
      {detail.error && (
        <NoticeAlert severity="error" onClose={() => open(undefined)} closeText="关闭" sx={{ mb: 2 }}>
          {detail.error}
        </NoticeAlert>
      )}
      <DataTable
        dense
        label="出入库明细"
        // After a failure, rows from the previous filters would look like the result.
        ledger={ledger.error ? { ...ledger, rows: [], total: 0 } : ledger}
        columns={simpleMode ? columns : withStatus}
        toolbar={<Filters ledger={ledger} fromSource={fromSource} />}
        commands={row => [{ label: '看明细', onClick: () => show(row) }]}
        pager="pages"
        empty={narrowed => (narrowed ? nothingFits : nothingYet)}
      />
      {opened && !detail.error && (
        <OverlayFrame
          as="drawer"
          width="large"
          title={`${word}明细`}
          subtitle={opened.documentNo}
          closeLabel="关闭"
          onClose={() => open(undefined)}
        >
          {detail.value ? <Document document={detail.value.item} word={word} /> : <RegionalLoading minHeight={240} />}
        </OverlayFrame>
      )}
    </ModulePage>
  );
}

/**
 * Pressing the selected direction again yields null, which becomes the empty string, so the choice
 * returns to 全部. The date field grows from 140 to 250 pixels once a start date is set, to make
 * room for the range. A warehouse filter appears only when there is more than one warehouse to
 * choose from.
 */
function Filters({ ledger, fromSource }: { ledger: Ledger<ListedMovement, typeof noFilters>; fromSource: boolean }) {
  const { warehouses } = useSupplyOptions(fromSource).options;
  const { filters, filter } = ledger;
  return (
    <>
      <ToggleButtonGroup
        exclusive
        aria-label="出入库方向筛选"
        value={filters.direction}
        onChange={(_, next) => filter({ direction: next ?? '' })}
      >
        <ToggleButton value="">全部</ToggleButton>
        <ToggleButton value="IN">只看入库</ToggleButton>
        <ToggleButton value="OUT">只看出库</ToggleButton>
      </ToggleButtonGroup>
      <SearchField
        width={170}
        apply="typing"
        value={filters.keyword}
        onSearch={keyword => filter({ keyword })}
        placeholder="搜商品或备注"
      />
      <BeijingDateTimePicker
        mode="date-range"
        placeholder="业务日期"
        ariaLabel="业务日期"
        value={{ start: filters.dateFrom, end: filters.dateTo }}
        onChange={({ start, end }) => filter({ dateFrom: start, dateTo: end })}
        style={{ '&&.MuiFormControl-root': { width: filters.dateFrom ? 250 : 140 } }}
      />
      {warehouses.length > 1 && (
        <ChoiceFilter
          label="仓库"
          width={120}
          value={filters.warehouseId}
          options={withEmpty('全部仓库', warehouses.map(warehouseChoice))}
          onChange={warehouseId => filter({ warehouseId })}
        />
      )}
      {ledger.narrowed && (
        <Button variant="text" color="inherit" onClick={ledger.clearFilters}>
          重置
        </Button>
      )}
    </>
  );
}

/**
 * The seven tracks (four equal ones, then 1.6, 1.2 and 1.2) match the seven values listed for each
 * line in Document. Adding or removing a value there means changing the tracks here, or the last
 * ones wrap or leave a gap. Tabular figures keep digits the same width.
 */
const box = {
  p: 2,
  '& dl': { gridTemplateColumns: { md: 'repeat(4, 1fr) 1.6fr 1.2fr 1.2fr' }, columnGap: 2 },
  '& dd': { fontWeight: 600, fontVariantNumeric: 'tabular-nums' },
};

/**
 * The parameter hides the browser's global `document` within this function. Dates are cut to their
 * first ten characters, which turns 2024-05-01T00:00:00 into 2024-05-01; the production and expiry
 * dates may be absent and then get the empty mark.
 */
function Document({ document, word }: { document: StockMovementDocument; word: string }) {
  return (
    <Blocks>
      <ListPanel sx={{ p: 2 }}>
        <DetailGrid
          emptyMark="—"
          values={[
            ['仓库', warehouseOf(document)],
            [`${word}日期`, document.businessDate.slice(0, 10)],
            ['事由', document.reason],
            ['备注', document.remark, true],
          ]}
        />
      </ListPanel>
      <FieldGroup title={`商品明细（共 ${document.lines.length} 条）`}>
        {document.lines.map(line => (
          <ListPanel key={line.id} sx={{ ...box, mb: 1.5 }}>
            <Box sx={{ mb: 1.5 }}>
              <TwoLines below={line.itemCodeSnapshot} code>
                <b>{line.itemNameSnapshot || '-'}</b>
              </TwoLines>
            </Box>
            <DetailGrid
              emptyMark="—"
              values={[
                ['数量', quantityText(line.qty)],
                ['单位', line.unit],
                ['单价', moneyText(line.unitCost)],
                ['金额', moneyText(line.amount)],
                ['批次号', line.batchNo],
                ['生产日期', line.producedDate?.slice(0, 10)],
                ['到期日期', line.expiryDate?.slice(0, 10)],
              ]}
            />
          </ListPanel>
        ))}
      </FieldGroup>
    </Blocks>
  );
}
