import type { ApprovalFlow, ApprovalFlowEdge, ApprovalFlowNode, ApprovalMemberSelector } from '../api/approval';
import { deepCopy } from './deepCopy';
import { freshId } from './freshId';
import { defaultMemberSelector } from './memberSelector';

/** A node as any version of the server has stored it. */
interface StoredNode {
  id: string;
  type?: string;
  title?: string;
  label?: string;
  approvalMode?: string;
  selector?: ApprovalMemberSelector;
  assignee?: { kind?: string; level?: unknown };
}

export interface StoredApprovalFlow {
  entryNodeId?: string;
  nodes?: StoredNode[];
  edges?: (Omit<ApprovalFlowEdge, 'id' | 'priority'> & { id?: string; priority?: unknown })[];
}

/** Reads a stored flow, older ones included, into the shape that is edited and run. */
export function normalizeApprovalFlow(stored: StoredApprovalFlow | undefined): ApprovalFlow {
  const nodes = (stored?.nodes ?? []).map(readNode);
  const taken = (stored?.edges ?? []).flatMap(edge => edge.id ?? []);
  const edges = (stored?.edges ?? []).map((edge): ApprovalFlowEdge => {
    const id = edge.id || freshId('edge', taken);
    taken.push(id);
    return { ...deepCopy(edge), id, priority: Number.isInteger(edge.priority) ? (edge.priority as number) : 0 };
  });
  return { entryNodeId: stored?.entryNodeId || nodes.find(node => node.type === 'start')?.id || 'start', nodes, edges };
}

export const findNode = (flow: ApprovalFlow, id: string) => flow.nodes.find(node => node.id === id);
export const edgesFrom = (flow: ApprovalFlow, id: string) => flow.edges.filter(edge => edge.from === id);
export const edgesInto = (flow: ApprovalFlow, id: string) => flow.edges.filter(edge => edge.to === id);

/** The outgoing edges in the order in which a request tries them; equal priorities keep their stored order. */
export const branchesOf = (flow: ApprovalFlow, id: string) => edgesFrom(flow, id).sort((one, other) => one.priority - other.priority);

/** The ids that can be reached from a node, itself first, depth first. */
export function reachableFrom(flow: ApprovalFlow, id: string): Set<string> {
  const seen = new Set<string>();
  const visit = (next: string) => {
    if (seen.has(next)) return;
    seen.add(next);
    for (const edge of branchesOf(flow, next)) visit(edge.to);
  };
  visit(id);
  return seen;
}

/** The order of the canvas: depth first from the entry, then the nodes that nothing leads to. */
export function orderFlowNodes(flow: ApprovalFlow): ApprovalFlowNode[] {
  const reached = reachableFrom(flow, flow.entryNodeId);
  return [...[...reached].flatMap(id => findNode(flow, id) ?? []), ...flow.nodes.filter(node => !reached.has(node.id))];
}

/** The first node that all branches of a condition reach. */
export function findMergeNode(flow: ApprovalFlow, conditionId: string): ApprovalFlowNode | undefined {
  const reaches = edgesFrom(flow, conditionId).map(branch => reachableFrom(flow, branch.to));
  if (reaches.length === 0) return undefined;
  const shared = flow.nodes.filter(node => reaches.every(reach => reach.has(node.id)));
  return shared.find(node => {
    const later = reachableFrom(flow, node.id);
    return shared.every(other => later.has(other.id));
  });
}

function readNode(node: StoredNode): ApprovalFlowNode {
  const { id, type } = node;
  if (type === 'start' || type === 'end') return { id, type };
  const title = node.title ?? node.label;
  if (type === 'condition') return { id, type, title: title ?? '条件分支' };
  const selector = readSelector(node);
  if (type === 'cc') return { id, type, title: title ?? '抄送人', selector };
  return { id, type: 'approver', title: title ?? '审批人', approvalMode: node.approvalMode === 'any' ? 'any' : 'all', selector };
}

function readSelector({ selector, assignee }: StoredNode): ApprovalMemberSelector {
  if (selector) return { ...defaultMemberSelector(selector.mode), ...deepCopy(selector) };
  if (assignee?.kind === 'department_manager') return { mode: 'direct_supervisor', level: Number(assignee.level) || 1 };
  return defaultMemberSelector();
}
