import { type HrPayrollCostCard, type HrPayrollCostRow, netPayField } from '../../../../../common/api/hr';
import { exportSheet, successTone, toSheetName } from '../../../kit';

type CostColumn = HrPayrollCostCard['columns'][number];

const isNetPay = ({ kind, key, name }: CostColumn) => kind === 'result' && (key === netPayField.key || name === netPayField.name);

/** Column options that keep net pay visible while the table scrolls; only the last column can be pinned. */
export const pinnedNetPay = (column: CostColumn, columns: CostColumn[]) =>
  column === columns.at(-1) && isNetPay(column) ? ({ fixed: 'right', width: 120 } as const) : undefined;

/** Net pay in the success colour, other results in red, inputs plain. */
export function costColumnTone(column: CostColumn) {
  if (column.kind !== 'result') return undefined;
  return { fontWeight: 600, color: isNetPay(column) ? successTone.main : '#DC2626' };
}

/** Splits a card's title into segments, and each total into its label and an amount in its column's colour. */
export function labourCostTotalsLine({ cardTitle, columns }: HrPayrollCostCard) {
  return cardTitle.split(' · ').map(segment => {
    const column = columns.find(({ kind, name }) => kind === 'result' && segment.startsWith(`${name}合计`));
    const plain = column ? `${column.name}合计` : segment;
    return { plain, amount: segment.slice(plain.length), tone: column && costColumnTone(column) };
  });
}

export const identityColumns: CostColumn[] = [
  { key: 'employeeName', name: '员工姓名', kind: 'input' },
  { key: 'employeeNo', name: '员工工号', kind: 'input' },
  { key: 'departmentName', name: '部门', kind: 'input' },
];
export const costCellText = (row: HrPayrollCostRow, { key }: CostColumn) => String(row[key] ?? '—');

export function exportLabourCostCard(card: HrPayrollCostCard, month: string): Promise<void> {
  const columns = [...identityColumns, ...card.columns];
  const rows = card.list.map(row => columns.map(column => costCellText(row, column)));
  return exportSheet(`成本管理-${card.cardName}-${month}.xlsx`, toSheetName(card.cardName, '成本明细'), [
    columns.map(({ name }) => name),
    ...rows,
  ]);
}
