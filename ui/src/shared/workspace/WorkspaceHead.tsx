import type { ReactNode } from 'react';
import { Box, fontSizes, oneLine, uiColors } from '../../kit';

/** Shared by the full-height white sections (chat, code, library), so that their lines stay in place when the user switches. */
export const workspaceMetrics = { headHeight: 52, sidebarWidth: 272 } as const;

interface WorkspaceHeadProps {
  /** Fills the free width. Without it, the children lay out the whole row. */
  title?: string;
  heading?: 'h1' | 'h2';
  children?: ReactNode;
  [marker: `data-${string}`]: string;
}

/** The top row of a workspace or of its sidebar. */
export function WorkspaceHead({ title, heading = 'h2', children, ...markers }: WorkspaceHeadProps) {
  return (
    <Box {...markers} sx={headLook}>
      {title && (
        <Box component={heading} sx={titleLook}>
          {title}
        </Box>
      )}
      {children}
    </Box>
  );
}

const headLook = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  flexShrink: 0,
  height: workspaceMetrics.headHeight,
  px: 2,
  borderBottom: `1px solid ${uiColors.border}`,
} as const;
const titleLook = { ...oneLine, flex: 1, m: 0, fontSize: fontSizes.subtitle, fontWeight: 600, color: uiColors.textStrong } as const;
