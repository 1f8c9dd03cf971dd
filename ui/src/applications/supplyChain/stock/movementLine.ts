import { type Decimal, divide, isPositive, multiply } from '../../../../../common/decimal';
import type { Direction, MovementDraft, MovementPayloadLine, SupplyChainItem } from '../../../api/supplyChain';
import { normalUnit } from '../masterData/masterDataForm';
import { today } from '../pieces/cellTexts';

interface Fields {
  itemCode: string;
  brandName: string;
  groupName: string;
  unit: string;
  unitCost: number | null;
  shelfLifeDays: number | null;
  expiryDate: string;
}

export interface StockMovementLine extends Fields {
  localId: string;
  itemId?: string;
  /** The record of `itemId`, once it is loaded. */
  item?: SupplyChainItem;
  itemName: string;
  qty: number | null;
  batchNo: string;
  /** Undefined until the user or a document has chosen: the current day. */
  producedDate?: string;
  /** True when the line refers to an existing item, false when it names a new one. */
  matched?: boolean;
  /** The values that were filled in from the item. */
  filled?: Partial<Fields>;
  /** What the line held when its name was typed. The server may take a while to find the item of this name. */
  named?: Pick<Fields, 'unit' | 'unitCost'>;
}

const emptyFields: Fields = { itemCode: '', brandName: '', groupName: '', unit: '', unitCost: null, shelfLifeDays: null, expiryDate: '' };

export const newLine = (): StockMovementLine => ({
  ...emptyFields,
  localId: `line-${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`,
  itemName: '',
  qty: null,
  batchNo: '',
});

/** The line with the dates that it has on this day. */
export function datedLine(line: StockMovementLine, day: string): StockMovementLine & { producedDate: string } {
  const { producedDate = day } = line;
  const dated = { ...line, producedDate };
  const expiryDate = line.producedDate === undefined && line.expiryDate && expiryOf(dated);
  return expiryDate ? { ...dated, expiryDate } : dated;
}

export const shelfDaysOf = (line: StockMovementLine): number => Math.max(0, Math.trunc(line.shelfLifeDays ?? 0));
export const amountOf = (line: StockMovementLine): Decimal => multiply(line.qty, priceOf(line));

/** How many of the item's own units the line's unit holds; undefined if its record has no conversion. */
function unitSize({ item, unit }: StockMovementLine): number | undefined {
  const [typed, own] = [normalUnit(unit), normalUnit(item?.baseUnit)];
  if (!item || !unit.trim() || typed === own) return 1;
  const conversion = item.unitConversions?.find(({ fromUnit, toUnit }) => normalUnit(fromUnit) === typed && normalUnit(toUnit) === own);
  return Number(conversion?.conversionRate) > 0 ? Number(conversion?.conversionRate) : undefined;
}

/** What a unit that is not the item's own means for the stock. */
export function unitNote(line: StockMovementLine): { text: string; unknown: boolean } | undefined {
  const size = unitSize(line);
  const own = normalUnit(line.item?.baseUnit);
  if (size === undefined) return { text: `库存按“${own}”计，没有“${line.unit.trim()}”的换算`, unknown: true };
  return size === 1 ? undefined : { text: `1 ${line.unit.trim()} = ${size} ${own}，库存按${own}计`, unknown: false };
}

/** The item's reference price for one of the line's unit. */
const referencePrice = (line: StockMovementLine): number | null =>
  isPositive(line.item?.referenceCost) ? Number(multiply(line.item?.referenceCost, unitSize(line) ?? 1)) : null;

/** A line without a price is booked at the item's reference price. */
export const priceOf = (line: StockMovementLine): number | null => line.unitCost ?? referencePrice(line);

/** Also converts a price that was filled in from the item. */
export function setUnit(line: StockMovementLine, unit: string): StockMovementLine {
  const next = { ...line, unit };
  if (line.unitCost === null || line.unitCost !== line.filled?.unitCost) return next;
  const unitCost = referencePrice(next);
  return { ...next, unitCost, filled: { ...line.filled, unitCost } };
}

function shifted(date: string, days: number): string | undefined {
  const moment = new Date(/^\d{4}-\d\d-\d\d$/.test(date) ? Date.parse(date) + days * 86_400_000 : Number.NaN);
  return moment.getUTCFullYear() <= 9999 ? moment.toISOString().slice(0, 10) : undefined;
}

const expiryOf = (line: StockMovementLine) =>
  shelfDaysOf(line) > 0 ? shifted(line.producedDate ?? today(), shelfDaysOf(line)) : undefined;

