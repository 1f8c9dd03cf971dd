/*
 * Hosts the full-screen flow editor: the canvas on the left and the settings of the selected node
 * on the right, both drawn from one draft. useFlowEditing owns that draft and the selected node
 * id, and its callbacks swap in a new flow made by the shared helper functions. The given flow is
 * read when the dialog mounts, and the draft goes back to the caller only through the apply
 * button.
 */
import { useState } from 'react';
import type { ApprovalFlow, ApprovalTemplateField } from '../../../../../common/api/approval';
import {
  addConditionBranch,
  comparableFields,
  findNode,
  type InsertableNodeKind,
  insertFlowNode,
  normalizeApprovalFlow,
  removeConditionBranch,
  removeFlowNode,
  replaceFlowEdge,
  replaceFlowNode,
  setDefaultBranch,
} from '../../../../../common/approval';
import { BackIcon, Box, Button, Dialog, oneLine, sentenceOf, ToneChip, Typography, toast, useChanges, useUnsavedEdits } from '../../../kit';
import { line, row } from '../look';
import { Caption } from '../texts';
import { ApprovalFlowCanvas } from './ApprovalFlowCanvas';
import { ApprovalNodeSettings } from './ApprovalNodeSettings';

interface FlowDialogProps {
  templateName: string;
  flow: ApprovalFlow;
  fields: ApprovalTemplateField[];
  readOnly?: boolean;
  onApply(flow: ApprovalFlow): void;
  onClose(): void;
}

/** Edits a copy of a flow; `onApply` receives it only when the user applies it. */
export function ApprovalFlowDialog({ templateName, flow: given, fields, readOnly = false, onApply, onClose }: FlowDialogProps) {
  // The canvas uses select, insert and remove; the remaining handlers are gathered in `settings`
  // and spread into the settings pane, so a handler added to the hook's result reaches that pane
  // by itself.
  const { flow, selectedId, select, insert, remove, ...settings } = useFlowEditing(given, comparableFields(fields)[0]?.key);
  const leave = useUnsavedEdits(useChanges(flow).changed);
  const close = () => leave(onClose);
  // Calls onClose directly instead of going through `leave`, because the edits have just been
  // handed over and there is nothing left to ask about.
  function apply() {
    onApply(flow);
    onClose();
  }
  return (
    <Dialog open fullScreen onClose={close} slotProps={{ paper: { 'aria-label': '审批流程设置', sx: { borderRadius: 0 } } }}>
      <Box component="header" sx={{ ...row, gap: 1.5, minHeight: 72, px: 2, borderBottom: line }}>
        <Button color="inherit" startIcon={<BackIcon />} onClick={close}>
          返回
        </Button>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Box sx={row}>
            <Typography variant="h2" sx={oneLine}>
              {templateName}
            </Typography>
            <ToneChip label="审批流程设置" />
          </Box>
          <Caption>配置审批人、抄送人和条件分支，发布前由服务端校验完整性</Caption>
        </Box>
        <Button color="inherit" onClick={close}>
          取消
        </Button>
        {!readOnly && (
          <Button variant="contained" onClick={apply}>
            应用流程
          </Button>
        )}
      </Box>
      <Box
        sx={{
          display: { lg: 'grid' },
          gridTemplateColumns: 'minmax(620px, 1fr) 400px',
          gridTemplateRows: 'minmax(0, 1fr)',
          flex: 1,
          minHeight: 0,
          overflow: 'auto',
        }}
      >
        <ApprovalFlowCanvas
          flow={flow}
          fields={fields}
          selectedId={selectedId}
          readOnly={readOnly}
          onSelect={select}
          onInsert={insert}
          onDelete={remove}
        />
        <ApprovalNodeSettings
          key={selectedId}
          node={findNode(flow, selectedId)}
          flow={flow}
          fields={fields}
          readOnly={readOnly}
          {...settings}
        />
      </Box>
    </Dialog>
  );
}

/** `fieldKey`: the control that a new branch compares by default. */
function useFlowEditing(given: ApprovalFlow, fieldKey: string | undefined) {
  // The initializer runs once per mount, so a later change of `given` does not replace the draft.
  const [flow, setFlow] = useState(() => normalizeApprovalFlow(given));
  const [selectedId, select] = useState(flow.entryNodeId);

  // For edits whose helper may throw. The state setters run after the helper returns, so a failure
  // leaves draft and selection as they were and shows a toast.
  function attempt(edit: () => void, failure: string) {
    try {
      edit();
    } catch (error) {
      toast.error(sentenceOf(error, failure));
    }
  }
  // A removal that cannot be done is recognized by identity: getting the same flow object back
  // means nothing was removed. A helper that returned an equal copy instead would silence the
  // warning.
  function takeRemoval(next: ApprovalFlow, whyNot: string) {
    if (next === flow) toast.warning(whyNot);
    setFlow(next);
  }

  return {
    flow,
    selectedId,
    select,
    insert: (belowId: string, kind: InsertableNodeKind) =>
      attempt(() => {
        // The helper returns the new node's id along with the flow, which lets the node be
        // selected at once and its settings open.
        const inserted = insertFlowNode(flow, belowId, kind, fieldKey);
        setFlow(inserted.flow);
        select(inserted.nodeId);
      }, '无法在当前位置添加节点'),
    remove(nodeId: string) {
      takeRemoval(removeFlowNode(flow, nodeId), '多个分支在此节点汇合，不能删除');
      // The removed node may be the selected one, so the selection returns to the entry node. This
      // also happens after a refused removal.
      select(flow.entryNodeId);
    },
    onNodeChange: (node: ApprovalFlow['nodes'][number]) => setFlow(replaceFlowNode(flow, node)),
    onEdgeChange: (edge: ApprovalFlow['edges'][number]) => setFlow(replaceFlowEdge(flow, edge)),
    // The branch handlers take `selectedId` as the condition node, which holds because the pane
    // shows branches just for the selected node.
    onMakeDefault: (branchId: string) => setFlow(setDefaultBranch(flow, selectedId, branchId)),
    // Does nothing when no comparable field exists, since a new branch needs a field to compare.
    onAddBranch: () => attempt(() => fieldKey && setFlow(addConditionBranch(flow, selectedId, fieldKey).flow), '添加条件分支失败'),
    onDeleteBranch: (branchId: string) =>
      takeRemoval(removeConditionBranch(flow, selectedId, branchId), '该分支直接通向汇合节点，不能删除'),
  };
}
