/*
 * Renders an editable goods table whose rows all live in the one list held by `useLines`. An edit
 * runs from a row's form through `onChange` to `change` with that row's `localId`, and the changed
 * list then feeds the row amounts, the total and the completion hint on the next render.
 */
import {
  AddIcon,
  Button,
  DefinedFields,
  DeleteIcon,
  type FieldDefinition,
  FormCompletionHint,
  formatMoney,
  IconButton,
  PageContainer,
  PageHeader,
  SectionCard,
  Table,
  TableBody,
  TableCell,
  TableContainer,
  TableHead,
  TableRow,
  useFormOver,
  useLines,
} from '..';

/**
 * `count` and `price` may be null while their inputs are empty; both amount calculations read null
 * as 0.
 */
interface Line {
  item: string;
  count: number | null;
  price: number | null;
  produced: string;
}
/**
 * Builds a new object on each call, so two rows never share one. With count 1 and price null, a
 * new line amounts to 0.
 */
const blank = (): Line => ({ item: '', count: 1, price: null, produced: '' });
const items = ['智能网关 G2（含安装支架与 3 米电源线）', '温度传感器', '边缘计算盒'].map(label => ({ value: label, label }));
/**
 * One list drives both the header cells and the row cells, so a column added or moved here stays
 * aligned in both.
 */
const fields: FieldDefinition<Line>[] = [
  { key: 'item', label: '商品', type: 'select', options: items, required: true },
  { key: 'count', label: '数量', type: 'number' },
  { key: 'price', label: '单价', type: 'number' },
  { key: 'produced', label: '生产日期', type: 'date' },
];

/** The lines of a document: each row is a small form. */
export default function Lines() {
  const { lines, add, change, remove } = useLines(blank, [{ ...blank(), item: items[0].value, count: 12, price: 860.5 }, blank()]);
  // Worked out again on each render instead of being stored. The starting rows give 12 × 860.5 + 1
  // × 0 = 10326.
  const total = lines.reduce((sum, line) => sum + (line.count ?? 0) * (line.price ?? 0), 0);
  return (
    <PageContainer>
      <PageHeader title="单据明细" />
      <SectionCard
        title="商品明细"
        extra={
          <Button variant="text" startIcon={<AddIcon />} onClick={() => add()}>
            添加一行
          </Button>
        }
      >
        <TableContainer>
          <Table size="small" sx={{ minWidth: 760 }}>
            <TableHead>
              <TableRow>
                {fields.map(({ key, label }) => (
                  <TableCell key={key}>{label}</TableCell>
                ))}
                <TableCell align="right">金额</TableCell>
                <TableCell />
              </TableRow>
            </TableHead>
            <TableBody>
              {lines.map(({ localId, ...line }) => (
                <LineRow key={localId} line={line as Line} onChange={part => change(localId, part)} onRemove={() => remove(localId)} />
              ))}
            </TableBody>
          </Table>
        </TableContainer>
        合计 {formatMoney(total)}
        <FormCompletionHint issues={lines.some(line => !line.item) ? ['商品'] : []} />
      </SectionCard>
    </PageContainer>
  );
}

/**
 * The form works over the `line` passed in and reports edits upwards, so the row keeps no total of
 * its own: the amount changes once the parent passes the changed line back.
 */
function LineRow({ line, onChange, onRemove }: { line: Line; onChange(line: Line): void; onRemove(): void }) {
  const form = useFormOver(line, onChange, { fields });
  return (
    <TableRow>
      <DefinedFields form={form} fields={fields} as="cells" />
      <TableCell align="right">{formatMoney((line.count ?? 0) * (line.price ?? 0))}</TableCell>
      <TableCell>
        <IconButton size="small" aria-label="删除这一行" onClick={onRemove}>
          <DeleteIcon fontSize="small" />
        </IconButton>
      </TableCell>
    </TableRow>
  );
}
