// Every edit of a flow. Each leaves the given flow untouched; one that changes nothing returns that same flow.
import type { ApprovalFlow, ApprovalFlowEdge, ApprovalFlowNode } from '../api/approval';
import { edgesFrom, edgesInto, findMergeNode, findNode, normalizeApprovalFlow, reachableFrom } from './flow';
import { freshId } from './freshId';
import { defaultMemberSelector } from './memberSelector';

export type InsertableNodeKind = 'approver' | 'cc' | 'condition';
/**
 * The id is left out because `extended` assigns it.
 */
type NewEdge = Omit<ApprovalFlowEdge, 'id'>;

/** Inserts below a node that has a single outgoing edge. A condition gets two branches that merge at the following node. */
export function insertFlowNode(
  given: ApprovalFlow,
  belowId: string,
  kind: InsertableNodeKind,
  fieldKey = 'reason',
): { flow: ApprovalFlow; nodeId: string } {
  // The edges are compared by identity below, so `replaced` has to come from this copy and not
  // from `given`.
  const flow = normalizeApprovalFlow(given);
  const [replaced, ...others] = edgesFrom(flow, belowId);
  // Besides a condition with its several branches, this refuses `end` and an unknown id, which
  // have no outgoing edge.
  if (!replaced || others.length > 0) throw new Error('只能在单一路径节点后添加流程节点');
  const rest = { ...flow, edges: flow.edges.filter(edge => edge !== replaced) };
  const newNode = nodeMaker(flow);
  const node = newNode(kind, { approver: '审批人', cc: '抄送人', condition: '条件分支' }[kind]);
  const into = { from: belowId, to: node.id, priority: replaced.priority };
  if (kind !== 'condition') return { flow: extended(rest, [node], [into, plainEdge(node.id, replaced.to)]), nodeId: node.id };

  // Between start and end, for example, this adds three nodes and five edges: start to the
  // condition, the condition to each approver, and each approver to end. The default branch has no
  // comparison.
  const matching = newNode('approver', '条件审批人');
  const otherwise = newNode('approver', '默认审批人');
  const edges = [
    into,
    { from: node.id, to: matching.id, priority: 0, condition: newComparison(fieldKey) },
    { from: node.id, to: otherwise.id, priority: 1, default: true },
    plainEdge(matching.id, replaced.to),
    plainEdge(otherwise.id, replaced.to),
  ];
  return { flow: extended(rest, [node, matching, otherwise], edges), nodeId: node.id };
}

export function addConditionBranch(flow: ApprovalFlow, conditionId: string, fieldKey: string): { flow: ApprovalFlow; nodeId: string } {
  // The new branch joins where the existing ones meet, so a request that takes it still passes
  // every step after the condition.
  const merge = findMergeNode(flow, conditionId);
  if (!merge) throw new Error('当前条件分支缺少汇合节点');
  const count = edgesFrom(flow, conditionId).length;
  const approver = nodeMaker(flow)('approver', `条件审批人 ${count}`);
  // With branches at 0 and 1, the new one gets priority 2, and its approver's title ends in 2 as
  // well.
  const branch = { from: conditionId, to: approver.id, priority: count, condition: newComparison(fieldKey) };
  return { flow: extended(flow, [approver], [branch, plainEdge(approver.id, merge.id)]), nodeId: approver.id };
}

/** Removes a branch and the nodes reachable only through it. The last two branches can't be removed, nor can one without its own nodes. */
export function removeConditionBranch(flow: ApprovalFlow, conditionId: string, branchId: string): ApprovalFlow {
  const branches = edgesFrom(flow, conditionId);
  const branch = branches.find(edge => edge.id === branchId);
  const first = branch && findNode(flow, branch.to);
  // A branch whose nodes were all removed points straight at the step where the branches meet.
  // That step is either a system node or has several incoming edges, so removing it would break
  // the other branches.
  if (branches.length <= 2 || !branch || !first || isSystemNode(first) || edgesInto(flow, first.id).length !== 1) return flow;

  const without = { ...flow, edges: flow.edges.filter(edge => edge !== branch) };
  // Reach is also taken from the condition itself, so that the steps after it stay even when the
  // entry doesn't lead to it.
  const stillReached = new Set([...reachableFrom(without, flow.entryNodeId), ...reachableFrom(without, conditionId)]);
  const behindBranch = reachableFrom(flow, first.id);
  // Only nodes behind the branch may go. Nodes that were already unconnected stay, as do start and
  // end.
  const nodes = flow.nodes.filter(node => isSystemNode(node) || !behindBranch.has(node.id) || stillReached.has(node.id));
  const removed = new Set(flow.nodes.filter(node => !nodes.includes(node)).map(node => node.id));
  const next = { ...flow, nodes, edges: without.edges.filter(edge => !removed.has(edge.from) && !removed.has(edge.to)) };
  // More than two branches existed, so at least two remain and index 0 is present.
  return branch.default ? setDefaultBranch(next, conditionId, edgesFrom(next, conditionId)[0].id) : next;
}

