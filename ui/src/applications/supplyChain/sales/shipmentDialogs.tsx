/*
 * Draws the two dialogs that book goods out of and back into stock: a shipment against a sales
 * order, and a return against a shipment. Both turn the lines that still have something open into
 * `QuantityLine`s, let the user fill in quantities, and send the lines with a positive quantity.
 * `useBooking` supplies the record that the lines are built from and is also what the form submits
 * to. The dialogs differ in their starting quantities: a shipment proposes all that is open, a
 * return proposes nothing.
 */
import { type RefObject, useState } from 'react';
import { type Decimal, isPositive, subtract } from '../../../../../common/decimal';
import { openSalesQty, type SalesOrder, type SalesReturnPayload, type SalesShipment, supplyChainApi } from '../../../api/supplyChain';
import {
  DefinedFields,
  type FieldDefinition,
  FormDialog,
  type FormStore,
  NoticeAlert,
  NumberField,
  type Problems,
  useBooking,
  useToday,
} from '../../../kit';
import { quantityText, today } from '../pieces/cellTexts';
import { type Keyed, linesOf, withinOpen } from '../pieces/FormLines';
import { KeepValues } from '../pieces/KeepValues';
import { LinesInSight } from '../pieces/LinesInSight';
import { negativeQuantity } from '../pieces/lineProblems';
import { supplyData } from '../pieces/supplyData';
import { TodayField } from '../pieces/TodayField';
import { Blocks } from '../pieces/workbench';

/** A line of the order or the shipment, by its id, with the quantity that the user asks for. */
type QuantityLine = Keyed<{ itemName: string; open: Decimal; qty: number | null }>;

/**
 * Zero and blank lines count as not taking part. This is also what permits the `qty!` in both
 * `send` functions.
 */
const filled = (lines: QuantityLine[]) => lines.filter(line => isPositive(line.qty));
/**
 * Quantities of null, 0 and 2 pass, since one line is filled; null and 0 alone give the
 * `nothingFilled` message. Negative quantities are reported separately, because `filled` would
 * just leave them out.
 */
const quantityProblems = ({ lines }: { lines: QuantityLine[] }, nothingFilled: string): Problems<{ lines: QuantityLine[] }> => [
  negativeQuantity(lines, line => line.qty),
  filled(lines).length === 0 && ['', nothingFilled],
];

function QuantityFields<Form extends { lines: QuantityLine[] }>({
  form,
  label,
  limit,
}: {
  form: FormStore<Form>;
  label: string;
  /**
   * Used twice: in the notice for an empty list, and before the open quantity under a field.
   */
  limit: string;
}) {
  const { lines } = form.values;
  if (lines.length === 0) return <NoticeAlert severity="info">没有{limit}的商品了，可以关闭这个窗口。</NoticeAlert>;
  return (
    <LinesInSight height={60}>
      {lines.map(({ key, itemName, open, qty }) => (
        <NumberField
          key={key}
          label={`${itemName} ${label}`}
          helperText={`${limit} ${quantityText(open)}`}
          value={qty}
          onChange={qty => linesOf(form).change(key, { qty } as Partial<Form['lines'][number]>)}
        />
      ))}
    </LinesInSight>
  );
}

interface ShipmentForm {
  shipmentDate: string;
  lines: QuantityLine[];
}

export function ShipmentDialog({ order: opened, onClose }: { order: SalesOrder; onClose(): void }) {
  // `record`, not `opened`, feeds the lines below, while the id in the request comes from
  // `opened`.
  const ship = useBooking(supplyData, {
    opened,
    read: async ({ id }) => (await supplyChainApi.getSalesOrder(id)).item,
    // Lists just the shipped and closed quantities, so a change to another field of a line does
    // not show in the figures. An order without `lines` gives undefined here and an empty list
    // below.
    figures: ({ lines }) => lines?.map(({ shippedQty, closedQty }) => [shippedQty, closedQty]),
    send({ shipmentDate, lines }: ShipmentForm, requestKey) {
      const shipped = filled(lines).map(({ key, qty }) => ({ salesOrderLineId: key, shippedQty: qty! }));
      return supplyChainApi.createSalesShipment(opened.id, { shipmentDate, lines: shipped }, requestKey);
    },
    success: '发货完成，销售出库流水已生成',
    failure: '发货失败',
  });
  const today = useToday();
  // A line with 3 still open starts at 3, and one with 0 open is dropped. `open` stays a Decimal
  // as the limit, while `qty` becomes a number for the input field.
  const lines = (ship.record.lines ?? [])
    .map(line => ({ key: line.id, itemName: line.itemNameSnapshot, open: openSalesQty(line), qty: Number(openSalesQty(line)) }))
    .filter(line => line.qty > 0);
  return (
    <FormDialog<ShipmentForm>
      title="销售发货"
      width="small"
      followsStart={withinOpen('qty', 'open')}
      start={{ shipmentDate: today, lines }}
      problemsOf={form => quantityProblems(form, '至少填写一行发货数量')}
      submitText="确认发货"
      busyText="发货中…"
      onSubmit={ship}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          <DefinedFields form={form} fields={[{ key: 'shipmentDate', label: '发货日期', type: 'date' }]} />
          <QuantityFields form={form} label="发货数量" limit="可发" />
        </Blocks>
      )}
    </FormDialog>
  );
}

