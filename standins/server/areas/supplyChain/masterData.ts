/*
 * Maintains the master records in the books: lists them, creates and updates them, finds or makes
 * them by name, and gives them codes. createRecord and updateRecord share takeOver, which copies
 * the writable fields out of untyped input and validates the result, and requireOwnCode, which
 * refuses a code that another record of the resource holds. Creation fills in a missing code
 * between those two steps, so the order of the calls matters. Numbers are drawn from counters in
 * the books, and freeCode passes over those already in use. Names of brands, groups and parent
 * items are added to copies on reading and are not stored.
 */
import {
  type BillOfMaterials,
  codeOfRecord,
  currentBomVersion,
  type ItemCodeRule,
  type ItemGroup,
  type MasterQuery,
  type MasterRecord,
  type MasterRecords,
  type MasterResource,
  masterKeys,
  type NamedRecord,
  nameOfRecord,
  type SupplyChainItem,
} from '../../../../common/api/supplyChain';
import { generateItemCode } from '../../../../common/itemCode';
import { Refusal } from '../../kit';
import { matches } from '../../paging';
import { type Books, found, invalid, masterRecord, newId, nextNumber, now } from './books';

/**
 * Client input whose values have unknown types; takeOver converts each one before it reaches a
 * record.
 */
type Sent = Record<string, unknown>;
/**
 * Fields left out of the defaults because createRecord sets them itself. Of these, takeOver lets a
 * client write status and remark but not the others.
 */
type Kept = 'id' | 'version' | 'status' | 'remark' | 'createdAt' | 'updatedAt' | 'versions';

/** The fields that a client may write, with their defaults. */
const blanks: { [Resource in MasterResource]: Omit<MasterRecords[Resource], Kept> } = {
  suppliers: {
    supplierCode: '',
    supplierName: '',
    shortName: '',
    supplierType: 'MANUFACTURER',
    unifiedSocialCreditCode: '',
    address: '',
    taxRate: 0,
    paymentTermDays: 0,
    settlementCurrency: 'CNY',
    contacts: [],
    bankAccounts: [],
  },
  customers: { customerCode: '', customerName: '', shortName: '', creditLimit: 0, contacts: [], addresses: [] },
  warehouses: {
    warehouseCode: '',
    warehouseName: '',
    address: '',
    warehouseType: 'RAW',
    enableLocation: true,
    allowNegativeStock: false,
    zones: [],
    locations: [],
  },
  groups: { groupCode: '', groupName: '', brandId: '', imageUrl: '', objectType: 'ITEM', sortOrder: 0 },
  items: {
    itemCode: '',
    itemName: '',
    itemType: 'PURCHASED_SKU',
    brandId: '',
    itemGroupId: '',
    baseUnit: '件',
    unitConversions: [],
    imageUrls: [],
    shelfLifeDays: 0,
    referenceCost: 0,
    manageBatch: false,
    manageExpiry: false,
    safetyStockQty: 0,
    minStockQty: 0,
    costMethod: 'MOVING_AVERAGE',
  },
  boms: { bomNo: '', bomName: '', bomType: 'PRODUCTION', parentGroupId: '', parentItemId: '' },
};

/**
 * Used when a new record still has no code after the earlier steps. For an item that means that
 * its group gave no number and the generator returned an empty code.
 */
const codePrefixes: Record<MasterResource, string> = {
  suppliers: 'GYS',
  customers: 'KH',
  warehouses: 'WH',
  groups: 'FZ',
  items: 'SP',
  boms: 'BOM',
};

/**
 * Narrows a name from outside to a known resource. The own-property test keeps inherited names
 * such as "constructor" from passing as resources.
 */
export function toResource(name: string): MasterResource {
  if (!Object.hasOwn(masterKeys, name)) throw new Refusal(404, '没有这类基础资料', 'NOT_FOUND');
  return name as MasterResource;
}

const rowsOf = (books: Books, resource: MasterResource): MasterRecord[] => books.master[resource];
export const brandNameOf = (books: Books, brandId: string) => books.brands.find(brand => brand.id === brandId)?.name ?? '';
export const groupOf = (books: Books, id: string) => books.master.groups.find(group => group.id === id);

