/*
 * Draws a message's code with a button that copies it, and swaps the button's icon and tooltip for
 * the time the copy mark lasts.
 */
import { type ReactNode, useRef } from 'react';
import { Box, CheckIcon, designTokens, IconButton, panelRadius, Tooltip, useCopyMark } from '../../../kit';
import { CopyTextIcon } from '../icons';

const copiedShownMs = 1500;

export function MessageCodeBlock({ children }: { children?: ReactNode }) {
  // The copied text is read from the rendered element at click time, since children may be nested
  // elements instead of one string. An empty block copies nothing.
  const code = useRef<HTMLPreElement>(null);
  const { copied, copy } = useCopyMark(copiedShownMs);
  const Icon = copied ? CheckIcon : CopyTextIcon;
  return (
    <Box sx={look}>
      <pre ref={code}>{children}</pre>
      <Tooltip title={copied ? '已复制' : '复制代码'}>
        <IconButton size="small" onClick={() => code.current?.textContent && void copy('code', code.current.textContent)}>
          <Icon sx={{ fontSize: 16 }} />
        </IconButton>
      </Tooltip>
    </Box>
  );
}

const { gray } = designTokens;
/**
 * The relative box anchors the button, which stays transparent until the box is hovered or the
 * button gets keyboard focus.
 */
const look = {
  position: 'relative',
  my: 1,
  '& pre': { m: 0, p: 1.5, overflowX: 'auto', lineHeight: 1.6, borderRadius: panelRadius, color: gray[100], backgroundColor: gray[900] },
  '& button': { position: 'absolute', top: 6, right: 6, opacity: 0, color: gray[300], '&, &:hover': { backgroundColor: gray[700] } },
  '&:hover button, & button:focus-visible': { opacity: 1 },
} as const;