/** With a shelf life, an edited expiry date sets the produced date; any other edit sets the expiry date. */
export function applyShelfLifeDates(line: StockMovementLine, edited: 'producedDate' | 'shelfLifeDays' | 'expiryDate'): StockMovementLine {
  const days = shelfDaysOf(line);
  if (days === 0) return line;
  if (edited === 'expiryDate') return { ...line, producedDate: shifted(line.expiryDate, -days) ?? line.producedDate };
  const expiryDate = expiryOf(line) ?? line.expiryDate;
  // A date calculated from the item's shelf life also counts as filled in from the item.
  const followsItem = line.filled?.shelfLifeDays === line.shelfLifeDays;
  return { ...line, expiryDate, filled: followsItem ? { ...line.filled, expiryDate } : line.filled };
}

/** Removes the item from the line, together with the values that it filled in and the user has not changed. */
function withoutItem({ filled = {}, itemId: _id, item: _item, ...line }: StockMovementLine): StockMovementLine {
  const untouched = (Object.keys(filled) as (keyof Fields)[]).filter(key => line[key] === filled[key]);
  return { ...line, ...Object.fromEntries(untouched.map(key => [key, emptyFields[key]])) };
}

/** Fills in the item's values, except for a unit and a price that were typed after its name. */
export function pickItem(line: StockMovementLine, item: SupplyChainItem): StockMovementLine {
  const filled = {
    itemCode: item.itemCode,
    brandName: item.brand ?? '',
    groupName: item.itemGroupName ?? '',
    unit: item.baseUnit,
    unitCost: isPositive(item.referenceCost) ? Number(item.referenceCost) : null,
    shelfLifeDays: item.shelfLifeDays || null,
  };
  const picked = applyShelfLifeDates(
    { ...withoutItem(line), ...filled, filled, item, itemId: item.id, itemName: item.itemName, matched: true },
    'shelfLifeDays',
  );
  const { named, unit, unitCost, itemId = item.id } = line;
  if (!named || itemId !== item.id) return picked;
  const measured = unit === named.unit ? picked : setUnit(picked, unit);
  return unitCost === named.unitCost ? measured : { ...measured, unitCost };
}

/** Sets a name that matches no existing item: the line then names a new product, or nothing. */
export function nameItem(line: StockMovementLine, itemName: string): StockMovementLine {
  const { unit, unitCost, ...rest } = withoutItem(line);
  const isNamed = !!itemName.trim();
  return { ...rest, unit, unitCost, itemName, matched: isNamed ? false : undefined, named: isNamed ? { unit, unitCost } : undefined };
}

export function fromDraftLine(read: MovementDraft['lines'][number], items: SupplyChainItem[] = []): StockMovementLine {
  const given = Object.fromEntries(Object.entries(read).filter(([, value]) => value !== undefined && value !== null));
  const line: StockMovementLine = { ...newLine(), ...given, producedDate: read.producedDate || (read.expiryDate ? '' : undefined) };
  const { itemCode, brandName, groupName } = line;
  const item = items.find(({ id }) => id === line.itemId);
  return line.itemId ? { ...line, item, filled: { itemCode, brandName, groupName } } : line;
}

const namesProduct = (line: StockMovementLine): boolean => !!(line.itemId || line.itemName.trim() || line.itemCode.trim());

/** A line with neither product nor quantity: it is left out of the document. */
export const isBlank = (line: StockMovementLine): boolean => !namesProduct(line) && !line.qty;

/** What the line still needs before it can be posted; empty for a complete line. */
export function missingInLine(line: StockMovementLine, direction: Direction): string {
  const product = direction === 'IN' ? !namesProduct(line) && '商品' : !line.itemId && '已有商品';
  return [product, !((line.qty ?? 0) > 0) && '数量'].filter(Boolean).join('与');
}

/** Quantity and price are sent in the item's own unit. */
export function toPayloadLine(line: StockMovementLine, direction: Direction): MovementPayloadLine {
  const { itemId, itemCode, itemName, brandName, groupName, batchNo, producedDate, expiryDate, shelfLifeDays } = line;
  const size = unitSize(line) ?? 1;
  const price = priceOf(line);
  const unit = size === 1 ? line.unit : normalUnit(line.item?.baseUnit);
  const unitCost = price && Number(divide(price, size));
  const inbound = { brandName, groupName, unit, batchNo, producedDate, expiryDate, unitCost, shelfLifeDays };
  const entries = Object.entries({ itemId, itemCode, itemName, ...(direction === 'IN' && inbound) })
    .map(([key, value]) => [key, typeof value === 'string' ? value.trim() : value])
    .filter(([, value]) => value || value === 0);
  return { ...Object.fromEntries(entries), qty: Number(multiply(line.qty, size)) };
}
