/*
 * Exercises the flow reader, the edit functions and the check before publishing. Cases grow from
 * one minimal flow, start straight to end, through the edit functions themselves, and follow the
 * returned node ids because generated ids are random. Sharing that flow between tests works only
 * as long as edits leave their input untouched. Besides fixed examples, one test applies a long
 * pseudo-random series of edits and checks the structure after each.
 */
import { expect, test } from 'vitest';
import type { ApprovalFlow } from '../api/approval';
import {
  addConditionBranch,
  createApprovalField,
  edgesFrom,
  findNode,
  flowShapeProblem,
  insertFlowNode,
  normalizeApprovalFlow,
  normalizeApprovalTemplate,
  orderFlowNodes,
  removeConditionBranch,
  removeFlowNode,
  replaceFlowEdge,
  setDefaultBranch,
  templateProblem,
  withComparison,
} from '.';

const empty = normalizeApprovalFlow({
  nodes: [
    { id: 'start', type: 'start' },
    { id: 'end', type: 'end' },
  ],
  edges: [{ from: 'start', to: 'end' }],
});
/**
 * `start` and `end` carry no title once a flow has been read, so they show up by id.
 */
const titles = (flow: ApprovalFlow) => orderFlowNodes(flow).map(node => ('title' in node ? node.title : node.id));

/** Every path from a node to the end, as a list of node ids. */
function waysFrom(flow: ApprovalFlow, id = 'start'): string[][] {
  // The recursion stops only at `end`: a cycle would never return, and a dead end yields no path
  // at all.
  return id === 'end' ? [[id]] : edgesFrom(flow, id).flatMap(edge => waysFrom(flow, edge.to).map(way => [id, ...way]));
}

test('a new condition has two branches that meet again, listed depth first', () => {
  const { flow, nodeId } = insertFlowNode(empty, 'start', 'condition', 'amount');
  // `end` comes before the default approver because the walk follows the first branch to its end
  // before it turns to the second.
  expect(titles(flow)).toEqual(['start', '条件分支', '条件审批人', 'end', '默认审批人']);
  expect(edgesFrom(flow, nodeId)).toMatchObject([
    { priority: 0, condition: { fieldKey: 'amount' } },
    { priority: 1, default: true },
  ]);
  expect(() => insertFlowNode(flow, nodeId, 'cc')).toThrow('只能在单一路径节点后添加流程节点');
  // `toBe` checks identity: a refused edit must hand back the very same object, not an equal copy.
  expect(removeConditionBranch(flow, nodeId, edgesFrom(flow, nodeId)[0].id)).toBe(flow);
  expect(removeFlowNode(flow, nodeId)).toBe(flow);
});

test('a branch added after the first one lost its only node still leads to the step after the condition', () => {
  const last = insertFlowNode(empty, 'start', 'approver');
  const condition = insertFlowNode(last.flow, 'start', 'condition');
  // The first branch now runs straight from the condition to `last`, so the merge node is itself
  // the target of a branch. The added branch must still join there and not at `end`.
  const emptied = removeFlowNode(condition.flow, edgesFrom(condition.flow, condition.nodeId)[0].to);
  const added = addConditionBranch(emptied, condition.nodeId, 'amount');
  expect(findNode(added.flow, added.nodeId)).toMatchObject({ title: '条件审批人 2' });
  expect(edgesFrom(added.flow, added.nodeId)).toMatchObject([{ to: last.nodeId }]);
});

test('removing the default branch removes its nested nodes and makes the first remaining branch the default', () => {
  const { flow: two, nodeId } = insertFlowNode(empty, 'start', 'condition');
  const three = addConditionBranch(two, nodeId, 'amount');
  const branch = edgesFrom(three.flow, nodeId)[2];
  // Two edits are combined here: the third branch becomes the default, then a nested condition
  // with two approvers goes below its approver. Removing the branch must therefore drop four nodes
  // and leave those of `two`.
  const nested = insertFlowNode(setDefaultBranch(three.flow, nodeId, branch.id), three.nodeId, 'condition').flow;
  const after = removeConditionBranch(nested, nodeId, branch.id);
  expect(after.nodes).toEqual(two.nodes);
  expect(edgesFrom(after, nodeId).map(edge => edge.default)).toEqual([true, false]);
});

