// The tea company's books. They are made by the same steps that users take, so that stock and documents agree.

import type { FulfillmentMode } from '../../../../common/api/supplyChain';
import { beijingDay } from '../../beijingDay';
import { tradePartners } from '../../companySeed';
import { addVersion, putInForce } from './boms';
import { type Books, backdated } from './books';
import { createRecord, recordByName } from './masterData';
import { postMovement } from './movements';
import { completeOrder, createProductionOrder, moveMaterials, releaseOrder } from './production';
import { addPaymentPlan, createPurchaseOrder, decideOnGoods, pay, receiveGoods, submitPurchaseOrder } from './purchasing';
import { actOnOrder, createSalesOrder, ship, takeBack } from './sales';

// Brand, group, name, type, unit, price, shelf life in days.
const items: [string, string, string, string, string, number, number][] = [
  ['', '茶叶原料', '龙井毛茶', 'RAW_MATERIAL', '千克', 420, 720],
  ['', '茶叶原料', '金桂干花', 'RAW_MATERIAL', '千克', 260, 360],
  ['', '包装材料', '马口铁茶罐', 'PACKAGING', '个', 3.8, 0],
  ['', '包装材料', '礼盒外盒', 'PACKAGING', '个', 12.5, 0],
  ['青岚', '绿茶', '明前龙井 100g', 'PRODUCED_SKU', '罐', 45.8, 540],
  ['青岚', '绿茶', '安吉白茶 100g', 'PURCHASED_SKU', '罐', 52, 540],
  ['青岚', '茶礼', '双罐春茶礼盒', 'COMBO_SKU', '盒', 110.3, 0],
  ['山野茶事', '红茶', '九曲红梅 150g', 'PURCHASED_SKU', '罐', 38, 720],
  ['山野茶事', '茶具', '青瓷盖碗', 'PURCHASED_SKU', '只', 29, 0],
  ['茶小满', '袋泡茶', '茉莉绿茶 15包', 'PURCHASED_SKU', '盒', 14.6, 360],
  ['茶小满', '袋泡茶', '白桃冷泡茶 12包', 'PURCHASED_SKU', '盒', 12.9, 270],
];

/**
 * The partners are created under these names in seedRecords and found again by the same names when
 * orders are made, so both steps have to read them from here.
 */
const { teaGrower, packagingMaker, hotel, supermarket } = tradePartners;

/**
 * Counts back from the moment of the call, so the books look equally recent whenever they are
 * seeded. A negative number lies ahead: `ago(-7)` is a week from today.
 */
const ago = (days: number) => beijingDay(Date.now() - days * 86_400_000);
type Named = (resource: 'items' | 'groups' | 'warehouses' | 'suppliers' | 'customers', name: string) => string;

/**
 * The order of the steps matters. Bills of materials need the items, production needs the tea and
 * tins that the purchases bring in, and sales ship the tins that production has completed.
 */
export function seedBooks(books: Books): void {
  // Looks the name up at the moment of the call, so a record has to be created before a step asks
  // for its id.
  const named: Named = (resource, name) => recordByName(books, resource, name).id;
  backdated(90, () => seedRecords(books));
  backdated(75, () => seedBoms(books, named));
  seedStock(books, named);
  seedPurchases(books, named);
  seedProduction(books, named);
  seedSales(books, named);
}

/**
 * Items come from the table above, each in the group found by its name together with its brand. A
 * brand name that `books.brands` does not contain leaves `brandId` undefined.
 */
function seedRecords(books: Books): void {
  for (const [brand, group, itemName, itemType, baseUnit, referenceCost, shelfLifeDays] of items) {
    const brandId = books.brands.find(({ name }) => name === brand)?.id;
    const itemGroupId = recordByName(books, 'groups', group, { brandId }).id;
    createRecord(books, 'items', { itemGroupId, itemName, itemType, baseUnit, referenceCost, shelfLifeDays });
  }
  // Later steps find both warehouses by name: purchases arrive in this one, while finished tea is
  // received in the next one and sales are shipped from there.
  createRecord(books, 'warehouses', { warehouseCode: 'YL01', warehouseName: '梅家坞原料仓', address: '杭州市西湖区梅灵南路 18 号' });
  createRecord(books, 'warehouses', { warehouseCode: 'DEFAULT', warehouseName: '杭州总仓', address: '杭州市余杭区良运街 66 号' });
  const contacts = (contactName: string, phone: string) => [{ contactName, phone, isDefault: true }];
  // seedPurchases passes the tax rates 9 and 13 again on its order lines, so a change to a
  // supplier's rate has to be made there as well.
  createRecord(books, 'suppliers', {
    supplierName: teaGrower,
    shortName: '梅家坞',
    taxRate: 9,
    contacts: contacts('朱建国', '13800000301'),
  });
  createRecord(books, 'suppliers', {
    supplierName: packagingMaker,
    shortName: '锦礼包装',
    taxRate: 13,
    contacts: contacts('楼晓芳', '13800000302'),
  });
  createRecord(books, 'customers', {
    customerName: hotel,
    shortName: '西子酒店',
    contacts: contacts('钱经理', '13800000311'),
  });
  createRecord(books, 'customers', { customerName: supermarket, shortName: '万家福', contacts: contacts('孙丽', '13800000312') });
}

