/*
 * Shows the notice below a reply, with its title, optional detail and up to two buttons. Both
 * buttons need an actionable notice and their own callback; the one for automatic continuation
 * goes through a confirmation first. The component keeps no state, so the notice changes only when
 * the parent passes another one.
 */
import { Box, Button, confirm, fontSizes, panelRadius, semanticTones, uiColors } from '../../../kit';
import type { StatusNotice } from './statusNotice';

interface ReplyStatusNoticeProps {
  notice: StatusNotice;
  disabled?: boolean;
  onAction?(): void;
  onEnableAutoContinue?(): void;
  /** Without a frame, in line with the reply's text. */
  contentAligned?: boolean;
}

/**
 * Kinds without an entry fall back to the muted colour.
 */
const titleColors: Partial<Record<StatusNotice['kind'], string>> = {
  failed: semanticTones.error.main,
  loop_limit: semanticTones.warning.main,
};

export function ReplyStatusNotice({
  notice,
  disabled = false,
  onAction,
  onEnableAutoContinue,
  contentAligned = false,
}: ReplyStatusNoticeProps) {
  // A failure is announced by screen readers at once, as an assertive alert; the other kinds wait
  // politely for a pause.
  const failed = notice.kind === 'failed';
  // The callback runs only after the dialog has been accepted; declining leaves everything as it
  // was. The confirm button promises to continue too, so the callback has to cover both enabling
  // and continuing.
  async function askForAutoContinue() {
    const agreed = await confirm({
      title: '开启达到上限自动继续？',
      message:
        '开启后，当前应用每次达到单次执行上限时都会自动继续，直到任务完成或你手动停止，可能产生额外算力消耗。可随时在“应用信息”中关闭。',
      confirmText: '开启并继续',
    });
    if (agreed) onEnableAutoContinue?.();
  }
  return (
    <Box
      role={failed ? 'alert' : 'status'}
      aria-live={failed ? 'assertive' : 'polite'}
      data-assistant-reply-status=""
      data-status-kind={notice.kind}
      sx={{
        display: 'flex',
        flexWrap: 'wrap',
        alignItems: 'center',
        gap: 1,
        maxWidth: 520,
        ...(!contentAligned && { px: 1.5, py: 1, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius }),
      }}
    >
      <Box sx={{ flex: '1 1 180px', minWidth: 0 }}>
        <Box sx={{ fontSize: 13, fontWeight: 600, color: titleColors[notice.kind] ?? uiColors.muted }}>{notice.title}</Box>
        {notice.detail && (
          <Box data-selectable="" sx={{ fontSize: fontSizes.caption, color: uiColors.subtle, overflowWrap: 'anywhere' }}>
            {notice.detail}
          </Box>
        )}
      </Box>
      {notice.actionable && onEnableAutoContinue && (
        <Button disabled={disabled} aria-label="为当前应用开启达到执行上限后自动继续" onClick={askForAutoContinue}>
          达到上限自动继续
        </Button>
      )}
      {notice.actionable && onAction && (
        <Button variant="outlined" disabled={disabled} aria-label="继续执行当前未完成的任务" onClick={() => onAction()}>
          继续
        </Button>
      )}
    </Box>
  );
}
