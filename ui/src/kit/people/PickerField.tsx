/*
 * Shows a choice of accounts, employees or departments as a button, a text field or chips, and
 * opens a dialog to change it. The kind, and whether a source is given, decide which dialog is
 * rendered. Each dialog reports in its own shape, which is mapped to Picked and goes through
 * `take`, where locked entries are kept, onChange is called and the dialog is closed. The value
 * belongs to the parent; only the open flag is state here.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import Typography from '@mui/material/Typography';
import { useCallback, useState } from 'react';
import type { FieldProps } from '../form/fields';
import { PickerTextField } from '../form/PickerTextField';
import { AddIcon, ChevronRightIcon } from '../icons';
import { DepartmentPickerDialog } from './DepartmentPickerDialog';
import { EmployeePickerDialog } from './EmployeePickerDialog';
import { isHrFeatureEnabled } from './hrFeatures';
import { MemberAccountPicker } from './MemberAccountPicker';
import { MemberAvatar } from './MemberAvatar';
import { MemberDepartmentPicker } from './MemberDepartmentPicker';
import type { PickerDepartment, PickerMember } from './memberPicking';
import { PickerFieldButton } from './PickerFieldButton';
import type { EmployeeSource } from './useEmployeeList';

/** An account's user id, an employee's archive id or a department's id, with what is shown for it. */
export interface Picked {
  id: string;
  name: string;
  avatarUrl?: string;
}

/**
 * Default texts for each kind; a title or placeholder from the caller takes precedence. The unit
 * is the counting word that pickedSummary puts after the total.
 */
const kinds = {
  account: { placeholder: '选择团队成员', title: '选择团队成员账号', unit: '人' },
  employee: { placeholder: '选择员工', title: '选择员工', unit: '人' },
  department: { placeholder: '选择部门', title: '选择部门', unit: '个部门' },
};

/** The first two names, plus the total if there are more. */
export const pickedSummary = (picked: Picked[], unit: string): string =>
  picked
    .slice(0, 2)
    .map(({ name }) => name)
    .join('、') + (picked.length > 2 ? ` 等 ${picked.length} ${unit}` : '');

