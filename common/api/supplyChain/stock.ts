/*
 * Covers the stock itself: documents that move goods in or out, balances, the recognition of
 * movements from files, and the expiry rules. A movement may start as a `MovementDraft` with gaps,
 * which must be completed to a `MovementPayload` before it is posted; the answer then holds the
 * stored document. Balances are split by expiry state, and the names of those figures are derived
 * from `expiryFigures`. The data-source operations return the same shapes from separate, read-only
 * paths.
 */
import type { Decimal } from '../../decimal';
import { type ItemPage, operation, type PageQuery } from '../contract';
import { base, type ListQuery, type OneItem } from './base';

/**
 * What a caller may post. A stored document has a plain string instead, because it can also be a
 * reversing one, so handle a third case when reading.
 */
export type Direction = 'IN' | 'OUT';

/** What a line took from one batch, or put into it. */
export interface BatchAllocation {
  batchId: string;
  batchNo: string;
  qty: Decimal;
  unitCost: Decimal;
}

export interface StoredMovementLine {
  id: string;
  itemId: string;
  itemNameSnapshot: string;
  itemCodeSnapshot: string;
  qty: Decimal;
  unit: string;
  unitCost: Decimal;
  amount: Decimal;
  batchNo: string;
  producedDate: string;
  expiryDate: string;
  /**
   * A list, because one line can draw on several batches, each with its own `unitCost`.
   */
  batchAllocations: BatchAllocation[];
}

export interface StockMovementDocument {
  id: string;
  documentNo: string;
  /** A value other than `IN` and `OUT` marks a reversing document. */
  direction: string;
  movementType: string;
  businessDate: string;
  warehouseId: string;
  warehouseName: string;
  warehouseCode: string;
  reason: string;
  remark: string;
  status: string;
  lines: StoredMovementLine[];
}

/**
 * A row of the list: the lines are replaced by a summary and totals. Fetch the document by its id
 * when the lines themselves are needed.
 */
export interface ListedMovement extends Omit<StockMovementDocument, 'lines'> {
  itemSummary: string;
  lineCount: number;
  totalQty: Decimal;
  totalAmount: Decimal;
}

/** An inbound line may name an item that does not exist yet; an outbound one needs `itemId`. */
export interface MovementPayloadLine {
  itemId?: string;
  itemCode?: string;
  itemName?: string;
  brandName?: string;
  groupName?: string;
  unit?: string;
  qty: number;
  unitCost?: number;
  shelfLifeDays?: number;
  batchNo?: string;
  producedDate?: string;
  expiryDate?: string;
}

export interface MovementPayload {
  direction: Direction;
  businessDate: string;
  /** Without one the default warehouse is taken. */
  warehouseId?: string;
  remark?: string;
  lines: MovementPayloadLine[];
}

export interface PostedMovement {
  document: StockMovementDocument;
  createdMasterData: { name: string }[];
  /** The components that went into combination items. */
  bomDocument?: StockMovementDocument;
}

/**
 * `reason`, `matched` and `missingFields` have no place in `MovementPayload`, so a reason is
 * dropped on posting unless it is carried over into `remark`. The lines are partial too: even
 * `qty` can be absent and has to be filled in.
 */
export interface MovementDraft {
  direction?: Direction;
  businessDate?: string;
  warehouseId?: string;
  reason?: string;
  remark?: string;
  lines: (Partial<MovementPayloadLine> & { matched?: boolean })[];
  missingFields?: string[];
}

export interface StockMovementRecognition {
  draft: MovementDraft;
  sourceText?: string;
}

export interface MovementQuery extends ListQuery {
  direction?: string;
  warehouseId?: string;
  dateFrom?: string;
  dateTo?: string;
}

/** The expiry states, each with the prefix of its `…Qty` and `…Value` fields. */
export const expiryFigures = {
  NO_EXPIRY: 'noExpiry',
  NORMAL: 'normal',
  WARNING: 'warning',
  NEAR_EXPIRY: 'nearExpiry',
  EXPIRED: 'expired',
} as const;
/**
 * Taken from the keys of the table above, so a state added there reaches the figures and the
 * summary without another edit.
 */
export type ExpiryStatus = keyof typeof expiryFigures;
export type InventoryFigure = 'total' | (typeof expiryFigures)[ExpiryStatus];
/**
 * Combines every figure with both suffixes: `total` and the five states give six figures and so
 * twelve fields, from `totalQty` and `totalValue` to `expiredQty` and `expiredValue`.
 */
