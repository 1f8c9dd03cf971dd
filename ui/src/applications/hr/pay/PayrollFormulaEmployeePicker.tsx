/*
 * Lets the user choose employees from a searchable, virtualised list. The choice is a local copy
 * of the selection passed in: toggling a row changes the copy, confirming hands it back as a
 * whole, and closing drops it. The search narrows the rows but not the choice, so people hidden by
 * a query stay chosen and are still counted in the footer.
 */
import { useState } from 'react';
import type { PayrollAssignmentOption } from '../../../../../common/api/hr';
import {
  Box,
  Checkbox,
  cleanTokens,
  DialogButtons,
  EmptyState,
  isHrFeatureEnabled,
  listEntry,
  MemberAvatar,
  OverlayFrame,
  SearchField,
  ToneChip,
  Typography,
  VirtualRows,
} from '../../../kit';

interface PickerProps {
  employees: PayrollAssignmentOption[];
  selectedIds: string[];
  onClose(): void;
  onConfirm(ids: string[]): void;
}

/**
 * With the department feature off this gives an empty text, which takes the department out of both
 * the search and the row's second line.
 */
const departmentOf = (employee: PayrollAssignmentOption) => (isHrFeatureEnabled('department') ? employee.departmentName : '');

export function PayrollFormulaEmployeePicker({ employees, selectedIds, onClose, onConfirm }: PickerProps) {
  // `selectedIds` is read only on mount; later changes of the prop do not reach an open picker.
  const [chosen, setChosen] = useState(selectedIds);
  const [query, setQuery] = useState('');
  // Ignores case and matches any part of any of the five texts, so "li" finds "Li Wei" and
  // "Malin". Absent texts count as empty, and an empty query matches everyone. The linked
  // formula's name is searched too, which finds the employees of one formula.
  const found = employees.filter(one =>
    [one.realName, one.employeeNo, departmentOf(one), one.positionName, one.assignedFormulaName].some(text =>
      (text ?? '').toLowerCase().includes(query.toLowerCase()),
    ),
  );
  // Removes a chosen id or appends a new one: with a and b chosen, toggling b leaves a, and
  // toggling b again puts it back at the end.
  const toggle = (id: string) => setChosen(chosen.includes(id) ? chosen.filter(other => other !== id) : [...chosen, id]);
  const placeholder = isHrFeatureEnabled('department') ? '搜索姓名、工号、部门或职位' : '搜索姓名、工号或职位';
  return (
    <OverlayFrame
      title="选择适用员工"
      subtitle="同一员工只能关联一个薪资公式，冲突员工不可选择"
      height={640}
      flush
      onClose={onClose}
      footer={
        <>
          <Box sx={{ flex: 1 }}>已选择 {chosen.length} 人</Box>
          <DialogButtons onCancel={onClose} onConfirm={() => onConfirm(chosen)}>
            确认选择
          </DialogButtons>
        </>
      }
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5, flex: 1, minWidth: 0, px: 3, pt: 2 }}>
        <SearchField apply="typing" width={552} placeholder={placeholder} value={query} onSearch={setQuery} />
        {found.length === 0 ? (
          <EmptyState title="没有找到员工" />
        ) : (
          <VirtualRows items={found} keyOf={one => one.id} rowHeight={56} gap={4} sx={{ flex: 1, minHeight: 0 }}>
            {(one, isFirst) => (
              <EmployeeRow employee={one} first={isFirst} chosen={chosen.includes(one.id)} onToggle={() => toggle(one.id)} />
            )}
          </VirtualRows>
        )}
      </Box>
    </OverlayFrame>
  );
}

interface EmployeeRowProps {
  employee: PayrollAssignmentOption;
  /** The list's tab stop; the arrow keys lead to the other rows. */
  first: boolean;
  chosen: boolean;
  onToggle(): void;
}

function EmployeeRow({ employee, first, chosen, onToggle }: EmployeeRowProps) {
  const { realName, employeeNo, positionName, selectable, assignedFormulaName } = employee;
  // Dims employees who are not selectable. It is spread last into the row's styles.
  const look = selectable ? { cursor: 'pointer' } : { cursor: 'not-allowed', opacity: 0.66 };
  // The row is a `label`, so a click anywhere on it reaches the checkbox. Its height of 56 has to
  // match the `rowHeight` given to `VirtualRows`, which places the rows by that number.
  return (
    <Box
      component="label"
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        height: 56,
        pr: 1.5,
        borderRadius: 1,
        backgroundColor: chosen ? cleanTokens.color.brandSoft : undefined,
        ...look,
      }}
    >
      <Checkbox
        checked={chosen}
        readOnly={!selectable}
        sx={selectable ? undefined : { color: 'action.disabled', cursor: 'inherit' }}
        onChange={onToggle}
        slotProps={{ input: { ...listEntry(first), 'aria-disabled': !selectable } }}
      />
      <MemberAvatar name={realName} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <b>{realName}</b>{' '}
        <Typography variant="caption" color="textSecondary">
          工号 {employeeNo || '—'}
        </Typography>
        <Typography component="div" variant="caption" color="textSecondary" noWrap>
          {[departmentOf(employee), positionName || '未填写职位'].filter(Boolean).join(' · ')}
        </Typography>
      </Box>
      {!selectable && <ToneChip tone="warning" label={`已关联：${assignedFormulaName || '其他公式'}`} />}
    </Box>
  );
}