type ReturnHead = Pick<SalesReturnPayload, 'reasonCode' | 'qualityStatus'> & { returnDate?: string };
type ReturnForm = ReturnHead & { lines: QuantityLine[] };

/**
 * A function, so that each call gives a fresh object that can be put in a ref of its own.
 */
export const firstReturnHead = (): ReturnHead => ({
  reasonCode: 'CUSTOMER_RETURN',
  qualityStatus: 'PENDING_INSPECTION',
});

const qualities = [
  { value: 'PENDING_INSPECTION', label: '待检库存' },
  { value: 'QUALIFIED', label: '直接合格' },
];
const returnFields: FieldDefinition<ReturnForm>[] = [
  { key: 'returnDate', label: '退货日期', control: field => <TodayField {...field} /> },
  { key: 'reasonCode', label: '退货原因' },
  { key: 'qualityStatus', label: '入库质量状态', type: 'select', required: true, options: qualities },
];

/**
 * The caller owns `head`, so the date, reason and quality that `KeepValues` is given can outlast
 * this dialog.
 */
export function ReturnDialog({
  shipment: opened,
  head,
  onClose,
}: {
  shipment: SalesShipment;
  head: RefObject<ReturnHead>;
  onClose(): void;
}) {
  const takeBack = useBooking(supplyData, {
    opened,
    read: async ({ id }) => (await supplyChainApi.getSalesShipment(id)).item,
    // The returned quantity is what reduces the open amount of a line between two reads.
    figures: ({ lines }) => lines.map(({ returnedQty }) => returnedQty),
    send({ lines, ...form }: ReturnForm, requestKey) {
      const returned = filled(lines).map(({ key, qty }) => ({ shipmentLineId: key, returnQty: qty! }));
      // Goods go back to the warehouse that the shipment names; the form has no field for another
      // one.
      const about = { shipmentId: opened.id, receiptWarehouseId: opened.warehouseId };
      return supplyChainApi.createSalesReturn({ ...form, ...about, returnDate: form.returnDate ?? today(), lines: returned }, requestKey);
    },
    success: (_, form) => (form.qualityStatus === 'QUALIFIED' ? '退货已入合格库存' : '退货已入待检库存'),
    failure: '销售退货失败',
  });
  const shipment = takeBack.record;
  // Reads the ref once. Otherwise whatever is written to it while the user types would flow back
  // into `start`.
  const [firstHead] = useState(() => head.current);
  // Virtual lines cannot be returned here. With 5 shipped and 2 returned, a line has 3 open and
  // starts at 0; a fully returned one disappears. In `start` these lines come after the kept head,
  // so they replace lines that it may hold.
  const lines = shipment.lines
    .filter(line => line.fulfillmentMode !== 'VIRTUAL')
    .map(line => ({ key: line.id, itemName: line.itemName, open: subtract(line.shippedQty, line.returnedQty), qty: 0 }))
    .filter(line => isPositive(line.open));
  return (
    <FormDialog
      title="销售退货"
      subtitle={shipment.shipmentNo}
      width="small"
      followsStart={withinOpen('qty', 'open')}
      start={{ ...firstHead, lines }}
      problemsOf={form => quantityProblems(form, '至少填写一行退货数量')}
      submitText="确认退货入库"
      busyText="入库中…"
      onSubmit={takeBack}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          <KeepValues values={form.values} into={head} />
          <NoticeAlert severity="warning">退货会沿用原发货批次成本，并创建新的退货批次，保证双向追溯。</NoticeAlert>
          <DefinedFields form={form} fields={returnFields} />
          <QuantityFields form={form} label="退货数量" limit="可退" />
        </Blocks>
      )}
    </FormDialog>
  );
}