export type InventorySummary = Record<`${InventoryFigure}${'Qty' | 'Value'}`, Decimal>;
export type InventoryDimension = 'brand' | 'group' | 'item' | 'batch';

export interface InventoryBalanceRow extends InventorySummary {
  rowKey: string;
  title: string;
  subtitle: string;
  /** An address, a list of them, or such a list as JSON text. */
  imageUrl?: string | string[];
  groupImageUrl?: string | string[];
  brandName: string;
  warehouseName?: string;
  itemCount: number;
  batchCount: number;
  nearestExpiryDate?: string;
}

export interface InventoryQuery extends PageQuery {
  dimension: InventoryDimension;
  keyword?: string;
  warehouseId?: string;
  brandId?: string;
  groupId?: string;
  expiryStatus?: string;
}

export type InventoryBalancePage = ItemPage<InventoryBalanceRow> & { summary: InventorySummary };

/**
 * Both pairs of thresholds are required whatever the mode, so the pair that isn't in use is saved
 * along with the other. `getExpiryRules` may return only some of the fields, which have to be
 * completed before saving.
 */
export interface ExpiryRuleSettings {
  expiryRuleMode: 'DAYS' | 'PERCENT';
  expiryWarningDays: number;
  nearExpiryDays: number;
  nearExpiryPercent: number;
  expiryWarningPercent: number;
}

/**
 * A full set that can fill the gaps in a partial answer. Both pairs satisfy `expiryRulesProblem`,
 * 30 < 90 and 20 < 50; keep that true when changing a number.
 */
export const defaultExpiryRules: ExpiryRuleSettings = {
  expiryRuleMode: 'DAYS',
  expiryWarningDays: 90,
  nearExpiryDays: 30,
  nearExpiryPercent: 20,
  expiryWarningPercent: 50,
};

/** The validation error for the chosen mode's thresholds, if there is one. */
export function expiryRulesProblem(rules: ExpiryRuleSettings): string | undefined {
  // Only the percentages count in this mode, so unordered days don't block saving. The comparison
  // is strict: 50 and 50 are refused, since no stretch would remain between warning and near
  // expiry.
  if (rules.expiryRuleMode === 'PERCENT')
    return rules.nearExpiryPercent < rules.expiryWarningPercent ? undefined : '临期百分比必须小于预警百分比';
  // Days left run downwards, so the warning needs the larger number: with 90 and 30 it comes
  // first. A `NaN` from an unreadable input compares as false and therefore gives the message too.
  return rules.nearExpiryDays < rules.expiryWarningDays ? undefined : '临期天数必须小于预警天数';
}

/**
 * Recognition only answers with a draft, so it goes without a key; the posting that follows needs
 * one.
 */
export const stockTable = {
  createStockMovementDocument: operation(`POST ${base}/movements`).takes<MovementPayload>().keyed().returns<PostedMovement>(),
  listStockMovementDocuments: operation(`GET ${base}/movements`).takes<MovementQuery>().returns<ItemPage<ListedMovement>>(),
  getStockMovementDocument: operation(`GET ${base}/movements/:id`).takes<undefined>().returns<OneItem<StockMovementDocument>>(),
  recognizeStockMovementDocuments: operation(`POST ${base}/movements/recognize`, (fileUrls: string[], note: string) => ({
    body: { fileUrls, note },
  }))
    .unkeyed()
    .returns<StockMovementRecognition>(),
  queryInventoryBalances: operation(`GET ${base}/inventory`).takes<InventoryQuery>().returns<InventoryBalancePage>(),
  getExpiryRules: operation(`GET ${base}/expiry-rules`).takes<undefined>().returns<OneItem<Partial<ExpiryRuleSettings>>>(),
  saveExpiryRules: operation(`PUT ${base}/expiry-rules`).takes<ExpiryRuleSettings>().returns<object>(),

  listDataSourceMovements: operation(`GET ${base}/data-source/movements`).takes<MovementQuery>().returns<ItemPage<ListedMovement>>(),
  getDataSourceMovement: operation(`GET ${base}/data-source/movements/:id`).takes<undefined>().returns<OneItem<StockMovementDocument>>(),
  queryDataSourceInventoryBalances: operation(`GET ${base}/data-source/inventory`).takes<InventoryQuery>().returns<InventoryBalancePage>(),
};
