import Button, { type ButtonProps } from '@mui/material/Button';
import { useContext } from 'react';
import { CloseOverlay } from './unsavedEdits';

interface DialogButtonsProps extends Pick<ButtonProps, 'children' | 'color' | 'startIcon' | 'type' | 'form'> {
  /** Disables both buttons. */
  busy?: boolean;
  /** Disables only the main button. */
  disabled?: boolean;
  /** By default it closes the overlay around the buttons, which asks before it discards changes. */
  onCancel?(): void;
  onConfirm?(): void;
}

/** 取消 and the main button, as they end a footer. The children are the main button's label. */
export function DialogButtons({ busy, disabled, onCancel, onConfirm, ...main }: DialogButtonsProps) {
  const close = useContext(CloseOverlay);
  return (
    <>
      <Button color="inherit" disabled={busy} onClick={() => (onCancel ?? close)()}>
        取消
      </Button>
      <Button {...main} variant="contained" disabled={busy || disabled} onClick={() => onConfirm?.()} />
    </>
  );
}
