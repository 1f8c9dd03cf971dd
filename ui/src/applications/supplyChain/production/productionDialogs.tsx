/*
 * Provides the two dialogs that book against a production order: one moves materials, the other
 * receives finished goods. Both hand useBooking the opened order, a way to read it again, the
 * quantities concerned and a send function, then draw themselves from the record it gives back and
 * pass the booking itself to the form as its submit handler. The material dialog leaves its lines,
 * checks and request body to materialForm, while the completion form is sent as it stands. Neither
 * changes the order locally; the server does the booking.
 */
import { greatest, isPositive, subtract } from '../../../../../common/decimal';
import { type ProductionOrder, supplyChainApi } from '../../../api/supplyChain';
import { Box, DefinedFields, type FieldDefinition, FormDialog, NumberField, SearchSelect, useBooking, useToday } from '../../../kit';
import { quantityText } from '../pieces/cellTexts';
import { linesOf } from '../pieces/FormLines';
import { LinesInSight } from '../pieces/LinesInSight';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData } from '../pieces/supplyData';
import { Blocks } from '../pieces/workbench';
import {
  type IssuedBatch,
  type MaterialForm,
  type MaterialKind,
  type MaterialLine,
  materialActions,
  materialLines,
  materialProblems,
  toMaterialBody,
  toMaterialForm,
} from './materialForm';

interface Props {
  order: ProductionOrder;
  onClose(): void;
}

/**
 * Unwraps the item from the response, so it yields the same type as the order it was given.
 */
const readOrder = async ({ id }: ProductionOrder) => (await supplyChainApi.getProductionOrder(id)).item;

/** Issues, returns or writes off materials. A return is given the batches that were issued. */
export function MaterialDialog({ order: opened, kind, batches, onClose }: Props & { kind: MaterialKind; batches?: IssuedBatch[] }) {
  // The kind decides the title, the default reason, the proposed quantities and the request, so
  // one dialog serves all three actions.
  const { title, success } = materialActions[kind];
  const book = useBooking(supplyData, {
    opened,
    read: readOrder,
    // The running totals that issue, return and scrap add to, one triple per material.
    figures: ({ materials }) => materials.map(({ issuedQty, returnedQty, scrappedQty }) => [issuedQty, returnedQty, scrappedQty]),
    // The key comes from useBooking and must be passed on with the body. The kind forms the action
    // name, for example return-materials.
    send: (form: MaterialForm, key) =>
      supplyChainApi.runProductionMaterialAction(opened.id, `${kind}-materials`, toMaterialBody(form, kind), key),
    success,
    failure: '生产用料处理失败',
  });
  // Read from the booking and not from the opened prop, so the title, warehouses and lines all
  // follow the record the booking holds.
  const order = book.record;
  // Keyed by warehouse id: five materials spread over two warehouses give two options.
  const warehouses = new Map(order.materials.map(material => [material.issueWarehouseId, material.issueWarehouseName]));
  // Built inside the component because the warehouse options and the line rebuild depend on this
  // order.
  const fields: FieldDefinition<MaterialForm>[] = [
    {
      key: 'warehouseId',
      label: '仓库',
      type: 'select',
      required: true,
      options: [...warehouses].map(([value, label]) => ({ value, label })),
      hint: warehouses.size > 1 ? '用料分布在多个仓库，请按仓库分别办理' : undefined,
      // Changing the warehouse replaces all lines with that warehouse's materials, which drops
      // quantities and batches already entered. One request thus covers a single warehouse.
      also: warehouseId => ({ lines: materialLines(order.materials, warehouseId, kind) }),
    },
    { key: 'businessDate', label: '业务日期', type: 'date', required: '请选择业务日期' },
    { key: 'reason', label: '事由', wide: true },
  ];
  // Each row reports just the part that changed, and linesOf merges it into the line with the same
  // key, which is the material id.
  return (
    <FormDialog
      title={title}
      subtitle={order.productionOrderNo}
      width={680}
      start={toMaterialForm(order, kind, useToday())}
      fields={fields}
      problemsOf={form => materialProblems(form, kind)}
      submitText="确认"
      onSubmit={book}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          <DefinedFields form={form} fields={fields} columns={2} />
          <LinesInSight height={60}>
            {form.values.lines.map(line => (
              <MaterialRow key={line.key} line={line} batches={batches} onChange={part => linesOf(form).change(line.key, part)} />
            ))}
          </LinesInSight>
        </Blocks>
      )}
    </FormDialog>
  );
}

