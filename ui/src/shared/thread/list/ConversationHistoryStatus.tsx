/*
 * Tells the reader whether older messages are loading or the whole history is there, and collapses
 * to zero height when neither holds. `loading` wins if both flags are set. On request it also
 * holds a one-pixel sentinel at its top, which the host reaches through `sentinelRef`.
 */
import type { Ref } from 'react';
import { Box, fontSizes, Spinner, uiColors } from '../../../kit';

interface ConversationHistoryStatusProps {
  loading: boolean;
  complete: boolean;
  kind: 'assistant' | 'code';
  sentinelRef?: Ref<HTMLDivElement>;
  sentinelVisible?: boolean;
}

/** The strip above a thread's first row. */
export function ConversationHistoryStatus({ loading, complete, kind, sentinelRef, sentinelVisible }: ConversationHistoryStatusProps) {
  // Shared by the pseudo-elements on both sides of the closing note, which need a `content` to be
  // drawn at all.
  const rule = { content: '""', width: 24, borderTop: `1px solid ${uiColors.border}` };
  const line = { display: 'flex', alignItems: 'center', justifyContent: 'center', gap: 1, height: '100%' };
  return (
    <Box
      aria-live="polite"
      sx={{ position: 'relative', height: loading || complete ? 48 : 0, fontSize: fontSizes.caption, color: uiColors.subtle }}
    >
      {sentinelVisible && (
        <Box
          ref={sentinelRef}
          data-conversation-top-load-sentinel={kind}
          sx={{ position: 'absolute', top: 0, width: '100%', height: '1px' }}
        />
      )}
      {loading && (
        <Box sx={line}>
          <Spinner placement="inline" aria-hidden />
          加载历史消息…
        </Box>
      )}
      {complete && !loading && (
        <Box data-conversation-history-complete="" sx={{ ...line, '&::before, &::after': rule }}>
          已加载全部
        </Box>
      )}
    </Box>
  );
}
