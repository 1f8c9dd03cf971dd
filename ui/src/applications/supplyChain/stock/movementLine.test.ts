/*
 * Checks the pure functions behind a stock movement form: how a line derives its dates, unit and
 * price, what keeps it from being posted, and what payload it becomes. The tests mostly start from
 * `newLine()`, pass the line through the editing functions and then read either the line or the
 * result of `toMovementPayload`. What the page shows and what is booked are thus compared on the
 * same data.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Direction, PostedMovement, SupplyChainItem, Warehouse } from '../../../api/supplyChain';
import { firstImageUrl, inventoryExpiryBadge, inventoryQuantityText } from './inventoryTexts';
import { fromDraft, missingIn, newMovementForm, onlyWarehouse, postedText, toMovementPayload } from './movementForm';
import { amountOf, applyShelfLifeDates, nameItem, newLine, pickItem, type StockMovementLine, setUnit, unitNote } from './movementLine';

// One test freezes the clock; without this reset the tests after it would run on that fake day.
afterEach(() => void vi.useRealTimers());

/**
 * The expected numbers below rest on these values: 30 days after 2024-01-31 is 2024-03-01, because
 * February 2024 has 29 days.
 */
const water = {
  id: 'w',
  itemCode: 'KQS',
  itemName: '矿泉水',
  brand: '清泉',
  baseUnit: '瓶',
  referenceCost: 2,
  shelfLifeDays: 30,
} as SupplyChainItem;

// A shelf life of 7.9 is cut to 7, so 2024-12-28 gives 2025-01-04. A negative one counts as 0 and
// changes nothing. With 1e12 days the result lies outside the range of `Date`, and with an empty
// produced date there is nothing to count from, so both keep the old expiry date.
test.each([
  [30, 'producedDate', ['2024-01-31', ''], ['2024-01-31', '2024-03-01']],
  [30, 'expiryDate', ['', '2024-03-01'], ['2024-01-31', '2024-03-01']],
  [7.9, 'shelfLifeDays', ['2024-12-28', ''], ['2024-12-28', '2025-01-04']],
  [-3, 'shelfLifeDays', ['2024-01-31', '2024-02-02'], ['2024-01-31', '2024-02-02']],
  [1e12, 'shelfLifeDays', ['2024-01-31', ''], ['2024-01-31', '']],
  [30, 'producedDate', ['', '2024-03-01'], ['', '2024-03-01']],
] as const)('with a shelf life of %d an edit of %s turns %j into %j', (shelfLifeDays, edited, [producedDate, expiryDate], expected) => {
  const line = applyShelfLifeDates({ ...newLine(), shelfLifeDays, producedDate, expiryDate }, edited);
  expect([line.producedDate, line.expiryDate]).toEqual(expected);
});

test('a name that briefly matches an existing item while it is typed keeps none of that item’s values, only the user’s input', () => {
  const picked = pickItem({ ...newLine(), qty: 3, producedDate: '2024-01-31' }, water);
  expect(picked).toMatchObject({ itemId: 'w', unitCost: 2, expiryDate: '2024-03-01' });
  // The price 2 and the calculated expiry date still equal the values in `filled`, so `nameItem`
  // clears them. The unit was changed to 箱 and no longer equals the filled 瓶, so it counts as the
  // user's input and stays.
  const lines = [nameItem({ ...picked, unit: '箱' }, '矿泉水大瓶')];
  expect(toMovementPayload({ ...newMovementForm(), lines }).lines).toEqual([
    { itemName: '矿泉水大瓶', unit: '箱', qty: 3, producedDate: '2024-01-31' },
  ]);
});

test('a line is left out only when it is blank; any other that is not complete is named and prevents posting', () => {
  const gift = { ...newLine(), itemName: '赠品', qty: 1 };
  const lines = [gift, newLine(), { ...newLine(), itemName: '安吉白茶', unitCost: 52 }, { ...newLine(), qty: 2 }];
  const form = { ...newMovementForm(''), lines };
  expect(missingIn(form)).toEqual(['第 3 条明细的数量', '第 4 条明细的商品']);
  // Outbound lines need an `itemId`: the same gift passes with one and is reported without it.
  const issued = [{ ...gift, itemId: 'g' }, newLine(), gift, { ...newLine(), itemName: '安吉白茶' }];
  expect(missingIn({ ...form, direction: 'OUT', lines: issued })).toEqual(['第 3 条明细的已有商品', '第 4 条明细的已有商品与数量']);
  expect(missingIn({ ...form, lines: [gift, newLine()] })).toEqual([]);
});

test('blank lines are not posted, a price of 0 is, and an outbound line needs an existing item', () => {
  const lines = [newLine(), { ...newLine(), itemName: '赠品', qty: 1, unitCost: 0, producedDate: '' }];
  const form = { ...newMovementForm(''), lines };
  // A price of 0 survives because the fallback to the reference price reacts to null and the
  // payload filter lets 0 through, while the empty produced date is dropped.
  expect(toMovementPayload(form).lines).toEqual([{ itemName: '赠品', qty: 1, unitCost: 0 }]);
  expect(missingIn({ ...form, direction: 'OUT' })).toEqual(['已有商品与数量']);
});

const boxed = { ...water, unitConversions: [{ fromUnit: '箱', toUnit: '瓶', conversionRate: 24, isDefaultPurchase: true }] };
/**
 * Inbound is the default, since an outbound payload carries neither unit nor price.
 */
const postedLine = (line: StockMovementLine, direction: Direction = 'IN') =>
  toMovementPayload({ ...newMovementForm(), direction, lines: [line] }).lines[0];

