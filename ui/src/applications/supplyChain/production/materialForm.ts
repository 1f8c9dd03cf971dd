/*
 * Holds the form logic for issuing, returning and scrapping production materials, apart from any
 * display. An order becomes a form for one warehouse, the form is checked, and what remains
 * becomes the request body. Checking and building both go through the same filter for positive
 * quantities, so lines left at zero are neither complained about nor sent. Returns also need the
 * batches that were issued, which are gathered from the order's stock documents.
 */
import { add, greatest, isPositive, subtract } from '../../../../../common/decimal';
import { type MaterialActionBody, type ProductionMaterial, type ProductionOrder, supplyChainApi } from '../../../api/supplyChain';
import type { Problems } from '../../../kit';
import { lineProblem, negativeQuantity } from '../pieces/lineProblems';

export const materialActions = {
  issue: { title: '生产领料', reason: '按BOM计划领料', success: '领料已完成并生成库存流水' },
  return: { title: '生产退料', reason: '生产余料退回', success: '退料已完成并回到原批次' },
  scrap: { title: '登记损耗', reason: '生产过程损耗', success: '生产损耗已登记' },
};
/**
 * Also the first part of the action name sent to the server, as in issue-materials, so renaming a
 * key changes the request.
 */
export type MaterialKind = keyof typeof materialActions;

export interface MaterialLine {
  key: string;
  material: ProductionMaterial;
  qty: number | null;
  /**
   * Empty until the user picks a batch; matters for returns alone.
   */
  batchId: string;
}

export interface MaterialForm extends Omit<MaterialActionBody, 'lines'> {
  lines: MaterialLine[];
}

export interface IssuedBatch {
  batchId: string;
  batchNo: string;
  itemId: string;
}

/** The materials of one warehouse. An issue proposes what is still missing. */
export function materialLines(materials: ProductionMaterial[], warehouseId: string, kind: MaterialKind): MaterialLine[] {
  return materials
    .filter(material => material.issueWarehouseId === warehouseId)
    .map(material => {
      // Returned material has to be issued again, so it counts as needed: 10 required, 2 returned
      // and 7 issued leaves 5. Over-issue would go below zero and is held at 0.
      const missing = greatest(0, subtract(add(material.requiredQty, material.returnedQty), material.issuedQty));
      return { key: material.id, material, qty: kind === 'issue' ? Number(missing) : 0, batchId: '' };
    });
}

export function toMaterialForm({ materials }: ProductionOrder, kind: MaterialKind, today: string): MaterialForm {
  // Starts with the first material's warehouse; an order without materials gets an empty id and no
  // lines.
  const warehouseId = materials[0]?.issueWarehouseId ?? '';
  return { warehouseId, businessDate: today, reason: materialActions[kind].reason, lines: materialLines(materials, warehouseId, kind) };
}

const filled = (lines: MaterialLine[]) => lines.filter(line => isPositive(line.qty));

/**
 * Negative quantities are looked for in all lines, since the filter would drop them unseen. A
 * missing batch matters just for lines that are really being returned.
 */
export const materialProblems = ({ lines }: MaterialForm, kind: MaterialKind): Problems<MaterialForm> => [
  negativeQuantity(lines, line => line.qty),
  filled(lines).length === 0 && ['', '请至少填写一条大于0的数量'],
  kind === 'return' && lineProblem(filled(lines), line => !line.batchId, '退料必须选择原领料批次'),
];

/**
 * The non-null mark on qty relies on the filter having dropped empty quantities. For issue and
 * scrap the spread of false adds nothing, so batchId is absent from the body.
 */
export const toMaterialBody = ({ lines, ...head }: MaterialForm, kind: MaterialKind): MaterialActionBody => ({
  ...head,
  lines: filled(lines).map(({ material, qty, batchId }) => ({ materialId: material.id, qty: qty!, ...(kind === 'return' && { batchId }) })),
});

/** The batches that the order's issues have taken from, each once. */
export async function loadIssuedBatches({ movements }: ProductionOrder): Promise<IssuedBatch[]> {
  // Movements that are unfinished or lack a stock document are skipped, as there is no document to
  // read batches from.
  const issues = movements.filter(
    ({ movementType, status, inventoryDocumentId }) => movementType === 'ISSUE' && status === 'COMPLETED' && inventoryDocumentId,
  );
  // The documents load in parallel, and one failed request rejects the whole call.
  const documents = await Promise.all(issues.map(issue => supplyChainApi.getStockMovementDocument(issue.inventoryDocumentId)));
  const taken = documents
    .flatMap(({ item }) => item.lines)
    .flatMap(({ itemId, batchAllocations }) => batchAllocations.map(({ batchId, batchNo }) => ({ batchId, batchNo, itemId })));
  // Keyed by batch id, so batches A, B, A come out as A, B.
  return [...new Map(taken.map(batch => [batch.batchId, batch])).values()];
}
