// Converts a master record to its form and back. A form shows only the first entry of a list such as the contacts;
// the others, and whatever else that entry holds, are sent back as they came.
import { currentBomVersion, type MasterRecord, type MasterResource } from '../../../api/supplyChain';
import type { Problems } from '../../../kit';
import { blankBomLine, toBomFormLines } from './bomForm';
import { type MasterValues, masterDataResources } from './masterDataResources';

export const textOf = (value: unknown): string => String(value ?? '').trim();

/** Older records have no unit, or a placeholder for it. */
export function normalUnit(unit: unknown): string {
  const text = textOf(unit);
  return /^(|1|pcs)$/i.test(text) ? '件' : text;
}

const pick = (from: object | undefined, ...keys: string[]): MasterValues =>
  Object.fromEntries(keys.map(key => [key, Reflect.get(from ?? {}, key) ?? '']));
const contactKeys = ['contactName', 'phone'];
const accountKeys = ['accountName', 'bankName', 'bankAccount', 'bankBranch'];

export function toMasterForm(resource: MasterResource, record?: MasterRecord): MasterValues {
  if (!record) return { ...masterDataResources[resource].defaults, ...(resource === 'boms' && { lines: [blankBomLine()] }) };
  return { ...record, ...shownParts(record) };
}

function shownParts(record: MasterRecord): MasterValues {
  if ('supplierName' in record) return { ...pick(record.contacts?.[0], ...contactKeys), ...pick(record.bankAccounts?.[0], ...accountKeys) };
  if ('customerName' in record)
    return { ...pick(record.contacts?.[0], ...contactKeys), ...pick(record.addresses?.[0], 'addressName', 'address') };
  if ('warehouseName' in record)
    return { ...pick(record.zones?.[0], 'zoneCode', 'zoneName'), ...pick(record.locations?.[0], 'locationCode', 'locationName') };
  if ('groupName' in record) return { ...record.codeRule, imageUrls: record.imageUrl ? [record.imageUrl] : [] };
  if ('itemName' in record) {
    const [conversion] = record.unitConversions ?? [];
    return {
      baseUnit: normalUnit(record.baseUnit),
      manualCode: true,
      alternateUnit: conversion?.fromUnit,
      conversionRate: conversion?.conversionRate,
    };
  }
  const version = currentBomVersion(record);
  return { outputQty: Number(version?.outputQty ?? 1), lines: toBomFormLines(version) };
}

/** The stored list with its first entry changed, or removed when `first` is false. A new entry also gets the fields of `ofNew`. */
function withFirst(stored: unknown, first: MasterValues | false, ofNew: MasterValues = { isDefault: true }): object[] {
  const [old = ofNew, ...rest] = (stored ?? []) as object[];
  return first ? [{ ...old, ...first }, ...rest] : rest;
}

/** The fields of an entry, or false if nothing is filled in. */
const entryOf = (values: MasterValues, keys: string[]) => keys.some(key => textOf(values[key])) && pick(values, ...keys);
const contactsOf = (values: MasterValues) => withFirst(values.contacts, entryOf(values, contactKeys));

const sentParts: Record<MasterResource, (values: MasterValues) => MasterValues> = {
  suppliers: values => ({
    contacts: contactsOf(values),
    bankAccounts: withFirst(values.bankAccounts, entryOf(values, accountKeys)),
  }),
  customers: values => ({
    contacts: contactsOf(values),
    addresses: withFirst(values.addresses, !!values.address && { addressName: values.addressName || '默认地址', address: values.address }),
  }),
  warehouses: ({ zones, zoneCode, zoneName, locations, locationCode, locationName }) => ({
    zones: withFirst(zones, !!zoneCode && { zoneCode, zoneName: zoneName || zoneCode }, { zoneType: 'NORMAL' }),
    locations: withFirst(
      locations,
      !!locationCode && { locationCode, locationName: locationName || locationCode, zoneCode: zoneCode || '' },
      {},
    ),
  }),
  groups: ({ imageUrls }) => ({ imageUrl: (imageUrls as string[] | undefined)?.[0] ?? '' }),
  items: ({ manualCode, itemCode, unitConversions, alternateUnit, baseUnit, conversionRate, shelfLifeDays }) => ({
    // A code that the user has not typed is only a preview: the server makes it.
    itemCode: manualCode ? itemCode : '',
    unitConversions: withFirst(unitConversions, !!alternateUnit && { fromUnit: alternateUnit, toUnit: baseUnit, conversionRate }, {
      isDefaultPurchase: true,
    }),
    ...(Number(shelfLifeDays) > 0 && { manageBatch: true, manageExpiry: true }),
  }),
  boms: () => ({ lines: undefined, versions: undefined }),
};

/** A zone or location is stored under its code. */
export const codeProblems = (values: MasterValues): Problems<MasterValues> => [
  !!textOf(values.zoneName) && !textOf(values.zoneCode) && ['zoneCode', '请填写库区编码'],
  !!textOf(values.locationName) && !textOf(values.locationCode) && ['locationCode', '请填写库位编码'],
];

export const toMasterPayload = (resource: MasterResource, values: MasterValues): MasterValues => ({
  ...values,
  ...sentParts[resource](values),
});
