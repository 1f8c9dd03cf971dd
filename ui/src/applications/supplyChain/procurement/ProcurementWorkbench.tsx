/*
 * Shows the purchasing page: summary figures on top, then one of four lists, chosen by the tab.
 * Orders and receipts both lead to the same order detail, which `useOpened` loads by the order's
 * id, and a newly created order opens there too. Inspections keep their own opened row and settle
 * it in `InspectionDialog`, while returns can only be read. The lists, the summary and the opened
 * order share the `supplyData` query name.
 */
import { useState } from 'react';
import { isPositive } from '../../../../../common/decimal';
import {
  type InspectionDecision,
  type PurchaseOrder,
  type PurchaseReturn,
  type QualityInspection,
  type StoredPurchaseReceipt,
  supplyChainApi,
} from '../../../api/supplyChain';
import { Button, type Column, findInList, ModulePage, ToneChip } from '../../../kit';
import { fieldColumns, moneyText } from '../pieces/cellTexts';
import { InspectionDialog } from '../pieces/InspectionDialog';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { useOpened } from '../pieces/supplyData';
import { Summary, WorkbenchList, WorkbenchTabs } from '../pieces/workbench';
import { PurchaseOrderDetail } from './PurchaseOrderDetail';
import { PurchaseOrderDialog } from './PurchaseOrderDialog';
import { orderStatusChoices, purchaseStatuses, receiptStatusChoices, resultChoices, statusColumn } from './purchaseStatuses';

/**
 * The keys are also the type of the page's `tab` state. Each one needs its own branch in the
 * page's JSX, or its tab would show no list.
 */
const procurementTabs = { orders: '采购订单', receipts: '收货记录', inspections: '来料质检', returns: '采购退货' };
const failureText = '采购工作台加载失败';

/**
 * In `fieldColumns` the key decides the format as well as the value: `orderDate` is cut to its
 * first 10 characters, and the two amounts are formatted as decimals and right-aligned.
 */
const orderColumns: Column<PurchaseOrder>[] = [
  { title: '订单', cell: row => <TwoLines below={`${row.supplierName} · ${row.warehouseName}`}>{row.purchaseOrderNo}</TwoLines> },
  ...fieldColumns<PurchaseOrder>({ orderDate: '下单日期', totalAmount: '订单金额', unpaidAmount: '未付金额' }),
  statusColumn as Column<PurchaseOrder>,
];
/**
 * `totalQty` is shown exactly and right-aligned because of its `Qty` ending; `warehouseName` fits
 * no such rule and appears as plain text.
 */
const receiptColumns: Column<StoredPurchaseReceipt>[] = [
  { title: '收货单', cell: row => <TwoLines below={`${row.purchaseOrderNo} · ${row.supplierName}`}>{row.receiptNo}</TwoLines> },
  ...fieldColumns<StoredPurchaseReceipt>({ warehouseName: '仓库', receiptDate: '收货日期', totalQty: '数量', totalAmount: '金额' }),
  statusColumn as Column<StoredPurchaseReceipt>,
];
const sources = { PURCHASE: '采购收货', PRODUCTION: '生产完工', SALES_RETURN: '销售退货' };
const inspectionColumns: Column<QualityInspection>[] = [
  { title: '质检单', cell: row => <TwoLines below={`${sources[row.sourceType]} ${row.sourceNo}`}>{row.inspectionNo}</TwoLines> },
  { title: '商品', cell: row => <TwoLines below={row.batchNo}>{row.itemName}</TwoLines> },
  ...fieldColumns<QualityInspection>({ inspectionQty: '送检', qualifiedQty: '合格', unqualifiedQty: '不合格' }),
  { title: '结果', cell: row => <ToneChip table={purchaseStatuses} code={row.result} /> },
];
const returnColumns: Column<PurchaseReturn>[] = [
  { title: '退货单', cell: row => <TwoLines below={`${row.purchaseOrderNo} · ${row.supplierName}`}>{row.returnNo}</TwoLines> },
  { title: '商品', cell: row => <TwoLines below={row.reason}>{row.itemName}</TwoLines> },
  ...fieldColumns<PurchaseReturn>({ returnDate: '退货日期', returnQty: '数量', totalAmount: '金额' }),
  statusColumn as Column<PurchaseReturn>,
];

/**
 * Typed over every decision, so a decision added to the API type doesn't compile until it has a
 * message here.
 */
const decided: Record<InspectionDecision['decision'], string> = {
  RELEASE: '质检已完成，合格库存已放行',
  ISOLATE: '不合格品已隔离',
  SCRAP: '不合格品已报废出库',
  RETURN: '不合格品已退回供应商',
};

/**
 * Asks for pages of 100 without a `result` filter, so an inspection whose result has changed since
 * it was opened is not filtered out.
 */
const readInspection = (id: string) => findInList(id, page => supplyChainApi.listQualityInspections({ page, pageSize: 100 }));

