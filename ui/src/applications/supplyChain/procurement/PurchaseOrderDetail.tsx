/*
 * Shows one purchase order in an overlay, with amount cards, header fields, four tables and a
 * footer whose buttons depend on the order's status. A footer step either calls the API through a
 * save hook (submit, close) or stores a key that opens one of the receipt and payment dialogs over
 * the overlay. The order is read from the prop on each render and not copied into state, so new
 * figures appear when the parent passes a newer order.
 */
import { useState } from 'react';
import { isPositive } from '../../../../../common/decimal';
import {
  type PaymentPlan,
  type PaymentRecord,
  type PurchaseOrder,
  type PurchaseOrderLine,
  type StoredPurchaseReceipt,
  supplyChainApi,
} from '../../../api/supplyChain';
import { askText, type Column, DetailGrid, OverlayFrame, ToneChip, useSave } from '../../../kit';
import { fieldColumns, moneyText } from '../pieces/cellTexts';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData } from '../pieces/supplyData';
import { Blocks, DetailTable, FigureCards, OrderButtons, orderDetailSize } from '../pieces/workbench';
import { PaymentDialog, PaymentPlanDialog } from './paymentDialogs';
import { purchaseStatuses } from './purchaseStatuses';
import { ReceiptDialog } from './ReceiptDialog';

const lineColumns: Column<PurchaseOrderLine>[] = [
  { title: '商品', cell: line => <TwoLines below={line.itemCodeSnapshot}>{line.itemNameSnapshot}</TwoLines> },
  ...fieldColumns<PurchaseOrderLine>({
    orderedQty: '订购',
    receivedQty: '已收',
    returnedQty: '已退',
    unitPrice: '单价',
    lineAmount: '含税金额',
  }),
  { title: '税率', align: 'right', cell: line => `${line.taxRate}%` },
  { title: '需求日期', dataIndex: 'requiredDate' },
];
const receiptColumns = fieldColumns<StoredPurchaseReceipt>({
  receiptNo: '收货单',
  receiptDate: '收货日期',
  warehouseName: '仓库',
  totalQty: '数量',
  inventoryDocumentNo: '入库单',
});
const planColumns = fieldColumns<PaymentPlan>({
  planName: '名称',
  dueDate: '计划付款日期',
  plannedAmount: '计划金额',
  paidAmount: '已付金额',
});
const paymentColumns = fieldColumns<PaymentRecord>({
  paymentNo: '付款单',
  paymentDate: '付款日期',
  paymentMethod: '付款方式',
  amount: '金额',
  remark: '备注',
});

/**
 * The keys are the values the `dialog` state may hold. One shared `<Dialog>` element renders
 * whichever is chosen, so a component added here must work with just `order` and `onClose`.
 */
const dialogs = { receive: ReceiptDialog, 'payment-plan': PaymentPlanDialog, payment: PaymentDialog };

export function PurchaseOrderDetail({ order, onClose }: { order: PurchaseOrder; onClose(): void }) {
  // Undefined means that no dialog is open; holding a single key also keeps two from being open
  // together.
  const [dialog, setDialog] = useState<keyof typeof dialogs>();
  const submit = useSave(supplyData, supplyChainApi.submitPurchaseOrder, { success: '采购订单已提交', failure: '操作失败' });
  // The order id is bound here, so `close.run` takes the reason alone and can be handed straight
  // to `askText` as its callback.
  const close = useSave(supplyData, (reason: string) => supplyChainApi.closePurchaseOrder(order.id, reason), {
    success: '采购订单已关闭',
    failure: '操作失败',
  });
  const askClosing = () =>
    askText(
      { title: '关闭采购订单', message: `关闭“${order.purchaseOrderNo}”后，未到货的部分不再收货。`, label: '关闭原因', required: false },
      close.run,
    );

  const { status } = order;
  // Ending an order removes closing and payment planning, but `owes` does not look at this flag. A
  // CLOSED order with 300 unpaid therefore still offers 登记付款, as its only step.
  const ended = status === 'CLOSED' || status === 'VOIDED';
  // A draft owes nothing yet, whatever its unpaid amount says, so payments and plans become
  // available only after it is submitted.
  const owes = status !== 'DRAFT' && isPositive(order.unpaidAmount);
  // Decides which step is the main one: receiving while goods are due, otherwise payment. A
  // SUBMITTED order with money owing shows both, with 收货 as main; once RECEIVED, 登记付款 takes over.
  const awaitsGoods = status === 'SUBMITTED' || status === 'PART_RECEIVED';
  // Needs a capital first letter, because JSX would treat a lowercase name as an HTML tag. It
  // stays undefined, and nothing is rendered, until a key is set.
  const Dialog = dialog && dialogs[dialog];
  return (
    <OverlayFrame
      {...orderDetailSize}
      title={order.purchaseOrderNo}
      status={<ToneChip table={purchaseStatuses} code={status} />}
      closeLabel="关闭订单详情"
      busy={submit.busy}
      onClose={onClose}
      footer={dismiss => (
        <OrderButtons
          busy={submit.busy}
          onDismiss={dismiss}
          steps={[
            !ended && { label: '关闭订单', onClick: askClosing },
            owes && !ended && { label: '添加付款计划', onClick: () => setDialog('payment-plan') },
            owes && { label: '登记付款', main: !awaitsGoods, onClick: () => setDialog('payment') },
            awaitsGoods && { label: '收货', main: true, onClick: () => setDialog('receive') },
            status === 'DRAFT' && { label: '提交订单', main: true, onClick: () => submit.run(order.id) },
          ]}
        />
      )}
    >
      <Blocks>
        <FigureCards
          figures={[
            { label: '订单金额', value: moneyText(order.totalAmount) },
            { label: '已付金额', value: moneyText(order.paidAmount) },
            { label: '未付金额', value: moneyText(order.unpaidAmount) },
          ]}
        />
        <DetailGrid
          values={[
            ['供应商', order.supplierName],
            ['收货仓库', order.warehouseName],
            ['下单日期', order.orderDate],
            ['预计到货日期', order.expectedDate],
            ['备注', order.remark],
            ...(ended ? [['关闭原因', order.closeReason] as [string, string]] : []),
          ]}
        />
        <DetailTable title="采购明细" rows={order.lines} columns={lineColumns} />
        <DetailTable title="收货记录" rows={order.receipts} columns={receiptColumns} />
        <DetailTable title="付款计划" rows={order.paymentPlans} columns={planColumns} />
        <DetailTable title="付款记录" rows={order.payments} columns={paymentColumns} />
      </Blocks>
      {Dialog && <Dialog order={order} onClose={() => setDialog(undefined)} />}
    </OverlayFrame>
  );
}
