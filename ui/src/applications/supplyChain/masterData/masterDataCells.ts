/*
 * Turns raw values of master records into display text for read-only places. The formatter works
 * from the field's key alone, so the same function serves any row that uses these keys. Ids are
 * looked up in the given brands and groups, then in names carried by the row, and "-" marks a
 * missing value.
 */
import type { ItemGroup, SupplyChainItem, SupplyChainOptions } from '../../../api/supplyChain';
import { formatDecimal, formatLocalDateTime } from '../../../kit';
import { isAmountField } from '../pieces/cellTexts';
import { textOf } from './masterDataForm';
import { bomTypes, itemTypes, supplierTypes } from './masterDataResources';

/** Names that arrive as "brand / group" show the group. */
export function groupDisplayName(name: string | undefined): string {
  // "A / B / C" gives "B / C", a name without a separator stays whole, and an empty one gives "-".
  const [whole, ...rest] = textOf(name).split(' / ');
  return rest.join(' / ').trim() || whole || '-';
}

/**
 * Blank urls are skipped. The group's picture is the fallback, and an empty one counts as none.
 */
export function itemCoverImage(item: SupplyChainItem, groups: ItemGroup[]): string | undefined {
  return item.imageUrls?.find(url => url.trim()) ?? (groups.find(group => group.id === item.itemGroupId)?.imageUrl || undefined);
}

const labelTables = { itemType: itemTypes, bomType: bomTypes, supplierType: supplierTypes };

export function formatMasterDataCell(row: object, key: string, { brands, groups }: Pick<SupplyChainOptions, 'brands' | 'groups'>): string {
  // An absent property reads as an empty text, and booleans and numbers become text as well, hence
  // the comparison with 'true' below.
  const field = (name: string) => textOf(Reflect.get(row, name));
  const value = field(key);
  const groupName = () => groups.find(group => group.id === value)?.groupName;
  // Amount keys leave here and never reach the switch.
  if (isAmountField(key)) return formatDecimal(value);
  switch (key) {
    case 'enableLocation':
      return value === 'true' ? '启用' : '未启用';
    case 'itemType':
    case 'bomType':
    case 'supplierType':
      return labelTables[key].label(value) || '-';
    case 'shelfLifeDays':
      return Number(value) > 0 ? `${value} 天` : '-';
    case 'updatedAt':
      return formatLocalDateTime(value);
    case 'brandId':
      // The row's own brand name helps when its id is not among the given brands.
      return brands.find(brand => brand.id === value)?.name ?? (field('brand') || '-');
    case 'itemGroupId':
      return groupName() ? groupDisplayName(groupName()) : field('itemGroupName') || value || '-';
    case 'parentGroupId':
      // The last resort is the id itself, and without one the result is "-".
      return groupDisplayName(groupName() || field('parentGroupName') || field('parentItemName') || value);
    default:
      return value || '-';
  }
}
