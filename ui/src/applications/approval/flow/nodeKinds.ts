/*
 * Supplies the titles, icons, colors and short texts with which the flow editor describes nodes
 * and branches.
 */
import type { ApprovalFlow, ApprovalFlowEdge, ApprovalFlowNode, ApprovalTemplateField } from '../../../../../common/api/approval';
import { approvalOperators, describeMemberSelector, edgesFrom, operatorTakesValue } from '../../../../../common/approval';
import { MemberIcon, statusTones } from '../../../kit';
import { ApproverIcon, BranchIcon, CarbonCopyIcon, EndIcon } from '../icons';

export const nodeKinds = {
  start: { title: '发起节点', Icon: MemberIcon, ...statusTones.neutral },
  end: { title: '结束节点', Icon: EndIcon, ...statusTones.success },
  approver: { title: '审批人', Icon: ApproverIcon, ...statusTones.attention },
  cc: { title: '抄送人', Icon: CarbonCopyIcon, ...statusTones.info },
  condition: { title: '条件分支', Icon: BranchIcon, ...statusTones.accent },
};

/**
 * Nodes with a title of their own show it, even if it is empty; start and end use fixed names.
 */
export const nodeName = (node: ApprovalFlowNode) => ('title' in node ? node.title : { start: '申请人', end: '审批结束' }[node.type]);

export function nodeCaption(node: ApprovalFlowNode, flow: ApprovalFlow): string {
  if (node.type === 'approver') return `${node.approvalMode === 'all' ? '会签' : '或签'} · ${describeMemberSelector(node.selector)}`;
  if (node.type === 'cc') return describeMemberSelector(node.selector);
  return node.type === 'condition' ? `${edgesFrom(flow, node.id).length} 个分支` : nodeKinds[node.type].title;
}

/**
 * The default branch is named before its condition is looked at, so a leftover condition is not
 * shown. A deleted field reads the same as a missing condition. Otherwise the label, operator and
 * value are joined by spaces: an empty value becomes a placeholder, and an operator that takes no
 * value leaves just two parts.
 */
export function branchText({ default: isDefault, condition }: ApprovalFlowEdge, fields: ApprovalTemplateField[]): string {
  if (isDefault) return '默认分支';
  const field = fields.find(({ key }) => key === condition?.fieldKey);
  if (!field || !condition) return '未设置条件';
  const { operator = 'equals', value } = condition;
  // An operator without a known label is shown by its raw key.
  return [field.label, approvalOperators[operator] ?? operator, ...(operatorTakesValue(operator) ? [value || '（未填写）'] : [])].join(' ');
}
