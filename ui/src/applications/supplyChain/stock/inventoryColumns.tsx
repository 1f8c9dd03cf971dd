/*
 * Builds the columns of the inventory table for a chosen grouping and level of detail. The first
 * column identifies the row and depends on the grouping; the figures after it come from one of two
 * fixed sets. In the detailed set each expiry state gets a column pairing a quantity with its
 * value, while the simple set sums the states up in one badge.
 */
import { isZero } from '../../../../../common/decimal';
import { expiryFigures, type InventoryBalanceRow, type InventoryDimension, type InventoryFigure } from '../../../api/supplyChain';
import { Box, type Column, codeTable, ToneChip, uiColors } from '../../../kit';
import { moneyText } from '../pieces/cellTexts';
import { Identity, TwoLines } from '../pieces/MasterDataThumbnail';
import { firstImageUrl, inventoryExpiryBadge, inventoryQuantityText } from './inventoryTexts';

type InventoryColumn = Column<InventoryBalanceRow>;

/**
 * `column` heads the first column of the table when the rows are grouped this way.
 */
export const dimensions: Record<InventoryDimension, { label: string; column: string }> = {
  brand: { label: '按品牌', column: '品牌' },
  group: { label: '按分组', column: '商品分组' },
  item: { label: '按编码', column: '商品编码' },
  batch: { label: '按批次', column: '批次' },
};

export const expiryStates = codeTable({
  NO_EXPIRY: ['无效期'],
  NORMAL: ['正常'],
  WARNING: ['预警'],
  NEAR_EXPIRY: ['临期'],
  EXPIRED: ['过期'],
});

/**
 * The figure's name is the prefix of two row fields: 'total' reads `totalQty` and `totalValue`. A
 * zero quantity is greyed, so that the others stand out.
 */
const figureColumn = (title: string, figure: InventoryFigure): InventoryColumn => ({
  title,
  align: 'right',
  cell: row => (
    <Box sx={isZero(row[`${figure}Qty`]) ? { color: uiColors.subtle } : { fontWeight: 600 }}>
      <TwoLines below={moneyText(row[`${figure}Value`])}>{inventoryQuantityText(row[`${figure}Qty`])}</TwoLines>
    </Box>
  ),
});

/**
 * The order of the entries in `expiryFigures` decides the order of the state columns.
 */
const detailedColumns: InventoryColumn[] = [
  figureColumn('库存 / 货值', 'total'),
  ...Object.entries(expiryFigures).map(([state, figure]) => figureColumn(expiryStates.label(state), figure)),
  { title: '编码 / 批次', align: 'right', cell: row => `${row.itemCount} / ${row.batchCount}` },
];

const simpleColumns: InventoryColumn[] = [
  { title: '库存数量', align: 'right', cell: row => inventoryQuantityText(row.totalQty) },
  { title: '货值', align: 'right', cell: row => moneyText(row.totalValue) },
  {
    title: '效期情况',
    cell: row => (
      <TwoLines below={row.nearestExpiryDate && `最近到期 ${row.nearestExpiryDate.slice(0, 10)}`}>
        <ToneChip {...inventoryExpiryBadge(row)} />
      </TwoLines>
    ),
  },
];

/**
 * Brand rows skip the brand column, which would repeat the first one, and only batch rows name a
 * warehouse. Batches in the simple form thus have six columns: the batch, 品牌, 仓库 and the three
 * simple ones.
 */
export function inventoryColumns(dimension: InventoryDimension, detailed: boolean): InventoryColumn[] {
  const first: InventoryColumn = {
    title: dimensions[dimension].column,
    fixed: 'left',
    // The row's own picture comes first, then that of its group. Groups show no code.
    cell: row => (
      <Identity
        initial
        size={38}
        label={row.title}
        code={dimension === 'group' ? undefined : row.subtitle}
        src={firstImageUrl(row.imageUrl) ?? firstImageUrl(row.groupImageUrl)}
      />
    ),
  };
  return [
    first,
    ...(dimension === 'brand' ? [] : [{ title: '品牌', dataIndex: 'brandName' } as const]),
    ...(dimension === 'batch' ? [{ title: '仓库', dataIndex: 'warehouseName' } as const] : []),
    ...(detailed ? detailedColumns : simpleColumns),
  ];
}
