/*
 * Shows the settings that fit the selected node: a hint when there is none, a fixed text for start
 * and end, a form for approver and cc nodes, and a list of branch cards for conditions. The pane
 * keeps no state of its own. Inputs show values from the flow, and an edit sends a complete
 * replacement node or edge through the callbacks, after which the new flow comes back as props. In
 * read-only mode the same forms appear with their inputs disabled.
 */
import type {
  ApprovalApproverNode,
  ApprovalCcNode,
  ApprovalConditionNode,
  ApprovalFlow,
  ApprovalFlowEdge,
  ApprovalFlowNode,
  ApprovalTemplateField,
} from '../../../../../common/api/approval';
import {
  approvalOperators,
  branchesOf,
  comparableFields,
  findNode,
  operatorTakesValue,
  withComparison,
} from '../../../../../common/approval';
import {
  AddIcon,
  Box,
  Button,
  choicesOf,
  cleanTokens,
  DeleteIcon,
  FormControlLabel,
  IconButton,
  NoticeAlert,
  Radio,
  RadioGroup,
} from '../../../kit';
import { SelectInput, TextInput } from '../fields';
import { column, line, outlined, row } from '../look';
import { Caption, Named, PaneHeading } from '../texts';
import { FieldChoice, MemberSelectorFields } from './MemberSelectorFields';
import { nodeName } from './nodeKinds';

/**
 * Generic over the node so that a sub-form gets the narrowed type while sharing the callbacks.
 * onNodeChange expects a whole node, not a patch, so callers spread the old node first and then
 * set the changed property.
 */
interface SettingsProps<Node> {
  node: Node;
  flow: ApprovalFlow;
  fields: ApprovalTemplateField[];
  readOnly: boolean;
  onNodeChange(node: ApprovalFlowNode): void;
  onEdgeChange(edge: ApprovalFlowEdge): void;
  onMakeDefault(branchId: string): void;
  onAddBranch(): void;
  onDeleteBranch(branchId: string): void;
}

const systemTexts = { start: '流程从当前申请人发起，不需要额外配置。', end: '所有有效分支最终都必须到达审批结束节点。' };

/**
 * Chooses the sub-form by node.type. `node` is split off from the other props because it must be
 * passed again after the type check has narrowed it.
 */
export function ApprovalNodeSettings({ node, ...props }: SettingsProps<ApprovalFlowNode | undefined>) {
  return (
    <Box component="aside" aria-label="节点设置" sx={{ ...column, gap: 2.5, p: 2.5, overflowY: 'auto', borderLeft: line }}>
      {!node && <PaneHeading title="节点设置">请选择画布中的流程节点。</PaneHeading>}
      {(node?.type === 'start' || node?.type === 'end') && (
        <>
          <PaneHeading title={nodeName(node)}>{systemTexts[node.type]}</PaneHeading>
          <NoticeAlert severity="info">系统节点不能删除或变更类型。</NoticeAlert>
        </>
      )}
      {node?.type === 'condition' && <ConditionSettings {...props} node={node} />}
      {(node?.type === 'approver' || node?.type === 'cc') && <MemberNodeSettings {...props} node={node} />}
    </Box>
  );
}

/**
 * One form serves both kinds because they share a title and a selector. The choice between all and
 * any approvers is the approver's alone.
 */
function MemberNodeSettings({ node, fields, readOnly, onNodeChange }: SettingsProps<ApprovalApproverNode | ApprovalCcNode>) {
  const isApprover = node.type === 'approver';
  return (
    <>
      <PaneHeading title={isApprover ? '审批人设置' : '抄送人设置'}>
        {isApprover ? '配置当前节点的办理人员与多人审批方式。' : '流程到达此节点时通知对应成员。'}
      </PaneHeading>
      <TextInput label="节点名称" disabled={readOnly} value={node.title} onChange={title => onNodeChange({ ...node, title })} />
      {isApprover && (
        <RadioGroup
          aria-label="多人审批方式"
          value={node.approvalMode}
          onChange={(_, mode) => onNodeChange({ ...node, approvalMode: mode === 'any' ? 'any' : 'all' })}
        >
          <Caption>多人审批方式</Caption>
          <FormControlLabel value="all" label="会签（所有人同意）" disabled={readOnly} control={<Radio size="small" />} />
          <FormControlLabel value="any" label="或签（任一人同意）" disabled={readOnly} control={<Radio size="small" />} />
        </RadioGroup>
      )}
      <MemberSelectorFields
        selector={node.selector}
        fields={fields}
        pickerTitle={isApprover ? '选择审批人' : '选择抄送人'}
        disabled={readOnly}
        onChange={selector => onNodeChange({ ...node, selector })}
      />
    </>
  );
}

