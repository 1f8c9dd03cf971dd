/*
 * Offers a way back to the end of a thread, highlighted for new messages and neutral for a plain
 * return. The caller chooses through `kind`, without which nothing is drawn, and does the
 * scrolling in `onClick`.
 */
import { Button, cleanTokens, uiColors } from '../../../kit';
import { JumpDownIcon } from '../icons';

/** Floats above the top right corner of its positioned parent. */
export function ScrollJumpButton({ kind, onClick }: { kind?: 'new' | 'return'; onClick(): void }) {
  if (!kind) return null;
  return (
    <Button
      variant="outlined"
      color={kind === 'new' ? 'primary' : 'inherit'}
      startIcon={<JumpDownIcon />}
      data-conversation-scroll-jump={kind}
      onClick={onClick}
      sx={{
        position: 'absolute',
        right: 16,
        bottom: 'calc(100% + 8px)',
        zIndex: 1,
        borderRadius: 4,
        backgroundColor: uiColors.surface,
        boxShadow: cleanTokens.shadow.floating,
      }}
    >
      {kind === 'new' ? '有新消息' : '回到最新位置'}
    </Button>
  );
}
