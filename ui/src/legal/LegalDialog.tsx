import { FormDialog, type FormDialogProps } from '../kit';

/** The form of a record: sections in two columns, what is wrong with it in a line. */
export function LegalDialog<Form extends object>(props: FormDialogProps<Form>) {
  return <FormDialog className="lc-next-dialog-root" width={680} columns={2} problemsAs="line" {...props} />;
}
