import { Box, ButtonBase, copyText, fontSizes, formatChineseDateTime, uiColors } from '../../kit';
import { CopyTextIcon } from './icons';

interface MessageFooterProps {
  /** When the message was written. */
  time: string;
  /** What the button copies; without it there is no button. */
  content: string;
  alignRight?: boolean;
  copyLabel?: string;
  copiedText?: string;
}

/** The time of a message and its copy button, which shows while the surrounding `data-message-row` is hovered or focused. */
export function MessageFooter({ time, content, alignRight = false, copyLabel, copiedText }: MessageFooterProps) {
  return (
    <Box sx={{ ...rowLook, flexDirection: alignRight ? 'row-reverse' : 'row' }}>
      <time dateTime={time}>{formatMessageTime(time)}</time>
      {content && (
        <ButtonBase data-message-copy-action="" aria-label={copyLabel} onClick={() => void copyText(content, copiedText)} sx={buttonLook}>
          <CopyTextIcon sx={{ fontSize: 13 }} />
          复制
        </ButtonBase>
      )}
    </Box>
  );
}

/** A message of today shows only its time of day. */
function formatMessageTime(time: string): string {
  const full = formatChineseDateTime(time);
  return new Date(time).toDateString() === new Date().toDateString() ? full.split(' ')[1] : full;
}

const rowLook = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  minHeight: 24,
  fontSize: fontSizes.caption,
  color: uiColors.subtle,
} as const;
const revealed = { opacity: 1, pointerEvents: 'auto' } as const;
const buttonLook = {
  gap: 0.5,
  px: 0.5,
  font: 'inherit',
  opacity: 0,
  pointerEvents: 'none',
  '[data-message-row]:hover &, [data-message-row]:focus-within &, &:focus-visible': revealed,
  '@media (hover: none)': revealed,
} as const;
