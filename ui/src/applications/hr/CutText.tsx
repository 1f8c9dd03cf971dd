import { Box, oneLine } from '../../kit';

/** One line of a table cell, cut with an ellipsis; the tooltip has the whole text. */
export function CutText({ text, maxWidth }: { text: string; maxWidth: number | Record<string, number> }) {
  return (
    <Box title={text} sx={{ ...oneLine, maxWidth }}>
      {text}
    </Box>
  );
}