function ConditionSettings(props: SettingsProps<ApprovalConditionNode>) {
  const { node, flow, fields, readOnly } = props;
  // The position in this list gives the number in a card's title, and the default branch is
  // counted too: if it stood second of three, the others would be titled 1 and 3.
  const branches = branchesOf(flow, node.id);
  return (
    <>
      <PaneHeading title="条件分支设置">按优先级从上到下匹配，未命中时进入默认分支。</PaneHeading>
      <TextInput label="节点名称" disabled={readOnly} value={node.title} onChange={title => props.onNodeChange({ ...node, title })} />
      {branches.map((branch, index) => (
        <BranchCard
          key={branch.id}
          {...props}
          branch={branch}
          title={branch.default ? '默认分支' : `条件 ${index + 1}`}
          removable={branches.length > 2}
        />
      ))}
      <Button
        variant="outlined"
        startIcon={<AddIcon />}
        disabled={readOnly || comparableFields(fields).length === 0}
        onClick={props.onAddBranch}
      >
        添加条件分支
      </Button>
    </>
  );
}

/**
 * Edits one outgoing edge of the condition. The default branch shows no comparison inputs and no
 * delete button; to remove it, another branch must be made the default first.
 */
function BranchCard({
  branch,
  title,
  removable,
  ...props
}: SettingsProps<ApprovalConditionNode> & { branch: ApprovalFlowEdge; title: string; removable: boolean }) {
  const disabled = props.readOnly;
  const target = findNode(props.flow, branch.to);
  const offered = comparableFields(props.fields);
  // `||` lets an empty key fall through to the first comparable field as well. The key of a
  // deleted control is not empty, so it is kept and FieldChoice can mark it as gone.
  const fieldKey = branch.condition?.fieldKey || offered[0]?.key || '';
  // This fallback and those for field and value are just displayed. They enter the flow when an
  // input changes and `compare` sends them along.
  const operator = branch.condition?.operator || 'equals';
  const value = branch.condition?.value ?? '';
  // Takes all three parts each time, so changing one input also writes the other two. Changing the
  // operator of a branch without a condition thus stores the shown field and an empty value with
  // it.
  const compare = (...comparison: [fieldKey: string, operator: string, value: string]) =>
    props.onEdgeChange(withComparison(branch, ...comparison));
  return (
    <Box
      role="group"
      aria-label={title}
      sx={{ ...outlined, ...column, p: 1.5, ...(branch.default && { backgroundColor: cleanTokens.color.brandSoft }) }}
    >
      <Box sx={row}>
        <Radio
          size="small"
          checked={branch.default === true}
          disabled={disabled}
          onChange={() => props.onMakeDefault(branch.id)}
          slotProps={{ input: { 'aria-label': '设为默认分支' } }}
        />
        <Named name={title} caption={`流向：${!target || target.type === 'start' ? '未配置' : nodeName(target)}`} />
        {removable && !branch.default && (
          <IconButton
            size="small"
            aria-label="删除分支"
            disabled={disabled}
            onClick={() => props.onDeleteBranch(branch.id)}
            sx={{ ml: 'auto' }}
          >
            <DeleteIcon fontSize="small" />
          </IconButton>
        )}
      </Box>
      {!branch.default && (
        <>
          <FieldChoice
            label="表单字段"
            fields={offered}
            disabled={disabled}
            value={fieldKey}
            onChange={key => compare(key, operator, value)}
          />
          <SelectInput
            label="判断条件"
            options={choicesOf(approvalOperators)}
            disabled={disabled}
            value={operator}
            onChange={next => compare(fieldKey, next, value)}
          />
          {operatorTakesValue(operator) && (
            <TextInput label="比较值" disabled={disabled} value={value} onChange={text => compare(fieldKey, operator, text)} />
          )}
        </>
      )}
    </Box>
  );
}