// Two boxes of 24 are posted as 48 bottles, and the shown price of 2 × 24 = 48 is divided back to
// 2. A unit without a conversion is posted unchanged with the factor 1.
test.each([
  ['箱', 48, { qty: 48, unit: '瓶', unitCost: 2 }, '1 箱 = 24 瓶，库存按瓶计'],
  ['托', 2, { qty: 2, unit: '托', unitCost: 2 }, '库存按“瓶”计，没有“托”的换算'],
  ['', 2, { qty: 2, unitCost: 2 }, undefined],
])('two of the unit %j cost what the page shows and are booked in the unit of the item', (unit, price, posted, note) => {
  const line = setUnit(pickItem({ ...newLine(), qty: 2 }, boxed), unit);
  expect([line.unitCost, unitNote(line)?.text]).toEqual([price, note]);
  expect(postedLine(line)).toMatchObject(posted);
  expect(postedLine(line, 'OUT').qty).toBe(posted.qty);
});

test('a unit and a price stay that are typed before the server has found the item of the name, but not older ones', () => {
  const named = nameItem({ ...newLine(), unitCost: 5 }, 'KQS');
  // The item is picked twice to show that repeating it, as when the record is found again, changes
  // nothing.
  const found = (line: StockMovementLine) => pickItem(pickItem(line, boxed), boxed);
  // The price 5 was there before the name was typed, so the item's price replaces it. 36 was typed
  // afterwards and stays.
  expect([found(named), found({ ...named, unitCost: 36 }), found(setUnit(named, '箱'))]).toMatchObject([
    { unit: '瓶', unitCost: 2 },
    { unit: '瓶', unitCost: 36 },
    { unit: '箱', unitCost: 48 },
  ]);
  // Picking a different item drops even a price that was typed after the name.
  expect(pickItem({ ...found(named), unitCost: 36 }, { ...water, id: 'other' })).toMatchObject({ itemId: 'other', unitCost: 2 });
});

test('a price is that of the typed unit; without one, the reference price is shown and sent', () => {
  const read = { itemId: 'w', itemName: '矿泉水', unit: '箱', qty: 2 };
  const [typed, missing] = fromDraft({ lines: [{ ...read, unitCost: 36 }, read] }, [boxed]).lines;
  // The typed price gives 2 × 36 = 72. The missing one falls back to 2 per bottle, or 48 per box,
  // which gives 96.
  expect([typed, missing].map(amountOf)).toEqual(['72', '96']);
  expect([typed, missing].map(line => postedLine(line))).toMatchObject([
    { qty: 48, unitCost: 1.5 },
    { qty: 48, unitCost: 2 },
  ]);
});

test.each([
  [['ACTIVE', 'INACTIVE'], '0'],
  [['ACTIVE', 'ACTIVE'], ''],
  [['INACTIVE'], ''],
  [undefined, undefined],
])('of warehouses that are %j, %j is preselected; while they are unknown, the user has to choose', (states, id) => {
  const warehouseId = onlyWarehouse(states?.map((status, index) => ({ id: String(index), status }) as Warehouse));
  expect(warehouseId).toBe(id);
  const lines = [{ ...newLine(), itemName: '赠品', qty: 1 }];
  // An empty id passes the check; undefined is what makes the warehouse count as missing.
  expect(missingIn({ ...newMovementForm(warehouseId), lines })).toEqual(id === undefined ? ['仓库'] : []);
});

test('a draft keeps its dates; where it has none, today is the day in Beijing', () => {
  // 18:00 UTC is already 02:00 on 5 March in Beijing.
  vi.useFakeTimers({ now: new Date('2025-03-04T18:00:00Z') });
  const form = fromDraft({
    reason: '到货',
    remark: '加急',
    lines: [{ itemName: '甲', qty: 1, expiryDate: '2026-01-01' }, { itemName: '乙' }],
  });
  const { remark, lines } = toMovementPayload(form);
  // The first line has an expiry date but no produced date, so it gets none rather than today's,
  // which might contradict the expiry date.
  expect([remark, ...lines.map(line => line.producedDate)]).toEqual(['到货 加急', undefined, '2025-03-05']);
  expect(missingIn({ ...form, warehouseId: '' })).toEqual(['第 2 条明细的数量', '入库日期']);
});

// The most urgent group that holds stock decides the label, and goods without an expiry date come
// last, after a normal quantity above 0.
test.each([
  [{ expiredQty: '3', nearExpiryQty: '5' }, '3 件已过期'],
  [{ nearExpiryQty: '1234.5678', warningQty: '1' }, '1,234.568 件快到期'],
  [{ noExpiryQty: '2', normalQty: '0' }, '没有效期'],
  [{ noExpiryQty: '2', normalQty: '1' }, '正常'],
])('the stock %j is marked %s', (row, label) => expect(inventoryExpiryBadge(row).label).toBe(label));

test.each([
  [2, '甲0、甲1。'],
  [500, '甲0、甲1、甲2、甲3、甲4 等 500 项。'],
])('of %d new records, the message names only the first', (count, end) => {
  const createdMasterData = Array.from({ length: count }, (_, index) => ({ name: `甲${index}` }));
  const posted = { document: { documentNo: 'R1' }, createdMasterData } as unknown as PostedMovement;
  expect(postedText('IN', posted)).toContain(`入库成功：R1，已自动创建 ${end}`);
});

test('malformed inventory values still give an image and a number', () => {
  // A value may be an array, JSON text or a plain address; broken JSON gives undefined instead of
  // an exception.
  expect([['a'], ' ["b","c"]', '[oops', ' d ', ''].map(firstImageUrl)).toEqual(['a', 'b', undefined, 'd', undefined]);
  expect(inventoryQuantityText('很多')).toBe('0');
});
