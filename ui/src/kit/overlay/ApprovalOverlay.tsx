/*
 * Two stateless pieces for building overlays: a header inside a marked box, and a bordered panel
 * whose title row stands above its children. Both put a data attribute on their root element, so
 * that the pieces can be selected without relying on generated class names.
 */
import Box from '@mui/material/Box';
import type { SxProps, Theme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { HTMLAttributes, ReactNode } from 'react';
import { cleanTokens, radii } from '../layout';
import { OverlayHeader, type OverlayHeaderProps } from './OverlayHeader';

/** Head of the approval and leave overlays. */
export function ApprovalOverlayHeader(props: Omit<OverlayHeaderProps, 'titleId'>) {
  return (
    <Box data-approval-overlay-header>
      <OverlayHeader {...props} />
    </Box>
  );
}

/** A titled panel inside an overlay. */
export function ApprovalOverlaySection({
  title,
  description,
  actions,
  children,
  sx,
  ...rest
}: Omit<HTMLAttributes<HTMLElement>, 'title'> & {
  /**
   * The native `title` attribute takes only a string, so it is omitted from the inherited
   * attributes and redefined here to accept any node.
   */
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  /**
   * Merged after the panel's own styles, as one object or an array, so a caller's `p: 0` wins over
   * the built-in `p: 2`.
   */
  sx?: SxProps<Theme>;
}) {
  return (
    <Box
      component="section"
      data-approval-overlay-section
      {...rest}
      sx={[
        {
          border: `1px solid ${cleanTokens.color.border}`,
          borderRadius: `${radii.panel}px`,
          backgroundColor: cleanTokens.color.surface,
          p: 2,
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      <Box sx={{ display: 'flex', flexDirection: { xs: 'column', sm: 'row' }, justifyContent: 'space-between', gap: 1, mb: 1.5 }}>
        <Box sx={{ minWidth: 0 }}>
          <Typography component="h3" variant="body1" sx={{ fontWeight: 600 }}>
            {title}
          </Typography>
          {description && (
            <Typography variant="caption" color="textSecondary">
              {description}
            </Typography>
          )}
        </Box>
        {actions && <Box sx={{ display: 'flex', gap: 1, flexShrink: 0 }}>{actions}</Box>}
      </Box>
      {children}
    </Box>
  );
}
