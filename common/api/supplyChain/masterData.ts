/*
 * Describes the master records of the supply chain and declares the requests that list, read,
 * create and change them. Suppliers, customers, warehouses, groups, items and bills of materials
 * share one set of routes with the resource name as a path segment, and the same name selects the
 * record type and the fields for code and name. Brands stay outside those maps, but can be created
 * by name and appear in the options. Versions of a bill of materials have their own routes, and
 * the data source has separate read requests.
 */
import type { Decimal, DecimalInput } from '../../decimal';
import type { Brand } from '../brands';
import { type ItemPage, operation } from '../contract';
import { base, type ListQuery, type OneItem } from './base';

export type SupplyChainBrand = Brand;

/**
 * Shared by the types in `MasterRecords`, so `id`, `version` and `status` can be read from a
 * `MasterRecord` without knowing its resource. Code and name have different fields in each type
 * and go through `codeOfRecord` and `nameOfRecord`.
 */
interface MasterBase {
  id: string;
  /** Revision number; an update with an older one is refused. */
  version: number;
  status: 'ACTIVE' | 'INACTIVE';
  remark: string;
  createdAt: string;
  updatedAt: string;
}

export interface Contact {
  contactName: string;
  phone: string;
  isDefault: boolean;
}

export interface Supplier extends MasterBase {
  supplierCode: string;
  supplierName: string;
  shortName: string;
  supplierType: string;
  unifiedSocialCreditCode: string;
  address: string;
  /** In percent. */
  taxRate: number;
  paymentTermDays: number;
  settlementCurrency: string;
  contacts: Contact[];
  bankAccounts: { accountName: string; bankName: string; bankAccount: string; bankBranch: string; isDefault: boolean }[];
}

export interface Customer extends MasterBase {
  customerCode: string;
  customerName: string;
  shortName: string;
  creditLimit: number;
  contacts: Contact[];
  addresses: { addressName: string; address: string; isDefault: boolean }[];
}

export interface Warehouse extends MasterBase {
  warehouseCode: string;
  warehouseName: string;
  address: string;
  warehouseType: string;
  enableLocation: boolean;
  allowNegativeStock: boolean;
  zones: { zoneCode: string; zoneName: string; zoneType: string }[];
  /**
   * Zones and locations are two flat lists: a location refers to its zone by `zoneCode` and isn't
   * nested in it.
   */
  locations: { locationCode: string; locationName: string; zoneCode: string }[];
}

export interface ItemCodeRule {
  prefix: string;
  sequenceLength: number;
  separator: string;
  allowManualCode: boolean;
}

export interface ItemGroup extends MasterBase {
  groupCode: string;
  groupName: string;
  brandId: string;
  imageUrl: string;
  objectType: string;
  sortOrder: number;
  /**
   * May be missing. The rule has its own save request, `saveItemGroupCodeRule`, apart from the
   * update of the group.
   */
  codeRule?: ItemCodeRule;
}

export interface SupplyChainItem extends MasterBase {
  itemCode: string;
  itemName: string;
  itemType: string;
  brandId: string;
  itemGroupId: string;
  baseUnit: string;
  unitConversions: { fromUnit: string; toUnit: string; conversionRate: number; isDefaultPurchase: boolean }[];
  imageUrls: string[];
  shelfLifeDays: number;
  referenceCost: number;
  manageBatch: boolean;
  manageExpiry: boolean;
  safetyStockQty: number;
  minStockQty: number;
  costMethod: string;
  /** The names of its brand and its group. */
  brand?: string;
  itemGroupName?: string;
}

export interface BomLine {
  id: string;
  componentItemId: string;
  componentItemCode: string;
  componentItemName: string;
  componentBaseUnit: string;
  componentReferenceCost: number;
  requiredQty: Decimal;
  unitPrice?: Decimal;
}

export interface BomVersion {
  id: string;
  /**
   * The number of this one version, not the `version` that the whole bill inherits from
   * `MasterBase`. `versionNo` is text that the caller supplies when creating the version.
   */
  version: number;
  versionNo: string;
  status: 'DRAFT' | 'EFFECTIVE' | 'EXPIRED';
  outputQty: Decimal;
  /** The cost of one unit of the output. */
  referenceCost: Decimal;
  remark: string;
  lines: BomLine[];
}

/**
 * Shared by creating a version, which adds `versionNo`, and updating one, which adds `version`.
 * Each line needs a `unitPrice` here although a stored `BomLine` may lack it, so code that fills
 * this from a stored line must supply a value.
 */
export interface BomContent {
  outputQty: DecimalInput;
  remark?: string;
  lines: { componentItemId: string; requiredQty: DecimalInput; unitPrice: DecimalInput }[];
}

export interface BillOfMaterials extends MasterBase {
  bomNo: string;
  bomName: string;
  bomType: string;
  parentGroupId: string;
  parentGroupName?: string;
  parentItemId: string;
  parentItemCode?: string;
  parentItemName?: string;
  referenceCost?: Decimal;
  /**
   * The order matters when no version is `EFFECTIVE`: `currentBomVersion` then takes the first
   * entry, so a draft followed by an expired version gives the draft. An empty list gives
   * `undefined`.
   */
  versions: BomVersion[];
}

/**
 * Ties each resource name in the routes to its record type. A new resource also needs an entry in
 * `masterKeys`, because `codeOfRecord` and `nameOfRecord` look up every `MasterResource` there.
 */
