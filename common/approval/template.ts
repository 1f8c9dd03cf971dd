/*
 * Prepares approval templates for editing and decides whether they can be published. Normalization
 * fills the gaps of a stored template, and the checks rely on those fields being present. For
 * publishing, the findings on name, form, visibility, flow structure and single nodes are gathered
 * in one list, whose first message is reported. The flow structure can also be checked on its own.
 */
import type {
  ApprovalConditionNode,
  ApprovalFlow,
  ApprovalFlowEdge,
  ApprovalMemberSelector,
  ApprovalTemplateContent,
  ApprovalTemplateField,
} from '../api/approval';
import { approvalOperators, operatorComparesNumbers, operatorTakesValue } from './catalogue';
import { deepCopy } from './deepCopy';
import { comparableFields, isBusinessControl, isSelectControl, memberFields, oneBusinessControlOnly, optionsOf } from './fields';
import { branchesOf, edgesFrom, findNode, normalizeApprovalFlow, reachableFrom } from './flow';
import { highestLevel } from './memberSelector';

type Fields = ApprovalTemplateField[];
/** Messages in reporting order; a rule that passes yields a falsy value. */
type Findings = (string | false | undefined)[];

/** A deep copy in which everything that the designer and the check rely on is present. */
export function normalizeApprovalTemplate<Template extends Partial<ApprovalTemplateContent>>(
  stored: Template,
): Template & ApprovalTemplateContent {
  const copy = deepCopy(stored);
  // Defaults come before the stored values in each nested object, so stored settings win and only
  // missing keys are filled.
  return {
    ...copy,
    name: copy.name ?? '',
    icon: copy.icon ?? '',
    groupKey: copy.groupKey ?? 'other',
    printLayout: { mode: 'default', ...copy.printLayout },
    form: { fields: copy.form?.fields ?? [] },
    rules: { ...copy.rules, visibility: { mode: 'all', departmentIds: [], archiveIds: [], ...copy.rules?.visibility } },
    flow: normalizeApprovalFlow(copy.flow),
  };
}

/** The only problem that prevents saving a draft. */
export const templateNameProblem = ({ name }: { name: string }) => (name.trim() ? undefined : '模板名称不能为空');

/** The first problem that prevents publishing a template. */
export function templateProblem(template: ApprovalTemplateContent): string | undefined {
  const { form, rules, flow } = template;
  const { mode, departmentIds, archiveIds } = rules.visibility;
  // The whole list is built before the first message is picked, so every rule runs even when an
  // earlier one has failed. A rule must therefore cope with input that another rule rejects.
  const findings: Findings = [
    templateNameProblem(template),
    ...formFindings(form.fields),
    mode === 'selected' && departmentIds.length + archiveIds.length === 0 && '请至少指定一个可见的部门或员工',
    flowShapeProblem(flow),
    !flow.nodes.some(node => node.type === 'approver') && '审批流程至少需要一个审批人',
    ...flow.nodes.flatMap(node => {
      if (node.type === 'start' || node.type === 'end') return [];
      // Comes before the other node checks because their messages quote the title.
      if (!node.title.trim()) return ['请填写所有流程节点的名称'];
      return node.type === 'condition'
        ? branchFindings(flow, node, form.fields)
        : [selectorProblem(node.title, node.selector, form.fields)];
    }),
  ];
  return findings.find(Boolean) || undefined;
}

/** Checks a flow's structure: every node must be on a path from the start to the end. */
export function flowShapeProblem(flow: ApprovalFlow): string | undefined {
  const starts = flow.nodes.filter(node => node.type === 'start');
  const ends = flow.nodes.filter(node => node.type === 'end');
  // Must stay first: the steps below use the entry node and the single end node without checking
  // for them again.
  if (starts.length !== 1 || starts[0].id !== flow.entryNodeId || ends.length !== 1)
    return '审批流程必须有一个申请人节点和一个审批结束节点';
  // Nodes are looked up by id from here on, which is only unambiguous when no id occurs twice.
  if (new Set(flow.nodes.map(node => node.id)).size !== flow.nodes.length) return '审批流程中有重复的节点';
  if (flow.edges.some(edge => !findNode(flow, edge.from) || !findNode(flow, edge.to))) return '审批流程中有连线指向不存在的节点';

  // Computed once for the whole flow, while the searches inside the loop start from each node in
  // turn.
  const reached = reachableFrom(flow, flow.entryNodeId);
  for (const node of flow.nodes) {
    const name = 'title' in node ? node.title : { start: '申请人', end: '审批结束' }[node.type];
    const outgoing = edgesFrom(flow, node.id);
    // Checked from every node, not just from the start, so a dead end in one branch is found even
    // if another branch reaches the end.
    if (!reachableFrom(flow, node.id).has(ends[0].id)) return '所有有效分支最终都必须到达审批结束节点。';
    if (!reached.has(node.id)) return `节点“${name}”不在任何审批路径上`;
    // A successor from which the node can be reached again closes a loop. Such a node may still
    // have a way to the end, so the check above does not catch it.
    if (outgoing.some(edge => reachableFrom(flow, edge.to).has(node.id))) return `节点“${name}”处于循环之中`;
    if (node.type !== 'condition' && outgoing.length > 1) return `节点“${name}”只能有一个后续节点`;
    // Exactly one default is required, so that there is one way on when no condition holds. Three
    // branches with two defaults fail, as does a single branch.
    if (node.type === 'condition' && (outgoing.length < 2 || outgoing.filter(edge => edge.default).length !== 1))
      return `“${name}”至少需要两个分支，且只能有一个默认分支`;
  }
  return undefined;
}

