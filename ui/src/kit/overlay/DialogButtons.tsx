import Button, { type ButtonProps } from '@mui/material/Button';

interface DialogButtonsProps extends Pick<ButtonProps, 'children' | 'color' | 'startIcon' | 'type' | 'form'> {
  /** Disables both buttons. */
  busy?: boolean;
  /** Disables only the main button. */
  disabled?: boolean;
  onCancel(): void;
  onConfirm?(): void;
}

/** 取消 and the main button, as they end a footer. The children are the main button's label. */
export function DialogButtons({ busy, disabled, onCancel, onConfirm, ...main }: DialogButtonsProps) {
  return (
    <>
      <Button color="inherit" disabled={busy} onClick={() => onCancel()}>
        取消
      </Button>
      <Button {...main} variant="contained" disabled={busy || disabled} onClick={() => onConfirm?.()} />
    </>
  );
}
