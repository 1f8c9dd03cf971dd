/*
 * Defines the built-in approval templates as data, from small helpers for form fields, approver
 * steps and flows. A flow is a list of nodes joined by edges: `chain` builds a straight line, and
 * `byAmount` adds a shortcut to such a line. `builtin` joins a flow with its fields, and
 * `contentOf` turns the result into template content. Steps and fields are shared constants used
 * by several templates, so content handed out has to be a copy.
 */
import type {
  ApprovalBuiltinTemplate,
  ApprovalFlow,
  ApprovalFlowNode,
  ApprovalMemberSelector,
  ApprovalTemplateContent,
  ApprovalTemplateField,
} from '../../../../common/api/approval';
import { type ApprovalControlType, allLeaveTypes, createApprovalField } from '../../../../common/approval';

type Builtin = ApprovalBuiltinTemplate & { fields: ApprovalTemplateField[]; flow: ApprovalFlow };

/**
 * Starts from the default field of the control type and lays the given props over its default
 * props, so a caller names just what differs. Everything except an attachment is required. The key
 * is also what flow conditions refer to, and it gives the id: `amount` becomes `field_amount`.
 */
export function field(
  type: ApprovalControlType,
  key: string,
  label: string,
  props: ApprovalTemplateField['props'] = {},
): ApprovalTemplateField {
  const made = createApprovalField(type);
  return { ...made, id: `field_${key}`, key, label, required: type !== 'attachment', props: { ...made.props, ...props } };
}

/**
 * With mode `all`, everybody the selector finds has to approve, for instance each holder of a
 * role.
 */
const approver = (id: string, title: string, selector: ApprovalMemberSelector): ApprovalFlowNode => ({
  id,
  type: 'approver',
  title,
  approvalMode: 'all',
  selector,
});
const byRole = (id: string, roleKey: string, title: string) => approver(id, title, { mode: 'role', roleKey });
const supervisor = approver('supervisor', '直属上级审批', { mode: 'direct_supervisor', level: 1 });
const finance = byRole('finance', '财务经理', '财务审批');
const personnel = byRole('personnel', '人力资源经理', '人事审批');
/**
 * A `cc` step notifies and never waits, so it cannot hold up the request.
 */
const tellPersonnel: ApprovalFlowNode = { id: 'cc', type: 'cc', title: '抄送人事', selector: { mode: 'role', roleKey: '人力资源经理' } };

function chain(...steps: ApprovalFlowNode[]): ApprovalFlow {
  const nodes: ApprovalFlowNode[] = [{ id: 'start', type: 'start' }, ...steps, { id: 'end', type: 'end' }];
  // `slice(1)` shifts the index by one, so `nodes[index]` is the node before `node`.
  // `chain(supervisor)` gives `edge_1` from start to supervisor and `edge_2` from supervisor to
  // end.
  const edges = nodes.slice(1).map((node, index) => ({ id: `edge_${index + 1}`, from: nodes[index].id, to: node.id, priority: 0 }));
  return { entryNodeId: 'start', nodes, edges };
}

/** The supervisor, then the general manager for large sums, then finance. */
function byAmount(limit: number): ApprovalFlow {
  // This line runs through the general manager for everybody; the edges added below let small sums
  // skip that step.
  const flow = chain(
    supervisor,
    { id: 'size', type: 'condition', title: '按金额分支' },
    byRole('general', '总经理', '总经理审批'),
    finance,
  );
  // The form must have a field with the key `amount`, as both templates that use this flow do.
  const condition = { fieldKey: 'amount', operator: 'greater_than', value: String(limit) };
  // The single edge that leaves `size` in the chain leads to the general manager, so the condition
  // lands on that one.
  const edges = flow.edges.map(edge => (edge.from === 'size' ? { ...edge, condition } : edge));
  // The default edge has the later priority and goes straight to finance. With a limit of 5000, a
  // sum of 5000 takes it, while 5000.01 passes the general manager first.
  return { ...flow, edges: [...edges, { id: 'edge_small', from: 'size', to: finance.id, priority: 1, default: true }] };
}

const reason = (label: string) => field('textarea', 'reason', label);
const files = field('attachment', 'files', '附件');
const choice = (key: string, label: string, ...options: string[]) => field('single_select', key, label, { options });

