/*
 * Pins down the rules that are easy to break when master data forms change. The save cases run a
 * record through the form and back and compare the payload. The others cover missing warehouse
 * codes, the item code that follows its fields, exact BOM costs and the accepted price texts.
 */
import { expect, test } from 'vitest';
import type { MasterRecord, MasterResource, SupplyChainOptions } from '../../../api/supplyChain';
import { computeBomCost, isBomPrice } from './bomForm';
import { followItemField } from './itemCodeField';
import { codeProblems, toMasterForm, toMasterPayload } from './masterDataForm';

type Values = ReturnType<typeof toMasterForm>;

/**
 * Plays one edit: open the record as a form, overwrite the changed fields, and build the payload.
 * An undefined record starts from the defaults of the resource.
 */
const edit = (resource: MasterResource, record: object | undefined, change: Values) =>
  toMasterPayload(resource, { ...toMasterForm(resource, record as MasterRecord), ...change });

/**
 * The email has no form field, so finding it in the payload proves that unseen parts of a contact
 * survive.
 */
const zhang = { contactName: '张', phone: '1', isDefault: false, email: 'z@example.com' };
const li = { contactName: '李', phone: '2', isDefault: true };
/**
 * The unit 'PCS' is a placeholder, so after a save this first conversion must point to 件, while
 * the second stays untouched.
 */
const box = { fromUnit: '箱', toUnit: 'PCS', conversionRate: 12 };
const pallet = { fromUnit: '托', toUnit: '箱', conversionRate: 40 };

// `toMatchObject` ignores further fields of the payload, but a list must have exactly the expected
// length. That is how the cases notice a lost or surplus entry.
test.each<[string, MasterResource, object | undefined, Values, object]>([
  [
    'changes only the first contact',
    'suppliers',
    { supplierName: '甲', contacts: [zhang, li] },
    { phone: '9' },
    { contacts: [{ ...zhang, phone: '9' }, li] },
  ],
  [
    'removes only the first contact',
    'customers',
    { customerName: '甲', contacts: [zhang, li] },
    { contactName: '', phone: ' ' },
    { contacts: [li] },
  ],
  ['keeps a number without a name', 'customers', undefined, { phone: '0571-8' }, { contacts: [{ contactName: '', phone: '0571-8' }] }],
  ['keeps a branch alone', 'suppliers', undefined, { bankBranch: '西湖支行' }, { bankAccounts: [{ bankBranch: '西湖支行' }] }],
  ['stores no empty entries', 'suppliers', undefined, { supplierName: '甲' }, { contacts: [], bankAccounts: [] }],
  [
    'names a new address',
    'customers',
    undefined,
    { address: '杭州' },
    { addresses: [{ addressName: '默认地址', address: '杭州', isDefault: true }] },
  ],
  [
    'keeps the type of a zone',
    'warehouses',
    { warehouseName: '甲', zones: [{ zoneCode: 'A', zoneType: 'COLD' }] },
    {},
    { zones: [{ zoneName: 'A', zoneType: 'COLD' }] },
  ],
  [
    'keeps further unit conversions and the code',
    'items',
    { itemName: '甲', itemCode: 'A', baseUnit: 'pcs', unitConversions: [box, pallet] },
    { shelfLifeDays: 30 },
    { itemCode: 'A', baseUnit: '件', manageExpiry: true, unitConversions: [{ ...box, toUnit: '件' }, pallet] },
  ],
  ['leaves a previewed code to the server', 'items', undefined, { itemCode: 'QQ-1' }, { itemCode: '', manageExpiry: false }],
])('a save %s', (_behaviour, resource, record, change, sent) => expect(edit(resource, record, change)).toMatchObject(sent));

// The second column lists the fields reported as problems. A code without a name is fine, as the
// location 'A-1' shows, but a name without a code is not.
test.each([
  [{ zoneName: '冷藏区', locationCode: 'A-1' }, ['zoneCode']],
  [{ zoneCode: 'A', zoneName: '冷藏区', locationName: '左架' }, ['locationCode']],
  [{ warehouseName: '总仓' }, []],
])('a warehouse with %s lacks %s', (values, lacking) =>
  expect(codeProblems(values).flatMap(problem => (problem ? [problem[0]] : []))).toEqual(lacking),
);

test("a new item's code follows brand, group and name until the user types one", () => {
  const references = {
    brands: [
      { id: 'q', name: '清泉' },
      { id: 'l', name: '良品' },
    ],
    groups: [
      { id: 'water', groupName: '饮用水', brandId: 'q' },
      { id: 'numbered', groupName: '礼盒', brandId: 'l', codeRule: { allowManualCode: false } },
    ],
  } as SupplyChainOptions;
  let values: Values = {};
  // Mimics the form: the typed value goes in first, because `followItemField` expects values that
  // already include it.
  function enter(key: string, value: string) {
    values = { ...values, [key]: value };
    values = { ...values, ...followItemField(key, values, references) };
    return [values.brandId, values.itemGroupId, values.itemCode];
  }
  enter('itemName', '矿泉水');
  // Choosing the group also fills in its brand.
  expect(enter('itemGroupId', 'water')).toEqual(['q', 'water', 'QQYYS-KQS']);
  // Full-width brackets become plain ones and letters become capitals. From here on the code
  // counts as typed, so the next name leaves it alone.
  expect(enter('itemCode', 'ab（1）')).toEqual(['q', 'water', 'AB(1)']);
  expect(enter('itemName', '苏打水')).toEqual(['q', 'water', 'AB(1)']);
  // Clearing the code hands it back to the generator, which acts on the next name.
  enter('itemCode', '');
  expect(enter('itemName', '纯净水')).toEqual(['q', 'water', 'QQYYS-CJS']);
  // The group belongs to the other brand and is dropped; without it no code is generated here.
  expect(enter('brandId', 'l')).toEqual(['l', '', '']);
  enter('itemCode', 'mine');
  // This group forbids typed codes, so 'MINE' is discarded.
  expect(enter('itemGroupId', 'numbered')).toEqual(['l', 'numbered', '']);
  // The id marks a stored item: the brand still follows the group, but the code stays.
  values = { id: 'stored', itemCode: 'OLD' };
  expect(enter('itemGroupId', 'water')).toEqual(['q', 'water', 'OLD']);
});

test('the cost of a bill is exact, and anything but a positive number counts as 0', () => {
  const lines = [
    { requiredQty: 2, referenceCost: '1.5' },
    { requiredQty: 1, referenceCost: '0.25' },
    { requiredQty: -1, referenceCost: '9' },
  ];
  // 2 × 1.5 + 1 × 0.25 is 3.25, the line with -1 adds nothing, and 3.25 / 4 is 0.8125. Results are
  // decimal texts, not numbers.
  expect(computeBomCost(lines, 4)).toEqual({ totalCost: '3.25', outputQty: '4', unitCost: '0.8125' });
  expect(computeBomCost(lines, 0).unitCost).toBe('0');
});

// A trailing point is accepted; a missing leading digit, a fifth decimal and a sign are not.
test.each([
  ['1.2345', true],
  ['5.', true],
  ['.5', false],
  ['1.23456', false],
  ['-1', false],
])('a component with the price "%s" can be saved: %s', (price, saved) => {
  expect(isBomPrice(price)).toBe(saved);
});
