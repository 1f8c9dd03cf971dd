/*
 * Describes production orders of the supply chain: the records that come back, the bodies that go
 * out and, in `productionTable`, the typed operations that connect them. The order is the centre:
 * creating, releasing, material actions, completion, closing and cancelling all answer with an
 * `Order`, so a caller can replace its copy after each step. Quantities and costs in the returned
 * records are `Decimal`. Exceptions are records of their own that point back to an order and have
 * their own paths.
 */
import type { Decimal, DecimalInput } from '../../decimal';
import { type ItemPage, operation } from '../contract';
import { base, type ListQuery, type OneItem, withoutContent, withReason } from './base';

export interface ProductionMaterial {
  id: string;
  itemId: string;
  itemCodeSnapshot: string;
  itemNameSnapshot: string;
  issueWarehouseId: string;
  issueWarehouseName: string;
  requiredQty: Decimal;
  issuedQty: Decimal;
  returnedQty: Decimal;
  scrappedQty: Decimal;
}

/**
 * One stock posting of an order, with the document that holds it. `ISSUE`, `RETURN` and `SCRAP`
 * correspond to the three material actions; `COMPLETE` has no action there because completion is a
 * separate operation.
 */
export interface ProductionMovement {
  movementType: 'ISSUE' | 'RETURN' | 'SCRAP' | 'COMPLETE';
  status: string;
  businessDate: string;
  inventoryDocumentId: string;
  inventoryDocumentNo: string;
}

export interface ProductionCompletion {
  id: string;
  completionDate: string;
  completedQty: Decimal;
  outputUnitCost: Decimal;
  batchNo: string;
  /**
   * May be absent although `qualityStatus` never is, so read the state from the status and not
   * from the presence of this id.
   */
  qualityInspectionId?: string;
  qualityStatus: string;
  /** The quantity that awaits inspection or is isolated. */
  heldQty: Decimal;
}

export interface ProductionOrder {
  id: string;
  productionOrderNo: string;
  /**
   * A plain string, so the compiler doesn't notice a misspelt status in a comparison; it just
   * never matches.
   */
  status: string;
  bomId: string;
  bomVersionId: string;
  bomName: string;
  itemId: string;
  itemCodeSnapshot: string;
  itemNameSnapshot: string;
  plannedQty: Decimal;
  completedQty: Decimal;
  materialCost: Decimal;
  /** Empty: each material comes from the warehouse that has most of it. */
  issueWarehouseId: string;
  receiptWarehouseId: string;
  receiptWarehouseName: string;
  plannedStartDate: string;
  plannedEndDate: string;
  remark: string;
  closeReason: string;
  /** Frozen from the bill of materials when the order is released. */
  materials: ProductionMaterial[];
  movements: ProductionMovement[];
  completions: ProductionCompletion[];
  createdAt: string;
}

export interface ProductionOrderPayload {
  bomVersionId: string;
  itemId: string;
  plannedQty: DecimalInput;
  issueWarehouseId?: string;
  receiptWarehouseId: string;
  plannedStartDate?: string;
  plannedEndDate?: string;
  remark?: string;
}

/**
 * These values become the last segment of the URL: `issue-materials` for order `p1` ends in
 * `/production-orders/p1/issue-materials`. Because the type admits nothing else, the general
 * `:action` path can't be used for `release` or `complete`.
 */
export type MaterialAction = 'issue-materials' | 'return-materials' | 'scrap-materials';

/**
 * Shared by the three actions, so `batchId` has to be optional in the type. The compiler therefore
 * doesn't ask for it on a return; the caller has to supply it.
 */
export interface MaterialActionBody {
  warehouseId: string;
  businessDate: string;
  reason: string;
  /** A return names the batch that the material was issued from. */
  lines: { materialId: string; qty: number; batchId?: string }[];
}

export interface CompletionPayload {
  completionDate: string;
  completedQty: DecimalInput;
  batchNo?: string;
  expiryDate?: string;
  inspectionRequired?: boolean;
  remark?: string;
}

export interface ProductionException {
  id: string;
  productionOrderId: string;
  productionOrderNo: string;
  exceptionType: 'MATERIAL_SHORTAGE' | 'MATERIAL_VARIANCE' | 'COMPLETION_VARIANCE';
  description: string;
  status: 'OPEN' | 'RESOLVED' | 'IGNORED';
  resolution: string;
  createdAt: string;
}

/**
 * Leaves out `OPEN`, so the type check refuses to set an exception back to open.
 */
export interface ExceptionResolution {
  status: 'RESOLVED' | 'IGNORED';
  resolution: string;
}

export interface ProductionSummary {
  orderCount: number;
  runningCount: number;
  completedCount: number;
  openExceptionCount: number;
  materialCost: Decimal;
}

type Order = OneItem<ProductionOrder>;

/**
 * Each POST here states how its repetition is treated, with `keyed`, `books` or `unkeyed`; one
 * without such a statement doesn't compile.
 */
export const productionTable = {
  getProductionSummary: operation(`GET ${base}/production/summary`).takes<undefined>().returns<{ summary: ProductionSummary }>(),
  listProductionOrders: operation(`GET ${base}/production-orders`).takes<ListQuery>().returns<ItemPage<ProductionOrder>>(),
  getProductionOrder: operation(`GET ${base}/production-orders/:id`).takes<undefined>().returns<Order>(),
  createProductionOrder: operation(`POST ${base}/production-orders`)
    .takes<ProductionOrderPayload>()
    .keyed({ honoured: true })
    .returns<Order>(),
  releaseProductionOrder: operation(`POST ${base}/production-orders/:id/release`, withoutContent).unkeyed().returns<Order>(),
  runProductionMaterialAction: operation(
    `POST ${base}/production-orders/:id/:action`,
    (id: string, action: MaterialAction, body: MaterialActionBody) => ({ path: { id, action }, body }),
  )
    .books({ honoured: true })
    .returns<Order>(),
  completeProductionOrder: operation(`POST ${base}/production-orders/:id/complete`)
    .takes<CompletionPayload>()
    .books({ honoured: true })
    .returns<Order>(),
  closeProductionOrder: operation(`POST ${base}/production-orders/:id/close`, withReason).unkeyed().returns<Order>(),
  cancelProductionOrder: operation(`POST ${base}/production-orders/:id/cancel`, withReason).unkeyed().returns<Order>(),
  listProductionExceptions: operation(`GET ${base}/production-exceptions`).takes<ListQuery>().returns<ItemPage<ProductionException>>(),
  resolveProductionException: operation(`POST ${base}/production-exceptions/:id/resolve`)
    .takes<ExceptionResolution>()
    .unkeyed()
    .returns<OneItem<ProductionException>>(),
};
