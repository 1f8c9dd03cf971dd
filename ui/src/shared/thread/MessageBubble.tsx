/*
 * Draws a message as unformatted text in a bubble whose color and flattened corner tell the user's
 * own messages from another member's.
 */
import { Box, designTokens, fontSizes, uiColors } from '../../kit';

/** The plain text of a person's message: the user's own, or another member's. */
export function MessageBubble({ text, own = true }: { text: string; own?: boolean }) {
  // `pre-wrap` keeps the line breaks as typed, and `anywhere` breaks long words such as links that
  // would overflow the bubble.
  return (
    <Box
      data-conversation-bubble=""
      data-conversation-role={own ? 'user' : 'peer'}
      data-selectable=""
      sx={{
        width: 'fit-content',
        maxWidth: '100%',
        px: 1.5,
        py: 1,
        fontSize: fontSizes.body,
        lineHeight: 1.65,
        whiteSpace: 'pre-wrap',
        overflowWrap: 'anywhere',
        userSelect: 'text',
        color: uiColors.textStrong,
        borderRadius: own ? '12px 12px 4px 12px' : '4px 12px 12px 12px',
        backgroundColor: own ? designTokens.brand[100] : designTokens.gray[100],
      }}
    >
      {text}
    </Box>
  );
}
