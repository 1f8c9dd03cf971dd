import Box from '@mui/material/Box';
import Dialog from '@mui/material/Dialog';
import Drawer from '@mui/material/Drawer';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type ReactNode, useId, useRef } from 'react';
import { goToNextField } from '../form/nextField';
import { guardMainButton } from '../form/unsettled';
import { cleanTokens, drawerWidths } from '../layout';
import { useScrolling } from '../layout/useScrolling';
import { OverlayHeader } from './OverlayHeader';
import { CloseOverlay, EditsPlace, type Unsaved, useGuardedClose } from './unsavedEdits';

export interface OverlayProps {
  title: ReactNode;
  onClose(): void;
  as?: 'dialog' | 'drawer';
  width?: number | 'small' | 'medium' | 'large';
  subtitle?: ReactNode;
  icon?: ReactNode;
  /** A chip beside the title. */
  status?: ReactNode;
  headerActions?: ReactNode;
  /** Replaces the whole header. */
  header?: ReactNode | ((close: () => void) => ReactNode);
  closeLabel?: string;
  /** Hidden but still mounted, under a picker or another dialog. */
  hidden?: boolean;
  className?: string;
  [marker: `data-${string}`]: string | boolean | undefined;
}

const widths = {
  dialog: { small: 440, medium: 600, large: 900 },
  drawer: { small: drawerWidths.standard, medium: drawerWidths.detail, large: drawerWidths.wide },
};

/**
 * A dialog or drawer with header, scrolling body and footer, mounted only while open. It can't be closed while `busy`. While
 * `unsaved`, closing it, or anything around it, asks for confirmation.
 */
export function OverlayFrame({
  title,
  onClose,
  as = 'dialog',
  width = 'medium',
  subtitle,
  icon,
  status,
  headerActions,
  header,
  closeLabel,
  hidden = false,
  busy = false,
  unsaved,
  footer,
  height,
  fullScreenBelow = 'sm',
  flush = false,
  radius,
  sheet = false,
  children,
  ...markers
}: OverlayProps & {
  busy?: boolean;
  unsaved?: Unsaved;
  footer?: ReactNode | ((close: () => void) => ReactNode);
  /** A dialog of fixed height, never taller than the window. */
  height?: number;
  fullScreenBelow?: 'sm' | 'md';
  /** Of a dialog's corners, in pixels, if not the usual one. */
  radius?: number;
  /** On narrow windows, shows a bottom sheet instead of filling the window. */
  sheet?: boolean;
  /** The content lays itself out and scrolls by itself. */
  flush?: boolean;
  children: ReactNode;
}) {
  const titleId = useId();
  const { place, close: leave } = useGuardedClose(unsaved, onClose);
  const pixels = typeof width === 'number' ? width : widths[as][width];
  const narrow = useMediaQuery(theme => theme.breakpoints.down(fullScreenBelow));

  const close = () => {
    if (!busy) leave();
  };

  // An own header has no element with `titleId`. The name goes on the paper, which has the dialog role.
  const ownName = header && typeof title === 'string' ? title : undefined;
  const shell = {
    ...markers,
    open: true,
    onClose: close,
    'aria-labelledby': header ? undefined : titleId,
    disableEnforceFocus: hidden,
    sx: hidden ? { display: 'none' } : undefined,
  };
  const content = (
    <>
      <Box sx={{ px: { xs: 2, sm: 3 }, py: 2, flexShrink: 0, borderBottom: `1px solid ${cleanTokens.color.border}` }}>
        {(typeof header === 'function' ? header(close) : header) ?? (
          <OverlayHeader
            title={title}
            titleId={titleId}
            description={subtitle}
            icon={icon}
            status={status}
            actions={headerActions}
            closeLabel={closeLabel}
            disabled={busy}
            onClose={close}
          />
        )}
      </Box>
      <OverlayBody flush={flush}>
        <EditsPlace name={place}>{children}</EditsPlace>
      </OverlayBody>
      {footer && (
        <Box data-overlay-footer onClickCapture={guardMainButton} sx={footerLook}>
          <CloseOverlay value={close}>{typeof footer === 'function' ? footer(close) : footer}</CloseOverlay>
        </Box>
      )}
    </>
  );

  if (as === 'drawer')
    return (
      <Drawer
        {...shell}
        anchor="right"
        slotProps={{
          paper: {
            role: 'dialog',
            'aria-modal': true,
            'aria-labelledby': shell['aria-labelledby'],
            'aria-label': ownName,
            sx: { width: { xs: '100vw', sm: pixels }, maxWidth: '100vw' },
          },
        }}
      >
        {content}
      </Drawer>
    );
  const fullScreen = narrow && !sheet && pixels > widths.dialog.small;
  const wide = {
    width: pixels,
    height,
    maxWidth: 'calc(100vw - 32px)',
    maxHeight: 'calc(100vh - 48px)',
    m: 2,
    ...(radius && { borderRadius: `${radius}px` }),
  };
  const paper = !narrow ? wide : sheet ? sheetLook : fullScreen ? { borderRadius: 0 } : undefined;
  return (
    <Dialog {...shell} fullScreen={fullScreen} maxWidth={false} slotProps={{ paper: { sx: paper, 'aria-label': ownName } }}>
      {content}
    </Dialog>
  );
}

const footerLook = {
  display: 'flex',
  flexWrap: 'wrap',
  alignItems: 'center',
  justifyContent: 'flex-end',
  gap: 1,
  flexShrink: 0,
  px: { xs: 2, sm: 3 },
  py: 1.5,
  borderTop: `1px solid ${cleanTokens.color.border}`,
  backgroundColor: cleanTokens.color.surfaceSubtle,
};

/** A sheet that covers the lower part of a narrow window. */
const sheetLook = {
  alignSelf: 'flex-end',
  width: '100%',
  maxWidth: '100%',
  height: '92vh',
  maxHeight: 'none',
  m: 0,
  borderRadius: '16px 16px 0 0',
};

/** A body that scrolls and has no control in it takes the focus itself, so that the keyboard can scroll it. */
function OverlayBody({ flush, children }: { flush: boolean; children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const { needsFocus } = useScrolling(box);
  return (
    <Box
      ref={box}
      data-overlay-body
      onKeyDown={event => goToNextField(event.nativeEvent, event.currentTarget)}
      tabIndex={needsFocus && !flush ? 0 : undefined}
      sx={{
        flex: '1 1 auto',
        minHeight: 0,
        '&:focus-visible': { outlineOffset: -2 },
        ...(flush ? { display: 'flex', overflow: 'hidden' } : { overflowY: 'auto', px: { xs: 2, sm: 3 }, py: 2.5 }),
      }}
    >
      {children}
    </Box>
  );
}
