/*
 * Maintains the versions of a bill of materials and works out component needs from them. Added and
 * changed versions both pass through toContent, which checks the lines, copies item details into
 * them and computes the cost. putInForce makes one version effective, recipeOf finds that version
 * for a combination item, and componentsFor scales its lines to a wanted quantity.
 */
import type { BillOfMaterials, BomContent, BomVersion, SupplyChainItem } from '../../../../common/api/supplyChain';
import { type Decimal, divide, isPositive, multiply, round, sumOf } from '../../../../common/decimal';
import { type Books, found, invalid, masterRecord, newId, now, price, quantity, someLines } from './books';
import { requireVersion } from './masterData';
import type { Demand } from './stock';

export function addVersion(books: Books, bomId: string, sent: BomContent & { versionNo: string }): BillOfMaterials {
  const bom = masterRecord(books, 'boms', bomId);
  // Without a typed number the count of versions decides: a bill with two versions gets V3. The
  // duplicate check below covers typed and derived numbers alike.
  const versionNo = sent.versionNo?.trim() || `V${bom.versions.length + 1}`;
  if (bom.versions.some(version => version.versionNo === versionNo)) throw invalid(`版本 ${versionNo} 已存在`);
  // toContent runs before the push, so a refused line leaves the list of versions as it was.
  bom.versions.push({ id: newId(), version: 1, versionNo, status: 'DRAFT', ...toContent(books, bom, sent) });
  return bom;
}

export function changeVersion(books: Books, bomId: string, versionId: string, sent: BomContent & { version: number }): BillOfMaterials {
  const bom = masterRecord(books, 'boms', bomId);
  const version = found(bom.versions, versionId, 'BOM版本');
  requireVersion(version, sent.version, 'BOM版本');
  // Status, id and versionNo stay, while the lines are replaced as a whole and get new ids. The
  // raised number makes the next change send the new one.
  Object.assign(version, toContent(books, bom, sent), { version: version.version + 1 });
  bom.updatedAt = now();
  return bom;
}

/** Only one version is active at a time. */
export function putInForce(books: Books, bomId: string, versionId: string): void {
  const { versions } = masterRecord(books, 'boms', bomId);
  const chosen = found(versions, versionId, 'BOM版本');
  // Drafts are left alone. A chosen version that is already effective is expired here and made
  // effective again just below, so the order of the two steps matters.
  for (const version of versions) if (version.status === 'EFFECTIVE') version.status = 'EXPIRED';
  chosen.status = 'EFFECTIVE';
}

/** The effective BOM version of a combination item: from its own BOM, else from its group's. */
export function recipeOf(books: Books, item: SupplyChainItem): BomVersion | undefined {
  if (item.itemType !== 'COMBO_SKU') return undefined;
  const bills = books.master.boms.filter(bom => bom.status === 'ACTIVE' && bom.bomType !== 'DISASSEMBLY');
  // Bills for the item itself come first, so find reaches a group's bill only when none of them
  // has a usable version. A version that lists the item as its own component is passed over.
  return [
    ...bills.filter(bom => bom.parentItemId === item.id),
    ...bills.filter(bom => !bom.parentItemId && bom.parentGroupId === item.itemGroupId),
  ]
    .flatMap(bom => bom.versions)
    .find(version => version.status === 'EFFECTIVE' && !version.lines.some(line => line.componentItemId === item.id));
}

/** The components needed for a number of units, one entry for each. */
export function componentsFor({ lines, outputQty, versionNo }: BomVersion, qty: Decimal): Demand[] {
  if (!isPositive(outputQty)) throw invalid(`BOM 版本 ${versionNo} 的标准产出数量为 0，无法计算用量`);
  // Repeated components are merged. With lines A 2, B 1, A 3, an output of 10 and 20 units wanted,
  // A needs 5 × 20 / 10 = 10 and B needs 2. A need that rounds to zero at six places is refused by
  // quantity.
  return [...new Set(lines.map(line => line.componentItemId))].map(itemId => {
    const perOutput = sumOf(
      lines.filter(line => line.componentItemId === itemId),
      line => line.requiredQty,
    );
    return { itemId, qty: quantity(divide(multiply(perOutput, qty), outputQty), '组件用量') };
  });
}

function toContent(books: Books, bom: BillOfMaterials, sent: BomContent) {
  const outputQty = price(sent.outputQty, '标准产出数量');
  const lines = someLines(sent.lines).map(line => {
    const item = masterRecord(books, 'items', line.componentItemId);
    if (item.id === bom.parentItemId) throw invalid('子项不能是 BOM 产出的商品本身');
    return {
      id: newId(),
      componentItemId: item.id,
      componentItemCode: item.itemCode,
      componentItemName: item.itemName,
      componentBaseUnit: item.baseUnit,
      componentReferenceCost: item.referenceCost,
      requiredQty: quantity(line.requiredQty, '组件用量'),
      unitPrice: price(line.unitPrice),
    };
  });
  // The reference cost is per unit of output: lines of 2 at 3 and 1 at 4 total 10, which for an
  // output of 5 gives 2.
  const totalCost = sumOf(lines, line => multiply(line.requiredQty, line.unitPrice));
  return { outputQty, remark: sent.remark ?? '', lines, referenceCost: round(divide(totalCost, outputQty), 6) };
}
