/*
 * Provides two small dialogs on a purchase order: one adds a payment plan, the other registers a
 * payment, optionally against a plan. Both work out a proposed amount from the order's totals and
 * plans, and refuse amounts that are not above 0. The plan dialog reads the order prop directly,
 * while the payment dialog works from the record held by its booking hook.
 */
import { exceeds, greatest, isPositive, least, subtract } from '../../../../../common/decimal';
import { type PurchaseOrder, supplyChainApi } from '../../../api/supplyChain';
import { type FieldDefinition, FormDialog, useBooking, useSave, useToday } from '../../../kit';
import { moneyText } from '../pieces/cellTexts';
import { readPurchaseOrder, supplyData, withEmpty } from '../pieces/supplyData';

interface Props {
  order: PurchaseOrder;
  onClose(): void;
}

interface PlanForm {
  planName: string;
  dueDate: string;
  plannedAmount: number | null;
}

const planFields: FieldDefinition<PlanForm>[] = [
  { key: 'planName', label: '名称', placeholder: '例如：预付款、尾款' },
  { key: 'dueDate', label: '计划付款日期', type: 'date', required: '请选择计划付款日期' },
  { key: 'plannedAmount', label: '计划金额', type: 'number', maxDecimals: 2, required: true },
];

export function PaymentPlanDialog({ order, onClose }: Props) {
  const save = useSave(supplyData, (form: PlanForm, call) => supplyChainApi.addPurchasePaymentPlan(order.id, form, call.requestKey), {
    success: '付款计划已添加',
    failure: '操作失败',
  });
  // The part of the total that no plan covers yet, never below 0. A total of 1000 with plans of
  // 300 and 500 leaves 200; plans adding up to 1200 give 0, not -200. It is a proposal and not a
  // limit, as the check only asks for a positive amount.
  const unplanned = greatest(0, subtract(order.totalAmount, ...order.paymentPlans.map(plan => plan.plannedAmount)));
  return (
    <FormDialog<PlanForm>
      title="添加付款计划"
      subtitle={`还可计划 ${moneyText(unplanned)}`}
      width="small"
      followsStart
      start={{ planName: '', dueDate: useToday(), plannedAmount: Number(unplanned) }}
      fields={planFields}
      problemsOf={form => [!isPositive(form.plannedAmount) && ['plannedAmount', '计划金额必须大于 0']]}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}

interface PaymentForm {
  paymentPlanId: string;
  paymentDate: string;
  amount: number | null;
  paymentMethod: string;
  remark: string;
}

/**
 * The label doubles as the value, so the text itself is what gets sent as the payment method.
 */
const methods = ['银行转账', '支付宝', '微信', '现金', '承兑汇票', '其他'].map(label => ({ value: label, label }));

export function PaymentDialog({ order: opened, onClose }: Props) {
  const pay = useBooking(supplyData, {
    opened,
    read: readPurchaseOrder,
    figures: ({ paidAmount }) => paidAmount,
    send: (form: PaymentForm, key, { id }) => supplyChainApi.createPaymentRecord({ ...form, purchaseOrderId: id }, key),
    success: '付款已登记',
    failure: '操作失败',
  });
  // From here on the figures come from the hook's record and not from `opened`, so the limits,
  // plans and proposed amount agree with one another.
  const order = pay.record;
  // What can still be paid on a plan is capped by what the order owes. A plan of 500 with 200 paid
  // has 300 left, but if the order owes just 250, `due` is 250. Plans with nothing due are not
  // offered.
  const plans = order.paymentPlans
    .map(plan => ({ ...plan, due: least(order.unpaidAmount, subtract(plan.plannedAmount, plan.paidAmount)) }))
    .filter(plan => isPositive(plan.due));
  const fields: FieldDefinition<PaymentForm>[] = [
    {
      key: 'paymentPlanId',
      label: '付款计划',
      type: 'select',
      options: withEmpty(
        '不关联计划',
        plans.map(plan => ({ value: plan.id, label: `${plan.planName}（待付 ${moneyText(plan.due)}）` })),
      ),
      shown: () => plans.length > 0,
      // Picking a plan replaces the amount with what is due on it. The unlinked option matches no
      // plan, so it restores the full unpaid amount.
      also: id => ({ amount: Number(plans.find(plan => plan.id === id)?.due ?? order.unpaidAmount) }),
    },
    { key: 'amount', label: '付款金额', type: 'number', maxDecimals: 2, required: true },
    { key: 'paymentDate', label: '付款日期', type: 'date', required: '请选择付款日期' },
    { key: 'paymentMethod', label: '付款方式', type: 'select', options: methods },
    { key: 'remark', label: '备注' },
  ];
  return (
    <FormDialog<PaymentForm>
      title="登记付款"
      subtitle={`${order.supplierName} · 未付 ${moneyText(order.unpaidAmount)}`}
      width="small"
      start={{
        paymentPlanId: '',
        paymentDate: useToday(),
        amount: Number(order.unpaidAmount),
        paymentMethod: methods[0].value,
        remark: '',
      }}
      fields={fields}
      problemsOf={({ amount }) => [
        !isPositive(amount) && ['amount', '付款金额必须大于 0'],
        exceeds(amount, order.unpaidAmount) && ['amount', '付款金额不能超过未付金额'],
      ]}
      submitText="确认付款"
      onSubmit={pay}
      onClose={onClose}
    />
  );
}
