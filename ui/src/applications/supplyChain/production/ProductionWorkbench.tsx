/*
 * Shows the production page: summary figures, then a tab with either the orders list or the
 * exceptions list, and up to three dialogs on top. The lists hold no dialogs of their own; a row
 * click or command sets state here, and the matching dialog is drawn while that state has a value.
 * Opening goes by order id through one shared opener, whether the id comes from an order row, an
 * exception row or a newly created order. Resolving an exception works on the row already loaded
 * and saves through supplyData, the store that the other supply chain dialogs also hand to their
 * saves.
 */
import { useState } from 'react';
import { type ExceptionResolution, type ProductionException, type ProductionOrder, supplyChainApi } from '../../../api/supplyChain';
import { Button, type Column, type FieldDefinition, FormDialog, ModulePage, ToneChip, useSave } from '../../../kit';
import { fieldColumns, fieldText, moneyText, quantityText } from '../pieces/cellTexts';
import { TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData, useOpened } from '../pieces/supplyData';
import { Summary, WorkbenchList, WorkbenchTabs } from '../pieces/workbench';
import { ProductionOrderDetail } from './ProductionOrderDetail';
import { ProductionOrderDialog } from './ProductionOrderDialog';
import { exceptionTypes, productionChoices, productionStatuses } from './productionTexts';

/**
 * The keys double as the type of the tab state, so a new tab needs an entry here and a matching
 * block in the page body.
 */
const tabs = { orders: '生产工单', exceptions: '生产异常' };
const failureText = '生产工作台加载失败';

/**
 * Asks for nothing but a status, so order rows and exception rows can share it; productionStatuses
 * holds the codes of both.
 */
const statusCell = (row: { status: string }) => <ToneChip table={productionStatuses} code={row.status} />;

/**
 * Progress is finished over planned quantity: an order with 40 of 100 made reads as 40 / 100.
 */
const orderColumns: Column<ProductionOrder>[] = [
  { title: '工单', cell: row => <TwoLines below={row.bomName}>{row.productionOrderNo}</TwoLines> },
  { title: '产出商品', cell: row => <TwoLines below={row.itemCodeSnapshot}>{row.itemNameSnapshot}</TwoLines> },
  { title: '完工进度', cell: row => `${quantityText(row.completedQty)} / ${quantityText(row.plannedQty)}` },
  ...fieldColumns<ProductionOrder>({ plannedEndDate: '计划完工', materialCost: '用料成本' }),
  { title: '状态', cell: statusCell },
];
/**
 * The order number has the creation time below it, and the description has the resolution below
 * it, which is filled in through ResolutionDialog.
 */
const exceptionColumns: Column<ProductionException>[] = [
  { title: '工单', cell: row => <TwoLines below={fieldText(row, 'createdAt')}>{row.productionOrderNo}</TwoLines> },
  { title: '类型', cell: row => exceptionTypes.label(row.exceptionType) },
  { title: '说明', cell: row => <TwoLines below={row.resolution}>{row.description}</TwoLines> },
  { title: '状态', cell: statusCell },
];

/** Production orders from a BOM to the finished goods, and their exceptions. */
export function ProductionWorkbench() {
  const [tab, setTab] = useState<keyof typeof tabs>('orders');
  // Held here and not in the list, because switching tabs unmounts the orders list; the search
  // text is still there when the user comes back.
  const [keyword, setKeyword] = useState('');
  const [creating, setCreating] = useState(false);
  // The exception being handled, or undefined when the dialog is closed. The setter is called
  // resolve, but it just opens the dialog; the save happens in ResolutionDialog.
  const [resolving, resolve] = useState<ProductionException>();
  // Takes an order id, so exception rows must pass productionOrderId and not their own id.
  const order = useOpened(supplyChainApi.getProductionOrder, '生产工单加载失败');
  // The 处理 command is hidden unless the exception is OPEN, while clicking the row opens its order
  // in any status.
  return (
    <ModulePage
      title="生产管理"
      description="按 BOM 下达工单，领料、退料、完工入库都会记入库存"
      actions={
        <Button variant="contained" onClick={() => setCreating(true)}>
          新建生产工单
        </Button>
      }
    >
      <Summary
        load={supplyChainApi.getProductionSummary}
        failure={failureText}
        figures={[
          ['生产工单', summary => summary.orderCount],
          ['进行中', summary => summary.runningCount],
          ['已完工', summary => summary.completedCount],
          ['待处理异常', summary => summary.openExceptionCount],
          ['用料成本', summary => moneyText(summary.materialCost)],
        ]}
      />
      <WorkbenchTabs label="生产分区" tabs={tabs} value={tab} onChange={setTab} />
      {tab === 'orders' && (
        <WorkbenchList
          failureText={failureText}
          load={supplyChainApi.listProductionOrders}
          columns={orderColumns}
          statuses={productionChoices('DRAFT', 'RELEASED', 'IN_PROGRESS', 'PART_COMPLETED', 'COMPLETED', 'CLOSED', 'CANCELLED')}
          search={{ placeholder: '工单号或商品', keyword, onChange: setKeyword, apply: 'typing' }}
          onOpen={row => order.open(row.id)}
          commands={row => [{ label: '查看', onClick: () => order.open(row.id) }]}
          empty={{ title: '还没有生产工单', description: '先在「商品BOM」写好配方，再点右上角新建工单' }}
        />
      )}
      {tab === 'exceptions' && (
        <WorkbenchList
          failureText={failureText}
          load={supplyChainApi.listProductionExceptions}
          columns={exceptionColumns}
          statuses={productionChoices('OPEN', 'RESOLVED', 'IGNORED')}
          onOpen={row => order.open(row.productionOrderId)}
          commands={row => [{ label: '处理', hidden: row.status !== 'OPEN', onClick: () => resolve(row) }]}
          empty={{ title: '没有生产异常', description: '缺料、用料偏差和完工差异会自动记在这里' }}
        />
      )}
      {creating && <ProductionOrderDialog onCreated={order.open} onClose={() => setCreating(false)} />}
      {order.value && <ProductionOrderDetail order={order.value} onClose={order.close} />}
      {resolving && <ResolutionDialog exception={resolving} onClose={() => resolve(undefined)} />}
    </ModulePage>
  );
}

/**
 * The choices leave out OPEN, so submitting this form moves an exception out of the state that
 * offers the command. The string given as required is the message for an empty explanation.
 */
const resolutionFields: FieldDefinition<ExceptionResolution>[] = [
  { key: 'status', label: '处理结果', type: 'select', required: true, options: productionChoices('RESOLVED', 'IGNORED') },
  { key: 'resolution', label: '处理说明', type: 'long', required: '请填写处理说明' },
];

function ResolutionDialog({ exception, onClose }: { exception: ProductionException; onClose(): void }) {
  // The exception id comes from the prop and the form supplies just the outcome and its
  // explanation, so the form's shape is the request body.
  const save = useSave(supplyData, (form: ExceptionResolution) => supplyChainApi.resolveProductionException(exception.id, form), {
    success: '生产异常已处理',
    failure: '生产异常处理失败',
  });
  // Starts on RESOLVED with an empty explanation, which the user must fill in before the form can
  // be sent.
  return (
    <FormDialog<ExceptionResolution>
      title={`处理${exceptionTypes.label(exception.exceptionType)}`}
      subtitle={exception.description}
      width="small"
      start={{ status: 'RESOLVED', resolution: '' }}
      fields={resolutionFields}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