function MaterialRow({
  line,
  batches,
  onChange,
}: {
  line: MaterialLine;
  /**
   * Its presence, even as an empty list, adds the batch column; without it the row has two
   * columns.
   */
  batches?: IssuedBatch[];
  onChange(part: Partial<MaterialLine>): void;
}) {
  const { itemId, itemNameSnapshot, requiredQty, issuedQty, returnedQty, scrappedQty } = line.material;
  // The object keys are the labels on screen, and their order here is the order shown below the
  // item name.
  const figures = Object.entries({ 应领: requiredQty, 已领: issuedQty, 已退: returnedQty, 损耗: scrappedQty });
  // The batch choice is narrowed to batches of this row's item, so a return can't be booked
  // against another material's batch.
  return (
    <Box
      role="group"
      aria-label={itemNameSnapshot}
      sx={{ display: 'grid', gridTemplateColumns: { sm: `minmax(0, 1fr) ${batches ? '190px' : ''} 120px` }, gap: 1.5, alignItems: 'end' }}
    >
      <TwoLines below={figures.map(([label, qty]) => `${label} ${quantityText(qty)}`).join(' · ')}>{itemNameSnapshot}</TwoLines>
      {batches && (
        <SearchSelect
          label="原领料批次"
          value={line.batchId}
          options={batches.filter(batch => batch.itemId === itemId).map(batch => ({ value: batch.batchId, label: batch.batchNo }))}
          onChange={batchId => onChange({ batchId })}
        />
      )}
      <NumberField label="数量" value={line.qty} onChange={qty => onChange({ qty })} />
    </Box>
  );
}

interface CompletionForm {
  /**
   * Null while the number field is empty; the dialog's check refuses that as well as zero.
   */
  completedQty: number | null;
  completionDate: string;
  batchNo: string;
  expiryDate: string;
  inspectionRequired: boolean;
  remark: string;
}

/**
 * Batch number and expiry date may stay empty; their placeholders tell the user what happens then.
 */
const completionFields: FieldDefinition<CompletionForm>[] = [
  { key: 'completedQty', label: '完工数量', type: 'number', required: true },
  { key: 'completionDate', label: '完工日期', type: 'date', required: '请选择完工日期' },
  { key: 'batchNo', label: '批次号', placeholder: '留空自动生成' },
  { key: 'expiryDate', label: '到期日期', type: 'date', placeholder: '留空按保质期计算' },
  { key: 'inspectionRequired', label: '需要质检', type: 'switch', hint: '检验合格后才能销售或领用', wide: true },
  { key: 'remark', label: '备注', wide: true },
];

export function CompletionDialog({ order: opened, onClose }: Props) {
  const complete = useBooking(supplyData, {
    opened,
    read: readOrder,
    // Completion raises this single total, so it is the one figure handed to the booking.
    figures: ({ completedQty }) => completedQty,
    send: (form: CompletionForm, key) => supplyChainApi.completeProductionOrder(opened.id, form, key),
    // The message depends on the submitted form: goods that need inspection are received but still
    // waiting for it.
    success: (_, form) => (form.inspectionRequired ? '已完工入库，等待检验' : '已完工入库'),
    failure: '完工入库失败',
  });
  const order = complete.record;
  // With 100 planned and 60 completed the form proposes 40. Once the plan is met or exceeded it
  // proposes 0, which the check turns down until the user enters a positive quantity.
  const toMake = greatest(0, subtract(order.plannedQty, order.completedQty));
  return (
    <FormDialog<CompletionForm>
      title="完工入库"
      subtitle={`${order.itemNameSnapshot} · 待完工 ${quantityText(toMake)} · 入${order.receiptWarehouseName}`}
      columns={2}
      start={{
        completedQty: Number(toMake),
        completionDate: useToday(),
        batchNo: '',
        expiryDate: '',
        inspectionRequired: false,
        remark: '',
      }}
      fields={completionFields}
      problemsOf={form => [!isPositive(form.completedQty) && ['completedQty', '完工数量必须大于 0']]}
      submitText="确认完工"
      onSubmit={complete}
      onClose={onClose}
    />
  );
}
