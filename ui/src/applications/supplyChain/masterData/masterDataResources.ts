/*
 * Describes the six kinds of master data as plain data: their texts, list columns, starting values
 * and form fields. The read-only view picks its sections, labels and conditions from the same
 * fields as the form mapping relies on for defaults. Field keys are therefore a contract: they
 * must match either a property of the record or a value that the mappings in `masterDataForm` add
 * and take back. The code tables supply both labels for stored codes and choices for selects, and
 * the order of their entries matters where they are sliced.
 */
import type { MasterResource } from '../../../api/supplyChain';
import { type Choice, codeTable, type FieldType } from '../../../kit';

/** What a form holds: the fields of its record, and the few that the mappings add. */
export type MasterValues = Record<string, unknown>;

/**
 * One input of a form, and one row of the read-only view. The section title also serves as the
 * grouping key, so fields with equal titles end up together.
 */
export interface MasterDataField {
  key: string;
  label: string;
  section: string;
  type?: FieldType;
  required?: boolean;
  hint?: string;
  placeholder?: string;
  options?: Choice[];
  /** The choices are records of this kind, and a typed name makes a new one. */
  reference?: 'brands' | 'groups';
  category?: string;
  maxFiles?: number;
  /**
   * Receives the current form values, not the stored record. A field without this function is
   * shown.
   */
  shown?(values: MasterValues): boolean;
}

interface MasterDataResource {
  title: string;
  description: string;
  /** The button that makes a record, and the title of its form. */
  create: string;
  /**
   * Left out for warehouses, whose code is a required field that the user types.
   */
  codeHint?: string;
  empty: { title: string; description: string; actionLabel: string };
  /**
   * A column key need not be a form field: `groupIdentity`, `itemIdentity` and `bomIdentity` have
   * no input.
   */
  columns: [key: string, label: string, width: number][];
  /**
   * Used only when a form opens without a record. Values without an input, such as
   * `settlementCurrency`, still reach the server, because the payload starts from all form values.
   */
  defaults: MasterValues;
  fields: MasterDataField[];
}

/**
 * ACTIVE and INACTIVE must stay first: `statusChoices` takes the first two entries. The others are
 * for display, for example on BOM versions.
 */
export const masterDataStatuses = codeTable({
  ACTIVE: ['启用', 'success'],
  INACTIVE: ['停用'],
  EFFECTIVE: ['已生效', 'success'],
  DRAFT: ['草稿', 'warning'],
  EXPIRED: ['已失效'],
});
export const masterDataStatusLabel = (status: string | undefined): string => masterDataStatuses.label(status) || '-';
export const statusChoices = masterDataStatuses.options.slice(0, 2);

export const itemTypes = codeTable({
  RAW_MATERIAL: ['原料'],
  PACKAGING: ['包材'],
  SEMI_FINISHED: ['半成品'],
  PURCHASED_SKU: ['采购商品'],
  PRODUCED_SKU: ['生产商品'],
  COMBO_SKU: ['组合商品'],
});
export const supplierTypes = codeTable({ MANUFACTURER: ['生产商'], TRADER: ['贸易商'], SERVICE: ['服务商'], OTHER: ['其他'] });
/**
 * PRODUCT must stay first, because the BOM form drops the first entry from its choices. It remains
 * in the table so that records with this type still get a label.
 */
export const bomTypes = codeTable({
  PRODUCT: ['单品BOM'],
  PRODUCTION: ['生产BOM'],
  FINISHED_PRODUCT: ['成品BOM'],
  ASSEMBLY: ['组装BOM'],
  DISASSEMBLY: ['拆解BOM'],
});

/**
 * Writes the section once for a run of fields. It copies the fields, so shared definitions are not
 * changed.
 */
const under = (section: string, ...fields: Omit<MasterDataField, 'section'>[]): MasterDataField[] =>
  fields.map(field => ({ ...field, section }));
const remark = under('补充说明', { key: 'remark', label: '备注', type: 'long' });
/**
 * Shared by suppliers and customers, but the keys lead to different places. Name and phone belong
 * to the first contact in both; `address` is the supplier's own property, while for a customer it
 * is taken from the first entry of `addresses`.
 */
const contact = (addressLabel: string) =>
  under(
    '联系方式',
    { key: 'contactName', label: '默认联系人' },
    { key: 'phone', label: '联系电话' },
    { key: 'address', label: addressLabel, type: 'long' },
  );
const status: [string, string, number] = ['status', '状态', 90];
/**
 * The same condition decides on saving whether a code rule is sent at all, so the rule's fields
 * appear exactly when they have an effect. A prefix of spaces counts as none.
 */
const hasPrefix = (values: MasterValues) => !!String(values.prefix ?? '').trim();

/**
 * The four bank fields show the first bank account. Further accounts and contacts have no input
 * here, but the mapping keeps them on saving.
 */
