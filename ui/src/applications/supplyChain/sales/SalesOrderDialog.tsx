/*
 * Creates a draft sales order from a customer, a warehouse and one or more item lines. The input
 * lives in a ref owned by the parent: the form starts from it, KeepValues writes changes into it,
 * and a successful save replaces it with a blank form. On submit the form is checked, turned into
 * the request payload and sent with a request key. The new order's id then goes to the parent,
 * which can open it.
 */
import type { RefObject } from 'react';
import { type FulfillmentMode, type SalesOrderPayload, supplyChainApi } from '../../../api/supplyChain';
import {
  DefinedFields,
  type FieldDefinition,
  FieldGroup,
  FormDialog,
  NoticeAlert,
  NumberField,
  type Problems,
  SearchSelect,
  useSave,
} from '../../../kit';
import { today } from '../pieces/cellTexts';
import { FormLines, type Keyed, keyed } from '../pieces/FormLines';
import { KeepValues } from '../pieces/KeepValues';
import { lineProblem } from '../pieces/lineProblems';
import { type Chosen, RecordSelect } from '../pieces/RecordSelect';
import { supplyData } from '../pieces/supplyData';
import { TodayField } from '../pieces/TodayField';
import { Blocks } from '../pieces/workbench';
import { fulfillmentModes } from './salesTexts';

interface Line {
  /**
   * The chosen option with its id and, where available, the full record; the record tells whether
   * the item is a combination.
   */
  item?: Chosen<'items'>;
  orderedQty: number | null;
  /**
   * Zero or empty is accepted as a price and is sent as 0; a negative one is refused.
   */
  unitPrice: number | null;
  fulfillmentMode: FulfillmentMode;
}

interface Form {
  customer: Chosen<'customers'> | undefined;
  warehouse: Chosen<'warehouses'> | undefined;
  /**
   * Undefined means the user has not touched the date, and the payload then uses the day of
   * submission. This matters because a kept draft may be sent on a later day than it was started.
   */
  orderDate?: string;
  requiredShipDate?: string;
  externalId: string;
  remark: string;
  lines: Keyed<Line>[];
}

/**
 * Keyed so that a line keeps its identity while others are added or removed.
 */
const newLine = () => keyed<Line>({ orderedQty: 1, unitPrice: 0, fulfillmentMode: 'STANDARD' });

/**
 * Builds a new object on each call, so a fresh draft shares no lines with the one just submitted.
 */
export const newSalesOrderForm = (): Form => ({
  customer: undefined,
  warehouse: undefined,
  externalId: '',
  remark: '',
  lines: [newLine()],
});

const fields: FieldDefinition<Form>[] = [
  { key: 'customer', label: '客户', required: true, control: field => <RecordSelect {...field} resource="customers" creates /> },
  { key: 'warehouse', label: '发货仓库', required: true, control: field => <RecordSelect {...field} resource="warehouses" creates /> },
  { key: 'orderDate', label: '下单日期', control: field => <TodayField {...field} /> },
  { key: 'requiredShipDate', label: '要求发货日期', control: field => <TodayField {...field} /> },
  { key: 'externalId', label: '外部订单号（可选）' },
  { key: 'remark', label: '备注（可选）' },
];

/**
 * Marks the first of the two fields that is empty: the customer if it is missing, otherwise the
 * warehouse. For lines, an empty quantity counts as 0 and is refused, while an empty price counts
 * as 0 and passes.
 */
const problemsOf = ({ customer, warehouse, lines }: Form): Problems<Form> => [
  !(customer && warehouse) && [customer ? 'warehouse' : 'customer', '请选择客户和发货仓库'],
  lineProblem(lines, line => !line.item || (line.orderedQty ?? 0) <= 0 || (line.unitPrice ?? 0) < 0, '请完整填写商品、数量和单价'),
];