export interface MasterRecords {
  suppliers: Supplier;
  customers: Customer;
  warehouses: Warehouse;
  groups: ItemGroup;
  items: SupplyChainItem;
  boms: BillOfMaterials;
}
export type MasterResource = keyof MasterRecords;
/**
 * No field of this union tells which type a record has, so keep the resource name beside the
 * record.
 */
export type MasterRecord = MasterRecords[MasterResource];

/** The fields that hold each resource's code and name, and what one record is called. */
export const masterKeys = {
  suppliers: { codeKey: 'supplierCode', nameKey: 'supplierName', noun: '供应商' },
  customers: { codeKey: 'customerCode', nameKey: 'customerName', noun: '客户' },
  warehouses: { codeKey: 'warehouseCode', nameKey: 'warehouseName', noun: '仓库' },
  groups: { codeKey: 'groupCode', nameKey: 'groupName', noun: '商品分组' },
  items: { codeKey: 'itemCode', nameKey: 'itemName', noun: '商品' },
  boms: { codeKey: 'bomNo', nameKey: 'bomName', noun: '商品BOM' },
} as const;

/**
 * Finds the field in `masterKeys` and reads it from the record: `supplierCode` for a supplier,
 * `bomNo` for a bill. A null or missing field gives an empty string. The compiler doesn't check
 * that `record` belongs to `resource`, so a mismatched pair also gives an empty string instead of
 * an error.
 */
export const codeOfRecord = (resource: MasterResource, record: object): string => Reflect.get(record, masterKeys[resource].codeKey) ?? '';
export const nameOfRecord = (resource: MasterResource, record: object): string => Reflect.get(record, masterKeys[resource].nameKey) ?? '';

/** The active version, or else the first. */
export const currentBomVersion = ({ versions }: Pick<BillOfMaterials, 'versions'>): BomVersion | undefined =>
  versions.find(version => version.status === 'EFFECTIVE') ?? versions[0];

export interface MasterQuery extends ListQuery {
  brandId?: string;
  itemGroupId?: string;
  objectType?: string;
}

/** The complete lists of warehouses, brands and groups. */
export interface SupplyChainOptions {
  warehouses: Warehouse[];
  brands: SupplyChainBrand[];
  groups: ItemGroup[];
}

export interface NamedRecord {
  id: string;
  name: string;
  /** False when a record of that name was there already. */
  created: boolean;
}

/**
 * Accepts any field names, so the compiler finds neither a misspelt field nor one that the
 * resource lacks.
 */
type Fields = Record<string, unknown>;

/**
 * `createSupplyChainRecord` is keyed, creation by name is not. Creation by name spreads `extra`
 * before `name`, so the argument wins over a `name` inside `extra`. Updates take the loose
 * `Fields`, so nothing reminds a caller to include `version`. `setBomVersionStatus` sends the
 * lowercase `effective` in the path, while the status of a version reads `EFFECTIVE`.
 */
export const masterDataTable = {
  listSupplyChainRecords: operation(`GET ${base}/records/:resource`).takes<MasterQuery>().returns<ItemPage<MasterRecord>>(),
  getSupplyChainRecord: operation(`GET ${base}/records/:resource/:id`).takes<undefined>().returns<OneItem<MasterRecord>>(),
  getSupplyChainRecordDetail: operation(`GET ${base}/records/:resource/:id/detail`).takes<undefined>().returns<OneItem<MasterRecord>>(),
  createSupplyChainRecord: operation(`POST ${base}/records/:resource`).takes<Fields>().keyed().returns<OneItem<MasterRecord>>(),
  updateSupplyChainRecord: operation(`PATCH ${base}/records/:resource/:id`).takes<Fields>().returns<OneItem<MasterRecord>>(),
  createSupplyChainRecordByName: operation(
    `POST ${base}/records/:resource/by-name`,
    (resource: MasterResource | 'brands', name: string, extra?: Fields) => ({ path: { resource }, body: { ...extra, name } }),
  )
    .unkeyed()
    .returns<OneItem<NamedRecord>>(),
  loadSupplyChainOptions: operation(`GET ${base}/options`).takes<undefined>().returns<SupplyChainOptions>(),

  saveItemGroupCodeRule: operation(`PUT ${base}/groups/:id/code-rule`).takes<ItemCodeRule>().returns<object>(),
  previewItemGroupCode: operation(`GET ${base}/groups/:id/code-preview`).takes<undefined>().returns<{ preview: string }>(),

  createBomVersion: operation(`POST ${base}/boms/:id/versions`)
    .takes<BomContent & { versionNo: string }>()
    .keyed()
    .returns<OneItem<BillOfMaterials>>(),
  updateBomVersion: operation(`PATCH ${base}/boms/:id/versions/:versionId`)
    .takes<BomContent & { version: number }>()
    .returns<OneItem<BillOfMaterials>>(),
  setBomVersionStatus: operation(
    `POST ${base}/boms/:id/versions/:versionId/:state`,
    (id: string, versionId: string, state: 'effective') => ({
      path: { id, versionId, state },
      body: {},
    }),
  )
    .unkeyed()
    .returns<object>(),

  listDataSourceRecords: operation(`GET ${base}/data-source/records/:resource`).takes<MasterQuery>().returns<ItemPage<{ id: string }>>(),
  listDataSourceReferences: operation(`GET ${base}/data-source/references/:resource`)
    .takes<undefined>()
    .returns<{ items: (SupplyChainBrand | ItemGroup)[] }>(),
  loadDataSourceOptions: operation(`GET ${base}/data-source/options`).takes<undefined>().returns<SupplyChainOptions>(),
};
