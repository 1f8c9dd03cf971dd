/*
 * Keeps an item's code, brand and group consistent while its form is edited. After a change,
 * `followItemField` returns only the further fields to merge, and `manualCode` among the values
 * remembers whether the user owns the code. The group's code rule can overrule that, both in the
 * generated code and in the hint under the field.
 */
import { generateItemCode, normalizeManualItemCode } from '../../../../../common/itemCode';
import type { SupplyChainOptions } from '../../../api/supplyChain';
import { textOf } from './masterDataForm';
import type { MasterValues } from './masterDataResources';

type References = Pick<SupplyChainOptions, 'brands' | 'groups'>;

const groupOf = (values: MasterValues, { groups }: References) => groups.find(group => group.id === values.itemGroupId);
/**
 * Only an explicit `false` forbids typing; without a group or a rule it is allowed.
 */
const forbidsTyping = (values: MasterValues, references: References) => groupOf(values, references)?.codeRule?.allowManualCode === false;

/** The dependent changes in an item's form after one field has changed; `values` already include that change. */
export function followItemField(key: string, values: MasterValues, references: References): MasterValues {
  // Clearing the code resets `manualCode`, so the next change of name, brand or group generates
  // one again.
  if (key === 'itemCode') {
    const itemCode = normalizeManualItemCode(textOf(values.itemCode)).toUpperCase();
    return { itemCode, manualCode: itemCode !== '' };
  }
  if (!['itemName', 'brandId', 'itemGroupId'].includes(key)) return {};

  const groupBrandId = groupOf(values, references)?.brandId;
  const follows: MasterValues = {};
  // A group of another brand can't stay selected, but a group without a brand can.
  if (key === 'brandId' && groupBrandId && groupBrandId !== values.brandId) follows.itemGroupId = '';
  if (key === 'itemGroupId' && groupBrandId) follows.brandId = groupBrandId;

  // The code must be built from the corrected brand and group, not from the values as they came
  // in.
  const next = { ...values, ...follows };
  const isStored = values.id !== undefined;
  // A stored item keeps its code whatever changes. A typed code of a new item survives unless the
  // group forbids typing.
  if (isStored || (next.manualCode && !forbidsTyping(next, references))) return follows;
  const group = groupOf(next, references);
  // The group's own brand wins over the chosen one.
  const brandName = references.brands.find(brand => brand.id === (group?.brandId || next.brandId))?.name;
  const itemCode = generateItemCode(textOf(next.itemName), group?.codeRule, { brandName, groupName: group?.groupName });
  return { ...follows, itemCode, manualCode: false };
}

/** How the code field of a new item looks. */
export function newItemCodeLook(values: MasterValues, references: References): { hint: string; disabled?: boolean } {
  // Checked before `manualCode`, because the ban also applies to a code typed before the group was
  // chosen.
  if (forbidsTyping(values, references))
    return { disabled: true, hint: '当前商品分组不允许手工填写；保存时将根据品牌、商品分组和商品名称自动生成' };
  if (values.manualCode) return { hint: '已改为手工编码；清空后修改品牌、分组或商品名称，可恢复自动生成' };
  return { hint: '由品牌、商品分组和商品名称共同生成；中文取拼音首字母，包装单位会自动剔除' };
}
