/*
 * Shows the account, employee and department pickers, each opened from a field that sums up what
 * was chosen. `picking` names the one dialog that is open and `chosen` holds the result for each
 * kind. A field's click sets `picking`, the dialog opens with the current choice, and confirming
 * passes through `take`, which stores the result and closes the dialog. The two department tree
 * selects keep their own state and need no dialog.
 */
import { useState } from 'react';
import {
  Box,
  DepartmentPickerDialog,
  DepartmentTreeSelect,
  EmployeePickerDialog,
  MemberAccountPicker,
  MemberDepartmentPicker,
  PageContainer,
  PageHeader,
  type Picked,
  PickerFieldButton,
  pickedSummary,
} from '..';

/**
 * Even indexes belong to `d3` and odd ones to `d2`, so `u1` and `u3` share a department.
 */
const members = ['欧阳明月', '王小明', 'Li Na', '陈思远'].map((name, index) => ({
  id: `u${index}`,
  name,
  subtitle: `1380000000${index}`,
  departmentIds: [index % 2 ? 'd2' : 'd3'],
}));
/**
 * `parentId` builds the tree: `d3` lies under `d2`, which lies under `d1`, while `d4` is a second
 * root.
 */
const departments = [
  { id: 'd1', name: '研发中心' },
  { id: 'd2', name: '前端组', parentId: 'd1' },
  { id: 'd3', name: '平台基础设施与开发者体验小组', parentId: 'd2' },
  { id: 'd4', name: '行政部' },
];

/**
 * A large list spread evenly: the remainder by 4 puts 2,500 members in each of `d1` to `d4`.
 */
const everyone = Array.from({ length: 10_000 }, (_, index) => ({
  id: `m${index}`,
  name: `成员 ${index + 1}`,
  departmentIds: [`d${(index % 4) + 1}`],
}));

/**
 * Names a field and its dialog together; the same key selects the entry in `chosen` and the value
 * of `picking`.
 */
type Kind = 'account' | 'employee' | 'department' | 'given' | 'everyone';

export default function Pickers() {
  // Starts with `u1`, `u2` and `u3` chosen for `given`. `u1` is also the locked id of that picker,
  // so it has to be part of this start value.
  const [chosen, setChosen] = useState<Partial<Record<Kind, Picked[]>>>({ given: members.slice(1) });
  const [picking, setPicking] = useState<Kind>();
  const [filter, setFilter] = useState('');
  const [led, setLed] = useState<string[]>([]);

  // A kind without a choice yet gives an empty list, not undefined.
  const idsOf = (kind: Kind) => (chosen[kind] ?? []).map(({ id }) => id);
  const field = (kind: Kind, unit = '人') => ({
    placeholder: '请选择',
    summary: pickedSummary(chosen[kind] ?? [], unit),
    onClick: () => setPicking(kind),
  });
  // Since `picking` holds a single kind, opening one dialog closes any other. Closing without
  // confirming leaves `chosen` as it was.
  const dialog = (kind: Kind) => ({ open: picking === kind, multiple: true, onClose: () => setPicking(undefined) });
  // Replaces the choice of this kind only and keeps the others. An empty `picked` is stored too
  // and clears the field.
  function take(kind: Kind, picked: Picked[]) {
    setChosen({ ...chosen, [kind]: picked });
    setPicking(undefined);
  }
  const fromList = (kind: Kind, list: typeof everyone) => ({
    ...dialog(kind),
    mode: 'member' as const,
    members: list,
    departments,
    selectedIds: idsOf(kind),
    // Turns the confirmed ids back into entries. The result follows the order of `list`, not of
    // the ids: `['u3', 'u0']` gives `u0`, then `u3`. Ids that are not in the list drop out.
    onConfirm: (ids: string[]) =>
      take(
        kind,
        list.filter(({ id }) => ids.includes(id)),
      ),
  });
  return (
    <PageContainer>
      <PageHeader title="人员和部门" description="账号和员工档案是两回事：字段说明选择的是哪一种" />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(280px, 1fr))', gap: 2.5, mt: 1, alignItems: 'start' }}>
        <PickerFieldButton {...field('account')} label="协作成员" helperText="可以查看并修改任务" />
        <PickerFieldButton {...field('employee')} label="参与考核的员工" required />
        <PickerFieldButton {...field('department', '个部门')} label="适用部门" icon="department" error helperText="请至少选择一个部门" />
        <PickerFieldButton {...field('given')} label="任务成员" />
        <PickerFieldButton {...field('everyone')} label="通知范围（10,000 人）" />
        <DepartmentTreeSelect label="部门" value={filter} onChange={setFilter} allowAll />
        <DepartmentTreeSelect label="负责的部门" multiple value={led} onChange={setLed} />
      </Box>
      <MemberAccountPicker
        {...dialog('account')}
        value={chosen.account?.map(({ id, name }) => ({ userId: id, displayName: name }))}
        onConfirm={async accounts =>
          take(
            'account',
            accounts.map(({ userId, displayName }) => ({ id: userId, name: displayName })),
          )
        }
      />
      <EmployeePickerDialog
        {...dialog('employee')}
        mayBeEmpty
        idList={idsOf('employee')}
        onConfirm={(_, employees) =>
          take(
            'employee',
            employees.map(({ id, realName }) => ({ id, name: realName })),
          )
        }
      />
      <DepartmentPickerDialog
        {...dialog('department')}
        mayBeEmpty
        idList={idsOf('department')}
        onConfirm={(_, picked) => take('department', picked)}
      />
      <MemberDepartmentPicker {...fromList('given', members)} title="选择任务成员" lockedIds={['u1']} />
      <MemberDepartmentPicker {...fromList('everyone', everyone)} title="选择通知范围" />
    </PageContainer>
  );
}