/**
 * `fields` comes last so that the form can be listed in display order. Renaming one of the four
 * keys in the list below would silently switch off its default enabling.
 */
function builtin(
  key: string,
  groupKey: string,
  name: string,
  description: string,
  flow: ApprovalFlow,
  ...fields: ApprovalTemplateField[]
): Builtin {
  return { key, groupKey, name, description, flow, fields, enabledByDefault: ['leave', 'overtime', 'expense', 'general'].includes(key) };
}

/**
 * Keys must be unique, since a built-in is picked by its key when it is cloned. A test checks each
 * entry for publishing problems, so a new one has to be complete.
 */
export const builtins: Builtin[] = [
  builtin(
    'leave',
    'attendance',
    '请假',
    '选择假期类型并校验余额，通过后自动扣减',
    chain(supervisor, tellPersonnel),
    field('business_leave', 'leave', '请假', { allowedLeaveTypeIds: [allLeaveTypes] }),
    reason('请假事由'),
    files,
  ),
  builtin(
    'overtime',
    'attendance',
    '加班',
    '通过后按 1:1 计入调休余额',
    chain(supervisor),
    field('business_overtime', 'overtime', '加班', { unit: 'hour' }),
    reason('加班事由'),
  ),
  builtin(
    'trip',
    'attendance',
    '出差',
    '登记出差地点、时间与事由',
    chain(supervisor, tellPersonnel),
    field('business_trip', 'trip', '出差'),
    field('location', 'place', '目的地'),
    reason('出差事由'),
  ),
  builtin(
    'outing',
    'attendance',
    '外出',
    '工作时间内的短时外出',
    chain(supervisor),
    field('business_outing', 'outing', '外出', { unit: 'hour' }),
    reason('外出事由'),
  ),
  builtin(
    'expense',
    'finance',
    '报销',
    '提交费用与凭证，大额报销加经总经理',
    byAmount(5000),
    choice('kind', '费用类型', '差旅费', '招待费', '办公费', '其他'),
    field('amount', 'amount', '报销金额'),
    reason('报销事由'),
    files,
  ),
  builtin(
    'payment',
    'finance',
    '付款',
    '向供应商或合作方付款',
    byAmount(20000),
    field('text', 'payee', '收款单位'),
    field('amount', 'amount', '付款金额'),
    reason('付款事由'),
    files,
  ),
  builtin(
    'purchase',
    'administration',
    '采购',
    '申请采购物品或服务',
    chain(supervisor, byRole('purchase', '采购经理', '采购审批')),
    field('detail', 'items', '采购明细'),
    field('amount', 'amount', '预算金额'),
    reason('采购事由'),
  ),
  builtin(
    'seal',
    'administration',
    '用章',
    '申请使用公章、合同章或财务章',
    chain(supervisor, byRole('legal', '法务经理', '法务审批')),
    choice('seal', '印章类型', '公章', '合同章', '财务章'),
    reason('用章事由'),
    files,
  ),
  builtin(
    'regularization',
    'personnel',
    '转正',
    '试用期员工申请转正',
    chain(supervisor, personnel),
    field('date', 'day', '转正日期'),
    reason('试用期总结'),
  ),
  builtin(
    'resignation',
    'personnel',
    '离职',
    '提出离职并指定工作交接人',
    chain(supervisor, personnel),
    field('date', 'day', '最后工作日'),
    field('member', 'successor', '工作交接人'),
    reason('离职原因'),
  ),
  builtin(
    'general',
    'other',
    '通用审批',
    '适用于没有专门模板的事项',
    chain(supervisor),
    field('text', 'subject', '申请内容'),
    reason('详细说明'),
    files,
  ),
];

/**
 * The clone matters because `supervisor`, `files` and other constants sit in several templates at
 * once; without it, editing one team's template could change the built-ins. By default the
 * template is visible to everybody and its requests can be withdrawn.
 */
export const contentOf = ({
  name,
  groupKey,
  fields,
  flow,
}: Pick<Builtin, 'name' | 'groupKey' | 'fields' | 'flow'>): ApprovalTemplateContent =>
  structuredClone({
    name,
    icon: '',
    groupKey,
    printLayout: { mode: 'default' },
    form: { fields },
    rules: { visibility: { mode: 'all', departmentIds: [], archiveIds: [] }, allowWithdraw: true },
    flow,
  });
