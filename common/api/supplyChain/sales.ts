/*
 * Types the sales side of the supply chain: orders, the batches reserved for them, shipments and
 * returns, with `salesTable` holding the operations. The steps are chained by ids: a shipment
 * names order lines and a return names shipment lines, so each needs the answer of the step
 * before. Requests carry quantities and prices as plain numbers, while returned records carry
 * `Decimal`. The one calculation, `openSalesQty`, tells what is still to be shipped on a line.
 */
import { type Decimal, subtract } from '../../decimal';
import { type ItemPage, operation } from '../contract';
import { base, type ListQuery, type OneItem } from './base';

/** `ASSEMBLED` ships the combination item itself, `KIT` its components, `VIRTUAL` nothing that is in stock. */
export type FulfillmentMode = 'STANDARD' | 'ASSEMBLED' | 'KIT' | 'VIRTUAL';

export interface SalesOrderLine {
  id: string;
  itemId: string;
  itemNameSnapshot: string;
  itemCodeSnapshot: string;
  fulfillmentMode: FulfillmentMode;
  unitPrice: Decimal;
  orderedQty: Decimal;
  allocatedQty: Decimal;
  shippedQty: Decimal;
  returnedQty: Decimal;
  closedQty: Decimal;
}

/**
 * Ordered 10, shipped 4 and closed 1 leave 5 open. Allocated stock isn't subtracted, because
 * reserving it ships nothing, and `returnedQty` isn't added back, so a return doesn't open the
 * line again.
 */
export const openSalesQty = (line: SalesOrderLine): Decimal => subtract(line.orderedQty, line.shippedQty, line.closedQty);

/** A part of a batch that is locked for an order line. */
export interface SalesReservation {
  id: string;
  salesOrderLineId: string;
  itemId: string;
  itemName: string;
  batchId: string;
  batchNo: string;
  reservedQty: Decimal;
  consumedQty: Decimal;
  status: 'ACTIVE' | 'CONSUMED' | 'RELEASED';
}

/**
 * For a `KIT` the entries in `batches` name the components and not the ordered item, so their
 * quantities needn't add up to `shippedQty`. Three kits of two cups and one pot are 3 here, but
 * six cups and three pots in the batches.
 */
export interface SalesShipmentLine {
  id: string;
  salesOrderLineId: string;
  itemName: string;
  fulfillmentMode: FulfillmentMode;
  shippedQty: Decimal;
  returnedQty: Decimal;
  /** What left the stock for this line. */
  batches: { itemId: string; batchId: string; qty: Decimal; returnedQty: Decimal }[];
}

export interface SalesShipment {
  id: string;
  shipmentNo: string;
  salesOrderId: string;
  status: string;
  customerName: string;
  warehouseId: string;
  warehouseName: string;
  shipmentDate: string;
  /** Empty when everything was fulfilled without stock. */
  inventoryDocumentNo: string;
  lines: SalesShipmentLine[];
}

export interface SalesReturn {
  id: string;
  returnNo: string;
  shipmentId: string;
  status: string;
  customerName: string;
  warehouseName: string;
  returnDate: string;
  reasonCode: string;
  inventoryDocumentNo: string;
}

export interface SalesOrder {
  id: string;
  salesOrderNo: string;
  status: string;
  customerId: string;
  customerName: string;
  shipWarehouseId: string;
  shipWarehouseName: string;
  orderDate: string;
  requiredShipDate: string;
  externalId: string;
  remark: string;
  closeReason: string;
  totalQty: Decimal;
  allocatedQty: Decimal;
  shippedQty: Decimal;
  returnedQty: Decimal;
  totalAmount: Decimal;
  /**
   * The list and the single order share this type, so the lines, reservations and shipments may be
   * left out of an answer. Check for undefined first; it isn't the same as an empty list.
   */
  lines?: SalesOrderLine[];
  reservations?: SalesReservation[];
  shipments?: SalesShipment[];
}

export interface SalesOrderPayload {
  customerId: string;
  shipWarehouseId: string;
  orderDate: string;
  requiredShipDate?: string;
  externalId?: string;
  remark?: string;
  /**
   * One flag for the whole order: lines with and without tax in their `unitPrice` can't be mixed.
   */
  taxIncluded: boolean;
  lines: { itemId: string; orderedQty: number; unitPrice: number; fulfillmentMode: FulfillmentMode }[];
}

/**
 * Sent as the last segment of the URL. Shipping isn't among the actions, since it needs a date and
 * lines and has its own operation.
 */
export type SalesOrderAction = 'confirm' | 'allocate' | 'close' | 'cancel';

export interface ShipmentPayload {
  shipmentDate: string;
  lines: { salesOrderLineId: string; shippedQty: number }[];
}

export interface SalesReturnPayload {
  shipmentId: string;
  receiptWarehouseId: string;
  returnDate: string;
  reasonCode: string;
  qualityStatus: 'PENDING_INSPECTION' | 'QUALIFIED';
  lines: { shipmentLineId: string; returnQty: number }[];
}

export interface SalesSummary {
  orderCount: number;
  pendingFulfillmentCount: number;
  shippedCount: number;
  activeReservedQty: Decimal;
  orderAmount: Decimal;
}

/**
 * A booking must say which record it belongs to. `createSalesShipment` has the order's id in its
 * path, but the path of `createSalesReturn` has no id, so `record` names the body field
 * `shipmentId` instead.
 */
export const salesTable = {
  getSalesSummary: operation(`GET ${base}/sales/summary`).takes<undefined>().returns<{ summary: SalesSummary }>(),
  listSalesOrders: operation(`GET ${base}/sales-orders`).takes<ListQuery>().returns<ItemPage<SalesOrder>>(),
  getSalesOrder: operation(`GET ${base}/sales-orders/:id`).takes<undefined>().returns<OneItem<SalesOrder>>(),
  createSalesOrder: operation(`POST ${base}/sales-orders`).takes<SalesOrderPayload>().keyed().returns<OneItem<SalesOrder>>(),
  runSalesOrderAction: operation(
    `POST ${base}/sales-orders/:id/:action`,
    (id: string, action: SalesOrderAction, body: { reason?: string }) => ({
      path: { id, action },
      body,
    }),
  )
    .unkeyed()
    .returns<OneItem<SalesOrder>>(),
  createSalesShipment: operation(`POST ${base}/sales-orders/:id/shipments`)
    .takes<ShipmentPayload>()
    .books()
    .returns<OneItem<SalesShipment>>(),
  listSalesShipments: operation(`GET ${base}/sales-shipments`).takes<ListQuery>().returns<ItemPage<SalesShipment>>(),
  getSalesShipment: operation(`GET ${base}/sales-shipments/:id`).takes<undefined>().returns<OneItem<SalesShipment>>(),
  createSalesReturn: operation(`POST ${base}/sales-returns`)
    .takes<SalesReturnPayload>()
    .books({ record: ['shipmentId'] })
    .returns<OneItem<SalesReturn>>(),
  listSalesReturns: operation(`GET ${base}/sales-returns`).takes<ListQuery>().returns<ItemPage<SalesReturn>>(),
};
