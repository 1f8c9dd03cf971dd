/*
 * Lists the application's menus and declares the requests for access, the external data source and
 * the menu permissions. The menu list is a constant from which the type of the keys is derived.
 * Permissions are read together for the listed members, but saved or removed for one member at a
 * time, by user id.
 */
import { type ApplicationAccess, operation } from '../contract';
import { base } from './base';

/** The menus of the application in their order; a key is also the key of its module. */
export const supplyChainMenus = [
  { key: 'inventory-overview', name: '库存与效期', group: '库存' },
  { key: 'movements', name: '记出入库', group: '库存' },
  { key: 'movement-records', name: '出入库明细', group: '库存' },
  { key: 'procurement', name: '采购管理', group: '业务' },
  { key: 'production', name: '生产管理', group: '业务' },
  { key: 'sales', name: '销售发货', group: '业务' },
  { key: 'brands', name: '品牌管理', group: '基础资料' },
  { key: 'groups', name: '商品分组', group: '基础资料' },
  { key: 'items', name: '商品编码', group: '基础资料' },
  { key: 'boms', name: '商品BOM', group: '基础资料' },
  { key: 'warehouses', name: '仓库', group: '基础资料' },
  { key: 'suppliers', name: '供应商', group: '基础资料' },
  { key: 'customers', name: '客户', group: '基础资料' },
  { key: 'system-settings', name: '系统设置', group: '设置' },
] as const;
/**
 * Derived from the list, so a menu added there extends this union by itself. This depends on the
 * list being `as const`: without it the type would widen to `string`.
 */
export type SupplyChainMenuKey = (typeof supplyChainMenus)[number]['key'];

export type SupplyChainAccess = ApplicationAccess;

/** The team's connection to the collaboration platform. While it is enabled, the listed resources are read from there. */
export interface SupplyChainDataSource {
  configured: boolean;
  enabled: boolean;
  provider: string;
  healthStatus: string;
  selectedBrandCount: number;
  selectedItemGroupCount: number;
  enabledModules: string[];
  supportedResources: string[];
  mode: string;
  readOnly: boolean;
}

/**
 * Describes a team without a connection. It is one shared object and not a fresh copy, so changing
 * its arrays in one place would change them for everyone who uses it.
 */
export const noDataSource: SupplyChainDataSource = {
  configured: false,
  enabled: false,
  provider: '',
  healthStatus: 'UNTESTED',
  selectedBrandCount: 0,
  selectedItemGroupCount: 0,
  enabledModules: [],
  supportedResources: [],
  mode: 'REALTIME',
  readOnly: true,
};

export interface SupplyChainPermissions {
  menus: { key: string; name: string; group: string }[];
  /**
   * `menuKeys` are plain strings and not `SupplyChainMenuKey`, so the compiler doesn't rule out a
   * key that has no entry in `supplyChainMenus`.
   */
  members: { userId: string; name: string; menuKeys: string[] }[];
}

export const supplyFrameTable = {
  getSupplyChainAccess: operation(`GET ${base}/access`).takes<undefined>().returns<SupplyChainAccess>(),
  getSupplyChainDataSource: operation(`GET ${base}/data-source`).takes<undefined>().returns<SupplyChainDataSource>(),
  getSupplyChainPermissions: operation(`GET ${base}/permissions`).takes<undefined>().returns<SupplyChainPermissions>(),
  saveSupplyChainMemberMenus: operation(`PUT ${base}/permissions/:userId`, (userId: string, menuKeys: string[]) => ({
    path: { userId },
    body: { menuKeys },
  })).returns<object>(),
  removeSupplyChainMember: operation(`DELETE ${base}/permissions/:userId`).takes<undefined>().returns<object>(),
};