test('after any sequence of edits every node is on a path, and no step that all requests passed is skipped', () => {
  let seed = 7;
  const pick = <Item>(items: readonly Item[]) => {
    // The fixed seed makes the choices the same in every run. The product stays below 2^53, so the
    // arithmetic is exact.
    seed = (seed * 48271) % 2147483647;
    return items[seed % items.length];
  };
  // Keeps the nodes that lie on every path. `reduce` has no initial value and would throw on a
  // flow without any path, so the shape is checked first.
  const passedByAll = (flow: ApprovalFlow) => waysFrom(flow).reduce((shared, way) => shared.filter(id => way.includes(id)));
  for (let round = 0; round < 150; round++) {
    let flow = empty;
    for (let step = 0; step < 16; step++) {
      const before = flow;
      // `end` is left out because it has no outgoing edge, and inserting below it would throw.
      const { id, type } = pick(flow.nodes.filter(node => node.type !== 'end'));
      const removes = pick([true, false]);
      if (type !== 'condition')
        flow = removes ? removeFlowNode(flow, id) : insertFlowNode(flow, id, pick(['approver', 'cc', 'condition'] as const)).flow;
      else flow = removes ? removeConditionBranch(flow, id, pick(edgesFrom(flow, id)).id) : addConditionBranch(flow, id, 'amount').flow;
      expect(flowShapeProblem(flow)).toBeUndefined();
      const removedNode = removes && type !== 'condition' ? id : undefined;
      // The comparison goes one way: an edit may add steps that all requests pass, but apart from
      // the node picked for removal it may not lose one.
      expect(passedByAll(flow)).toEqual(expect.arrayContaining(passedByAll(before).filter(other => other !== removedNode)));
    }
  }
});

test('an older flow is read with the same meaning, and reading it again changes nothing', () => {
  const flow = normalizeApprovalFlow({
    nodes: [
      { id: 's', type: 'start', label: '发起' },
      { id: 'a', type: 'approval', label: '主管', approvalMode: 'ANY', assignee: { kind: 'department_manager', level: '2' } },
      { id: 'b', type: 'approver', approvalMode: 'any', assignee: { kind: 'department_manager', level: 'top' } },
      { id: 'c', type: 'cc' },
      { id: 'd', type: 'condition' },
    ],
    edges: [
      { from: 's', to: 'a', priority: '1' },
      { id: 'kept', from: 'a', to: 'b', priority: 1.5 },
    ],
  });
  // `ANY` isn't exactly `any`, so it reads as `all`. Level `'2'` becomes 2, while `'top'` gives
  // NaN and falls back to 1. Neither the string `'1'` nor 1.5 is an integer, so both priorities
  // become 0.
  expect(flow).toEqual({
    entryNodeId: 's',
    nodes: [
      { id: 's', type: 'start' },
      { id: 'a', type: 'approver', title: '主管', approvalMode: 'all', selector: { mode: 'direct_supervisor', level: 2 } },
      { id: 'b', type: 'approver', title: '审批人', approvalMode: 'any', selector: { mode: 'direct_supervisor', level: 1 } },
      { id: 'c', type: 'cc', title: '抄送人', selector: { mode: 'direct_supervisor', level: 1 } },
      { id: 'd', type: 'condition', title: '条件分支' },
    ],
    edges: [
      { id: expect.any(String), from: 's', to: 'a', priority: 0 },
      { id: 'kept', from: 'a', to: 'b', priority: 0 },
    ],
  });
  expect(normalizeApprovalFlow(flow)).toEqual(flow);
});

/**
 * The generated key is random; a fixed one lets the conditions below refer to this field.
 */
const amount = { ...createApprovalField('amount'), key: 'amount' };
function comparing(fieldKey: string, operator: string, value: string): ApprovalFlow {
  const { flow, nodeId } = insertFlowNode(empty, 'start', 'condition');
  return replaceFlowEdge(flow, withComparison(edgesFrom(flow, nodeId)[0], fieldKey, operator, value));
}
const sound = comparing('amount', 'greater_than', '5000');

// Undefined means that the flow may be published. Dropping the last edge of `sound` cuts the
// default approver off from `end`, because `insertFlowNode` adds that edge last.
test.each([
  [undefined, sound],
  [undefined, comparing('amount', 'is_empty', '')],
  ['审批流程至少需要一个审批人', empty],
  ['“条件分支”的条件 1 引用的表单控件不存在', comparing('gone', 'equals', '1')],
  ['“条件分支”的条件 1 缺少比较值', comparing('amount', 'equals', ' ')],
  ['“条件分支”的条件 1 的比较值必须是数字', comparing('amount', 'less_than', '五千')],
  ['所有有效分支最终都必须到达审批结束节点。', { ...sound, edges: sound.edges.slice(0, -1) }],
  ['节点“申请人”处于循环之中', { ...sound, edges: [...sound.edges, { id: 'back', from: 'end', to: 'start', priority: 0 }] }],
])('the check before publishing reports %s', (problem, flow) => {
  expect(templateProblem(normalizeApprovalTemplate({ name: '报销', form: { fields: [amount] }, flow }))).toBe(problem);
});
