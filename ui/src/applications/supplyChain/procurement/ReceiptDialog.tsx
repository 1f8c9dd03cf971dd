/*
 * Books the arrival of goods against a purchase order. Each order line that is still open becomes
 * an editable card with the whole open quantity proposed, and lines with a positive quantity are
 * sent as one receipt. The booking hook supplies the order record that seeds the form and is
 * itself the submit handler. Line edits travel from a card back into the parent form by line key,
 * which is also the order line's id in the request.
 */
import { type Decimal, exceeds, isPositive } from '../../../../../common/decimal';
import { openPurchaseQty, type PurchaseOrder, supplyChainApi } from '../../../api/supplyChain';
import {
  Box,
  DefinedFields,
  type FieldDefinition,
  FormDialog,
  ListPanel,
  NoticeAlert,
  type Problems,
  useBooking,
  useFormOver,
  useToday,
} from '../../../kit';
import { quantityText } from '../pieces/cellTexts';
import { type Keyed, linesOf, withinOpen } from '../pieces/FormLines';
import { LinesInSight } from '../pieces/LinesInSight';
import { lineProblem, negativeQuantity } from '../pieces/lineProblems';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { type Chosen, RecordSelect } from '../pieces/RecordSelect';
import { readPurchaseOrder, supplyData } from '../pieces/supplyData';
import { Blocks } from '../pieces/workbench';

/** Its key is the id of the order's line. */
type Line = Keyed<{
  itemCode: string;
  itemName: string;
  /**
   * Shown on the card and compared with the entered quantity, but removed before sending.
   */
  openQty: Decimal;
  receivedQty: number | null;
  /**
   * Starts as the unit price of the order line and can be changed for this receipt.
   */
  unitCost: number | null;
  batchNo: string;
  producedDate: string;
  expiryDate: string;
  inspectionRequired: boolean;
  /**
   * Its field appears only while the line is over its open quantity, and is then mandatory.
   */
  overReceiptReason: string;
}>;

interface Form {
  receiptDate: string;
  warehouse: Chosen<'warehouses'> | undefined;
  remark: string;
  lines: Line[];
}

/** Everything that is still open is proposed. */
const toForm = (order: PurchaseOrder, today: string): Form => ({
  receiptDate: today,
  warehouse: { value: order.receiptWarehouseId, label: order.warehouseName },
  remark: '',
  lines: order.lines
    .filter(line => isPositive(openPurchaseQty(line)))
    .map(line => ({
      key: line.id,
      itemCode: line.itemCodeSnapshot,
      itemName: line.itemNameSnapshot,
      openQty: openPurchaseQty(line),
      receivedQty: Number(openPurchaseQty(line)),
      unitCost: Number(line.unitPrice),
      batchNo: '',
      producedDate: '',
      expiryDate: '',
      inspectionRequired: false,
      overReceiptReason: '',
    })),
});

/**
 * With 8 open, entering 10 makes the line over. Both the visibility of the reason field and the
 * check in `problemsOf` use this test, so a reason is never demanded while its field is hidden.
 */
const isOver = (line: Line) => exceeds(line.receivedQty, line.openQty);
/**
 * Used by the check and by the send, so a form that passes has at least one line to book. Lines
 * set to 0 are simply left for a later receipt.
 */
const arriving = (lines: Line[]) => lines.filter(line => isPositive(line.receivedQty));

const headFields: FieldDefinition<Form>[] = [
  { key: 'receiptDate', label: '收货日期', type: 'date', required: '请选择收货日期' },
  { key: 'warehouse', label: '收货仓库', required: '请选择收货仓库', control: field => <RecordSelect {...field} resource="warehouses" /> },
  { key: 'remark', label: '备注', wide: true },
];
/**
 * Built for each line because one hint depends on its values: the production date warns that
 * leaving it blank means no expiry reminder, and that warning goes away once an expiry date is
 * entered.
 */
