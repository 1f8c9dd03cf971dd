/*
 * Shows one sales order with its lines, reservations and shipments, and offers the steps that its
 * status allows. A footer button goes through one function, which opens the shipping dialog, asks
 * for a reason, or runs the action at once. Actions save through supplyData, and while one is
 * running the frame, the footer and the return command are told so. Returns are not handled here:
 * the shipment id goes up to the parent.
 */
import { useState } from 'react';
import {
  type SalesOrder,
  type SalesOrderAction,
  type SalesOrderLine,
  type SalesReservation,
  type SalesShipment,
  supplyChainApi,
} from '../../../api/supplyChain';
import { askText, Box, type Column, DetailGrid, NoticeAlert, OverlayFrame, ToneChip, useSave } from '../../../kit';
import { ShippingIcon } from '../icons';
import { fieldColumns, quantityText } from '../pieces/cellTexts';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData } from '../pieces/supplyData';
import { Blocks, DetailTable, FigureCards, OrderButtons, orderDetailSize } from '../pieces/workbench';
import {
  actionOutcomes,
  dayText,
  fulfillmentModes,
  type OrderStep,
  offeredSteps,
  reservationStatuses,
  salesStatusChip,
} from './salesTexts';
import { ShipmentDialog } from './shipmentDialogs';

/**
 * The four quantities follow the goods through the order: ordered, allocated, shipped, returned.
 */
const lineColumns: Column<SalesOrderLine>[] = [
  {
    title: '商品',
    cell: line => (
      <TwoLines below={`${line.itemCodeSnapshot} · ${fulfillmentModes.label(line.fulfillmentMode)}`}>{line.itemNameSnapshot}</TwoLines>
    ),
  },
  ...fieldColumns<SalesOrderLine>({ orderedQty: '订购', allocatedQty: '分配', shippedQty: '发货', returnedQty: '退货' }),
];
/**
 * Kept apart from the other columns so that the table can leave the price out when the order
 * arrives without it.
 */
const priceColumns = fieldColumns<SalesOrderLine>({ unitPrice: '单价' });
/**
 * A row names the reserved item itself, which for a kit is a component and not the item on the
 * order line.
 */
const reservationColumns: Column<SalesReservation>[] = [
  { title: '商品 · 批次', cell: row => `${row.itemName} · ${row.batchNo}` },
  ...fieldColumns<SalesReservation>({ reservedQty: '预留', consumedQty: '已消费' }),
  { title: '状态', cell: row => <ToneChip table={reservationStatuses} code={row.status} /> },
];
const shipmentColumns: Column<SalesShipment>[] = [
  {
    title: '发货单',
    // A shipment without a stock document, as with virtual fulfilment, gets a fixed text in place
    // of the number.
    cell: row => (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <ShippingIcon fontSize="small" color="action" />
        <TwoLines below={`${dayText(row.shipmentDate)} · ${row.inventoryDocumentNo || '虚拟履约无库存单据'}`}>{row.shipmentNo}</TwoLines>
      </Box>
    ),
  },
];

/**
 * These two steps end the order, so they need a reason and are not shown as main buttons.
 */
const endsOrder = (step: OrderStep) => step === 'close' || step === 'cancel';

export function SalesOrderDetail({ order, onReturn, onClose }: { order: SalesOrder; onReturn(shipmentId: string): void; onClose(): void }) {
  const [shipping, setShipping] = useState(false);
  // The success text is looked up by the action that was run, so a new action needs an entry in
  // actionOutcomes.
  const act = useSave(
    supplyData,
    ({ action, reason }: { action: SalesOrderAction; reason?: string }) => supplyChainApi.runSalesOrderAction(order.id, action, { reason }),
    { success: (_, { action }) => actionOutcomes[action], failure: '订单操作失败' },
  );

  // The title is the label of the pressed button and heads the reason prompt.
  function take(action: OrderStep, title: string) {
    // Shipping needs its own input, so it opens a dialog and sends nothing yet. Returning here
    // also narrows the type: what is left can be run as an order action.
    if (action === 'ship') return setShipping(true);
    // Steps that don't end the order run without a prompt and send no reason.
    if (!endsOrder(action)) return act.run({ action });
    const message = action === 'close' ? '请输入关闭原因' : '请输入取消原因';
    // The action runs from the prompt's callback, once a reason has been handed over.
    return askText({ title, message, label: '原因' }, reason => act.run({ action, reason }));
  }

  // Not every server returns the prices and these fields with an order.
  const hasPrices = order.lines?.some(line => 'unitPrice' in line);
  // A missing ship date must not reach dayText, so it is passed through as it is and dropped by
  // the filter below.
  const entered: [string, string][] = [
    ['要求发货日期', order.requiredShipDate && dayText(order.requiredShipDate)],
    ['外部订单号', order.externalId],
    ['备注', order.remark],
    ['关闭原因', order.closeReason],
  ];
  // With no value left the list is empty and the whole detail block is left out.
  const known = entered.filter(([, value]) => value);

  // A status without an entry in offeredSteps gets an empty list, so the order can still be viewed
  // but has no step buttons.
  return (
    <OverlayFrame
      {...orderDetailSize}
      title={order.salesOrderNo}
      status={<ToneChip {...salesStatusChip(order.status)} />}
      closeLabel="关闭订单详情"
      busy={act.busy}
      onClose={onClose}
      footer={dismiss => (
        <OrderButtons
          busy={act.busy}
          onDismiss={dismiss}
          steps={(offeredSteps[order.status] ?? []).map(([label, step]) => ({
            label,
            main: !endsOrder(step),
            // Passes the label along so that the reason prompt carries the same words as the
            // button.
            onClick: () => take(step, label),
          }))}
        />
      )}
    >
      <Blocks>
        <NoticeAlert severity="info">确认不产生库存流水；库存分配仅移动可用量与锁定量；发货完成后才生成 SALES_ISSUE 出库流水。</NoticeAlert>
        <FigureCards
          figures={[
            { label: '客户', value: order.customerName },
            { label: '订单数量', value: quantityText(order.totalQty) },
            { label: '已分配', value: quantityText(order.allocatedQty) },
            { label: '已发货 / 已退货', value: `${quantityText(order.shippedQty)} / ${quantityText(order.returnedQty)}` },
          ]}
        />
        {known.length > 0 && <DetailGrid values={known} />}
        <DetailTable title="订单明细" rows={order.lines} columns={hasPrices ? [...lineColumns, ...priceColumns] : lineColumns} />
        <DetailTable title="批次预留" hint="KIT 模式会显示实际预留的组件商品" rows={order.reservations} columns={reservationColumns} />
        <DetailTable
          title="发货与退货"
          rows={order.shipments}
          columns={shipmentColumns}
          commands={shipment => [{ label: '办理退货', disabled: act.busy, onClick: () => onReturn(shipment.id) }]}
        />
      </Blocks>
      {shipping && <ShipmentDialog order={order} onClose={() => setShipping(false)} />}
    </OverlayFrame>
  );
}
