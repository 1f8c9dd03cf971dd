/*
 * Computes the total and unit cost of a set of BOM lines on each render and shows them beside the
 * output quantity; it stores nothing, so the figures follow the lines and quantity passed in.
 */
import type { DecimalInput } from '../../../../../common/decimal';
import { formatMoney, SectionCard, ToneChip, Typography } from '../../../kit';
import { quantityText } from '../pieces/cellTexts';
import { FigureCards } from '../pieces/workbench';
import { type CostLine, computeBomCost } from './bomForm';

/**
 * Shared with the line editor and the BOM view, so that prices, line costs and totals are written
 * in one format.
 */
export const costText = (value: DecimalInput): string => formatMoney(value, '¥0.0000', 4);

export function BomCostSummary({ lines, outputQty }: { lines: CostLine[]; outputQty: DecimalInput }) {
  const cost = computeBomCost(lines, outputQty);
  return (
    <SectionCard title="参考成本汇总" extra={<ToneChip label="实时计算" tone="info" />}>
      <FigureCards
        figures={[
          { label: '组件成本合计', value: costText(cost.totalCost) },
          { label: '标准产出数量', value: quantityText(cost.outputQty) },
          { label: '单位参考成本', value: costText(cost.unitCost) },
        ]}
      />
      <Typography component="p" variant="caption" color="textSecondary" sx={{ mt: 1 }}>
        按各子项填写的单价与用量实时计算。
      </Typography>
    </SectionCard>
  );
}