const lineFields = ({ expiryDate }: Line): FieldDefinition<Line>[] => [
  { key: 'receivedQty', label: '收货数量', type: 'number' },
  { key: 'unitCost', label: '入库单价', type: 'number' },
  { key: 'producedDate', label: '生产日期', type: 'date', placeholder: expiryDate ? undefined : '留空则不会提醒到期' },
  { key: 'expiryDate', label: '到期日期', type: 'date', placeholder: '留空按生产日期推算' },
  { key: 'batchNo', label: '批次号', placeholder: '留空自动生成' },
  { key: 'inspectionRequired', label: '需要质检', type: 'switch' },
  { key: 'overReceiptReason', label: '超收原因', required: true, wide: true, shown: isOver },
];

/**
 * Over-receipt is allowed, but needs a reason. The reason is trimmed first, so one made of spaces
 * counts as missing.
 */
const problemsOf = ({ lines }: Form): Problems<Form> => [
  negativeQuantity(lines, line => line.receivedQty),
  arriving(lines).length === 0 && ['', '请至少填写一条大于0的数量'],
  lineProblem(lines, line => isOver(line) && !line.overReceiptReason.trim(), '收货数量超过待收数量时，请填写超收原因'),
];

export function ReceiptDialog({ order: opened, onClose }: { order: PurchaseOrder; onClose(): void }) {
  const receive = useBooking(supplyData, {
    opened,
    read: readPurchaseOrder,
    // Picks the received and closed quantities of each line, in line order. Other order data, such
    // as the remark or dates, is not part of these figures.
    figures: ({ lines }) => lines.map(({ receivedQty, closedQty }) => [receivedQty, closedQty]),
    send({ warehouse, lines, ...head }: Form, requestKey) {
      // Turns form lines into request lines: `key` becomes `purchaseOrderLineId` and `openQty` is
      // dropped. With two open lines of 5 and 3 and the second set to 0, a single line of 5 is
      // sent.
      const received = arriving(lines).map(({ key, openQty: _shown, ...line }) => ({ ...line, purchaseOrderLineId: key }));
      // The `!` relies on the warehouse being a required head field; `toForm` fills it from the
      // order, but the user can pick another.
      return supplyChainApi.createPurchaseReceipt(opened.id, { ...head, warehouseId: warehouse!.value, lines: received }, requestKey);
    },
    success: '收货完成，入库流水已生成',
    failure: '收货失败',
  });
  return (
    <FormDialog
      title="采购收货"
      subtitle={opened.purchaseOrderNo}
      followsStart={withinOpen('receivedQty', 'openQty')}
      start={toForm(receive.record, useToday())}
      fields={headFields}
      problemsOf={problemsOf}
      submitText="确认收货"
      busyText="收货中…"
      onSubmit={receive}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          <DefinedFields form={form} fields={headFields} columns={2} />
          {form.values.lines.length === 0 && <NoticeAlert severity="info">这张订单已全部收货，可以关闭这个窗口。</NoticeAlert>}
          <LinesInSight height={250}>
            {form.values.lines.map(line => (
              <LineCard key={line.key} line={line} onChange={next => linesOf(form).change(line.key, next)} />
            ))}
          </LinesInSight>
        </Blocks>
      )}
    </FormDialog>
  );
}

/**
 * Lets one line be edited with the same field definitions as a whole form. Changes leave through
 * `onChange`, and `ReceiptDialog` writes them into its own lines, so the checks and the send see
 * them.
 */
function LineCard({ line, onChange }: { line: Line; onChange(line: Line): void }) {
  const form = useFormOver(line, onChange);
  return (
    <ListPanel role="group" aria-label={line.itemName} sx={{ p: 2 }}>
      <Box sx={{ mb: 2 }}>
        <TwoLines below={`${line.itemCode} · 待收 ${quantityText(line.openQty)}`}>
          <b>{line.itemName}</b>
        </TwoLines>
      </Box>
      <DefinedFields form={form} fields={lineFields(line)} columns={2} />
    </ListPanel>
  );
}
