/*
 * Turns batches into the inventory view. holdingsOf joins each batch in stock with its item,
 * group, brand and expiry status; inventoryBalances filters these holdings, sums them for the
 * summary and gathers them into rows by the chosen dimension. Rows stay as a head with its
 * holdings until toBalanceRow computes their figures, so a caller can page first. Nothing here
 * changes the books.
 */
import {
  type ExpiryRuleSettings,
  type ExpiryStatus,
  expiryFigures,
  type InventoryBalanceRow,
  type InventoryQuery,
  type InventorySummary,
  type ItemGroup,
  type SupplyChainItem,
} from '../../../../common/api/supplyChain';
import { isZero, multiply, sumOf } from '../../../../common/decimal';
import { matches } from '../../paging';
import { type Batch, type Books, daysBetween, masterRecord, today } from './books';
import { brandNameOf, groupOf } from './masterData';

/** A batch in stock with the fields that the views filter and group by. */
interface Holding {
  batch: Batch;
  item: SupplyChainItem;
  group?: ItemGroup;
  brandName: string;
  state: ExpiryStatus;
}

export function expiryStatusOf(
  { producedDate, expiryDate }: Pick<Batch, 'producedDate' | 'expiryDate'>,
  shelfLifeDays: number,
  rules: ExpiryRuleSettings,
  on = today(),
): ExpiryStatus {
  // A batch without an expiry date is never compared with the rules.
  if (!expiryDate) return 'NO_EXPIRY';
  const daysLeft = daysBetween(on, expiryDate);
  // On the expiry day itself daysLeft is 0, so the batch is not yet expired.
  if (daysLeft < 0) return 'EXPIRED';
  // The life runs from production to expiry, or is the item's shelf life if no production day is
  // known. In PERCENT mode 30 days left of 200 are 15 percent, which with limits of 10 and 20
  // gives WARNING. A life of zero or less cannot give a percentage, so the day limits apply.
  const life = producedDate ? daysBetween(producedDate, expiryDate) : shelfLifeDays;
  const [left, near, warning] =
    rules.expiryRuleMode === 'PERCENT' && life > 0
      ? [(daysLeft * 100) / life, rules.nearExpiryPercent, rules.expiryWarningPercent]
      : [daysLeft, rules.nearExpiryDays, rules.expiryWarningDays];
  // Both limits are inclusive, and the nearer one must be tested first because it normally lies
  // within the wider one.
  if (left <= near) return 'NEAR_EXPIRY';
  return left <= warning ? 'WARNING' : 'NORMAL';
}

/** The summary ignores the expiry filter, because its cards are that filter's controls. */
export function inventoryBalances(books: Books, query: Partial<Record<keyof InventoryQuery, string>>) {
  const holdings = holdingsOf(books).filter(
    ({ batch, item, group, brandName }) =>
      (!query.warehouseId || batch.warehouseId === query.warehouseId) &&
      (!query.brandId || item.brandId === query.brandId) &&
      (!query.groupId || item.itemGroupId === query.groupId) &&
      matches(query.keyword, brandName, group?.groupName, item.itemName, item.itemCode, batch.batchNo),
  );
  // A Map keeps the order of insertion, so rows appear in the order in which their first batch
  // arrived. The head comes from that first holding, so a group row shows the brand of its first
  // batch.
  const rows = new Map<string, { head: RowHead; holdings: Holding[] }>();
  for (const holding of holdings.filter(({ state }) => !query.expiryStatus || state === query.expiryStatus)) {
    const head = headOf(books, holding, query.dimension);
    if (!rows.has(head.rowKey)) rows.set(head.rowKey, { head, holdings: [] });
    rows.get(head.rowKey)!.holdings.push(holding);
  }
  return { summary: figuresOf(holdings), rows: [...rows.values()] };
}

/**
 * Dates written as year, month and day sort correctly as text, so the first one left is the
 * nearest. Batches without a date are dropped first, as the empty text would sort ahead; if none
 * remains the field is undefined.
 */
export function toBalanceRow({ head, holdings }: { head: RowHead; holdings: Holding[] }): InventoryBalanceRow {
  return {
    ...head,
    ...figuresOf(holdings),
    itemCount: new Set(holdings.map(({ item }) => item.id)).size,
    batchCount: holdings.length,
    nearestExpiryDate: holdings
      .map(({ batch }) => batch.expiryDate)
      .filter(Boolean)
      .sort()[0],
  };
}

function holdingsOf(books: Books): Holding[] {
  const items = new Map(books.master.items.map(item => [item.id, item]));
  // The day is read once so that all batches are judged against the same one.
  const on = today();
  // Only zero quantities are left out. Negative batches stay in and lower the totals, so stock
  // issued beyond what was available remains visible.
  return books.batches
    .filter(batch => !isZero(batch.qty))
    .map(batch => {
      // Relies on each batch's item being present in the master items.
      const item = items.get(batch.itemId)!;
      const state = expiryStatusOf(batch, item.shelfLifeDays, books.expiryRules, on);
      return { batch, item, group: groupOf(books, item.itemGroupId), brandName: brandNameOf(books, item.brandId), state };
    });
}

type RowHead = Pick<InventoryBalanceRow, 'rowKey' | 'title' | 'subtitle' | 'imageUrl' | 'groupImageUrl' | 'brandName' | 'warehouseName'>;

const qualityNotes = { QUALIFIED: '', PENDING_INSPECTION: '（待检）', ISOLATED: '（隔离）' };

/**
 * The key's prefix tells the dimensions apart, and batches with equal keys fall into one row. A
 * dimension that is missing or unknown gives rows by item.
 */
function headOf(books: Books, { batch, item, group, brandName }: Holding, dimension: string | undefined): RowHead {
  const groupImageUrl = group?.imageUrl;
  if (dimension === 'brand') {
    const imageUrl = books.brands.find(brand => brand.id === item.brandId)?.logoUrl;
    return { rowKey: `brand:${item.brandId}`, title: brandName || '未设置品牌', subtitle: '', imageUrl, brandName };
  }
  if (dimension === 'group')
    return {
      rowKey: `group:${item.itemGroupId}`,
      title: group?.groupName ?? '未分组',
      subtitle: group?.groupCode ?? '',
      groupImageUrl,
      brandName,
    };
  const ofItem = { title: item.itemName, imageUrl: item.imageUrls, groupImageUrl, brandName };
  if (dimension !== 'batch') return { ...ofItem, rowKey: `item:${item.id}`, subtitle: item.itemCode };
  return {
    ...ofItem,
    rowKey: `batch:${batch.id}`,
    subtitle: `${item.itemCode} · ${batch.batchNo}${qualityNotes[batch.quality]}`,
    warehouseName: masterRecord(books, 'warehouses', batch.warehouseId).warehouseName,
  };
}

/**
 * Builds the field names from a prefix, such as totalQty and totalValue, then adds a pair for each
 * state in expiryFigures. Batches of 3 and -1, both at cost 2, give a quantity of 2 and a value of
 * 4. No holdings give sums over empty lists, so the fields are still present.
 */
function figuresOf(holdings: Holding[]): InventorySummary {
  const figures = (name: string, counted: Holding[]) => [
    [`${name}Qty`, sumOf(counted, ({ batch }) => batch.qty)],
    [`${name}Value`, sumOf(counted, ({ batch }) => multiply(batch.qty, batch.unitCost))],
  ];
  const inState = (state: string) => holdings.filter(holding => holding.state === state);
  return Object.fromEntries([
    ...figures('total', holdings),
    ...Object.entries(expiryFigures).flatMap(([state, name]) => figures(name, inState(state))),
  ]);
}
