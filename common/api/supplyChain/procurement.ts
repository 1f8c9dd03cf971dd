/*
 * Covers purchasing from the order to its payment: the stored records, the contents that are sent,
 * and the requests for orders, receipts, payments, inspections and returns. An order carries its
 * lines, receipts, payment plans and payments, so reading one order gives the whole picture.
 * Receipts and payment plans are added under the order's id in the path, whereas a payment names
 * its order in the content. Quantities and amounts arrive as `Decimal` and are sent as
 * `DecimalInput`.
 */
import { type Decimal, type DecimalInput, greatest, subtract } from '../../decimal';
import { type ItemPage, operation, type PageQuery } from '../contract';
import { base, type ListQuery, type OneItem, withoutContent, withReason } from './base';

export interface PurchaseOrderLine {
  id: string;
  itemId: string;
  itemCodeSnapshot: string;
  itemNameSnapshot: string;
  orderedQty: Decimal;
  /** Without tax. */
  unitPrice: Decimal;
  taxRate: Decimal;
  lineAmount: Decimal;
  requiredDate: string;
  receivedQty: Decimal;
  returnedQty: Decimal;
  closedQty: Decimal;
}

/**
 * What can still be received on a line. With 100 ordered, 60 received and 10 closed it is 30. With
 * 100 ordered and 110 received the difference is -10, which becomes 0, so an excess never shows as
 * a negative quantity. `returnedQty` is left out, so a return doesn't by itself open the line
 * again.
 */
export const openPurchaseQty = (line: PurchaseOrderLine): Decimal =>
  greatest(0, subtract(line.orderedQty, line.receivedQty, line.closedQty));

export interface PaymentPlan {
  id: string;
  planName: string;
  dueDate: string;
  plannedAmount: Decimal;
  paidAmount: Decimal;
}

export interface PaymentRecord {
  id: string;
  paymentNo: string;
  paymentDate: string;
  amount: Decimal;
  paymentMethod: string;
  paymentPlanId: string;
  remark: string;
}

/**
 * The receipt as it is read back; `PurchaseReceipt` is what is sent. It has totals but no lines,
 * so quantities for each item have to come from `receivedQty` on the order's lines.
 */
export interface StoredPurchaseReceipt {
  id: string;
  receiptNo: string;
  purchaseOrderId: string;
  purchaseOrderNo: string;
  supplierName: string;
  warehouseName: string;
  receiptDate: string;
  totalQty: Decimal;
  totalAmount: Decimal;
  inventoryDocumentNo: string;
  status: string;
  remark: string;
}

export interface PurchaseOrder {
  id: string;
  purchaseOrderNo: string;
  status: string;
  supplierId: string;
  supplierName: string;
  receiptWarehouseId: string;
  warehouseName: string;
  orderDate: string;
  expectedDate: string;
  remark: string;
  closeReason: string;
  /** Including tax, for the received and the still open quantity. */
  totalAmount: Decimal;
  paidAmount: Decimal;
  /** Below 0 if goods were returned after they had been paid: the supplier owes that money. */
  unpaidAmount: Decimal;
  lines: PurchaseOrderLine[];
  receipts: StoredPurchaseReceipt[];
  paymentPlans: PaymentPlan[];
  payments: PaymentRecord[];
  createdAt: string;
}

export interface PurchaseOrderPayload {
  supplierId: string;
  receiptWarehouseId: string;
  orderDate?: string;
  expectedDate?: string;
  remark?: string;
  lines: { itemId: string; orderedQty: DecimalInput; unitPrice: DecimalInput; taxRate?: DecimalInput; requiredDate?: string }[];
}

export interface PurchaseReceipt {
  receiptDate: string;
  warehouseId: string;
  remark?: string;
  lines: {
    /**
     * Refers to `PurchaseOrderLine.id`, not to `itemId`: the types allow one item on several lines
     * of an order, and only the line id tells them apart.
     */
    purchaseOrderLineId: string;
    itemCode?: string;
    itemName?: string;
    /**
     * To be compared with `openPurchaseQty` before sending. With 30 open, receiving 30 needs no
     * reason, but 31 needs `overReceiptReason`, which the type can't enforce because it is
     * optional there.
     */
    receivedQty: DecimalInput;
    unitCost?: DecimalInput;
    batchNo?: string;
    producedDate?: string;
    expiryDate?: string;
    inspectionRequired?: boolean;
    /** Required when receiving more than the open quantity. */
    overReceiptReason?: string;
  }[];
}

export interface PaymentPlanPayload {
  planName: string;
  dueDate: string;
  plannedAmount: DecimalInput;
}

