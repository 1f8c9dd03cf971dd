/*
 * Shows one stored BOM without any way to edit it: its general details, the components of its
 * current version and a cost summary. Lines and output quantity come from that same version, while
 * name, number, type and status come from the BOM itself. Costs are worked out again from the
 * lines through the functions the editor also uses, so both screens calculate alike.
 */
import { type BillOfMaterials, type BomLine, currentBomVersion, type SupplyChainOptions } from '../../../api/supplyChain';
import { type Column, DataTable, DetailGrid, FieldGroup, formatLocalDateTime, SectionCard } from '../../../kit';
import { quantityText } from '../pieces/cellTexts';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { BomCostSummary, costText } from './BomCostSummary';
import { computeBomLineCost } from './bomForm';
import { formatMasterDataCell } from './masterDataCells';
import { bomTypes, masterDataStatusLabel } from './masterDataResources';

/**
 * A line without a price of its own falls back to the component's reference cost. Because ?? skips
 * only null and undefined, a stored price of 0 stands: with unitPrice 0 and a reference cost of 5,
 * the line is costed at 0.
 */
const costOf = (line: BomLine) =>
  computeBomLineCost({ requiredQty: line.requiredQty, referenceCost: line.unitPrice ?? line.componentReferenceCost });

const columns: Column<BomLine>[] = [
  {
    title: '子料编码',
    align: 'left',
    cell: line => (
      <TwoLines below={line.componentItemCode || '-'} code>
        {line.componentItemName || '-'}
      </TwoLines>
    ),
  },
  { title: '组件用量', cell: line => `${quantityText(costOf(line).requiredQty)} ${line.componentBaseUnit ?? ''}` },
  { title: '单价', cell: line => costText(costOf(line).referenceCost) },
  { title: '行成本', cell: line => costText(costOf(line).lineCost) },
];

export function BomView({ bom, references }: { bom: BillOfMaterials; references: SupplyChainOptions }) {
  // May be undefined. The table then shows its empty text, the hint counts 0 components and the
  // summary receives no output quantity.
  const version = currentBomVersion(bom);
  const lines = version?.lines ?? [];
  return (
    <>
      <SectionCard title="BOM信息">
        <DetailGrid
          values={[
            ['BOM名称', bom.bomName || bom.parentItemName],
            ['BOM编号', bom.bomNo],
            ['商品分组', formatMasterDataCell(bom, 'parentGroupId', references)],
            ['BOM类型', bomTypes.options.find(({ value }) => value === bom.bomType)?.label ?? '单品 BOM'],
            ['标准产出数量', quantityText(version?.outputQty)],
            ['状态', masterDataStatusLabel(bom.status)],
            ['更新时间', formatLocalDateTime(bom.updatedAt)],
            ['备注', bom.remark],
          ]}
        />
      </SectionCard>
      <FieldGroup title="子项列表" hint={`当前 BOM 共 ${lines.length} 个子项，生产工单下达时会固化这些内容。`}>
        <DataTable label="子项列表" align="right" rows={lines} columns={columns} empty={{ title: '暂无子项' }} />
      </FieldGroup>
      <BomCostSummary lines={lines.map(costOf)} outputQty={version?.outputQty} />
    </>
  );
}
