/*
 * Filters the menu keys by the member's access and by what the data source supplies, in the order
 * of `supplyChainMenus`.
 */
import { type SupplyChainAccess, type SupplyChainDataSource, type SupplyChainMenuKey, supplyChainMenus } from '../../api/supplyChain';
import { dataSourceSupplies } from './dataSource';

/** The granted modules, without those whose work the collaboration platform has taken over. */
export function visibleModuleKeys(
  { allowed, menuKeys, manageable }: SupplyChainAccess,
  source?: SupplyChainDataSource,
): SupplyChainMenuKey[] {
  // The settings remain for a member who can manage permissions.
  const hidden: Partial<Record<SupplyChainMenuKey, boolean>> = {
    movements: dataSourceSupplies(source, 'movements'),
    'movement-records': dataSourceSupplies(source, 'movements'),
    warehouses: source?.enabled,
    'system-settings': dataSourceSupplies(source, 'inventory') && !manageable,
  };
  // A key without an entry in `hidden` is undefined there and stays visible.
  return supplyChainMenus.map(({ key }) => key).filter(key => allowed && menuKeys.includes(key) && !hidden[key]);
}