/** A field for people or departments: it shows the choice and opens the picker of its kind. */
export function PickerField({
  kind,
  value,
  onChange,
  multiple = true,
  look = 'button',
  title,
  source,
  lockedIds = [],
  excludedIds = [],
  employees,
  name,
  label,
  required,
  disabled,
  error,
  helperText,
  placeholder,
}: FieldProps<Picked[]> & {
  kind: keyof typeof kinds;
  multiple?: boolean;
  /**
   * 'chips' draws each entry with its own delete button, which calls onChange without the dialog;
   * the other two show only the summary.
   */
  look?: 'button' | 'field' | 'chips';
  title?: string;
  /** Picks from these lists in place of the server's. */
  source?: { members: PickerMember[]; departments: PickerDepartment[] };
  /** Ids that can't be deselected. */
  lockedIds?: string[];
  /** Can't be chosen. */
  excludedIds?: string[];
  /**
   * Reaches only the employee dialog, as its `source`; the `source` prop above has no effect for
   * that kind.
   */
  employees?: EmployeeSource;
}) {
  const [open, setOpen] = useState(false);
  // Keeps one identity across renders, so the dialogs receive a stable onClose.
  const close = useCallback(() => setOpen(false), []);
  // Must stay below the hooks, which have to run in the same order on every render. With the
  // feature off a department field draws nothing, whatever its look.
  if (kind === 'department' && !isHrFeatureEnabled('department')) return null;

  const texts = kinds[kind];
  // For three accounts A, B and C this is "A、B 等 3 人"; for two it is just "A、B".
  const summary = pickedSummary(value, texts.unit);
  // The common end of all four dialogs, called with the complete new choice and not with a
  // difference.
  const take = (picked: Picked[]) => {
    // Locked entries are kept, whatever the picker returns.
    const kept = value.filter(item => lockedIds.includes(item.id) && !picked.some(other => other.id === item.id));
    // With a value of locked A and unlocked B, a result of C alone gives A, C: A is put back in
    // front and B is gone. A locked entry that the picker did return is taken from its result, so
    // it doesn't appear twice.
    onChange([...kept, ...picked]);
    setOpen(false);
  };
  const shared = { open, title: title ?? texts.title, multiple, onClose: close };
  const ids = value.map(({ id }) => id);
  // Guards all three looks, in addition to the disabled state that their controls receive.
  const show = () => !disabled && setOpen(true);

  // Locked and excluded ids reach each dialog differently. With a source, excluded members are
  // removed from the list, while excluded departments stay in the tree as locked rows, so their
  // children can still be reached. The employee dialog gets locked ids as excluded and not as
  // selected, and relies on `take` to put them back.
  return (
    <>
      {look === 'button' && (
        <PickerFieldButton
          label={label}
          required={required}
          disabled={disabled}
          error={error}
          helperText={helperText}
          icon={kind === 'department' ? 'department' : 'member'}
          summary={summary}
          placeholder={placeholder ?? texts.placeholder}
          onClick={show}
        />
      )}
      {look === 'field' && (
        <PickerTextField
          name={name}
          label={label}
          text={summary}
          shrink
          inputName={label ?? texts.placeholder}
          placeholder={placeholder ?? texts.placeholder}
          required={required}
          disabled={disabled}
          error={error}
          helperText={helperText}
          open={open}
          icon={<ChevronRightIcon fontSize="small" />}
          onOpen={show}
        />
      )}
      {look === 'chips' && (
        <Box role="group" aria-label={label}>
          {label && (
            <Typography variant="caption" component="div" sx={{ mb: 0.5, fontWeight: 600 }}>
              {label}
              {required && ' *'}
            </Typography>
          )}
          <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 0.75 }}>
            {value.map(item => (
              <Chip
                key={item.id}
                label={item.name}
                avatar={kind === 'department' ? undefined : <MemberAvatar name={item.name} url={item.avatarUrl} size={16} />}
                disabled={disabled}
                onDelete={lockedIds.includes(item.id) ? undefined : () => onChange(value.filter(other => other.id !== item.id))}
                sx={{ maxWidth: 200 }}
              />
            ))}
            <Button variant="text" startIcon={<AddIcon />} disabled={disabled} aria-haspopup="dialog" onClick={show}>
              {placeholder ?? texts.placeholder}
            </Button>
          </Box>
          {helperText && (
            <Typography variant="caption" component="div" color={error ? 'error' : 'textSecondary'}>
              {helperText}
            </Typography>
          )}
        </Box>
      )}
      {source && kind !== 'employee' ? (
        <MemberDepartmentPicker
          {...shared}
          mode={kind === 'department' ? 'department' : 'member'}
          members={source.members.filter(({ id }) => !excludedIds.includes(id))}
          departments={source.departments}
          selectedIds={ids}
          lockedIds={kind === 'department' ? [...lockedIds, ...excludedIds] : lockedIds}
          onConfirm={picked => {
            // Later entries overwrite earlier ones: the lists supply current names, while the old
            // value still covers an id that has left them. If the value says "Old" for an id and
            // the list says "New", the result is "New".
            const known = new Map<string, Picked>(
              [...value, ...(kind === 'department' ? source.departments : source.members)].map(item => [item.id, item]),
            );
            // Keeps the order of the returned ids and skips those found nowhere. Copying three
            // fields keeps list data such as a member's subtitle out of onChange.
            take(picked.flatMap(id => known.get(id) ?? []).map(({ id, name, avatarUrl }) => ({ id, name, avatarUrl })));
          }}
        />
      ) : kind === 'account' ? (
        <MemberAccountPicker
          {...shared}
          value={value.map(({ id, name: displayName, avatarUrl }) => ({ userId: id, displayName, avatarUrl }))}
          isMemberSelectable={member => !excludedIds.includes(member.userId) && !lockedIds.includes(member.userId)}
          onConfirm={async members =>
            take(members.map(({ userId, displayName, avatarUrl }) => ({ id: userId, name: displayName, avatarUrl })))
          }
        />
      ) : kind === 'employee' ? (
        <EmployeePickerDialog
          {...shared}
          source={employees}
          idList={ids.filter(id => !lockedIds.includes(id))}
          excludeEmployeeIds={[...lockedIds, ...excludedIds]}
          onConfirm={(_, items) => take(items.map(({ id, realName, avatarUrl }) => ({ id, name: realName, avatarUrl })))}
        />
      ) : (
        <DepartmentPickerDialog
          {...shared}
          idList={ids}
          disabledIdList={[...lockedIds, ...excludedIds]}
          onConfirm={(_, departments) => take(departments.map(({ id, name }) => ({ id, name })))}
        />
      )}
    </>
  );
}