/**
 * Must run after problemsOf has passed, since it takes customer, warehouse and each item as
 * present. An untouched ship date becomes today, but one cleared to an empty string becomes
 * undefined and is left unset. Optional texts are trimmed, so blanks alone count as not given.
 */
const toPayload = (form: Form): SalesOrderPayload => ({
  customerId: form.customer!.value,
  shipWarehouseId: form.warehouse!.value,
  orderDate: form.orderDate ?? today(),
  requiredShipDate: (form.requiredShipDate ?? today()) || undefined,
  externalId: form.externalId.trim() || undefined,
  remark: form.remark.trim() || undefined,
  taxIncluded: true,
  lines: form.lines.map(({ item, orderedQty, unitPrice, fulfillmentMode }) => ({
    itemId: item!.value,
    orderedQty: orderedQty ?? 0,
    unitPrice: unitPrice ?? 0,
    fulfillmentMode,
  })),
});

/**
 * False when no item is chosen or when the choice carries no record.
 */
const isCombo = (item: Line['item']) => item?.record?.itemType === 'COMBO_SKU';
/**
 * Combination items may use any mode, others just STANDARD and VIRTUAL. Choosing another item
 * therefore resets the line's mode, to ASSEMBLED for a combination and STANDARD otherwise; without
 * that, a mode from the old item could stay behind that the new one doesn't offer.
 */
const modesFor = (item: Line['item']) =>
  fulfillmentModes.options.filter(({ value }) => isCombo(item) || value === 'STANDARD' || value === 'VIRTUAL');

export function SalesOrderDialog({ draft, onCreated, onClose }: { draft: RefObject<Form>; onCreated(id: string): void; onClose(): void }) {
  const save = useSave(
    supplyData,
    async (form: Form, call) => {
      // If this fails, the lines below don't run, so the draft keeps what the user entered.
      const { item } = await supplyChainApi.createSalesOrder(toPayload(form), call.requestKey);
      // Cleared as soon as the order exists; otherwise the next opening would start with the order
      // just created.
      draft.current = newSalesOrderForm();
      onCreated(item.id);
      // Returned for the success message, which needs the order number given by the server.
      return item;
    },
    { success: order => `销售订单 ${order.salesOrderNo} 已创建`, failure: '创建销售订单失败' },
  );
  // Closing asks no question because the input stays in the draft and is there again at the next
  // opening.
  return (
    <FormDialog
      title="新建销售订单"
      width={780}
      start={draft.current}
      problemsOf={problemsOf}
      submitText="保存草稿"
      askBeforeDiscard={false}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          <KeepValues values={form.values} into={draft} />
          <NoticeAlert severity="info">保存为草稿；确认订单不占库存，点击“分配库存”后才会锁定合格批次。</NoticeAlert>
          <DefinedFields form={form} fields={fields} columns={2} />
          <FieldGroup title="订单明细" hint="组合商品可选择整组库存、KIT 子件扣减或虚拟履约">
            <FormLines form={form} blank={newLine} columns="minmax(0, 1fr) 90px 100px 170px">
              {(line, change, number) => (
                <>
                  <RecordSelect
                    resource="items"
                    label={`商品 ${number}`}
                    required
                    creates
                    value={line.item}
                    onChange={item => change({ item, fulfillmentMode: isCombo(item) ? 'ASSEMBLED' : 'STANDARD' })}
                  />
                  <NumberField label="数量" value={line.orderedQty} onChange={orderedQty => change({ orderedQty })} />
                  <NumberField label="单价" value={line.unitPrice} onChange={unitPrice => change({ unitPrice })} />
                  <SearchSelect
                    label="履约方式"
                    clearable={false}
                    value={line.fulfillmentMode}
                    options={modesFor(line.item)}
                    onChange={mode => change({ fulfillmentMode: mode as FulfillmentMode })}
                  />
                </>
              )}
            </FormLines>
          </FieldGroup>
        </Blocks>
      )}
    </FormDialog>
  );
}