function formFindings(fields: Fields): Findings {
  const keys = fields.map(field => field.key);
  return [
    comparableFields(fields).length === 0 && '请至少添加一个可填写的表单控件',
    new Set(keys).size !== keys.length && '表单控件的 Key 不能重复',
    fields.filter(field => isBusinessControl(field.type)).length > 1 && oneBusinessControlOnly,
    ...fields.flatMap(field => {
      const { label, type, props } = field;
      const leaveTypeIds = props?.allowedLeaveTypeIds;
      // Hours that are not set count as 8 and pass the range check below.
      const hours = props?.hoursPerDay || 8;
      return [
        !label.trim() && '控件名称不能为空',
        isSelectControl(type) && optionsOf(field).length === 0 && `请为“${label}”填写至少一个选项`,
        type === 'business_leave' && !(Array.isArray(leaveTypeIds) && leaveTypeIds.length > 0) && `请为“${label}”选择可选假期类型`,
        isBusinessControl(type) && !(hours >= 0.5 && hours <= 24) && `“${label}”的每天折算小时数应在 0.5 到 24 之间`,
        ...[field.visibleWhen, field.readOnlyWhen].map(
          rule => rule && (rule.fieldKey === field.key || !keys.includes(rule.fieldKey)) && `“${label}”的字段条件必须引用表单中的其他控件`,
        ),
      ];
    }),
  ];
}

function branchFindings(flow: ApprovalFlow, node: ApprovalConditionNode, fields: Fields): Findings {
  return branchesOf(flow, node.id).map((branch, index) => {
    // The default branch has no comparison to check but still counts in the numbering, so the
    // number in the message is its place among all branches.
    const problem = !branch.default && comparisonProblem(branch, fields);
    return problem && `“${node.title}”的条件 ${index + 1} ${problem}`;
  });
}

function comparisonProblem({ condition }: ApprovalFlowEdge, fields: Fields): string | undefined {
  if (!condition) return '还没有设置判断条件';
  const { fieldKey, operator = 'equals' } = condition;
  // Converted to text before the check for emptiness, so the number 0 becomes "0" and counts as a
  // value, while blanks do not.
  const value = String(condition.value ?? '').trim();
  if (!comparableFields(fields).some(field => field.key === fieldKey)) return '引用的表单控件不存在';
  // Tests own keys only, so an inherited name such as toString is not taken for an operator.
  if (!Object.hasOwn(approvalOperators, operator)) return '使用了不支持的判断条件';
  if (operatorTakesValue(operator) && !value) return '缺少比较值';
  // The emptiness check has to come first, because Number turns an empty string into 0, which
  // would pass as a number.
  return operatorComparesNumbers(operator) && !Number.isFinite(Number(value)) ? '的比较值必须是数字' : undefined;
}

function selectorProblem(title: string, selector: ApprovalMemberSelector, fields: Fields): string | false {
  switch (selector.mode) {
    case 'specified':
      return selector.archiveIds.length === 0 && `请为“${title}”至少选择一名成员`;
    case 'direct_supervisor':
    case 'department_leader':
      // The negated range also rejects a level that is missing or not a number.
      return !(selector.level >= 1 && selector.level <= highestLevel) && `“${title}”的层级应在 1 到 ${highestLevel} 之间`;
    case 'role':
      return !selector.roleKey.trim() && `请为“${title}”填写角色标识`;
    case 'form_member':
      return !memberFields(fields).some(field => field.key === selector.fieldKey) && `“${title}”引用的成员控件不存在`;
    case 'initiator_selected':
      // A minimum of 2 with a maximum of 1 fails, and so does a minimum of 0.
      return !(selector.min >= 1 && selector.max >= selector.min) && `“${title}”的最多人数不能少于最少人数`;
    // The type has no further mode, but a stored template can contain one; it is reported instead
    // of passing unnoticed.
    default:
      return `“${title}”的成员来源无法识别`;
  }
}
