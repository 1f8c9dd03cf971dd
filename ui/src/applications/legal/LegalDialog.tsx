import { FormDialog, type FormDialogProps } from '../../kit';

/** A record's form dialog: sections in two columns, with an error alert above them. */
export function LegalDialog<Form extends object>({ stored, ...props }: FormDialogProps<Form>) {
  const merged = stored && { entryKeys: ['url'], ...stored };
  return <FormDialog className="lc-next-dialog-root" width={680} columns={2} problemsAs="line" {...props} stored={merged} />;
}