function seedStock(books: Books, named: Named): void {
  // Name, quantity, and how many days ago it was made.
  const arrive = (daysAgo: number, remark: string, lines: [string, number, number][]) =>
    postMovement(books, {
      direction: 'IN',
      businessDate: ago(daysAgo),
      remark,
      lines: lines.map(([itemName, qty, age]) => ({ itemName, qty, producedDate: ago(age) })),
    });
  // The ages are set against the shelf lives in the table. The jasmine tea has 360 - 340 = 20 days
  // left, and the peach tea, at 278 of 270 days, expired 8 days ago.
  arrive(60, '期初库存', [
    ['安吉白茶 100g', 180, 200],
    ['九曲红梅 150g', 240, 120],
    ['茉莉绿茶 15包', 90, 340],
    ['白桃冷泡茶 12包', 36, 278],
    ['青瓷盖碗', 120, 90],
    ['礼盒外盒', 300, 70],
  ]);
  // Adds fresher batches beside the old ones: 360 - 40 = 320 days left for the jasmine tea and 270
  // - 205 = 65 for the peach tea.
  arrive(25, '袋泡茶补货', [
    ['茉莉绿茶 15包', 400, 40],
    ['白桃冷泡茶 12包', 260, 205],
  ]);
  // Has to follow the arrivals, because an issue takes from batches that exist. Of 120 cups 108
  // remain, enough for the 24 in the last sales order.
  postMovement(books, {
    direction: 'OUT',
    businessDate: ago(9),
    remark: '西湖店领用',
    lines: [{ itemId: named('items', '青瓷盖碗'), qty: 12 }],
  });
}

/**
 * Leaves purchases at different stages: received and partly paid, partly received with a return,
 * waiting for inspection, and merely created.
 */
function seedPurchases(books: Books, named: Named): void {
  const warehouseId = named('warehouses', '梅家坞原料仓');
  // Goods are expected 7 days after the order date, so an order made today is expected a week from
  // now.
  const order = (supplier: string, daysAgo: number, name: string, orderedQty: number, unitPrice: number, taxRate: number) =>
    createPurchaseOrder(books, {
      supplierId: named('suppliers', supplier),
      receiptWarehouseId: warehouseId,
      orderDate: ago(daysAgo),
      expectedDate: ago(daysAgo - 7),
      lines: [{ itemId: named('items', name), orderedQty, unitPrice, taxRate }],
    });
  // Submits the order and receives goods for it in one backdated step. It reads `lines[0]` alone,
  // so it suits orders of one line.
  const arrive = ({ id, lines }: ReturnType<typeof order>, daysAgo: number, receivedQty: number, inspectionRequired: boolean) =>
    backdated(daysAgo, () =>
      receiveGoods(books, submitPurchaseOrder(books, id).id, {
        receiptDate: ago(daysAgo),
        warehouseId,
        lines: [{ purchaseOrderLineId: lines[0].id, receivedQty, producedDate: ago(daysAgo + 20), inspectionRequired }],
      }),
    );

  // Received without inspection, so that all 60 kg can be used at once. Production takes 30 of
  // them.
  const tea = order(teaGrower, 40, '龙井毛茶', 60, 420, 9);
  arrive(tea, 34, 60, false);
  // 60 × 420 plus 9% tax is 27468, so paying this plan of 15000 leaves 12468 open.
  const deposit = addPaymentPlan(books, tea.id, { planName: '到货款', dueDate: ago(30), plannedAmount: 15000 });
  pay(books, { purchaseOrderId: tea.id, paymentDate: ago(30), amount: 15000, paymentMethod: '银行转账', paymentPlanId: deposit.id });
  // 1200 of the 2000 tins arrive, so 800 are still to come.
  arrive(order(packagingMaker, 32, '马口铁茶罐', 2000, 3.8, 13), 26, 1200, true);
  // Index 0 is the inspection of the tins, because the tea came without one and the osmanthus
  // arrives further down. Moving that receipt up could make this decision hit the wrong goods.
  // 1160 tins stay.
  backdated(25, () => decideOnGoods(books, books.inspections[0].id, { decision: 'RETURN', unqualifiedQty: 40, remark: '罐身有凹痕' }));
  // No decision follows, so this inspection stays open.
  arrive(order(teaGrower, 8, '金桂干花', 8.5, 260, 9), 1, 8.5, true);
  // Not passed to `arrive`, so it is neither submitted nor received.
  order(packagingMaker, 0, '礼盒外盒', 500, 12.5, 13);
}

