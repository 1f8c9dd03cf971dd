/*
 * Lets a user assign a task to several groups in two steps. The field shows the current selection
 * as one line of text and reports a click to its owner, which decides when the dialog appears. The
 * dialog edits a private draft of the selected ids: option rows and footer chips change that
 * draft, and the owner receives it only on confirmation. Closing any other way drops the draft.
 */
import { useState } from 'react';
import type { CollaborationGroup } from '../../../api';
import {
  Box,
  Button,
  Checkbox,
  CheckIcon,
  ChevronRightIcon,
  Chip,
  DialogButtons,
  EmptyState,
  FieldGroup,
  FolderIcon,
  OverlayFrame,
  oneLine,
  panelRadius,
  TextField,
  ToneChip,
  uiColors,
} from '../../../kit';
import { caption, row } from '../look';
import { summaryOf } from '../team';

interface GroupChoice {
  groups: CollaborationGroup[];
  selectedIds: string[];
}

/**
 * Yields undefined when the id is not among the given groups, so callers that need a label must
 * bring a fallback, as the footer chips do.
 */
export const groupNameOf = (groups: CollaborationGroup[], id: string) => groups.find(group => group.id === id)?.name;

export function TaskGroupSelectField({ groups, selectedIds, onClick }: GroupChoice & { onClick(): void }) {
  // An empty summary falls through to the placeholder text, and the muted colour below is chosen
  // from the same selection.
  const summary = summaryOf(selectedIds, id => groupNameOf(groups, id), '个分组');
  const text = selectedIds.length > 0 ? { color: 'text.primary', fontWeight: 600 } : { color: uiColors.subtle, fontWeight: 400 };
  return (
    <FieldGroup title="任务分组">
      <Button
        fullWidth
        variant="outlined"
        color="inherit"
        startIcon={<FolderIcon />}
        endIcon={<ChevronRightIcon />}
        onClick={onClick}
        sx={{ minHeight: 40 }}
      >
        <Box component="span" sx={{ ...oneLine, ...text, flex: 1, textAlign: 'left' }}>
          {summary || '选择任务分组'}
        </Box>
      </Button>
    </FieldGroup>
  );
}

export function TaskGroupPickerDialog({
  groups,
  selectedIds,
  onConfirm,
  onClose,
}: GroupChoice & { onConfirm(ids: string[]): void; onClose(): void }) {
  // selectedIds is read on the first render alone. If it changes while the dialog is mounted, the
  // draft keeps its own value.
  const [chosen, setChosen] = useState(selectedIds);
  const [search, setSearch] = useState('');
  // A blank search keeps all groups, because every string includes ''. The filter affects what is
  // listed, not what is chosen: a chosen group hidden by the search stays in the draft.
  const found = groups.filter(group => group.name.toLowerCase().includes(search.trim().toLowerCase()));
  // Added ids go to the end, so the draft keeps the order of choosing: from [a, b], toggling a
  // gives [b], and toggling it again gives [b, a].
  const toggle = (id: string) => setChosen(chosen.includes(id) ? chosen.filter(other => other !== id) : [...chosen, id]);
  function confirm() {
    onConfirm(chosen);
    onClose();
  }

  // Two chips are shown and the rest are counted: with five chosen groups the last chip reads +3.
  // The chips come from the draft, so a group can be removed here even while the search hides its
  // row.
  const footer = (
    <>
      <Box sx={{ ...row, flex: 1, gap: 0.5 }}>
        {chosen.slice(0, 2).map(id => (
          <Chip key={id} size="small" label={groupNameOf(groups, id) ?? '分组'} onDelete={() => toggle(id)} sx={{ maxWidth: 130 }} />
        ))}
        {chosen.length > 2 && <Chip size="small" label={`+${chosen.length - 2}`} />}
      </Box>
      {chosen.length > 0 && (
        <Button color="inherit" onClick={() => setChosen([])}>
          清空
        </Button>
      )}
      <DialogButtons onCancel={onClose} onConfirm={confirm}>
        {chosen.length > 0 ? `确定（${chosen.length}）` : '确定'}
      </DialogButtons>
    </>
  );
  // Tested against groups rather than found, to tell a search without matches from a team that has
  // no groups to offer.
  const empty =
    groups.length > 0
      ? { title: '没有找到匹配的分组', description: '可以尝试其他关键词。' }
      : { title: '还没有任务分组', description: '请先在任务列表左侧创建分组。' };
  return (
    <OverlayFrame
      title="选择任务分组"
      subtitle={`支持多选 · 已选择 ${chosen.length} 个分组`}
      closeLabel="关闭分组选择"
      height={560}
      footer={footer}
      onClose={onClose}
    >
      <TextField
        fullWidth
        autoFocus
        placeholder="搜索分组名称"
        value={search}
        onChange={event => setSearch(event.target.value)}
        slotProps={{ htmlInput: { 'aria-label': '搜索分组名称' } }}
        sx={{ mb: 1 }}
      />
      {found.map(group => (
        <GroupOption key={group.id} group={group} selected={chosen.includes(group.id)} onToggle={() => toggle(group.id)} />
      ))}
      {found.length === 0 && <EmptyState {...empty} />}
    </OverlayFrame>
  );
}

/**
 * The row is a label element, so a click anywhere on it toggles the checkbox inside. A click
 * handler on the row as well would toggle twice.
 */
function GroupOption({ group, selected, onToggle }: { group: CollaborationGroup; selected: boolean; onToggle(): void }) {
  // Any mode other than 'restricted' is presented as public.
  const restricted = group.visibilityMode === 'restricted';
  return (
    <Box
      component="label"
      sx={{ ...row, py: 1, pr: 1.5, borderRadius: panelRadius, cursor: 'pointer', '&:hover': { backgroundColor: uiColors.canvas } }}
    >
      <Checkbox size="small" checked={selected} onChange={onToggle} />
      <FolderIcon fontSize="small" color="action" />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={row}>
          <span style={oneLine}>{group.name}</span>
          <ToneChip label={restricted ? '非公开' : '公开'} tone={restricted ? 'warning' : 'success'} />
        </Box>
        <Box sx={caption}>
          {restricted ? '指定成员或部门可见' : '团队全员可见'}
          {typeof group.taskCount === 'number' && ` · ${group.taskCount} 个任务`}
        </Box>
      </Box>
      {selected && <CheckIcon fontSize="small" color="primary" />}
    </Box>
  );
}
