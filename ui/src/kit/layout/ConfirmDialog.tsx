/*
 * Builds a modal question from optional parts and sends each way out of it to one of two
 * callbacks. Confirming calls `onConfirm`, while the cancel button, the backdrop and the Escape
 * key share a single cancel handler. The component keeps no open state: after a callback it stays
 * on screen until the parent passes `open` as false. While `loading` is set, the built-in buttons
 * are disabled and dismissal is ignored, so an operation in progress keeps its dialog.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import { type ReactNode, useId } from 'react';
import { Spinner } from './Spinner';
import { fontSizes, toolbarButtonStyle, uiColors } from './tokens';

interface ConfirmDialogProps {
  open: boolean;
  title?: ReactNode;
  message?: ReactNode;
  /**
   * Stands in for `message` only when that is undefined; a `message` of null drops the whole
   * content area even if a description is given.
   */
  description?: ReactNode;
  /** Replaces both buttons. */
  actions?: ReactNode;
  confirmText?: string;
  loadingText?: string;
  cancelText?: string;
  /**
   * Outside a notice this also turns off the backdrop and the Escape key, so confirming is the
   * only built-in way out.
   */
  hideCancel?: boolean;
  /** The message holds a field, which takes the focus in place of a button. */
  hasField?: boolean;
  appearance?: 'default' | 'notice';
  icon?: ReactNode;
  danger?: boolean;
  severity?: 'default' | 'danger';
  loading?: boolean;
  confirmDisabled?: boolean;
  onConfirm?(): void;
  onCancel?(): void;
  /**
   * Called on cancelling only if `onCancel` is absent; the two are never both called, and
   * confirming calls neither.
   */
  onClose?(): void;
}

/** A question with two answers; while `loading` neither a button nor the backdrop closes it. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const {
    open,
    title = '确认操作',
    description,
    message = description,
    actions,
    icon,
    loading = false,
    confirmDisabled = false,
    hideCancel = false,
  } = props;
  const { confirmText = '确定', loadingText, cancelText = '取消', onConfirm, onCancel, onClose } = props;
  // Ties the title and message elements to the dialog's ARIA attributes, and keeps the ids
  // distinct when several dialogs are mounted.
  const id = useId();
  const notice = props.appearance === 'notice';
  // Either prop is enough, so `danger={false}` does not undo `severity="danger"`. A dangerous
  // question puts the first focus on the cancel button, or on the confirm button if there is no
  // cancel button to take it.
  const danger = props.danger || props.severity === 'danger';
  // A notice with its cancel button hidden can still be dismissed by the backdrop or Escape, so
  // its handler is kept.
  const cancel = hideCancel && !notice ? undefined : (onCancel ?? onClose);
  return (
    <Dialog
      open={open}
      onClose={() => !loading && cancel?.()}
      maxWidth="xs"
      fullWidth
      aria-labelledby={`${id}-title`}
      aria-describedby={message === undefined || message === null ? undefined : `${id}-message`}
      slotProps={
        notice
          ? {
              backdrop: { sx: { backgroundColor: `color-mix(in srgb, ${uiColors.textStrong} 24%, transparent)` } },
              paper: { sx: { width: 400, maxWidth: 'calc(100vw - 32px)', m: 2 } },
            }
          : undefined
      }
    >
      <DialogTitle
        id={`${id}-title`}
        sx={{ display: 'flex', alignItems: 'center', gap: 1, fontWeight: 600, overflowWrap: 'anywhere', ...(notice && { pt: 3, px: 3 }) }}
      >
        {icon}
        <Box component="span" sx={{ minWidth: 0 }}>
          {title}
        </Box>
      </DialogTitle>
      {message !== undefined && message !== null && (
        <DialogContent sx={notice ? { px: 3 } : undefined}>
          <Box
            id={`${id}-message`}
            sx={{
              fontSize: fontSizes.body,
              color: 'text.secondary',
              overflowWrap: 'anywhere',
              ...(notice && { whiteSpace: 'pre-wrap', lineHeight: 1.75 }),
            }}
          >
            {message}
          </Box>
        </DialogContent>
      )}
      <DialogActions sx={notice ? { px: 3, py: 2 } : undefined}>
        {actions ?? (
          <>
            {!hideCancel && (
              <Button
                onClick={() => cancel?.()}
                autoFocus={danger && !props.hasField}
                disabled={loading}
                variant={notice ? 'outlined' : 'text'}
                color="inherit"
                sx={notice ? toolbarButtonStyle : undefined}
              >
                {cancelText}
              </Button>
            )}
            <Button
              variant="contained"
              color={danger ? 'error' : 'primary'}
              onClick={onConfirm}
              disabled={loading || confirmDisabled}
              // A held Enter key must not trigger a dangerous action.
              autoFocus={(!danger || hideCancel) && !props.hasField}
            >
              {loading && !loadingText && <Spinner placement="inline" color="inherit" sx={{ mr: 1 }} />}
              {loading && loadingText ? loadingText : confirmText}
            </Button>
          </>
        )}
      </DialogActions>
    </Dialog>
  );
}
