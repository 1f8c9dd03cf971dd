/*
 * Draws a panel at the right edge with a fixed header, a scrolling content area and an optional
 * fixed footer. The caller holds the open state: closing only calls `onClose`, and the panel stays
 * until `open` turns false. Each way out that the drawer itself offers goes through the one
 * guarded `close`, which takes `unsaved` into account.
 */
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import Drawer from '@mui/material/Drawer';
import IconButton from '@mui/material/IconButton';
import type { SxProps, Theme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { type ReactNode, useId } from 'react';
import { CloseIcon } from '../icons';
import { uiColors } from '../layout';
import { EditsPlace, type Unsaved, useGuardedClose } from './unsavedEdits';

/** The right-hand panel in which pages show a record's details; forms use `FormDialog` or `OverlayFrame`. */
export function SideDrawer({
  open,
  title,
  subtitle,
  width = 640,
  onClose,
  children,
  footer,
  headerActions,
  contentStyle,
  unsaved,
}: {
  open: boolean;
  /**
   * A string is cut to one line, with the full text in a native tooltip; any other node is drawn
   * as it is.
   */
  title: ReactNode;
  subtitle?: ReactNode;
  /**
   * In pixels, for windows from the `sm` breakpoint up; narrower ones are filled. `maxWidth` caps
   * it: 640 in a window of 620 gives 620.
   */
  width?: number;
  onClose(): void;
  children?: ReactNode;
  /**
   * As a function it receives the guarded `close`, so that a cancel button in the footer asks
   * about unsaved edits just as the header's button does.
   */
  footer?: ReactNode | ((close: () => void) => ReactNode);
  headerActions?: ReactNode;
  /**
   * Comes after the default styles and so wins over them: `{ px: 0 }` removes the side padding. An
   * array is spread, because `sx` arrays can't be nested.
   */
  contentStyle?: SxProps<Theme>;
  /** While set, closing the drawer, or anything around it, asks for confirmation. */
  unsaved?: Unsaved;
}) {
  const titleId = useId();
  // `place` goes to the `EditsPlace` around the content only; header actions and footer lie
  // outside it.
  const { place, close } = useGuardedClose(unsaved, onClose);
  return (
    <Drawer
      open={open}
      onClose={close}
      anchor="right"
      data-side-drawer
      slotProps={{
        paper: {
          role: 'dialog',
          'aria-modal': true,
          'aria-labelledby': titleId,
          sx: { width: { xs: '100vw', sm: width }, maxWidth: '100vw', backgroundColor: 'background.paper' },
        },
      }}
    >
      <Box data-side-drawer-layout sx={{ height: '100%', display: 'flex', flexDirection: 'column', minHeight: 0 }}>
        <Box
          data-side-drawer-header
          sx={{
            display: 'flex',
            alignItems: 'center',
            gap: 1,
            px: 3,
            py: 1.5,
            minHeight: 56,
            flexShrink: 0,
            backgroundColor: uiColors.surface,
          }}
        >
          <Box sx={{ flex: 1, minWidth: 0 }}>
            <Box id={titleId}>
              {typeof title === 'string' ? (
                <Typography variant="subtitle1" component="h2" noWrap title={title} sx={{ fontWeight: 700 }}>
                  {title}
                </Typography>
              ) : (
                title
              )}
            </Box>
            {subtitle && (
              <Typography variant="caption" color="textSecondary" component="div">
                {subtitle}
              </Typography>
            )}
          </Box>
          {headerActions}
          <IconButton size="small" aria-label="关闭抽屉" onClick={close}>
            <CloseIcon fontSize="small" />
          </IconButton>
        </Box>
        <Divider />
        <Box
          data-side-drawer-content
          sx={[
            { flex: 1, minHeight: 0, overflow: 'auto', px: 3, py: 2.5 },
            ...(Array.isArray(contentStyle) ? contentStyle : [contentStyle]),
          ]}
        >
          <EditsPlace name={place}>{children}</EditsPlace>
        </Box>
        {footer && (
          <>
            <Divider />
            <Box data-side-drawer-footer sx={{ px: 3, py: 1.5, flexShrink: 0 }}>
              {typeof footer === 'function' ? footer(close) : footer}
            </Box>
          </>
        )}
      </Box>
    </Drawer>
  );
}
