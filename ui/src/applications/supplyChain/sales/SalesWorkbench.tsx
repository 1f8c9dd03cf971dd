/*
 * Shows the sales page: summary figures, a tab for orders, shipments or returns, and the dialogs
 * opened from them. Orders and shipments are opened by id, and a dialog is drawn while its opener
 * holds a value. A new order leads straight to its detail view, and from there or from the
 * shipments tab a shipment leads to the return dialog. The workbench owns the refs behind the
 * create and return dialogs, since the dialogs themselves are unmounted on closing.
 */
import { type ReactNode, useRef, useState } from 'react';
import { type SalesOrder, type SalesReturn, type SalesShipment, supplyChainApi } from '../../../api/supplyChain';
import { Button, type Column, IconButton, ModulePage, ReturnIcon, ToneChip, Tooltip, useKeptRef } from '../../../kit';
import { resolveSupplyChainEntry } from '../entryLinks';
import { moneyText, quantityText } from '../pieces/cellTexts';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { useOpened } from '../pieces/supplyData';
import { Summary, WorkbenchList, WorkbenchTabs } from '../pieces/workbench';
import { SalesOrderDetail } from './SalesOrderDetail';
import { newSalesOrderForm, SalesOrderDialog } from './SalesOrderDialog';
import { dayText, documentStatuses, salesStatusChip, salesStatuses } from './salesTexts';
import { firstReturnHead, ReturnDialog } from './shipmentDialogs';

/**
 * The keys are also the type of the tab state; each one has its own list block in the page body.
 */
const tabs = { orders: '销售订单', shipments: '发货记录', returns: '退货记录' };
const failureText = '加载销售发货数据失败';
/**
 * Settings common to the three lists, spread into each so that page size and texts stay the same.
 */
const list = { pageSize: 50, failureText, loadingText: '正在加载销售发货数据' };
const noShipments = { title: '还没有发货记录', description: '销售订单发货之后，每一次发货都会自动记在这里，方便对账和查历史' };

/**
 * The number and its chip stand above customer and warehouse; a missing name becomes a dash, so
 * the second line keeps its shape.
 */
const numberCell = (number: string, chip: ReactNode, customer: string, warehouse: string) => (
  <TwoLines below={`${customer || '—'} · ${warehouse || '—'}`}>
    {number} {chip}
  </TwoLines>
);
/**
 * Shipments and returns share their status table and name fields, so one helper serves both. Their
 * number fields differ, which is why the number is passed separately.
 */
const documentCell = (number: string, row: SalesShipment | SalesReturn) =>
  numberCell(number, <ToneChip table={documentStatuses} code={row.status} />, row.customerName, row.warehouseName);

/**
 * Progress is shipped over total quantity, so 3 of 10 shipped reads as 3 / 10; allocated stock
 * doesn't count until it ships.
 */
const orderColumns: Column<SalesOrder>[] = [
  {
    title: '订单',
    // Orders can't use documentCell: their status chip comes from another helper and their
    // warehouse field has a different name.
    cell: row => numberCell(row.salesOrderNo, <ToneChip {...salesStatusChip(row.status)} />, row.customerName, row.shipWarehouseName),
  },
  { title: '下单日期', cell: row => dayText(row.orderDate) },
  { title: '履约进度', cell: row => `${quantityText(row.shippedQty)} / ${quantityText(row.totalQty)}` },
  { title: '金额', align: 'right', cell: row => moneyText(row.totalAmount) },
];
const shipmentColumns: Column<SalesShipment>[] = [
  { title: '发货单', cell: row => documentCell(row.shipmentNo, row) },
  { title: '发货日期', cell: row => dayText(row.shipmentDate) },
];
const returnColumns: Column<SalesReturn>[] = [
  { title: '退货单', cell: row => documentCell(row.returnNo, row) },
  { title: '退货日期', cell: row => dayText(row.returnDate) },
];

