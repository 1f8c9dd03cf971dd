/*
 * Holds the component lines of a BOM while they are edited and computes what the BOM costs. Stored
 * lines become form lines with a chosen component and a price text, and go back as plain component
 * ids, quantities and prices. The cost functions take their own line shape and calculate with the
 * shared decimal helpers, so amounts don't pick up floating-point errors.
 */
import { add, type Decimal, type DecimalInput, divide, greatest, isPositive, multiply, round, sumOf } from '../../../../../common/decimal';
import type { BomContent, BomVersion } from '../../../api/supplyChain';
import type { Chosen } from '../pieces/RecordSelect';

export interface BomFormLine {
  key: string;
  component?: Chosen<'items'>;
  requiredQty: number | null;
  /** As it is typed. */
  unitPrice: string;
}

export const bomLineProblem = '请为每条 BOM 子项选择子料编码，并填写大于 0 的用量和最多 4 位小数的单价';

export const blankBomLine = (): BomFormLine => ({ key: crypto.randomUUID(), requiredQty: 1, unitPrice: '0.0000' });
/**
 * Always gives four decimals, as the input expects: "1.5" becomes "1.5000" and -2 becomes
 * "0.0000".
 */
export const bomPriceText = (price: DecimalInput): string => Number(round(greatest(0, price), 4)).toFixed(4);
/**
 * Accepts unfinished typing such as "5.", but needs a digit before the point, so ".5" and an empty
 * text fail.
 */
export const isBomPrice = (text: string): boolean => /^\d+(\.\d{0,4})?$/.test(text);
/**
 * The quantity must be above 0, whereas a price of 0 is allowed.
 */
export const isCompleteBomLine = (line: BomFormLine): boolean =>
  !!line.component && isPositive(line.requiredQty) && isBomPrice(line.unitPrice);
export const componentLabel = (item: { itemCode: string; itemName: string }): string => `${item.itemCode} · ${item.itemName}`;

export function toBomFormLines(version: BomVersion | undefined): BomFormLine[] {
  // A fixed key replaces the random one, so that converting the same empty version again gives the
  // same line.
  if (!version?.lines.length) return [{ ...blankBomLine(), key: 'first' }];
  const { lines } = version;
  // A component listed twice can't identify its line, so both of those lines fall back to their
  // ids.
  const isOnlyOne = (itemId: string) => lines.filter(line => line.componentItemId === itemId).length === 1;
  return lines.map(line => ({
    // A line's id may be new after every save; its component tells which line two people have changed.
    key: isOnlyOne(line.componentItemId) ? line.componentItemId : line.id,
    component: {
      value: line.componentItemId,
      label: componentLabel({ itemCode: line.componentItemCode, itemName: line.componentItemName }),
    },
    requiredQty: Number(line.requiredQty),
    unitPrice: bomPriceText(line.unitPrice ?? line.componentReferenceCost),
  }));
}

/**
 * The price goes out as the typed text. A line without a component gets an empty id, so check the
 * lines with `isCompleteBomLine` first.
 */
export const toBomLines = (lines: BomFormLine[]): BomContent['lines'] =>
  lines.map(({ component, requiredQty, unitPrice }) => ({ componentItemId: component?.value ?? '', requiredQty, unitPrice }));

export interface CostLine {
  requiredQty: DecimalInput;
  referenceCost: DecimalInput;
  /** In percent. */
  scrapRate?: DecimalInput;
}

/** An invalid or negative number counts as 0. */
export function computeBomLineCost(line: CostLine) {
  const [requiredQty, scrapRate, referenceCost] = [line.requiredQty, line.scrapRate, line.referenceCost].map(value => greatest(0, value));
  // Scrap raises the quantity: 2 pieces at 5 percent count as 2.1, which at a cost of 10 makes 21.
  const effectiveQty = multiply(requiredQty, add(1, divide(scrapRate, 100)));
  return { requiredQty, scrapRate, referenceCost, effectiveQty, lineCost: multiply(effectiveQty, referenceCost) };
}

/**
 * With an output of 0 the unit cost is 0 instead of an error.
 */
export function computeBomCost(lines: CostLine[], output: DecimalInput): Record<'totalCost' | 'outputQty' | 'unitCost', Decimal> {
  const totalCost = sumOf(lines, line => computeBomLineCost(line).lineCost);
  const outputQty = greatest(0, output);
  return { totalCost, outputQty, unitCost: divide(totalCost, outputQty) };
}
