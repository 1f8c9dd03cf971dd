/*
 * Shows the desktop notices in a drawer and lets the user read, open or clear them. The list comes
 * from the notice store through a hook, and read marks and clearing are written straight to that
 * store, while callbacks tell the parent what happened. The parent also decides whether the drawer
 * is open and which notice is being resolved. A row can be clicked only if its notice has a
 * target.
 */
import type { ComponentType } from 'react';
import type { NoticeTarget } from '../../api';
import { type DesktopNotice, noticeStore } from '../../host/notices/store';
import { useNotices } from '../../host/notices/useNotices';
import {
  Box,
  Button,
  ButtonBase,
  ChatIcon,
  ClearAllIcon,
  cleanTokens,
  EmptyBlock,
  ErrorIcon,
  fontSizes,
  IconButton,
  InfoIcon,
  MarkAllReadIcon,
  NoticesIcon,
  OverlayFrame,
  Spinner,
  semanticTones,
  TaskDoneIcon,
  Tooltip,
  UpdateIcon,
  uiColors,
  workspaceTokens,
} from '../../kit';
import { relativeNoticeTime } from './relativeNoticeTime';

interface NotificationCenterProps {
  open: boolean;
  /** The notice whose target is being resolved. */
  openingId?: string;
  onClose(): void;
  onOpenTarget(target: NoticeTarget, notice: DesktopNotice): void;
  onMarkRead(notice: DesktopNotice): void;
  onMarkAllRead(): void;
}

/**
 * Icon and colour tone for each notice type. "failure" is chosen by a notice's failed flag, see
 * NoticeRow.
 */
const icons: Record<string, [icon: ComponentType<{ sx?: object }>, tone: keyof typeof semanticTones]> = {
  system: [InfoIcon, 'info'],
  task: [TaskDoneIcon, 'success'],
  update: [UpdateIcon, 'warning'],
  message: [ChatIcon, 'neutral'],
  failure: [ErrorIcon, 'error'],
};

/**
 * The rest parameter gathers openingId, onOpenTarget and onMarkRead, which go unchanged to each
 * row.
 */
export function NotificationCenter({ open, onClose, onMarkAllRead, ...row }: NotificationCenterProps) {
  // Has to stay above the early return: React needs the same hooks to run at every render, whether
  // the drawer is open or not.
  const notices = useNotices();
  if (!open) return null;
  // Updates the store first, then lets the parent do its part.
  const markAll = () => {
    noticeStore.markAllNoticesRead();
    onMarkAllRead();
  };
  // Clearing goes to the store alone, with no callback to the parent. The store's method is handed
  // over as a bare function, so it must work without its object as "this".
  const headerActions = (
    <>
      <HeaderButton label="全部已读" icon={<MarkAllReadIcon fontSize="small" />} onClick={markAll} />
      <HeaderButton label="清空" icon={<ClearAllIcon fontSize="small" />} onClick={noticeStore.clearDesktopNotices} />
    </>
  );
  const footer = (
    <Button variant="outlined" color="inherit" fullWidth onClick={onClose}>
      关闭
    </Button>
  );
  return (
    <OverlayFrame as="drawer" width="small" title="通知中心" headerActions={headerActions} footer={footer} onClose={onClose}>
      {notices.length === 0 ? (
        <EmptyBlock icon={<NoticesIcon />} text="暂无通知" hint="任务完成、账单、版本更新等消息会出现在这里" height={320} />
      ) : (
        <Box component="ul" sx={{ display: 'grid', gap: 0.5, m: -1, p: 0, listStyle: 'none' }}>
          {notices.map(notice => (
            <Box component="li" key={notice.id}>
              <NoticeRow notice={notice} {...row} />
            </Box>
          ))}
        </Box>
      )}
    </OverlayFrame>
  );
}

/**
 * The button shows only an icon, so the label serves both as the tooltip and as the name for
 * screen readers.
 */
function HeaderButton({ label, icon, onClick }: { label: string; icon: React.ReactNode; onClick(): void }) {
  return (
    <Tooltip title={label}>
      <IconButton size="small" aria-label={label} onClick={onClick}>
        {icon}
      </IconButton>
    </Tooltip>
  );
}

/**
 * Picked from the drawer's props, so that the row's callbacks can't drift from what the parent
 * passes.
 */
type RowProps = { notice: DesktopNotice } & Pick<NotificationCenterProps, 'openingId' | 'onOpenTarget' | 'onMarkRead'>;

function NoticeRow({ notice, openingId, onOpenTarget, onMarkRead }: RowProps) {
  const { id, title, body, type, at, read, failed, target } = notice;
  const busy = openingId === id;
  // A click while the target is still being resolved does nothing, so it can't be opened twice.
  // The notice is marked as read before the target is handed over, and so stays read even if
  // opening it fails.
  const open = () => {
    if (busy || !target) return;
    noticeStore.markNoticeRead(id);
    onMarkRead(notice);
    onOpenTarget(target, notice);
  };
  // A failure outranks the type: a "task" notice with failed set gets the error icon instead of
  // the success one. A type without an entry falls back to the look of "system".
  const [Icon, tone] = icons[failed ? 'failure' : type] ?? icons.system;
  // With a target the outer box becomes a real button with a click handler and a busy state;
  // without one it stays a plain box with no hover colour. While busy, a spinner takes the icon's
  // place.
  return (
    <Box
      {...(target && { component: ButtonBase, onClick: open, 'aria-busy': busy })}
      sx={{
        display: 'flex',
        alignItems: 'flex-start',
        justifyContent: 'flex-start',
        gap: 1.5,
        width: '100%',
        p: 1.25,
        borderRadius: 1,
        textAlign: 'left',
        backgroundColor: read ? 'transparent' : cleanTokens.color.brandSoft,
        ...(target && { '&:hover': { backgroundColor: read ? uiColors.canvas : workspaceTokens.actionHoverBg } }),
      }}
    >
      <Box
        sx={{
          display: 'grid',
          placeItems: 'center',
          flexShrink: 0,
          width: 32,
          height: 32,
          borderRadius: '50%',
          color: semanticTones[tone].main,
          backgroundColor: semanticTones[tone].light,
        }}
      >
        {busy ? <Spinner placement="inline" aria-label="正在确认消息所属企业" /> : <Icon sx={{ fontSize: 18 }} />}
      </Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
          {!read && (
            <Box
              role="img"
              aria-label="未读"
              sx={{ flexShrink: 0, width: 7, height: 7, borderRadius: '50%', backgroundColor: 'error.main' }}
            />
          )}
          <Box sx={{ minWidth: 0, fontWeight: read ? 400 : 700, color: uiColors.textStrong, overflowWrap: 'anywhere' }}>{title}</Box>
        </Box>
        {body && <Box sx={{ color: uiColors.muted, overflowWrap: 'anywhere' }}>{body}</Box>}
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{relativeNoticeTime(at)}</Box>
      </Box>
    </Box>
  );
}
