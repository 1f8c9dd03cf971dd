import { randomUUID } from 'node:crypto';
import type { Brand } from '../../../../common/api/brands';
import {
  defaultExpiryRules,
  type ExpiryRuleSettings,
  type MasterRecords,
  type MasterResource,
  masterKeys,
  type ProductionException,
  type ProductionOrder,
  type PurchaseOrder,
  type PurchaseReturn,
  type QualityInspection,
  type SalesOrder,
  type SalesReturn,
  type StockMovementDocument,
} from '../../../../common/api/supplyChain';
import { type Decimal, type DecimalInput, exceeds, isPositive, round } from '../../../../common/decimal';
import { beijingDay, beijingMoment } from '../../beijingDay';
import { Refusal } from '../../kit';

export type Quality = 'QUALIFIED' | 'PENDING_INSPECTION' | 'ISOLATED';

export interface Batch {
  id: string;
  batchNo: string;
  itemId: string;
  warehouseId: string;
  /** Negative only in the batch that records stock issued beyond what was available. */
  qty: Decimal;
  /** The part of `qty` that sales orders have reserved. */
  lockedQty: Decimal;
  unitCost: Decimal;
  inboundDate: string;
  producedDate: string;
  expiryDate: string;
  quality: Quality;
}

export interface Inspection extends QualityInspection {
  batchId: string;
  purchaseOrderLineId?: string;
}

/** All data of one team. Documents are listed newest first, batches in order of arrival. */
export interface Books {
  brands: Brand[];
  master: { [Resource in MasterResource]: MasterRecords[Resource][] };
  batches: Batch[];
  documents: StockMovementDocument[];
  inspections: Inspection[];
  purchaseOrders: PurchaseOrder[];
  purchaseReturns: PurchaseReturn[];
  productionOrders: ProductionOrder[];
  productionExceptions: ProductionException[];
  salesOrders: Required<SalesOrder>[];
  salesReturns: SalesReturn[];
  expiryRules: ExpiryRuleSettings;
  /** The last number issued for each prefix. */
  counters: Record<string, number>;
}

export const emptyBooks = (brands: Brand[]): Books => ({
  brands,
  master: { suppliers: [], customers: [], warehouses: [], groups: [], items: [], boms: [] },
  batches: [],
  documents: [],
  inspections: [],
  purchaseOrders: [],
  purchaseReturns: [],
  productionOrders: [],
  productionExceptions: [],
  salesOrders: [],
  salesReturns: [],
  expiryRules: defaultExpiryRules,
  counters: {},
});

export const newId = (): string => randomUUID();
let backdatedTo: string | undefined;
export const now = (): string => backdatedTo ?? new Date().toISOString();
export const today = (): string => beijingDay(now());

/** Runs synchronous work as if on a past day, so that seeded documents get that day's numbers and times. */
export function backdated<Result>(daysAgo: number, work: () => Result): Result {
  backdatedTo = beijingMoment(-daysAgo, '10:30');
  try {
    return work();
  } finally {
    backdatedTo = undefined;
  }
}

export const invalid = (message: string) => new Refusal(400, message, 'INVALID');

export function found<Row extends { id: string }>(rows: Row[], id: string | undefined, noun: string): Row {
  const row = rows.find(entry => entry.id === id);
  if (!row) throw new Refusal(404, `${noun}不存在或已被删除`, 'NOT_FOUND');
  return row;
}

export const masterRecord = <Resource extends MasterResource>(books: Books, resource: Resource, id: string | undefined) =>
  found<MasterRecords[Resource]>(books.master[resource], id, masterKeys[resource].noun);

/** A record that a new document may refer to. */
export function activeRecord<Resource extends MasterResource>(books: Books, resource: Resource, id: string | undefined) {
  const record = masterRecord(books, resource, id);
  if (record.status !== 'ACTIVE') throw invalid(`所选${masterKeys[resource].noun}已停用`);
  return record;
}

export function requireStatus({ status }: { status: string }, allowed: string[], action: string): void {
  if (!allowed.includes(status)) throw new Refusal(409, `当前状态不能${action}`, 'WRONG_STATUS');
}

export function nextNumber(books: Books, prefix: string, digits: number): string {
  const key = `#${prefix}`;
  books.counters[key] = (books.counters[key] ?? 0) + 1;
  return prefix + String(books.counters[key]).padStart(digits, '0');
}

/** A document number: prefix, date, and a counter that restarts each day. */
export const documentNumber = (books: Books, letters: string, day = today()) => nextNumber(books, letters + day.replaceAll('-', ''), 4);

/** Quantities are kept to six places, so that their products with prices are exact. */
export function quantity(value: DecimalInput, label = '数量'): Decimal {
  const kept = round(value, 6);
  if (!isPositive(kept)) throw invalid(`${label}必须大于 0`);
  return kept;
}

export function price(value: DecimalInput, label = '单价'): Decimal {
  if (exceeds(0, value)) throw invalid(`${label}不能为负数`);
  return round(value, 6);
}

export function someLines<Line>(lines: Line[] | undefined): Line[] {
  if (!Array.isArray(lines) || lines.length === 0) throw invalid('请至少填写一条明细');
  return lines;
}

/** A calendar day, or the empty text for none. */
export function day(text: string | undefined): string {
  if (text && (!/^\d{4}-\d\d-\d\d$/.test(text) || Number.isNaN(Date.parse(text)))) throw invalid('日期格式不正确');
  return text ?? '';
}

export const daysBetween = (from: string, to: string): number => (Date.parse(to) - Date.parse(from)) / 86_400_000;
export const daysLater = (from: string, days: number): string => new Date(Date.parse(from) + days * 86_400_000).toISOString().slice(0, 10);