/** Removes an approver or carbon-copy node that has a single outgoing edge, and connects its predecessor to its successor. */
export function removeFlowNode(flow: ApprovalFlow, nodeId: string): ApprovalFlow {
  const node = findNode(flow, nodeId);
  const [incoming, outgoing] = [edgesInto(flow, nodeId), edgesFrom(flow, nodeId)];
  if (!node || isSystemNode(node) || node.type === 'condition' || incoming.length !== 1 || outgoing.length !== 1) return flow;
  const rest = {
    ...flow,
    nodes: flow.nodes.filter(other => other !== node),
    edges: flow.edges.filter(edge => edge !== incoming[0] && edge !== outgoing[0]),
  };
  // The incoming edge's condition, default flag and priority carry over, so a branch keeps its
  // rule when its first node goes. Its id doesn't: `extended` assigns a new one, so an edge id
  // held from before the edit no longer matches.
  return extended(rest, [], [{ ...incoming[0], to: outgoing[0].to }]);
}

/**
 * Sets the flag on all edges of the condition in one pass, so two can't be the default. An id that
 * isn't among them leaves the condition without one.
 */
export function setDefaultBranch(flow: ApprovalFlow, conditionId: string, branchId: string): ApprovalFlow {
  return { ...flow, edges: flow.edges.map(edge => (edge.from === conditionId ? { ...edge, default: edge.id === branchId } : edge)) };
}

export const replaceFlowNode = (flow: ApprovalFlow, node: ApprovalFlowNode): ApprovalFlow => ({
  ...flow,
  nodes: flow.nodes.map(old => (old.id === node.id ? node : old)),
});

/**
 * The edge keeps its place in the list, which decides the order between equal priorities.
 */
export const replaceFlowEdge = (flow: ApprovalFlow, edge: ApprovalFlowEdge): ApprovalFlow => ({
  ...flow,
  edges: flow.edges.map(old => (old.id === edge.id ? edge : old)),
});

export const withComparison = (edge: ApprovalFlowEdge, fieldKey: string, operator: string, value: string): ApprovalFlowEdge => ({
  ...edge,
  condition: { fieldKey, operator, value },
});

const isSystemNode = (node: ApprovalFlowNode) => node.type === 'start' || node.type === 'end';
const plainEdge = (from: string, to: string): NewEdge => ({ from, to, priority: 0 });
const newComparison = (fieldKey: string) => ({ fieldKey, operator: 'equals', value: '' });

/**
 * Use one maker for all nodes of an edit: it remembers the ids it has handed out, which the flow
 * doesn't contain yet.
 */
function nodeMaker(flow: ApprovalFlow) {
  const taken = flow.nodes.map(node => node.id);
  return (type: InsertableNodeKind, title: string): ApprovalFlowNode => {
    const id = freshId(type, taken);
    taken.push(id);
    if (type === 'condition') return { id, type, title };
    const selector = defaultMemberSelector();
    return type === 'cc' ? { id, type, title, selector } : { id, type, title, approvalMode: 'all', selector };
  };
}

function extended(flow: ApprovalFlow, nodes: ApprovalFlowNode[], added: NewEdge[]): ApprovalFlow {
  const edges = [...flow.edges];
  for (const edge of added) {
    // Collected anew for each edge, so that edges added in the same call can't share an id.
    const taken = edges.map(({ id }) => id);
    edges.push({ ...edge, id: freshId('edge', taken) });
  }
  return { ...flow, nodes: [...flow.nodes, ...nodes], edges };
}
