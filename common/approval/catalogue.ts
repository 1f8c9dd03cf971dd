/*
 * Holds the fixed tables behind approval forms and flows: form controls, group labels, rule
 * switches and comparison operators, with their Chinese texts. The keys of the control table also
 * form the control type, so an added entry widens that type by itself. Types read from stored
 * forms go through a lookup that tolerates unknown ones, while two small predicates classify an
 * operator by its key alone.
 */
import type { ApprovalRuleSwitch } from '../api/approval';

interface ApprovalControl {
  label: string;
  /** The fill-in hint that a new control starts with. */
  placeholder: string;
  /** Its value is picked, not typed. */
  isChoice?: boolean;
}

/** Every control that the designer offers, in the palette's order. */
export const approvalControls = {
  text: { label: '单行文本', placeholder: '请输入' },
  textarea: { label: '多行文本', placeholder: '请输入详细内容' },
  number: { label: '数字', placeholder: '请输入数字' },
  amount: { label: '金额', placeholder: '请输入金额' },
  single_select: { label: '单选', placeholder: '请选择' },
  multi_select: { label: '多选', placeholder: '请选择' },
  date: { label: '日期', placeholder: '请选择日期', isChoice: true },
  date_range: { label: '日期区间', placeholder: '请选择起止日期', isChoice: true },
  member: { label: '成员', placeholder: '请选择成员', isChoice: true },
  department: { label: '部门', placeholder: '请选择部门', isChoice: true },
  location: { label: '位置', placeholder: '请选择位置', isChoice: true },
  attachment: { label: '附件', placeholder: '' },
  detail: { label: '明细', placeholder: '' },
  formula: { label: '计算公式', placeholder: '自动计算' },
  duration: { label: '时长', placeholder: '自动计算时长' },
  description: { label: '说明文字', placeholder: '请在此填写说明' },
  business_leave: { label: '请假', placeholder: '' },
  business_overtime: { label: '加班', placeholder: '' },
  business_trip: { label: '出差', placeholder: '' },
  business_outing: { label: '外出', placeholder: '' },
} satisfies Record<string, ApprovalControl>;
/**
 * `satisfies` checks the entries yet keeps their literal keys; annotating the table as a Record
 * would widen this union to `string`.
 */
export type ApprovalControlType = keyof typeof approvalControls;

/** The catalogue entry for a type; a stored form may contain types that have none. */
export const approvalControlOf = (type: string): ApprovalControl | undefined =>
  Object.hasOwn(approvalControls, type) ? approvalControls[type as ApprovalControlType] : undefined;

export const approvalGroupLabels = { attendance: '假勤', finance: '财务', administration: '行政', personnel: '人事', other: '其他' };

/**
 * This is a plain array, so a switch left out of it raises no compile error.
 */
export const approvalRuleSwitches: { key: ApprovalRuleSwitch; label: string; description: string }[] = [
  { key: 'allowWithdraw', label: '允许申请人撤回', description: '审批结束前，申请人可以撤回自己的申请' },
  { key: 'allowTransfer', label: '允许审批人转交', description: '审批人可以把待办转交给其他成员处理' },
  { key: 'allowAddSign', label: '允许审批人加签', description: '审批人可以临时增加一位审批人' },
  { key: 'skipRepeatedApprover', label: '重复审批人自动同意', description: '同一人在流程中多次出现时，只需审批一次' },
  { key: 'requireComment', label: '审批意见必填', description: '同意或驳回时必须填写审批意见' },
];

export const approvalOperators: Record<string, string> = {
  equals: '等于',
  not_equals: '不等于',
  greater_than: '大于',
  greater_or_equal: '大于等于',
  less_than: '小于',
  less_or_equal: '小于等于',
  contains: '包含',
  is_empty: '为空',
  is_not_empty: '不为空',
};
/**
 * Works by exclusion: an operator that isn't in the table counts as taking a value.
 */
export const operatorTakesValue = (operator: string) => operator !== 'is_empty' && operator !== 'is_not_empty';
/**
 * Matches the prefix, so `greater_or_equal` and `less_than` count and `equals` doesn't. A new
 * numeric operator must begin with `greater_` or `less_` to be recognised.
 */
export const operatorComparesNumbers = (operator: string) => /^(greater|less)_/.test(operator);

/** In `allowedLeaveTypeIds`: every leave type, including those added later. */
export const allLeaveTypes = '*';
