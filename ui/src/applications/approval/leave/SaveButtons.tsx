import { Button } from '../../../kit';

/** 取消 and the main button of a leave dialog; neither can be pressed while it saves. */
export function SaveButtons(props: {
  text: string;
  busyText?: string;
  busy: boolean;
  disabled?: boolean;
  onSave(): void;
  onCancel(): void;
}) {
  const { text, busyText = '保存中…', busy } = props;
  return (
    <>
      <Button color="inherit" disabled={busy} onClick={props.onCancel}>
        取消
      </Button>
      <Button variant="contained" disabled={busy || props.disabled} onClick={props.onSave}>
        {busy ? busyText : text}
      </Button>
    </>
  );
}
