import type { SupplyChainItem } from '../../../api/supplyChain';
import { failingWith, SearchSelect } from '../../../kit';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { findRecords } from '../pieces/RecordSelect';
import { nameItem, pickItem, type StockMovementLine } from './movementLine';

export type ChangeLine = (change: (line: StockMovementLine) => StockMovementLine) => void;

interface Props {
  line: StockMovementLine;
  inbound: boolean;
  /** The items that the page's searches have found so far, by id. */
  known: Map<string, SupplyChainItem>;
  change: ChangeLine;
  placeholder: string;
  label?: string;
  helperText?: string;
}

/** The item of a line. An outbound line chooses one; an inbound one may also name a new product. */
export function ItemChooser({ line, inbound, known, change, ...field }: Props) {
  async function find(typed: string) {
    const items = await findRecords('items', typed).catch(failingWith('商品加载失败，请重试'));
    for (const item of items) known.set(item.id, item);
    // The full name, or the code from a scanner, may have been entered before the search returned the item.
    const scanned = items.length === 1 && items[0].itemCode === typed ? items[0] : undefined;
    const named = items.find(item => item.itemName === typed) ?? scanned;
    if (named && inbound) change(now => (now.matched === false && now.itemName.trim() === typed ? pickItem(now, named) : now));
    return items.map(item => ({ value: item.id, label: item.itemName, names: [item.itemCode] }));
  }

  function take(value: string) {
    const item = inbound ? [...known.values()].find(({ itemName }) => itemName === value.trim()) : known.get(value);
    change(now => (item ? pickItem(now, item) : nameItem(now, inbound ? value : '')));
  }

  function detailsOf(id: string) {
    const item = known.get(id);
    const shelfLife = inbound && !!item?.shelfLifeDays && `保质期 ${item.shelfLifeDays} 天`;
    return [item?.itemCode, item?.brand, shelfLife].filter(Boolean).join(' · ');
  }

  return (
    <SearchSelect
      key={String(inbound)}
      {...field}
      aria-label="商品"
      required
      freeText={inbound}
      value={inbound ? line.itemName : (line.itemId ?? '')}
      chosenLabel={line.itemName}
      options={find}
      onChange={take}
      // When two items have the same name, the picked one is kept.
      onPick={option => {
        const item = option && known.get(option.value);
        if (item) change(now => pickItem(now, item));
      }}
      contentOf={({ value, label }) => <TwoLines below={detailsOf(value)}>{label}</TwoLines>}
    />
  );
}
