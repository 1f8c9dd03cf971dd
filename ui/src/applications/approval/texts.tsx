/*
 * Small text blocks that give names, captions and headings the same look across the approval
 * views.
 */
import type { ReactNode } from 'react';
import { Box, Typography } from '../../kit';

export function Caption({ children, color = 'textSecondary' }: { children: ReactNode; color?: 'textSecondary' | 'error' }) {
  // Rendered as a div so that it may contain block elements; long unbroken text wraps anywhere.
  return (
    <Typography component="div" variant="caption" color={color} sx={{ overflowWrap: 'anywhere' }}>
      {children}
    </Typography>
  );
}

/** A name with a caption below it. */
export function Named({ name, caption, bold = true }: { name: ReactNode; caption?: ReactNode; bold?: boolean }) {
  // Without `minWidth: 0` a long name could not shrink inside a flex row.
  return (
    <Box sx={{ minWidth: 0 }}>
      <Box sx={{ fontWeight: bold ? 600 : undefined }}>{name}</Box>
      {caption && <Caption>{caption}</Caption>}
    </Box>
  );
}

/**
 * The caption is left out when there are no children.
 */
export function PaneHeading({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <div>
      <Typography component="h3" variant="body1" sx={{ fontWeight: 600 }}>
        {title}
      </Typography>
      {children && <Caption>{children}</Caption>}
    </div>
  );
}
