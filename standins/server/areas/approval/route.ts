/*
 * Walks an approval flow from its entry node to its end and collects the people-related nodes on
 * the way. Where the flow forks, `holds` tests the branch conditions against the form values, and
 * the first match decides the path.
 */
import type { ApprovalApproverNode, ApprovalBranchComparison, ApprovalCcNode, ApprovalFlow } from '../../../../common/api/approval';
import { branchesOf, findNode, formatApprovalFieldValue } from '../../../../common/approval';

/** The approver and carbon-copy nodes that a request with these values passes, in order. The flow must be valid. */
export function routeOf(flow: ApprovalFlow, formValues: Record<string, unknown>): (ApprovalApproverNode | ApprovalCcNode)[] {
  const route: (ApprovalApproverNode | ApprovalCcNode)[] = [];
  let node = findNode(flow, flow.entryNodeId);
  while (node && node.type !== 'end') {
    if (node.type === 'approver' || node.type === 'cc') route.push(node);
    const branches = branchesOf(flow, node.id);
    // The order of the branches matters: for an amount of 6000, "over 1000" placed before "over
    // 5000" wins. The default is used only if nothing matches, and a plain connection without
    // either falls to the first branch.
    const matching = branches.find(branch => !branch.default && branch.condition && holds(branch.condition, formValues));
    node = findNode(flow, (matching ?? branches.find(branch => branch.default) ?? branches[0]).to);
  }
  return route;
}

function holds({ fieldKey, operator = 'equals', value = '' }: ApprovalBranchComparison, formValues: Record<string, unknown>): boolean {
  // Missing values and empty strings both count as empty.
  const given = [formValues[fieldKey] ?? []].flat().filter(entry => entry !== '');
  const texts = given.map(entry => formatApprovalFieldValue({ type: 'text' }, entry));
  const wanted = String(value).trim();
  // Leave, overtime and the like compare by their duration.
  const number = Number((given[0] as { duration?: number } | undefined)?.duration ?? given[0]);
  // Numbers match however they are written, so 1000 equals "1000.0". An empty field gives NaN,
  // which fails all size comparisons but satisfies `not_equals`.
  const isEqual = texts.includes(wanted) || number === Number(wanted);
  const results: Record<string, boolean> = {
    equals: isEqual,
    not_equals: !isEqual,
    greater_than: number > Number(wanted),
    greater_or_equal: number >= Number(wanted),
    less_than: number < Number(wanted),
    less_or_equal: number <= Number(wanted),
    contains: texts.some(text => text.includes(wanted)),
    is_empty: given.length === 0,
    is_not_empty: given.length > 0,
  };
  // An unknown operator never matches.
  return results[operator] ?? false;
}
