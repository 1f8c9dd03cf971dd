/*
 * Lists queued messages in the order given, with the state of each and buttons that hand its id
 * back to the host. Nothing is stored here, so an entry changes or disappears only when the host
 * passes new `items`. A `held` reason changes the header and the wording of the guide button,
 * while `sending` hides the entry's buttons.
 */
import { Box, DeleteIcon, EditIcon, fontSizes, IconButton, isFirstClick, oneLine, panelRadius, Tooltip, uiColors } from '../../kit';
import { GuideIcon } from './icons';

/**
 * An `id` must be unique in the queue, since it is both the React key and what the handlers
 * receive. `content` may be empty, and a default sentence is then shown in its place.
 */
interface PendingMessageQueueProps {
  /** `held` tells the user why an entry isn't sent by itself; one that is `sending` can no longer be changed. */
  items: { id: string; content: string; attachments?: unknown[]; held?: string; sending?: boolean }[];
  onGuide(id: string): void;
  onEdit(id: string): void;
  onDelete(id: string): void;
}

/**
 * Only the wording depends on `held`; `onGuide` is called either way.
 */
const guideHint = (held?: string) => (held ? '继续发送' : '引导：暂停当前回复并立即发送');

/** The messages that wait for the running reply to end. */
export function PendingMessageQueue({ items, onGuide, onEdit, onDelete }: PendingMessageQueueProps) {
  // `every` is true for an empty list, so the header below would describe an empty queue as held.
  if (items.length === 0) return null;
  // Built again for each entry because the first button's wording depends on its `held`. `name` is
  // the React key and the `data-pending-action` value, so it must differ between the actions.
  const actionsOf = (held?: string) => [
    { name: 'guide', hint: guideHint(held), label: guideHint(held), Icon: GuideIcon, act: onGuide },
    { name: 'edit', hint: '编辑', label: '编辑待发送消息', Icon: EditIcon, act: onEdit },
    { name: 'delete', hint: '删除', label: '删除待发送消息', Icon: DeleteIcon, act: onDelete },
  ];
  const caption = { fontSize: fontSizes.caption, color: uiColors.subtle };
  return (
    <Box
      data-code-pending-queue=""
      sx={{ px: 1.5, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius, backgroundColor: uiColors.canvas }}
    >
      <Box data-code-pending-header="" sx={{ ...caption, py: 0.75 }}>
        {items.every(({ held }) => held) ? '待发送' : '待发送 · AI 完成后按顺序发送'}
      </Box>
      <Box data-code-pending-list="" sx={{ maxHeight: 160, overflowY: 'auto' }}>
        {items.map(({ id, content, attachments = [], held, sending }) => (
          <Box
            key={id}
            data-code-pending-item=""
            sx={{ display: 'flex', alignItems: 'center', gap: 1, py: 0.5, borderTop: `1px solid ${uiColors.border}` }}
          >
            <Box sx={{ flex: 1, minWidth: 0 }}>
              <Box sx={{ ...oneLine, fontSize: 13 }}>{content || '请根据附件完成开发任务'}</Box>
              {held && <Box sx={caption}>{held}</Box>}
              {sending && <Box sx={caption}>正在发送…</Box>}
              {attachments.length > 0 && <Box sx={caption}>{attachments.length} 个附件</Box>}
            </Box>
            <Box data-pending-actions="" sx={{ display: sending ? 'none' : 'flex' }}>
              {actionsOf(held).map(({ name, hint, label, Icon, act }) => (
                <Tooltip key={name} title={hint} enterDelay={400}>
                  <IconButton size="small" aria-label={label} data-pending-action={name} onClick={event => isFirstClick(event) && act(id)}>
                    <Icon sx={{ fontSize: 16 }} />
                  </IconButton>
                </Tooltip>
              ))}
            </Box>
          </Box>
        ))}
      </Box>
    </Box>
  );
}