const suppliers: MasterDataResource = {
  title: '供应商',
  description: '维护采购来源、联系人、账期与结算基础信息。',
  create: '新建供应商',
  codeHint: '编码由系统自动生成',
  empty: { title: '还没有供应商', description: '把进货的上家先记下来，以后入库时直接选，不用每次手打', actionLabel: '新建供应商' },
  columns: [['supplierName', '供应商名称', 280], ['shortName', '简称', 180], status],
  defaults: { supplierType: 'MANUFACTURER', settlementCurrency: 'CNY', taxRate: 0, paymentTermDays: 0, status: 'ACTIVE' },
  fields: [
    ...under(
      '基本信息',
      { key: 'supplierName', label: '供应商名称', required: true },
      { key: 'shortName', label: '简称' },
      { key: 'supplierType', label: '供应商类型', type: 'select', options: supplierTypes.options },
      { key: 'unifiedSocialCreditCode', label: '统一社会信用代码' },
    ),
    ...contact('地址'),
    ...under(
      '结算信息',
      { key: 'taxRate', label: '税率（%）', type: 'number' },
      { key: 'paymentTermDays', label: '账期天数', type: 'number' },
      { key: 'accountName', label: '默认开户名称' },
      { key: 'bankName', label: '默认开户银行' },
      { key: 'bankAccount', label: '默认银行账号' },
      { key: 'bankBranch', label: '开户支行' },
    ),
    ...remark,
  ],
};

/**
 * Clearing the address removes the first stored address on saving; a new address without a name is
 * called 默认地址.
 */
const customers: MasterDataResource = {
  title: '客户',
  description: '建立销售后续可复用的客户、联系人与信用基础档案。',
  create: '新建客户',
  codeHint: '编码由系统自动生成',
  empty: { title: '还没有客户', description: '把发货的下家先记下来，以后出库时直接选，也方便看谁拿了多少货', actionLabel: '新建客户' },
  columns: [['customerName', '客户名称', 280], ['shortName', '简称', 180], status],
  defaults: { creditLimit: 0, status: 'ACTIVE' },
  fields: [
    ...under('基本信息', { key: 'customerName', label: '客户名称', required: true }, { key: 'shortName', label: '简称' }),
    ...contact('默认收货地址'),
    ...remark,
  ],
};

/**
 * Zone and location inputs edit only the first zone and the first location. Their codes are not
 * marked as required, because a warehouse may have neither; `codeProblems` asks for a code once a
 * name is filled in. A location is sent with the zone code of the same form.
 */
const warehouses: MasterDataResource = {
  title: '仓库',
  description: '维护存货的仓库，出入库时用来说明货放在哪儿。',
  create: '新建仓库',
  empty: { title: '还没有仓库', description: '至少建一个仓库，出入库才知道货放在哪儿；有多个存货点就分别建', actionLabel: '新建仓库' },
  columns: [['warehouseCode', '仓库编码', 140], ['warehouseName', '仓库名称', 220], status],
  defaults: { warehouseType: 'RAW', enableLocation: true, allowNegativeStock: false, status: 'ACTIVE' },
  fields: [
    ...under(
      '基本信息',
      { key: 'warehouseCode', label: '仓库编码', required: true },
      { key: 'warehouseName', label: '仓库名称', required: true },
      { key: 'address', label: '仓库地址', type: 'long' },
    ),
    ...under(
      '默认库区与库位',
      { key: 'zoneCode', label: '库区编码' },
      { key: 'zoneName', label: '库区名称' },
      { key: 'locationCode', label: '库位编码' },
      { key: 'locationName', label: '库位名称' },
    ),
    ...remark,
  ],
};

/**
 * A group stores a single `imageUrl`, while the picture input works with a list. The mapping wraps
 * and unwraps it, so `maxFiles` has to stay 1: only the first picture is saved. The rule fields
 * come from the nested `codeRule` and are saved by a separate request.
 */
const groups: MasterDataResource = {
  title: '商品分组管理',
  description: '按品牌维护商品分组和展示图片，商品创建时自动继承。',
  create: '新建商品分组',
  codeHint: '编码由系统自动生成',
  empty: { title: '还没有商品', description: '先按大类建商品，再往下建具体的商品编码，库存才能分门别类地看', actionLabel: '新建商品' },
  columns: [['groupIdentity', '商品分组', 300], ['brandId', '所属品牌', 180], status],
  defaults: { objectType: 'ITEM', sortOrder: 0, status: 'ACTIVE' },
  fields: [
    ...under(
      '基本信息',
      { key: 'brandId', label: '所属品牌', reference: 'brands' },
      { key: 'groupName', label: '商品分组名称', required: true },
    ),
    ...under('图片', {
      key: 'imageUrls',
      label: '商品分组图片',
      type: 'images',
      maxFiles: 1,
      category: 'supply-chain-item-groups',
      hint: '用于商品分组筛选和创建编码时识别',
    }),
    ...under(
      '编码规则',
      { key: 'prefix', label: '编码前缀', hint: '选填；填写后可按“前缀 + 流水号”给商品编号' },
      { key: 'separator', label: '分隔符', placeholder: '例如 -', shown: hasPrefix },
      { key: 'sequenceLength', label: '流水号位数', type: 'number', placeholder: '4', shown: hasPrefix },
      { key: 'allowManualCode', label: '允许手工填写编码', type: 'switch', hint: '开启后改按名称生成编码，并可手工调整', shown: hasPrefix },
    ),
    ...remark,
  ],
};

