/*
 * Draws an approval flow as one vertical column of cards and reports user actions upward, without
 * keeping a copy of the flow. The order comes from orderFlowNodes; drawNode then surrounds a
 * NodeCard with an optional branch chip above and a connector below. The connector's plus button
 * opens a menu of node kinds, and that menu is the only local state. Selecting, inserting and
 * deleting go out through the callbacks, so a change shows up once the parent passes a new flow.
 */
import { useState } from 'react';
import type { ApprovalFlow, ApprovalFlowNode, ApprovalTemplateField } from '../../../../../common/api/approval';
import { comparableFields, edgesFrom, edgesInto, findNode, type InsertableNodeKind, orderFlowNodes } from '../../../../../common/approval';
import {
  AddIcon,
  activateOnEnterOrSpace,
  Box,
  brandColor,
  Chip,
  cleanTokens,
  DeleteIcon,
  fontSizes,
  IconButton,
  ListItemText,
  Menu,
  MenuItem,
  oneLine,
  Tooltip,
  uiColors,
} from '../../../kit';
import { BranchIcon } from '../icons';
import { iconTile, outlined, row } from '../look';
import { branchText, nodeCaption, nodeKinds, nodeName } from './nodeKinds';

interface CanvasProps {
  flow: ApprovalFlow;
  fields: ApprovalTemplateField[];
  selectedId: string;
  readOnly: boolean;
  onSelect(nodeId: string): void;
  onInsert(belowId: string, kind: InsertableNodeKind): void;
  onDelete(nodeId: string): void;
}

const { borderStrong } = cleanTokens.color;
const dotted = {
  overflow: 'auto',
  py: 4,
  backgroundColor: uiColors.canvas,
  backgroundImage: `radial-gradient(${borderStrong} 1px, transparent 1px)`,
  backgroundSize: '18px 18px',
};
const connector = {
  display: 'grid',
  placeItems: 'center',
  width: 32,
  height: 62,
  background: `linear-gradient(${borderStrong}, ${borderStrong}) center / 2px 100% no-repeat`,
};
const plus = {
  ...outlined,
  width: 26,
  height: 26,
  borderRadius: '50%',
  color: brandColor.main,
  '&:hover': { backgroundColor: cleanTokens.color.brandSoft },
};

/** The nodes as one column; a node that begins a branch carries the branch's condition above it. */
export function ApprovalFlowCanvas(props: CanvasProps) {
  const { flow, fields, readOnly } = props;
  // Undefined means closed. The plus buttons share this one menu, so the state has to remember
  // which node was clicked as well as where to anchor.
  const [menu, setMenu] = useState<{ anchor: HTMLElement; belowId: string }>();
  // A condition needs a form field to compare. Without one, the menu entry stays listed but
  // disabled, and its note asks for a form control first.
  const hasValues = comparableFields(fields).length > 0;
  const entries = [
    { kind: 'approver', text: '添加审批人', note: '支持会签、或签与上级审批' },
    { kind: 'cc', text: '添加抄送人', note: '流程到达后通知指定成员' },
    { kind: 'condition', text: '添加条件分支', note: hasValues ? '按表单字段自动路由' : '请先添加表单控件' },
  ] as const;

  function drawNode(node: ApprovalFlowNode) {
    // Where branches meet, a node has several incoming edges and just the last one is looked at.
    // With an edge from an approver followed by one from a condition, the chip shows the
    // condition's text; in the reverse order no chip appears.
    const incoming = edgesInto(flow, node.id).at(-1);
    const beginsBranch = incoming && findNode(flow, incoming.from)?.type === 'condition';
    // Exactly one outgoing edge is required so that "below this node" names a single place. A
    // condition node is excluded whatever its edge count.
    const canInsert = !readOnly && node.type !== 'condition' && edgesFrom(flow, node.id).length === 1;
    const { color, background } = nodeKinds.condition;
    return (
      <Box key={node.id} data-flow-node={node.type} sx={{ display: 'grid', justifyItems: 'center', pb: node.type === 'end' ? 4 : 0 }}>
        {beginsBranch && (
          <Chip
            size="small"
            icon={<BranchIcon color="inherit" />}
            label={branchText(incoming, fields)}
            sx={{ mb: 1, maxWidth: 340, color, backgroundColor: background }}
          />
        )}
        <NodeCard {...props} node={node} />
        {node.type !== 'end' && (
          <Box sx={connector}>
            {canInsert && (
              <IconButton aria-label="添加流程节点" onClick={event => setMenu({ anchor: event.currentTarget, belowId: node.id })} sx={plus}>
                <AddIcon fontSize="small" />
              </IconButton>
            )}
          </Box>
        )}
      </Box>
    );
  }

  return (
    <Box sx={dotted}>
      <Box sx={{ minWidth: 520 }}>{orderFlowNodes(flow).map(drawNode)}</Box>
      {menu && (
        <Menu open anchorEl={menu.anchor} onClose={() => setMenu(undefined)} slotProps={{ paper: { sx: { minWidth: 210 } } }}>
          {entries.map(({ kind, text, note }) => (
            <MenuItem
              key={kind}
              disabled={kind === 'condition' && !hasValues}
              sx={{ height: 'auto' }}
              onClick={() => {
                // The `menu` read below is the value captured by this render, so `belowId` is
                // still available after the state is cleared.
                setMenu(undefined);
                props.onInsert(menu.belowId, kind);
              }}
            >
              <ListItemText primary={text} secondary={note} />
            </MenuItem>
          ))}
        </Menu>
      )}
    </Box>
  );
}

/**
 * The delete button is a sibling of the clickable box, not a child, so pressing it does not also
 * call onSelect. It appears on nodes with a selector, such as approver and cc nodes, and the box's
 * right padding keeps long names from running under it.
 */
function NodeCard({ node, flow, selectedId, readOnly, onSelect, onDelete }: CanvasProps & { node: ApprovalFlowNode }) {
  const { Icon, color, background } = nodeKinds[node.type];
  const selected = node.id === selectedId;
  // False for an unselected card; spreading false adds no styles, so the card keeps its plain
  // outline.
  const raised = selected && { borderColor: color, boxShadow: `0 0 0 1px ${color}, ${cleanTokens.shadow.floating}` };
  return (
    <Box sx={{ position: 'relative', width: 340 }}>
      <Box
        role="button"
        tabIndex={0}
        aria-pressed={selected}
        onClick={() => onSelect(node.id)}
        onKeyDown={activateOnEnterOrSpace}
        sx={{ ...outlined, ...row, ...raised, gap: 1.5, p: 1.5, pr: 6, borderTop: `4px solid ${color}`, cursor: 'pointer' }}
      >
        <Box sx={iconTile(color, background, 36)}>
          <Icon fontSize="small" />
        </Box>
        <Box sx={{ minWidth: 0 }}>
          <Box sx={{ ...oneLine, fontWeight: 600 }}>{nodeName(node)}</Box>
          <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>{nodeCaption(node, flow)}</Box>
        </Box>
      </Box>
      {!readOnly && 'selector' in node && (
        <Tooltip title="删除节点">
          <IconButton size="small" onClick={() => onDelete(node.id)} sx={{ position: 'absolute', top: 20, right: 10 }}>
            <DeleteIcon fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
    </Box>
  );
}
