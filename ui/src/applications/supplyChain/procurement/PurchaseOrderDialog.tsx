/*
 * Collects a new purchase order in a form and saves it as a draft. The form keeps chosen records
 * as whole choices and its lines under local keys; on submit these are turned into plain ids and
 * key-free lines for the API. The id of the created order then goes to the caller through
 * `onCreated`. The checks in `problemsOf` have to pass before the save runs, since the save takes
 * the supplier, warehouse and items for granted.
 */
import { isPositive } from '../../../../../common/decimal';
import { supplyChainApi } from '../../../api/supplyChain';
import {
  BeijingDateTimePicker,
  DefinedFields,
  type FieldDefinition,
  FieldGroup,
  FormDialog,
  NumberField,
  type Problems,
  useSave,
} from '../../../kit';
import { today } from '../pieces/cellTexts';
import { FormLines, type Keyed, keyed } from '../pieces/FormLines';
import { lineProblem } from '../pieces/lineProblems';
import { PricedItemSelect } from '../pieces/PricedItemSelect';
import { type Chosen, RecordSelect } from '../pieces/RecordSelect';
import { supplyData } from '../pieces/supplyData';
import { TodayField } from '../pieces/TodayField';
import { Blocks } from '../pieces/workbench';

interface Line {
  item?: Chosen<'items'>;
  orderedQty: number | null;
  /**
   * Choosing an item proposes its `referenceCost` here. A missing or zero cost falls back to the
   * price already on the line, so a typed 12 stays the proposal when the item's cost is 0.
   */
  unitPrice: number | null;
  taxRate: number | null;
  requiredDate: string;
}

interface Form {
  supplier: Chosen<'suppliers'> | undefined;
  warehouse: Chosen<'warehouses'> | undefined;
  /**
   * Absent from a new form. While it is undefined, the save fills in `today()` at the moment of
   * sending, not the day the dialog was opened.
   */
  orderDate?: string;
  expectedDate: string;
  remark: string;
  lines: Keyed<Line>[];
}

/**
 * A function, not a shared constant, because the first line and each line added through
 * `FormLines` must be separate objects with their own key.
 */
const newPurchaseOrderLine = () => keyed<Line>({ orderedQty: 1, unitPrice: 0, taxRate: 0, requiredDate: '' });
const newForm = (): Form => ({
  supplier: undefined,
  warehouse: undefined,
  expectedDate: '',
  remark: '',
  lines: [newPurchaseOrderLine()],
});

const fields: FieldDefinition<Form>[] = [
  { key: 'supplier', label: '供应商', required: true, control: field => <RecordSelect {...field} resource="suppliers" creates /> },
  { key: 'warehouse', label: '收货仓库', required: true, control: field => <RecordSelect {...field} resource="warehouses" creates /> },
  { key: 'orderDate', label: '下单日期', control: field => <TodayField {...field} /> },
  { key: 'expectedDate', label: '预计到货日期', type: 'date' },
  { key: 'remark', label: '备注', wide: true },
];

/**
 * The two head fields share one message, attached to whichever is missing, with the supplier first
 * when both are. A line needs an item and a quantity above 0, while a unit price of 0 passes, as
 * on a fresh line.
 */
const problemsOf = ({ supplier, warehouse, lines }: Form): Problems<Form> => [
  !(supplier && warehouse) && [supplier ? 'warehouse' : 'supplier', '请选择供应商和收货仓库'],
  lineProblem(lines, line => !line.item || !isPositive(line.orderedQty), '请为每条明细选择商品并填写正确数量'),
];

export function PurchaseOrderDialog({ onCreated, onClose }: { onCreated(id: string): void; onClose(): void }) {
  const save = useSave(
    supplyData,
    async ({ supplier, warehouse, lines, ...head }: Form, call) => {
      // `orderDate` comes after the spread so that the fallback replaces an undefined value from
      // the head. The `!` assertions rest on `problemsOf` having reported any missing choice. Each
      // line loses its local `key`, and its `item` is reduced to `itemId`.
      const order = {
        ...head,
        orderDate: head.orderDate ?? today(),
        supplierId: supplier!.value,
        receiptWarehouseId: warehouse!.value,
        lines: lines.map(({ item, key: _local, ...line }) => ({ ...line, itemId: item!.value })),
      };
      // `onCreated` runs only after the request has succeeded, so a failed save reports no id to
      // the caller.
      const { item } = await supplyChainApi.createPurchaseOrder(order, call.requestKey);
      onCreated(item.id);
    },
    { success: '采购订单草稿创建成功', failure: '采购订单创建失败' },
  );
  return (
    <FormDialog
      title="新建采购订单"
      width="large"
      start={newForm()}
      problemsOf={problemsOf}
      submitText="保存草稿"
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          <DefinedFields form={form} fields={fields} columns={2} />
          <FieldGroup title="采购明细" hint="单价不含税">
            <FormLines form={form} blank={newPurchaseOrderLine} columns="minmax(0, 1fr) 90px 100px 96px 150px">
              {(line, change, number) => (
                <>
                  <PricedItemSelect
                    label={`商品 ${number}`}
                    required
                    creates
                    value={line.item}
                    price={line.unitPrice}
                    usualPriceOf={item => item?.record?.referenceCost || line.unitPrice}
                    onChange={(item, unitPrice) => change({ item, unitPrice })}
                  />
                  <NumberField label="数量" value={line.orderedQty} onChange={orderedQty => change({ orderedQty })} />
                  <NumberField label="单价" value={line.unitPrice} onChange={unitPrice => change({ unitPrice })} />
                  <NumberField label="税率（%）" value={line.taxRate} onChange={taxRate => change({ taxRate })} />
                  <BeijingDateTimePicker
                    mode="date"
                    label="需求日期"
                    alwaysShrinkLabel
                    value={line.requiredDate}
                    onChange={requiredDate => change({ requiredDate })}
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