/**
 * The code is not required, since an untyped one is only a preview and is sent empty.
 * `manageBatch` and `manageExpiry` have no input: they start as false, and a shelf life above 0
 * days turns both on when the item is saved.
 */
const items: MasterDataResource = {
  title: '商品编码',
  description: '按单品、组合和物料分类维护编码，编码由品牌、商品分组和商品名称自动生成。',
  create: '创建编码',
  codeHint: '商品编码根据品牌、商品分组和商品名称自动生成，可手工调整',
  empty: {
    title: '还没有商品编码',
    description: '编码就是货架上一个具体的规格。建好之后，记出入库就能直接选它了',
    actionLabel: '新建编码',
  },
  columns: [
    ['itemIdentity', '商品 / 物料', 300],
    ['itemType', '类型', 140],
    ['brandId', '品牌', 150],
    ['itemGroupId', '商品分组', 190],
    ['referenceCost', '单价', 100],
    ['shelfLifeDays', '有效期', 110],
    status,
  ],
  defaults: {
    itemType: 'PURCHASED_SKU',
    baseUnit: '件',
    manageBatch: false,
    manageExpiry: false,
    referenceCost: 0,
    safetyStockQty: 0,
    minStockQty: 0,
    costMethod: 'MOVING_AVERAGE',
    status: 'ACTIVE',
  },
  fields: [
    ...under(
      '基本信息',
      { key: 'brandId', label: '品牌', reference: 'brands', hint: '请选择或搜索品牌；选择后商品分组仅展示该品牌下的选项' },
      {
        key: 'itemGroupId',
        label: '商品分组',
        reference: 'groups',
        required: true,
        hint: '请选择或搜索商品分组；未选择品牌时可查看全部商品分组',
      },
      { key: 'itemName', label: '商品名称', required: true },
      { key: 'itemCode', label: '商品编码', hint: '根据品牌、商品分组和商品名称自动生成，也可手工调整' },
      { key: 'itemType', label: '编码类型', type: 'select', options: itemTypes.options },
      { key: 'baseUnit', label: '单位', required: true, hint: '用于库存数量和出入库明细展示，例如件、箱、袋' },
    ),
    ...under('商品图片', {
      key: 'imageUrls',
      label: '商品图片',
      type: 'images',
      maxFiles: 6,
      category: 'supply-chain-items',
      hint: '最多6张，第一张作为列表主图',
    }),
    ...under(
      '效期与单价',
      { key: 'shelfLifeDays', label: '保质期天数', type: 'number' },
      { key: 'referenceCost', label: '单价', type: 'number', hint: '录入出入库时选到这个商品会自动带出单价' },
    ),
    ...remark,
  ],
};

/**
 * `versionNo` and `autoEffective` have no input: they tell the save to create version V1 and put
 * it into effect. The component lines are missing from the defaults because `toMasterForm` adds a
 * blank one with a fresh key for each new form.
 */
const boms: MasterDataResource = {
  title: '商品BOM',
  description: '维护生产、成品和组合商品的 BOM，按当前配方计算参考成本。',
  create: '新建BOM',
  codeHint: 'BOM 编号由系统自动生成',
  empty: {
    title: '还没有商品BOM',
    description: '组合装、礼盒这类由多个编码拼成的商品，在这里写清 BOM，出入库会自动带出子项',
    actionLabel: '新建BOM',
  },
  columns: [
    ['bomIdentity', 'BOM名称', 260],
    ['parentGroupId', '商品分组', 240],
    ['bomType', '类型', 120],
    ['referenceCost', 'BOM价格', 120],
    ['status', '主档状态', 100],
    ['updatedAt', '更新时间', 180],
  ],
  defaults: { bomName: '', bomType: 'PRODUCTION', status: 'ACTIVE', versionNo: 'V1', outputQty: 1, autoEffective: true },
  fields: [
    ...under(
      '基本信息',
      { key: 'bomName', label: 'BOM名称', required: true },
      { key: 'parentGroupId', label: '商品分组', reference: 'groups', required: true },
      { key: 'bomType', label: 'BOM类型', type: 'select', options: bomTypes.options.slice(1) },
      { key: 'outputQty', label: '标准产出数量', type: 'number', required: true },
    ),
    ...remark,
  ],
};

/**
 * The Record type makes the compiler demand an entry for every kind of resource.
 */
export const masterDataResources: Record<MasterResource, MasterDataResource> = { suppliers, customers, warehouses, groups, items, boms };
