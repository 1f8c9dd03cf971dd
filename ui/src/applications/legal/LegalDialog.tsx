import { FormDialog, type FormDialogProps } from '../../kit';

const unsaved = { title: '放弃未保存的修改？', message: '关闭后，填写的内容会丢失。', confirmText: '放弃修改', danger: true };

/** The form of a record: sections in two columns, what is wrong with it in a line. */
export function LegalDialog<Form extends object>(props: FormDialogProps<Form>) {
  return <FormDialog className="lc-next-dialog-root" width={680} columns={2} problemsAs="line" askBeforeDiscard={unsaved} {...props} />;
}