/** Sales orders from their draft to their end, with their shipments and returns. `initialIntent` names an entry link. */
export function SalesWorkbench({ initialIntent }: { initialIntent?: string }) {
  // Runs on each render, but its result is used just for the starting value of creating.
  const entry = resolveSupplyChainEntry(initialIntent);
  const [tab, setTab] = useState<keyof typeof tabs>('orders');
  // Lives above the list, which is unmounted on a tab change, so the search text outlasts a visit
  // to another tab.
  const [keyword, setKeyword] = useState('');
  // An entry link opens the create dialog at once if it targets sales and asks for creation. As an
  // initial state this applies on mount; a later change of initialIntent doesn't reopen the
  // dialog.
  const [creating, setCreating] = useState(entry?.target === 'sales' && !!entry.openCreate);
  // Also serves as the create dialog's onCreated, which passes the new order's id.
  const order = useOpened(supplyChainApi.getSalesOrder, '加载订单详情失败');
  // Opening a shipment here means starting a return: the detail view, a shipment row and the
  // return icon all lead to ReturnDialog. Coming from the detail view, the order stays open
  // beneath, because its own state isn't touched.
  const shipment = useOpened(supplyChainApi.getSalesShipment, '加载发货单失败');
  // These two dialogs keep their input for the next time they open; an order also while the user is elsewhere.
  const draft = useKeptRef('sales-order-draft', newSalesOrderForm);
  // The initial value is built on each render, but useRef keeps the first one. The ref lasts as
  // long as this workbench stays mounted, so it outlives a single return dialog.
  const returnHead = useRef(firstReturnHead());

  // Defined inside the component because its button needs the shipment opener; the other columns
  // depend on nothing here and stay at module level.
  const returnColumn: Column<SalesShipment> = {
    title: '操作',
    cell: row => (
      <Tooltip title="办理销售退货">
        <IconButton size="small" onClick={() => shipment.open(row.id)}>
          <ReturnIcon fontSize="small" />
        </IconButton>
      </Tooltip>
    ),
  };
  // Shipment rows have an opener, return rows have none and are for reading. The draft and the
  // return head are passed as refs and not as values, so that the dialogs can write to them
  // without rendering this page again.
  return (
    <ModulePage
      title="销售发货"
      description="订单确认、批次预留、销售发货和可追溯退货"
      actions={
        <Button variant="contained" onClick={() => setCreating(true)}>
          新建销售订单
        </Button>
      }
    >
      <Summary
        load={supplyChainApi.getSalesSummary}
        failure={failureText}
        figures={[
          ['销售订单', summary => quantityText(summary.orderCount)],
          ['待履约', summary => quantityText(summary.pendingFulfillmentCount), '已确认、已分配、部分发货'],
          ['已发货', summary => quantityText(summary.shippedCount)],
          ['锁定库存', summary => quantityText(summary.activeReservedQty), '订单取消或关闭自动释放'],
          ['订单金额', summary => moneyText(summary.orderAmount)],
        ]}
      />
      <WorkbenchTabs label="销售分区" tabs={tabs} value={tab} onChange={setTab} />
      {tab === 'orders' && (
        <WorkbenchList
          {...list}
          load={supplyChainApi.listSalesOrders}
          columns={orderColumns}
          statuses={salesStatuses.options}
          search={{ placeholder: '订单号、外部单号或客户', keyword, onChange: setKeyword, apply: 'typing' }}
          onOpen={row => order.open(row.id)}
          commands={row => [{ label: '查看', onClick: () => order.open(row.id) }]}
          empty={{
            title: '还没有销售订单',
            description: '点右上角新建一张销售订单，写清发给谁、发什么、发多少，后面按单发货和扣库存都自动跟着走',
          }}
        />
      )}
      {tab === 'shipments' && (
        <WorkbenchList
          {...list}
          load={supplyChainApi.listSalesShipments}
          columns={[...shipmentColumns, returnColumn]}
          statuses={documentStatuses.options}
          onOpen={row => shipment.open(row.id)}
          empty={noShipments}
        />
      )}
      {tab === 'returns' && (
        <WorkbenchList
          {...list}
          load={supplyChainApi.listSalesReturns}
          columns={returnColumns}
          statuses={documentStatuses.options}
          empty={noShipments}
        />
      )}
      {creating && <SalesOrderDialog draft={draft} onCreated={order.open} onClose={() => setCreating(false)} />}
      {order.value && <SalesOrderDetail order={order.value} onReturn={shipment.open} onClose={order.close} />}
      {shipment.value && <ReturnDialog shipment={shipment.value} head={returnHead} onClose={shipment.close} />}
    </ModulePage>
  );
}