/** A record whose name or code is exactly the keyword comes first, so that it is never beyond the first page. */
export function listRecords(books: Books, resource: MasterResource, query: Partial<Record<keyof MasterQuery, string>>): MasterRecord[] {
  const textsOf = (row: MasterRecord) => [nameOfRecord(resource, row), codeOfRecord(resource, row)];
  // Compares the trimmed keyword with the whole name or code, case included. The result is 1 or 0,
  // so that the sort below can subtract.
  const isExact = (row: MasterRecord) => Number(textsOf(row).includes(query.keyword?.trim() ?? ''));
  // Absent and empty parameters are dropped here, so an empty status means no status filter. A
  // filter on a field that the resource lacks matches no row.
  const filters = (['status', 'brandId', 'itemGroupId', 'objectType'] as const).filter(key => query[key]);
  // The first filter returns a new array, so sorting does not reorder the books. The sort is
  // stable: rows that are equally exact keep their stored order.
  return rowsOf(books, resource)
    .filter(row => filters.every(key => Reflect.get(row, key) === query[key]))
    .filter(row => {
      // Items and groups can also be found by the name of their brand, other records by their
      // short name. A missing short name joins as an empty text.
      const more = 'brandId' in row ? brandNameOf(books, row.brandId) : Reflect.get(row, 'shortName');
      return matches(query.keyword, [...textsOf(row), more].join(' '));
    })
    .sort((one, other) => isExact(other) - isExact(one));
}

/** A record with the names of the records that it refers to. */
export function described(books: Books, record: MasterRecord): MasterRecord {
  // The names are looked up on each reading, so renaming a group or brand shows at once without
  // touching its items.
  if ('itemGroupId' in record)
    return { ...record, brand: brandNameOf(books, record.brandId), itemGroupName: groupOf(books, record.itemGroupId)?.groupName };
  return 'versions' in record ? describedBom(books, record) : record;
}

/**
 * Returns a copy with the names and the cost of the current version. A parent that is not found
 * leaves its fields undefined.
 */
export function describedBom(books: Books, bom: BillOfMaterials): BillOfMaterials {
  const parent = books.master.items.find(item => item.id === bom.parentItemId);
  return {
    ...bom,
    parentGroupName: groupOf(books, bom.parentGroupId)?.groupName,
    parentItemCode: parent?.itemCode,
    parentItemName: parent?.itemName,
    referenceCost: currentBomVersion(bom)?.referenceCost,
  };
}

export function createRecord<Resource extends MasterResource>(books: Books, resource: Resource, sent: Sent): MasterRecords[Resource] {
  const kept = { id: newId(), version: 1, status: 'ACTIVE', remark: '', createdAt: now(), updatedAt: now() };
  // The defaults are cloned because they hold arrays such as contacts and zones; without the
  // clone, records would share them with each other and with the defaults.
  const record = { ...structuredClone(blanks[resource]), ...kept, ...(resource === 'boms' && { versions: [] }) } as unknown as MasterRecord;
  takeOver(books, resource, record, sent);
  // Must follow takeOver, since the code depends on the item's group, brand and name as validated
  // there.
  if ('itemGroupId' in record) codeNewItem(books, record);
  if (!codeOfRecord(resource, record))
    Reflect.set(record, masterKeys[resource].codeKey, freeCode(books, resource, codePrefixes[resource], 4));
  requireOwnCode(books, resource, record);
  // Added last, so a record that was refused above is never listed. New records go to the front.
  rowsOf(books, resource).unshift(record);
  return record as MasterRecords[Resource];
}

