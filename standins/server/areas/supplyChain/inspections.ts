/*
 * Keeps quality inspections for received or produced batches and carries out the decisions on
 * them. raiseInspection opens one with its whole quantity held. decideInspection splits the held
 * part into passed and failed, passes the first on in stock, and for scrap or return issues the
 * second as an outbound document. While goods stay isolated the inspection can be decided again.
 */
import type { InspectionDecision, StoredMovementLine } from '../../../../common/api/supplyChain';
import { add, exceeds, isPositive, subtract } from '../../../../common/decimal';
import { Refusal } from '../../kit';
import { type Books, documentNumber, found, type Inspection, invalid, newId, now, quantity } from './books';
import { batchOf, issueFrom, passInspection } from './stock';

/** Creates a pending inspection for the batch of an inbound line. */
export function raiseInspection(
  books: Books,
  line: StoredMovementLine,
  source: Pick<Inspection, 'sourceType' | 'sourceNo' | 'purchaseOrderLineId'>,
): Inspection {
  // The first allocation of the line names the batch. Nothing is judged yet, so heldQty equals
  // inspectionQty and both results are zero.
  const inspection: Inspection = {
    ...source,
    id: newId(),
    inspectionNo: documentNumber(books, 'ZJ'),
    batchId: line.batchAllocations[0].batchId,
    batchNo: line.batchNo,
    itemName: line.itemNameSnapshot,
    inspectionQty: line.qty,
    heldQty: line.qty,
    qualifiedQty: '0',
    unqualifiedQty: '0',
    result: 'PENDING',
    remark: '',
    createdAt: now(),
  };
  books.inspections.unshift(inspection);
  return inspection;
}

/** Decides on the held quantity. Isolated goods stay held for a later decision. Also returns the outbound document, if goods left. */
export function decideInspection(books: Books, id: string, { decision, unqualifiedQty, remark = '' }: InspectionDecision) {
  const inspection = found(books.inspections, id, '质检单');
  if (!isPositive(inspection.heldQty)) throw new Refusal(409, '这张质检单已经处理完毕', 'WRONG_STATUS');
  if (decision === 'RETURN' && inspection.sourceType !== 'PURCHASE') throw invalid('只有采购来料可以退回供应商');
  // A release ignores any failed quantity that was sent. The other decisions need one above zero
  // and at most the held quantity.
  const failedQty = decision === 'RELEASE' ? '0' : quantity(unqualifiedQty, '不合格数量');
  if (exceeds(failedQty, inspection.heldQty)) throw invalid(`不合格数量不能超过 ${inspection.heldQty}`);

  const passedQty = subtract(inspection.heldQty, failedQty);
  passInspection(books, inspection.batchId, passedQty);
  const leaves = decision === 'SCRAP' || decision === 'RETURN';
  // Of 10 inspected, isolating 4 gives 6 qualified, 4 unqualified and 4 held. Scrapping 1 of those
  // later passes 3 more: 9 qualified, 1 unqualified, none held, result PARTIAL.
  inspection.qualifiedQty = add(inspection.qualifiedQty, passedQty);
  inspection.unqualifiedQty = subtract(inspection.inspectionQty, inspection.qualifiedQty);
  inspection.heldQty = leaves ? '0' : failedQty;
  inspection.result = resultOf(inspection);
  inspection.remark = remark || inspection.remark;
  if (!leaves) return { inspection };

  // The goods leave from the warehouse of their batch. Only the failed part is issued.
  const head = {
    ...(decision === 'SCRAP'
      ? { movementType: 'QUALITY_SCRAP', reason: '质检报废' }
      : { movementType: 'PURCHASE_RETURN', reason: '采购退货' }),
    warehouseId: batchOf(books, inspection.batchId).warehouseId,
    remark,
  };
  return { inspection, document: issueFrom(books, head, [{ batchId: inspection.batchId, qty: failedQty }]) };
}

/**
 * No failed quantity means QUALIFIED, so a later release of isolated goods can still turn a
 * PARTIAL result into it.
 */
function resultOf({ qualifiedQty, unqualifiedQty }: Inspection): Inspection['result'] {
  if (!isPositive(unqualifiedQty)) return 'QUALIFIED';
  return isPositive(qualifiedQty) ? 'PARTIAL' : 'UNQUALIFIED';
}