function seedBoms(books: Books, named: Named): void {
  const bill = (bomName: string, bomType: string, group: string, product: string, lines: [string, number, number][]) => {
    const { id } = createRecord(books, 'boms', {
      bomName,
      bomType,
      parentGroupId: named('groups', group),
      parentItemId: named('items', product),
    });
    const content = lines.map(([name, requiredQty, unitPrice]) => ({ componentItemId: named('items', name), requiredQty, unitPrice }));
    // The bill has just been created, so the first version in the list is the one added here.
    const [version] = addVersion(books, id, { versionNo: 'V1', outputQty: 1, lines: content }).versions;
    putInForce(books, id, version.id);
  };
  // The parts cost 0.1 × 420 + 3.8 = 45.8, which is the item's reference price in the table.
  // Change them together.
  bill('明前龙井罐装', 'PRODUCTION', '绿茶', '明前龙井 100g', [
    ['龙井毛茶', 0.1, 420],
    ['马口铁茶罐', 1, 3.8],
  ]);
  // Here too the parts add up to the price in the table: 45.8 + 52 + 12.5 = 110.3.
  bill('双罐春茶礼盒', 'ASSEMBLY', '茶礼', '双罐春茶礼盒', [
    ['明前龙井 100g', 1, 45.8],
    ['安吉白茶 100g', 1, 52],
    ['礼盒外盒', 1, 12.5],
  ]);
}

function seedProduction(books: Books, named: Named): void {
  // Relies on seedBoms having run: without a production bill the assertion hides an undefined
  // value and this line throws.
  const [{ id: bomVersionId }] = books.master.boms.find(bom => bom.bomType === 'PRODUCTION')!.versions;
  const start = (plannedQty: number, daysAgo: number) => {
    const plan = { bomVersionId, plannedQty, plannedStartDate: ago(daysAgo), plannedEndDate: ago(daysAgo - 5) };
    const place = { itemId: named('items', '明前龙井 100g'), receiptWarehouseId: named('warehouses', '杭州总仓') };
    return backdated(daysAgo, () => releaseOrder(books, createProductionOrder(books, { ...plan, ...place }).id));
  };
  // 300 tins need 300 × 0.1 = 30 kg of tea and 300 empty tins, which the purchases have to have
  // brought in before.
  const { id, materials } = start(300, 20);
  const lines = materials.map(material => ({ materialId: material.id, qty: Number(material.requiredQty) }));
  // The whole issue leaves from the first material's warehouse, so both materials must lie there.
  // seedPurchases receives them into the same one.
  moveMaterials(books, id, 'issue-materials', {
    warehouseId: materials[0].issueWarehouseId,
    businessDate: ago(20),
    reason: '按BOM计划领料',
    lines,
  });
  completeOrder(books, id, { completionDate: ago(16), completedQty: 300 });
  // Released without issuing anything. It needs 40 kg of tea, while 30 of the 60 kg bought are
  // left.
  start(400, 1);
}

function seedSales(books: Books, named: Named): void {
  const order = (customer: string, daysAgo: number, actions: string[], lines: [string, number, number, FulfillmentMode?][]) => {
    const made = createSalesOrder(books, {
      customerId: named('customers', customer),
      shipWarehouseId: named('warehouses', '杭州总仓'),
      orderDate: ago(daysAgo),
      taxIncluded: true,
      lines: lines.map(([name, orderedQty, unitPrice, mode]) => ({
        itemId: named('items', name),
        orderedQty,
        unitPrice,
        fulfillmentMode: mode ?? 'STANDARD',
      })),
    });
    // Runs the actions one after another in the given order; an empty list leaves the order as it
    // was created.
    for (const action of actions) actOnOrder(books, made.id, action);
    return made;
  };
  const allocated = ['confirm', 'allocate'];
  // Draws on the 300 tins completed 16 days ago. Shipping 80 and taking back 2 leaves 222.
  const hotelOrder = order(hotel, 12, allocated, [['明前龙井 100g', 80, 128]]);
  const shipment = ship(books, hotelOrder.id, {
    shipmentDate: ago(11),
    lines: [{ salesOrderLineId: hotelOrder.lines[0].id, shippedQty: 80 }],
  });
  takeBack(books, {
    shipmentId: shipment.id,
    receiptWarehouseId: shipment.warehouseId,
    returnDate: ago(6),
    reasonCode: 'CUSTOMER_RETURN',
    qualityStatus: 'QUALIFIED',
    lines: [{ shipmentLineId: shipment.lines[0].id, returnQty: 2 }],
  });
  // The gift box is sold as a kit, so it takes its components from stock: 20 each of both teas and
  // the outer box. No finished gift box is ever stocked here.
  const market = order(supermarket, 4, allocated, [
    ['九曲红梅 150g', 100, 79],
    ['双罐春茶礼盒', 20, 298, 'KIT'],
  ]);
  // Ships 60 of the 100 red teas, so 40 of them and all 20 kits remain to be shipped.
  ship(books, market.id, { shipmentDate: ago(3), lines: [{ salesOrderLineId: market.lines[0].id, shippedQty: 60 }] });
  order(hotel, 0, [], [['青瓷盖碗', 24, 68]]);
}
