/*
 * Shows one production order in an overlay and offers the steps its status allows, from release
 * through issuing, completion and inspection to closing or cancelling. Steps either save directly,
 * ask for a reason first, or store a `Dialog` value that `StepDialog` turns into the matching
 * dialog. Returning materials is the one step that loads data before its dialog opens. `OrderBody`
 * only displays the order and reports upwards which completion is to be inspected.
 */
import { useState } from 'react';
import { isPositive } from '../../../../../common/decimal';
import {
  type InspectionDecision,
  type ProductionCompletion,
  type ProductionMaterial,
  type ProductionMovement,
  type ProductionOrder,
  supplyChainApi,
} from '../../../api/supplyChain';
import { askText, type Column, DetailGrid, NoticeAlert, OverlayFrame, ToneChip, useSave } from '../../../kit';
import { fieldColumns, moneyText, quantityText } from '../pieces/cellTexts';
import { InspectionDialog } from '../pieces/InspectionDialog';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData } from '../pieces/supplyData';
import { Blocks, DetailTable, FigureCards, OrderButtons, orderDetailSize } from '../pieces/workbench';
import { type IssuedBatch, loadIssuedBatches, type MaterialKind } from './materialForm';
import { CompletionDialog, MaterialDialog } from './productionDialogs';
import { movementTypes, productionStatuses } from './productionTexts';

const materialColumns: Column<ProductionMaterial>[] = [
  { title: '物料', cell: row => <TwoLines below={row.itemCodeSnapshot}>{row.itemNameSnapshot}</TwoLines> },
  ...fieldColumns<ProductionMaterial>({
    issueWarehouseName: '领料仓库',
    requiredQty: '应领',
    issuedQty: '已领',
    returnedQty: '已退',
    scrappedQty: '损耗',
  }),
];
const completionColumns: Column<ProductionCompletion>[] = [
  ...fieldColumns<ProductionCompletion>({
    completionDate: '完工日期',
    batchNo: '批次号',
    completedQty: '数量',
    outputUnitCost: '单位成本',
  }),
  { title: '质量状态', cell: row => <ToneChip table={productionStatuses} code={row.qualityStatus} /> },
];
const movementColumns: Column<ProductionMovement>[] = [
  { title: '类型', cell: row => movementTypes.label(row.movementType) },
  ...fieldColumns<ProductionMovement>({ businessDate: '业务日期', inventoryDocumentNo: '库存单据' }),
];

/**
 * Picks the success message for an inspection decision; whatever is neither RELEASE nor SCRAP is
 * reported as quarantined.
 */
function inspected(decision: InspectionDecision['decision']): string {
  if (decision === 'RELEASE') return '生产检验已完成，合格库存已放行';
  return decision === 'SCRAP' ? '生产不合格品已报废出库' : '生产不合格品已隔离';
}

/**
 * `send` is the name of the API method, so one entry decides both the wording and the call. `as
 * const` keeps the names as literal types, without which indexing `supplyChainApi` with them would
 * not type-check.
 */
const endings = {
  close: { word: '关闭', success: '生产工单已关闭', send: 'closeProductionOrder' },
  cancel: { word: '取消', success: '生产工单已取消', send: 'cancelProductionOrder' },
} as const;
type Ending = (typeof endings)[keyof typeof endings];

/**
 * Each kind carries just what its dialog needs: a return brings the batches already issued, an
 * inspection brings the completion that was clicked.
 */
type Dialog =
  { kind: MaterialKind; batches?: IssuedBatch[] } | { kind: 'complete' } | { kind: 'inspect'; completion: ProductionCompletion };

