/*
 * Checks the pure form logic of assets without rendering anything: a stored asset becomes a draft
 * and then a payload, problems are reported in a fixed order, AI readings and photos are merged,
 * and the fields of a single unit are converted. One stored asset with five units, two of them
 * idle, is the base of the editing cases, so its lowest permitted quantity is 5 - 2 = 3. Those
 * cases compare the first reported problem, which makes the order of the checks part of what is
 * tested.
 */
import { expect, test } from 'vitest';
import type { Asset } from '../../../../common/api/assets';
import {
  categoryChoices,
  draftFromAsset,
  emptyDraft,
  missingFields,
  problemsOf,
  quantityGuidance,
  toPayload,
  valuesFromReading,
  withCover,
} from './assetForm';
import { toUnitChanges, unitProblemsOf } from './assetUnits';

const photo = { fileUrl: '/a.png', fileName: '正面', width: 640 };
const stored: Asset = {
  id: 'a1',
  name: '笔记本电脑',
  assetType: 'fixed',
  assetCategory: '电子设备',
  quantity: 5,
  idleQuantity: 2,
  images: [photo],
  createdAt: '2026-03-01T01:00:00Z',
};

test('a draft is sent back unchanged, without blank texts and with all fields of its images', () => {
  const draft = draftFromAsset(stored);
  // The blank code and the remark that is only a line break must vanish as keys instead of being
  // sent as empty strings. The draft's id and its two helper counts are not part of the payload
  // either.
  expect(toPayload({ ...draft, name: ' 笔记本电脑 ', code: ' ', remark: '\n' })).toEqual({
    name: '笔记本电脑',
    assetType: 'fixed',
    assetCategory: '电子设备',
    quantity: 5,
    images: [photo],
  });
  expect(toPayload({ ...draft, code: ' QL-1 ', remark: '配电源 ' })).toMatchObject({ code: 'QL-1', remark: '配电源' });
  // A missing quantity counts as 1. A null idle count becomes NaN, so the draft gets no
  // idleQuantity and no lower limit is derived from it.
  expect(draftFromAsset({ ...stored, quantity: undefined as never, idleQuantity: null as never })).toMatchObject({
    quantity: '1',
    initialQuantity: 1,
  });
});

const draft = draftFromAsset(stored);
test.each([
  ['a reduction by exactly the idle units', { quantity: '3' }, undefined],
  ['more units', { quantity: '900' }, undefined],
  ['one unit too few', { quantity: '2' }, '数量最多可减少 2 件空闲在库资产'],
  ['a reduction although no unit is idle', { quantity: '4', idleQuantity: 0 }, '当前没有空闲在库的资产，不能减少数量'],
  ['a broken number', { quantity: '1.5' }, '数量必须是大于 0 的整数'],
  ['no number', { quantity: '' }, '数量必须是大于 0 的整数'],
  ['a category of the other type', { assetCategory: '域名', quantity: '' }, '请选择资产类别'],
  ['a blank name before everything else', { name: ' ', assetCategory: '' }, '请填写资产名称'],
])('editing: %s', (_what, change, expected) => {
  // Checks that pass yield false and are filtered out. An empty quantity fails twice, as no valid
  // number and as 0 < 3, and the earlier message wins.
  const [problem] = problemsOf({ ...draft, ...change }, ['电子设备']).filter(Boolean);
  expect(problem ? problem[1] : undefined).toBe(expected);
  // The hint of the field must flag the same reductions that block saving.
  if (expected?.includes('空闲')) expect(quantityGuidance({ ...draft, ...change }).error).toBe(true);
});

test('a deleted category stays a choice for the asset that has it', () => {
  const categories = [{ id: '1', assetType: 'fixed', name: '电子设备' } as const, { id: '2', assetType: 'virtual', name: '域名' } as const];
  expect(categoryChoices(categories, 'fixed', '旧类别')).toEqual(['电子设备', '旧类别']);
  expect(categoryChoices(categories, 'fixed', '电子设备')).toEqual(['电子设备']);
  // The empty draft is of the fixed type, so the virtual category 域名 is not among its choices and
  // counts as missing.
  expect(missingFields({ ...emptyDraft, assetCategory: '域名', quantity: '0' }, categoryChoices(categories, 'fixed'))).toEqual([
    '资产名称',
    '资产类别',
    '数量',
  ]);
});

test('an AI reading adds no unknown category, and its photo becomes the cover without being listed twice', () => {
  expect(valuesFromReading({ name: '打印机', assetCategory: '家电' }, ['电子设备'])).toMatchObject({ name: '打印机', assetCategory: '' });
  const other = { fileUrl: '/b.png' };
  expect(withCover([other, photo], photo)).toEqual([photo, other]);
});

test.each([
  ['', null],
  ['0', 0],
  ['5999.5', 5999.5],
  ['-1', '资产价值必须是大于或等于 0 的数字'],
  ['很多', '资产价值必须是大于或等于 0 的数字'],
])('unit value %j', (unitValue, expected) => {
  const form = { unitValue, unitCode: '  ', isAvailable: true };
  const [problem] = unitProblemsOf(form).filter(Boolean);
  // A valid text is judged by its converted value: blank becomes null, while '0' stays the number
  // 0.
  expect(problem ? problem[1] : toUnitChanges(form).unitValue).toBe(expected);
  expect(toUnitChanges(form).unitCode).toBeNull();
});
