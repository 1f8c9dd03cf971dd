import { FormDialog, type FormDialogProps } from '../../kit';

const unsaved = { title: '放弃未保存的修改？', message: '关闭后，填写的内容会丢失。', confirmText: '放弃修改', danger: true };

/** A record's form dialog: sections in two columns, with an error alert above them. */
export function LegalDialog<Form extends object>({ stored, ...props }: FormDialogProps<Form>) {
  const merged = stored && { entryKeys: ['url'], ...stored };
  return (
    <FormDialog
      className="lc-next-dialog-root"
      width={680}
      columns={2}
      problemsAs="line"
      askBeforeDiscard={unsaved}
      {...props}
      stored={merged}
    />
  );
}
