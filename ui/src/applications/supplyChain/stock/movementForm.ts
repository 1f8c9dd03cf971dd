import type { Direction, MovementDraft, MovementPayload, PostedMovement, SupplyChainItem, Warehouse } from '../../../api/supplyChain';
import { today } from '../pieces/cellTexts';
import { datedLine, fromDraftLine, isBlank, missingInLine, newLine, type StockMovementLine, toPayloadLine } from './movementLine';

export const directions = {
  IN: { label: '入库', hint: '采购到货、销售退回、盘盈补入', tone: 'positive' },
  OUT: { label: '出库', hint: '销售发货、领用领料、报损盘亏', tone: 'attention' },
} as const;

export interface MovementForm {
  direction: Direction;
  /** Undefined until the user or a document has chosen: the current day. */
  businessDate?: string;
  /** Undefined until the user or a document has chosen; empty for the default warehouse. */
  warehouseId?: string;
  remark: string;
  lines: StockMovementLine[];
}

export const newMovementForm = (warehouseId?: string): MovementForm => ({
  direction: 'IN',
  warehouseId,
  remark: '',
  lines: [newLine()],
});

export const fromDraft = (draft: MovementDraft, items?: SupplyChainItem[]): MovementForm => ({
  direction: draft.direction ?? 'IN',
  businessDate: draft.businessDate ?? '',
  warehouseId: draft.warehouseId || undefined,
  remark: [draft.reason, draft.remark].filter(Boolean).join(' '),
  lines: draft.lines?.length ? draft.lines.map(line => fromDraftLine(line, items)) : [newLine()],
});

/** The id of a team's only active warehouse, which is preselected; otherwise empty. Undefined until the warehouses are known. */
export function onlyWarehouse(warehouses?: Warehouse[]): string | undefined {
  if (!warehouses) return undefined;
  const [first, ...others] = warehouses.filter(({ status }) => status === 'ACTIVE');
  return first && others.length === 0 ? first.id : '';
}

/** What has to be filled in before the document can be posted. */
export function missingIn({ direction, businessDate, warehouseId, lines }: MovementForm): string[] {
  const missing = lines.every(line => missingInLine(line, direction))
    ? [direction === 'IN' ? '商品与数量' : '已有商品与数量']
    : lines.flatMap((line, index) => {
        const parts = !isBlank(line) && missingInLine(line, direction);
        return parts ? [`第 ${index + 1} 条明细的${parts}`] : [];
      });
  if (direction === 'IN' && businessDate === '') missing.push('入库日期');
  if (warehouseId === undefined) missing.push('仓库');
  return missing;
}

/** Blank lines are left out. `day` is the current one. */
export const toMovementPayload = (
  { direction, businessDate, warehouseId, remark, lines }: MovementForm,
  day = today(),
): MovementPayload => ({
  direction,
  businessDate: businessDate ?? day,
  warehouseId: warehouseId || undefined,
  remark: remark.trim() || undefined,
  lines: lines.filter(line => !isBlank(line)).map(line => toPayloadLine(datedLine(line, day), direction)),
});

const namedAtMost = 5;

export function postedText(direction: Direction, { document, createdMasterData, bomDocument }: PostedMovement): string {
  const { length } = createdMasterData;
  const named = createdMasterData.slice(0, namedAtMost).map(({ name }) => name);
  const created = length > 0 ? `，已自动创建 ${named.join('、')}${length > namedAtMost ? ` 等 ${length} 项` : ''}` : '';
  const bom = bomDocument ? '，并按 BOM 自动扣减了子项编码库存' : '';
  return `${directions[direction].label}成功：${document.documentNo}${created}${bom}。可以到「出入库明细」里查看这笔单子。`;
}

const fieldLabels = new Map([
  ['direction', '出入库方向'],
  ['businessDate', '出入库日期'],
  ['warehouse', '仓库'],
  ['lines.itemName', '商品'],
  ['lines.qty', '数量'],
  ['lines.unitCost', '单价'],
]);
export const missingFieldLabel = (key: string): string => fieldLabels.get(key) ?? key;
