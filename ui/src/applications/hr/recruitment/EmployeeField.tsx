import { useState } from 'react';
import { EmployeePickerDialog, type FieldProps, MemberIcon, type Picked, PickerTextField, RemoveButton } from '../../../kit';

/** One employee, chosen in the picker. With `clearLabel` the field has a clear button. */
export function EmployeeField({
  value,
  onChange,
  title,
  clearLabel,
  ...field
}: FieldProps<Picked | undefined> & { title: string; clearLabel?: string }) {
  const [picking, setPicking] = useState(false);
  const end =
    clearLabel && value ? (
      // A click on the field opens the picker; one on this button must not.
      <span onClick={event => event.stopPropagation()} onKeyDown={event => event.stopPropagation()} role="none">
        <RemoveButton label={clearLabel} onClick={() => onChange(undefined)} />
      </span>
    ) : (
      <MemberIcon fontSize="small" />
    );
  return (
    <>
      <PickerTextField
        {...field}
        shrink
        text={value?.name ?? ''}
        inputName={field.label ?? title}
        icon={end}
        open={picking}
        onOpen={() => setPicking(true)}
      />
      <EmployeePickerDialog
        open={picking}
        title={title}
        multiple={false}
        idList={value ? [value.id] : []}
        onClose={() => setPicking(false)}
        onConfirm={(_ids, [employee]) => {
          onChange(employee && { id: employee.id, name: employee.realName });
          setPicking(false);
        }}
      />
    </>
  );
}