export function updateRecord(books: Books, resource: MasterResource, id: string, sent: Sent): MasterRecord {
  const record = masterRecord(books, resource, id);
  // Checked before anything is written, so a stale form cannot overwrite newer values.
  requireVersion(record, sent.version, masterKeys[resource].noun);
  const { codeKey } = masterKeys[resource];
  // An empty or missing code keeps the present one, so an update cannot clear it.
  takeOver(books, resource, record, { ...sent, [codeKey]: sent[codeKey] || codeOfRecord(resource, record) });
  requireOwnCode(books, resource, record);
  Object.assign(record, { version: record.version + 1, updatedAt: now() });
  // Items carry their own copy of the group's brand, so a change of brand is passed on to them. A
  // group without a brand leaves its items as they are.
  if ('groupCode' in record && record.brandId)
    for (const item of books.master.items) if (item.itemGroupId === record.id) item.brandId = record.brandId;
  return record;
}

/**
 * Optimistic locking: the sent version must equal the stored one, which grows by 1 with each
 * update. If a form loaded at version 3 is saved after somebody else's update made it 4, it gets a
 * 409. Input without a version skips the check.
 */
export function requireVersion(record: { version: number }, sent: unknown, noun: string): void {
  if (sent !== undefined && sent !== record.version) throw new Refusal(409, `${noun}已被其他人修改，请刷新后重试`, 'VERSION_CONFLICT');
}

/** Finds the record of that name, or makes it. Groups of the same name under different brands are different groups. */
export function recordByName(books: Books, resource: MasterResource | 'brands', typed: string, extra: Sent = {}): NamedRecord {
  const name = String(typed ?? '').trim();
  if (!name) throw invalid('请填写名称');
  if (resource === 'brands') {
    const known = books.brands.find(brand => brand.name === name);
    if (!known) books.brands.unshift({ id: newId(), name, logoUrl: '', sortOrder: 0, isActive: true });
    // A new brand was just put at the front, so the first entry is the one to return.
    return { id: (known ?? books.brands[0]).id, name, created: !known };
  }
  // Brands tell groups apart only when both sides have one. A search under brand A finds a group
  // of A or one without a brand, but not one of brand B; a search without a brand takes the first
  // group of that name.
  const underBrand = (row: MasterRecord) => !('groupCode' in row && row.brandId && extra.brandId) || row.brandId === extra.brandId;
  const known = rowsOf(books, resource).find(row => nameOfRecord(resource, row) === name && underBrand(row));
  const record = known ?? createRecord(books, resource, { ...extra, [masterKeys[resource].nameKey]: name });
  return { id: record.id, name, created: !known };
}

/** Without a prefix the group's rule is removed. */
export function saveCodeRule(books: Books, groupId: string, sent: ItemCodeRule): void {
  const prefix = String(sent.prefix ?? '').trim();
  // A missing, zero or non-numeric length becomes 4; values such as 2.5 or 13 are refused below.
  const sequenceLength = Number(sent.sequenceLength) || 4;
  const group = masterRecord(books, 'groups', groupId);
  if (!prefix) {
    delete group.codeRule;
    return;
  }
  if (!Number.isInteger(sequenceLength) || sequenceLength < 1 || sequenceLength > 12) throw invalid('流水号位数需为 1 到 12 的整数');
  const rule = { prefix, sequenceLength, separator: String(sent.separator ?? ''), allowManualCode: sent.allowManualCode === true };
  group.codeRule = rule;
}

/** The next code by the group's rule, without advancing the counter. */
export function previewCode(books: Books, { codeRule }: ItemGroup): string {
  if (!codeRule) throw invalid('这个商品分组还没有编码规则');
  // Only the counters are copied. The rows stay shared, so the preview still skips codes that are
  // in use.
  return numberedBy({ ...books, counters: { ...books.counters } }, codeRule);
}

const numberedBy = (books: Books, rule: ItemCodeRule) => freeCode(books, 'items', rule.prefix + rule.separator, rule.sequenceLength);
/**
 * The record passed as besides is ignored, so that an update does not collide with its own code.
 */
const isTaken = (books: Books, resource: MasterResource, code: string, besides?: MasterRecord) =>
  rowsOf(books, resource).some(row => row !== besides && codeOfRecord(resource, row) === code);

/**
 * Draws numbers until one is unused. Codes can also be typed by hand, so the next number may
 * already belong to a record.
 */