export function ProductionOrderDetail({ order, onClose }: { order: ProductionOrder; onClose(): void }) {
  const [dialog, setDialog] = useState<Dialog>();
  const release = useSave(supplyData, supplyChainApi.releaseProductionOrder, { success: '生产工单已下达', failure: '工单操作失败' });
  // The dialog opens only after the batches have arrived. If loading fails, `setDialog` is not
  // reached and no return dialog appears.
  const startReturn = useSave([], async () => setDialog({ kind: 'return', batches: await loadIssuedBatches(order) }), {
    failure: '已领批次加载失败',
  });
  // The ending travels with the reason as the input of `run`, because the success message is
  // chosen from that same input. This lets one hook serve both closing and cancelling.
  const end = useSave(
    supplyData,
    ({ ending, reason }: { ending: Ending; reason: string }) => supplyChainApi[ending.send](order.id, reason),
    {
      success: (_, { ending }) => ending.success,
      failure: '工单操作失败',
    },
  );
  // Asks for an optional reason, and calls the API only from the callback that receives it.
  function askEnding(ending: Ending) {
    const message = `${ending.word}“${order.productionOrderNo}”后不能再领料或完工。`;
    return askText({ title: `${ending.word}生产工单`, message, label: `${ending.word}原因`, required: false }, reason =>
      end.run({ ending, reason }),
    );
  }

  const is = (...statuses: string[]) => statuses.includes(order.status);
  // Covers the two states in which completions can be booked. Materials can be issued here and in
  // RELEASED, where issuing is the main step because completion is not offered yet.
  const producing = is('IN_PROGRESS', 'PART_COMPLETED');
  // COMPLETED is included so that leftover material can still be returned or scrapped before
  // closing. Such an order offers closing, scrap and return, but no further issue or completion.
  const hasMaterials = producing || is('COMPLETED');
  // Loading the batches counts as busy too, so the footer and overlay show it while a return is
  // being prepared.
  const busy = release.busy || startReturn.busy;
  return (
    <OverlayFrame
      {...orderDetailSize}
      title={order.productionOrderNo}
      status={<ToneChip table={productionStatuses} code={order.status} />}
      closeLabel="关闭工单详情"
      busy={busy}
      onClose={onClose}
      footer={dismiss => (
        <OrderButtons
          busy={busy}
          onDismiss={dismiss}
          steps={[
            is('DRAFT', 'RELEASED') && { label: '取消工单', onClick: () => askEnding(endings.cancel) },
            hasMaterials && { label: '关闭工单', onClick: () => askEnding(endings.close) },
            hasMaterials && { label: '登记损耗', onClick: () => setDialog({ kind: 'scrap' }) },
            hasMaterials && { label: '退料', onClick: () => startReturn.run(undefined) },
            (producing || is('RELEASED')) && { label: '领料', main: !producing, onClick: () => setDialog({ kind: 'issue' }) },
            producing && { label: '完工入库', main: true, onClick: () => setDialog({ kind: 'complete' }) },
            is('DRAFT') && { label: '下达工单', main: true, onClick: () => release.run(order.id) },
          ]}
        />
      )}
    >
      <OrderBody order={order} onInspect={completion => setDialog({ kind: 'inspect', completion })} />
      {dialog && <StepDialog order={order} dialog={dialog} onClose={() => setDialog(undefined)} />}
    </OverlayFrame>
  );
}

/**
 * Chooses the dialog by `kind`. The order of the checks matters to the types: with completion and
 * inspection ruled out, the rest is a material step, whose `kind` and `batches` can be spread into
 * `MaterialDialog`.
 */
function StepDialog({ dialog, ...props }: { order: ProductionOrder; dialog: Dialog; onClose(): void }) {
  if (dialog.kind === 'complete') return <CompletionDialog {...props} />;
  if (dialog.kind !== 'inspect') return <MaterialDialog {...props} {...dialog} />;
  // Looks the completion up again by id, so the held quantity comes from the order given and not
  // from the row as it was when clicked. It serves both the current prop and the order fetched
  // anew by `readHeldQty`. If the id is not found, the clicked row is used.
  const inspectedIn = ({ completions }: ProductionOrder) => completions.find(({ id }) => id === dialog.completion.id) ?? dialog.completion;
  const { qualityInspectionId = '', heldQty } = inspectedIn(props.order);
  return (
    <InspectionDialog
      inspection={{ id: qualityInspectionId, subject: props.order.itemNameSnapshot, heldQty }}
      readHeldQty={async () => inspectedIn((await supplyChainApi.getProductionOrder(props.order.id)).item).heldQty}
      success={inspected}
      failure="生产检验处理失败"
      onClose={props.onClose}
    />
  );
}

/**
 * Leaves out what does not apply: the plan dates are filtered before joining, so a single date
 * appears without the separator, and the end reason has a row only when there is one. The notice
 * about materials is limited to drafts.
 */
function OrderBody({ order, onInspect }: { order: ProductionOrder; onInspect(completion: ProductionCompletion): void }) {
  return (
    <Blocks>
      <FigureCards
        figures={[
          { label: '产出商品', value: order.itemNameSnapshot },
          { label: '已完工 / 计划', value: `${quantityText(order.completedQty)} / ${quantityText(order.plannedQty)}` },
          { label: '用料成本', value: moneyText(order.materialCost) },
        ]}
      />
      <DetailGrid
        values={[
          ['BOM 版本', order.bomName],
          ['完工入库仓库', order.receiptWarehouseName],
          ['计划日期', [order.plannedStartDate, order.plannedEndDate].filter(Boolean).join(' 至 ')],
          ['备注', order.remark],
          ...(order.closeReason ? [['结束原因', order.closeReason] as [string, string]] : []),
        ]}
      />
      {order.status === 'DRAFT' && <NoticeAlert severity="info">下达工单后，会按 BOM 算出用料并固化在这里。</NoticeAlert>}
      <DetailTable title="用料" rows={order.materials} columns={materialColumns} />
      <DetailTable
        title="完工记录"
        rows={order.completions}
        columns={completionColumns}
        commands={row => [
          {
            label: row.qualityStatus === 'PENDING_INSPECTION' ? '检验' : '处理隔离品',
            hidden: !row.qualityInspectionId || !isPositive(row.heldQty),
            // Reachable only while the completion has an inspection id and a held quantity above
            // 0, so the command goes away once nothing is held. Until then it reads 检验 for a
            // pending inspection and 处理隔离品 for other states.
            onClick: () => onInspect(row),
          },
        ]}
      />
      <DetailTable title="库存流水" rows={order.movements} columns={movementColumns} />
    </Blocks>
  );
}