export interface PaymentPayload {
  /**
   * Part of the content because the path of `createPaymentRecord` has no id. The `record` option
   * of that operation names this field as a string, so rename both together.
   */
  purchaseOrderId: string;
  paymentDate: string;
  amount: DecimalInput;
  paymentMethod?: string;
  /**
   * Optional, so a payment can be recorded without belonging to a plan.
   */
  paymentPlanId?: string;
  remark?: string;
}

export interface QualityInspection {
  id: string;
  inspectionNo: string;
  sourceType: 'PURCHASE' | 'PRODUCTION' | 'SALES_RETURN';
  /** The number of the receipt, production order or return. */
  sourceNo: string;
  itemName: string;
  batchNo: string;
  inspectionQty: Decimal;
  qualifiedQty: Decimal;
  unqualifiedQty: Decimal;
  /** The quantity that awaits a decision or is isolated. */
  heldQty: Decimal;
  result: 'PENDING' | 'QUALIFIED' | 'PARTIAL' | 'UNQUALIFIED';
  remark: string;
  createdAt: string;
}

/** `RELEASE` passes everything; the others say what becomes of `unqualifiedQty` and pass the rest. */
export interface InspectionDecision {
  decision: 'RELEASE' | 'ISOLATE' | 'SCRAP' | 'RETURN';
  /**
   * Not needed for `RELEASE`. With 10 inspected, `ISOLATE` and a quantity of 3 isolates 3 and
   * passes the other 7.
   */
  unqualifiedQty?: DecimalInput;
  remark?: string;
}

export interface PurchaseReturn {
  id: string;
  returnNo: string;
  purchaseOrderNo: string;
  supplierName: string;
  itemName: string;
  returnDate: string;
  returnQty: Decimal;
  totalAmount: Decimal;
  reason: string;
  status: string;
}

export interface ProcurementSummary {
  orderCount: number;
  pendingReceiptCount: number;
  pendingInspectionCount: number;
  purchaseAmount: Decimal;
  unpaidAmount: Decimal;
}

type Order = OneItem<PurchaseOrder>;

/**
 * Receipts and payments are booked with `honoured: true`; the inspection decision is booked
 * without it, so don't assume that a decision can be sent again like those two. In
 * `listPurchaseReturns`, `{ status: '' }` becomes `{ status: [''] }`, other values stay as they
 * are, and a missing query becomes an empty object.
 */
export const procurementTable = {
  getProcurementSummary: operation(`GET ${base}/procurement/summary`).takes<undefined>().returns<{ summary: ProcurementSummary }>(),
  listPurchaseOrders: operation(`GET ${base}/purchase-orders`).takes<ListQuery>().returns<ItemPage<PurchaseOrder>>(),
  getPurchaseOrder: operation(`GET ${base}/purchase-orders/:id`).takes<undefined>().returns<Order>(),
  createPurchaseOrder: operation(`POST ${base}/purchase-orders`).takes<PurchaseOrderPayload>().keyed().returns<Order>(),
  submitPurchaseOrder: operation(`POST ${base}/purchase-orders/:id/submit`, withoutContent).unkeyed().returns<Order>(),
  closePurchaseOrder: operation(`POST ${base}/purchase-orders/:id/close`, withReason).unkeyed().returns<Order>(),
  createPurchaseReceipt: operation(`POST ${base}/purchase-orders/:id/receipts`)
    .takes<PurchaseReceipt>()
    .books({ honoured: true })
    .returns<OneItem<StoredPurchaseReceipt>>(),
  listPurchaseReceipts: operation(`GET ${base}/purchase-receipts`).takes<ListQuery>().returns<ItemPage<StoredPurchaseReceipt>>(),
  addPurchasePaymentPlan: operation(`POST ${base}/purchase-orders/:id/payment-plans`)
    .takes<PaymentPlanPayload>()
    .keyed()
    .returns<OneItem<PaymentPlan>>(),
  createPaymentRecord: operation(`POST ${base}/payment-records`)
    .takes<PaymentPayload>()
    .books({ honoured: true, record: ['purchaseOrderId'] })
    .returns<OneItem<PaymentRecord>>(),
  listQualityInspections: operation(`GET ${base}/quality-inspections`)
    .takes<PageQuery & { result?: string }>()
    .returns<ItemPage<QualityInspection>>(),
  decideQualityInspection: operation(`POST ${base}/quality-inspections/:id/decide`)
    .takes<InspectionDecision>()
    .books()
    .returns<OneItem<QualityInspection>>(),
  // This request also sends empty filters; wrapping a value in a list keeps it from being dropped.
  listPurchaseReturns: operation(`GET ${base}/purchase-returns`, (query?: ListQuery) => ({
    query: Object.fromEntries(Object.entries(query ?? {}).map(([name, value]) => [name, value === '' ? [value] : value])),
  })).returns<ItemPage<PurchaseReturn>>(),
};