function freeCode(books: Books, resource: MasterResource, prefix: string, digits: number): string {
  for (;;) {
    const code = nextNumber(books, prefix, digits);
    if (!isTaken(books, resource, code)) return code;
  }
}

/** A group that forbids typed codes numbers its items; elsewhere the code is the one that the form has previewed. */
function codeNewItem(books: Books, item: SupplyChainItem): void {
  const group = groupOf(books, item.itemGroupId);
  // Applies only where the rule explicitly forbids typed codes. A rule that allows them does not
  // number the item here.
  if (group?.codeRule?.allowManualCode === false) {
    if (item.itemCode) throw invalid('当前商品分组不允许手工填写编码');
    item.itemCode = numberedBy(books, group.codeRule);
  }
  if (item.itemCode) return;
  const code = generateItemCode(item.itemName, undefined, { brandName: brandNameOf(books, item.brandId), groupName: group?.groupName });
  // A generated code that is taken gets a two-digit number after a hyphen. An empty one is passed
  // on for createRecord to fill. A typed code never comes here, so a duplicate is refused rather
  // than changed.
  item.itemCode = code && isTaken(books, 'items', code) ? freeCode(books, 'items', `${code}-`, 2) : code;
}

function requireOwnCode(books: Books, resource: MasterResource, record: MasterRecord): void {
  const code = codeOfRecord(resource, record);
  if (isTaken(books, resource, code, record)) throw new Refusal(400, `编码 ${code} 已被使用`, 'DUPLICATE');
}

/** Writes the sent fields, converted to the types of their defaults, and validates the result. */
function takeOver(books: Books, resource: MasterResource, record: MasterRecord, sent: Sent): void {
  // Walks the known fields, not the sent ones, so unknown keys, ids and versions in the input are
  // ignored. A field that was not sent keeps its value.
  for (const [key, blank] of Object.entries({ ...blanks[resource], status: '', remark: '' }))
    if (sent[key] !== undefined) Reflect.set(record, key, asTypeOf(blank, sent[key]));
  if (!nameOfRecord(resource, record)) throw invalid(`请填写${masterKeys[resource].noun}名称`);
  // Any status other than INACTIVE counts as ACTIVE, including an empty one.
  if (record.status !== 'INACTIVE') record.status = 'ACTIVE';
  // The result is dropped; the call serves to check the parent group's id.
  if ('parentGroupId' in record) masterRecord(books, 'groups', record.parentGroupId);
  if ('itemGroupId' in record) {
    // The group's brand wins over the one sent; the item's own brand stays when the group has
    // none.
    if (record.itemGroupId) record.brandId = masterRecord(books, 'groups', record.itemGroupId).brandId || record.brandId;
    // asTypeOf has already refused negative and non-numeric values, so this stops fractions and
    // infinity.
    if (!Number.isInteger(record.shelfLifeDays)) throw invalid('保质期需为非负整数');
    // A shelf life needs batches and expiry dates, so 30 days switches both on even if the client
    // sent false. It has to follow the loop that writes the sent flags.
    if (record.shelfLifeDays > 0) Object.assign(record, { manageBatch: true, manageExpiry: true });
    // A sent empty text replaces the default, so the default is restored here.
    record.baseUnit ||= '件';
    record.itemType ||= 'PURCHASED_SKU';
  }
  if ('brandId' in record && record.brandId) found(books.brands, record.brandId, '品牌');
}

/**
 * The default decides the type: a non-array becomes an empty list, anything but true becomes
 * false, and texts are trimmed. For numbers the negated comparison also refuses NaN, while null
 * and an empty text become 0.
 */
function asTypeOf(blank: unknown, value: unknown): unknown {
  if (Array.isArray(blank)) return Array.isArray(value) ? value : [];
  if (typeof blank === 'boolean') return value === true;
  if (typeof blank === 'string') return String(value ?? '').trim();
  if (!(Number(value) >= 0)) throw invalid('数值不能为负数');
  return Number(value);
}
