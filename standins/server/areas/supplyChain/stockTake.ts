import type { Direction, MovementDraft } from '../../../../common/api/supplyChain';
import { add, type Decimal, isPositive, subtract } from '../../../../common/decimal';
import { Refusal } from '../../kit';

type DraftLine = MovementDraft['lines'][number];

/** A line of a stock-take sheet. Not every sheet has a column with the quantity in the books. */
export interface CountedLine extends DraftLine {
  countedQty?: number;
  bookQty?: number;
}

/**
 * A stock-take sheet lists the whole stock, of which only the differences may be posted. A document has one direction: the surpluses are
 * posted and the remark lists the shortages; without surpluses the shortages are posted. `stockOf` is asked where the book quantity is missing.
 */
export function differencesOf(
  counted: CountedLine[],
  stockOf: (itemId: string) => Decimal,
): { direction: Direction; lines: DraftLine[]; remark?: string } {
  const lines = counted.filter(line => line.countedQty !== undefined);
  const compared = [...lines.filter(hasBookQty), ...totalsByItem(lines.filter(line => !hasBookQty(line)))].map(
    ({ countedQty, bookQty, ...line }) => {
      const surplus = subtract(countedQty, bookQty ?? (line.itemId && stockOf(line.itemId)));
      return { line, surplus, shortage: subtract(0, surplus) };
    },
  );
  const surpluses = compared.filter(({ surplus }) => isPositive(surplus));
  const shortages = compared.filter(({ shortage }) => isPositive(shortage));
  if (surpluses.length > 0) {
    const others = shortages.map(({ line, shortage }) => `${line.itemName} ${shortage}${line.unit ?? ''}`).join('、');
    return {
      direction: 'IN',
      lines: surpluses.map(({ line, surplus }) => ({ ...line, qty: Number(surplus) })),
      remark: others && `盘亏需另记出库：${others}`,
    };
  }
  if (shortages.length === 0) throw new Refusal(422, '实盘数量与账面一致，没有需要入库或出库的差异', 'NO_DIFFERENCE');
  return { direction: 'OUT', lines: shortages.map(({ line, shortage }) => ({ ...line, qty: Number(shortage) })) };
}

const hasBookQty = (line: CountedLine) => line.bookQty !== undefined;

/** An item can be counted in several places or batches, while the stock is known for all of them together. */
function totalsByItem(lines: CountedLine[]): CountedLine[] {
  const totals = new Map<string | undefined, CountedLine>();
  for (const line of lines) {
    const key = line.itemId ?? line.itemName;
    const total = totals.get(key);
    const ofSeveral = { batchNo: undefined, producedDate: undefined, expiryDate: undefined };
    totals.set(key, total ? { ...total, ...ofSeveral, countedQty: Number(add(total.countedQty, line.countedQty)) } : line);
  }
  return [...totals.values()];
}