/** Purchase orders from their draft to their payment, with the goods that arrive for them. */
export function ProcurementWorkbench() {
  const [tab, setTab] = useState<keyof typeof procurementTabs>('orders');
  // Kept here because only the active tab's list is mounted. After a visit to another tab, the
  // order list starts again with this text as its filter; its status filter is not kept.
  const [keyword, setKeyword] = useState('');
  const [creating, setCreating] = useState(false);
  // Takes the id of a purchase order, so receipts must pass `purchaseOrderId` instead of their own
  // `id`. The detail is drawn only once `order.value` has been read.
  const order = useOpened(supplyChainApi.getPurchaseOrder, '采购订单加载失败');
  return (
    <ModulePage
      title="采购管理"
      description="从下单到收货、质检和付款，每一步都记在订单上"
      actions={
        <Button variant="contained" onClick={() => setCreating(true)}>
          新建采购订单
        </Button>
      }
    >
      <Summary
        load={supplyChainApi.getProcurementSummary}
        failure={failureText}
        figures={[
          ['采购订单', summary => summary.orderCount],
          ['待收货', summary => summary.pendingReceiptCount],
          ['待质检', summary => summary.pendingInspectionCount],
          ['采购金额', summary => moneyText(summary.purchaseAmount)],
          ['未付金额', summary => moneyText(summary.unpaidAmount)],
        ]}
      />
      <WorkbenchTabs label="采购分区" tabs={procurementTabs} value={tab} onChange={setTab} />
      {tab === 'orders' && (
        <WorkbenchList
          failureText={failureText}
          load={supplyChainApi.listPurchaseOrders}
          columns={orderColumns}
          statuses={orderStatusChoices}
          search={{ placeholder: '订单号或供应商', keyword, onChange: setKeyword, apply: 'typing' }}
          onOpen={row => order.open(row.id)}
          commands={row => [{ label: '查看', onClick: () => order.open(row.id) }]}
          empty={{ title: '还没有采购订单', description: '点右上角新建一张采购订单，到货后在订单里收货，库存就会增加' }}
        />
      )}
      {tab === 'receipts' && (
        <WorkbenchList
          failureText={failureText}
          load={supplyChainApi.listPurchaseReceipts}
          columns={receiptColumns}
          statuses={receiptStatusChoices}
          onOpen={row => order.open(row.purchaseOrderId)}
          commands={row => [{ label: '查看订单', onClick: () => order.open(row.purchaseOrderId) }]}
          empty={{ title: '还没有收货记录', description: '在已提交的采购订单里收货，每一次都会记在这里' }}
        />
      )}
      {tab === 'inspections' && <Inspections />}
      {tab === 'returns' && (
        <WorkbenchList
          failureText={failureText}
          load={({ page, pageSize }) => supplyChainApi.listPurchaseReturns({ page, pageSize })}
          columns={returnColumns}
          empty={{ title: '还没有采购退货', description: '来料质检时把不合格品退回供应商，就会记在这里' }}
        />
      )}
      {creating && <PurchaseOrderDialog onCreated={order.open} onClose={() => setCreating(false)} />}
      {order.value && <PurchaseOrderDetail order={order.value} onClose={order.close} />}
    </ModulePage>
  );
}

/**
 * The inspection list with its decision dialog. `opened` keeps the row that was clicked, and
 * `current` swaps it for the list's newest version at each drawing, so the dialog doesn't stay on
 * the old row after a reload.
 */
function Inspections() {
  const [opened, open] = useState<QualityInspection>();
  // Spreading the row passes on its `id` and `heldQty`. Only goods from a purchase receipt can go
  // back to a supplier, so those from production or a sales return don't get that choice.
  // `readHeldQty` looks the inspection up again by its id, because the row may be outdated by
  // then.
  const decisionOn = (inspection: QualityInspection) => (
    <InspectionDialog
      inspection={{ ...inspection, subject: inspection.itemName, returnable: inspection.sourceType === 'PURCHASE' }}
      readHeldQty={async () => (await readInspection(inspection.id)).heldQty}
      success={decision => decided[decision]}
      failure="质检处理失败"
      onClose={() => open(undefined)}
    />
  );
  // The status filter is sent as `result`, the name this query uses. What is still held decides
  // about the command: a PENDING row with 10 held offers the inspection, a row with another result
  // and 3 held offers the handling of isolated goods, and a row with 0 held offers neither.
  return (
    <WorkbenchList
      failureText={failureText}
      load={({ status, page, pageSize }) => supplyChainApi.listQualityInspections({ result: status, page, pageSize })}
      columns={inspectionColumns}
      statuses={resultChoices}
      commands={row => [
        { label: row.result === 'PENDING' ? '检验' : '处理隔离品', hidden: !isPositive(row.heldQty), onClick: () => open(row) },
      ]}
      empty={{ title: '还没有质检单', description: '收货时勾选“需要质检”，这批货会先等在这里，合格后才能使用' }}
      dialog={current => opened && decisionOn(current(opened))}
    />
  );
}
