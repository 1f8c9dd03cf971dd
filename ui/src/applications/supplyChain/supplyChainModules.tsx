/*
 * Joins the menu entries of the supply chain with an icon, a hint and a page for each key. Order,
 * label and group come from `supplyChainMenus`, the rest from `parts`. A page is a function of a
 * `Frame`, so no page is rendered here: the caller passes the frame when it shows the module.
 */
import type { ReactNode } from 'react';
import { type MasterResource, type SupplyChainMenuKey, supplyChainMenus } from '../../api/supplyChain';
import { type AppModule, AssetIcon, NoticeAlert, QrCodeIcon, ReceiptIcon, SettingsIcon } from '../../kit';
import {
  BomIcon,
  BrandIcon,
  CustomerIcon,
  GroupIcon,
  MovementIcon,
  ProductionIcon,
  PurchaseIcon,
  ShippingIcon,
  SupplierIcon,
  WarehouseIcon,
} from './icons';
import { BrandManagementPage } from './masterData/BrandManagementPage';
import { MasterDataEditor } from './masterData/MasterDataEditor';
import { ProcurementWorkbench } from './procurement/ProcurementWorkbench';
import { ProductionWorkbench } from './production/ProductionWorkbench';
import { SalesWorkbench } from './sales/SalesWorkbench';
import { SupplyChainSettingsPage } from './settings/SupplyChainSettingsPage';
import { InventoryOverviewPage } from './stock/InventoryOverviewPage';
import { StockMovementEntry } from './stock/StockMovementEntry';
import { StockMovementRecordsPage } from './stock/StockMovementRecordsPage';

interface Frame {
  /** The member sees only a few modules. */
  simpleMode: boolean;
  /**
   * Decides whether the settings page lets the member manage permissions.
   */
  manageable: boolean;
  /**
   * True replaces the warehouse editor with a notice, so that warehouses are not edited in two
   * places.
   */
  sourceEnabled: boolean;
}

/**
 * Returns a page function instead of an element, to fit the third place of an entry in `parts`;
 * the frame is not needed.
 */
const editor = (resource: MasterResource) => () => <MasterDataEditor resource={resource} />;

/**
 * The `Record` type makes the compiler reject a menu key that has no entry here, so the lookup
 * below needs no fallback.
 */
const parts: Record<SupplyChainMenuKey, [icon: AppModule['icon'], hint: string, page: (frame: Frame) => ReactNode]> = {
  'inventory-overview': [AssetIcon, '有多少货、值多少钱、有没有快过期的', frame => <InventoryOverviewPage simpleMode={frame.simpleMode} />],
  movements: [MovementIcon, '登记一笔入库或出库', () => <StockMovementEntry />],
  'movement-records': [ReceiptIcon, '查看记过的每一笔进货和出货', frame => <StockMovementRecordsPage simpleMode={frame.simpleMode} />],
  procurement: [PurchaseIcon, '下单、收货、质检和付款', () => <ProcurementWorkbench />],
  production: [ProductionIcon, '按 BOM 领料、生产和完工入库', () => <ProductionWorkbench />],
  sales: [ShippingIcon, '接单、分配库存、发货和退货', () => <SalesWorkbench />],
  brands: [BrandIcon, '维护品牌和 Logo', () => <BrandManagementPage />],
  groups: [GroupIcon, '按品牌给商品归类', editor('groups')],
  items: [QrCodeIcon, '每个具体规格一个编码', editor('items')],
  boms: [BomIcon, '配方、组合内容和参考成本', editor('boms')],
  warehouses: [
    WarehouseIcon,
    '货放在哪里',
    frame =>
      frame.sourceEnabled ? (
        <NoticeAlert severity="info" sx={{ m: 2 }}>
          仓库数据由栖梧协作平台统一维护，当前仅可在协作平台查看和修改。
        </NoticeAlert>
      ) : (
        <MasterDataEditor resource="warehouses" />
      ),
  ],
  suppliers: [SupplierIcon, '进货的上家', editor('suppliers')],
  customers: [CustomerIcon, '发货的下家', editor('customers')],
  'system-settings': [SettingsIcon, '效期规则和账号权限', frame => <SupplyChainSettingsPage canManagePermission={frame.manageable} />],
};

/**
 * Runs once when the module is loaded; whatever depends on the member must therefore go through
 * the frame.
 */
export const supplyChainModules = supplyChainMenus.map(({ key, name, group }) => {
  const [icon, hint, page] = parts[key];
  return { key, label: name, group, icon, hint, page };
});
