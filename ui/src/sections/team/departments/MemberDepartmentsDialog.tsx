/*
 * Lets a user choose the departments of one member and, in restore mode, enables the account again
 * in the same save. The form holds only `wanted`, a list of department ids: the picker writes to
 * it, and nothing is stored until the form is submitted. Saving then fetches the current
 * departments, lets `rewrittenDepartments` work out which member lists differ, sends those updates
 * together and sets the status last.
 */
import { useState } from 'react';
import { type Department, enterpriseApi, type TeamMember } from '../../../api';
import { Box, Button, DepartmentIcon, FormDialog, MemberDepartmentPicker, NoticeAlert, uniqueIds, useSave } from '../../../kit';
import { asLocal, rewrittenDepartments } from './organization';

interface MemberDepartmentsDialogProps {
  member: TeamMember;
  departments: Department[];
  /** The member has left the WeCom directory and is enabled again by saving. */
  restore?: boolean;
  /** Also called after a failed save, part of which may have been stored. */
  onChanged(): void;
  onClose(): void;
}

export function MemberDepartmentsDialog({
  member: { userId, displayName },
  departments,
  restore = false,
  onChanged,
  onClose,
}: MemberDepartmentsDialogProps) {
  const managed = departments.filter(({ managerUserIds }) => managerUserIds.includes(userId));
  const managedIds = managed.map(({ id }) => id);
  // Kept in state so that it stays as it was on the first render: `departments` may be reloaded
  // while the dialog is open, and the difference between `before` and `wanted` must remain what
  // the user changed. Departments the member manages are included even if their `memberUserIds`
  // lack the member.
  const [before] = useState(() =>
    uniqueIds([...departments.filter(({ memberUserIds }) => memberUserIds.includes(userId)).map(({ id }) => id), ...managedIds]),
  );
  const [picking, setPicking] = useState(false);

  async function store({ wanted }: { wanted: string[] }) {
    // The requests replace whole member lists, so they start from fresh ones: others may have joined since the page was loaded.
    const current = (await enterpriseApi.listDepartments()).departments;
    const rewrites = rewrittenDepartments(current, userId, before, wanted).map(({ id, memberUserIds, managerUserIds }) =>
      enterpriseApi.updateDepartment(id, { memberUserIds, managerUserIds }),
    );
    // `allSettled` waits for every update even when one fails, so the reload through `onChanged`
    // starts after all of them have finished. Throwing the first rejection also skips the step
    // below: a member is not enabled again unless every department was stored.
    const refused = (await Promise.allSettled(rewrites)).find(rewrite => rewrite.status === 'rejected');
    if (refused) throw refused.reason;
    if (restore) await enterpriseApi.updateMember(userId, { status: 'active' });
  }
  const save = useSave(
    'departments',
    (form: { wanted: string[] }) => store(form).finally(onChanged),
    restore ? { success: '员工已恢复', failure: '恢复员工失败' } : { success: '成员所属部门已更新', failure: '更新成员所属部门失败' },
  );

  return (
    <FormDialog
      width={480}
      title={restore ? '恢复员工' : '编辑所属部门'}
      submitText={restore ? '恢复员工' : '保存'}
      start={{ wanted: before }}
      problemsOf={({ wanted }) => [restore && wanted.length === 0 && ['', '请先选择恢复后所属的部门']]}
      onSubmit={save.run}
      onClose={onClose}
    >
      {({ values: { wanted }, set }) => (
        <Box sx={{ display: 'grid', gap: 2 }}>
          {restore
            ? `“${displayName}”在最近一次同步中已不在企业微信通讯录。恢复前请选择该员工归属的部门，恢复后账号会重新启用。`
            : `为“${displayName}”选择所属部门；一个成员可以加入多个部门。`}
          {managed.length > 0 && (
            <NoticeAlert severity="warning" colorMode="semantic">
              该成员是“{managed.map(({ name }) => name).join('、')}”的负责人，需先在部门编辑中移除负责人身份，才能退出这些部门。
            </NoticeAlert>
          )}
          <Button variant="outlined" startIcon={<DepartmentIcon />} onClick={() => setPicking(true)}>
            选择部门（已选 {wanted.length} 个）
          </Button>
          {picking && (
            <MemberDepartmentPicker
              open
              mode="department"
              title={`选择${displayName}的所属部门`}
              members={[]}
              departments={asLocal(departments)}
              selectedIds={wanted}
              onClose={() => setPicking(false)}
              onConfirm={ids => {
                // Managed departments are put back whatever was picked: confirming only `a` for a
                // manager of `b` gives both `a` and `b`.
                set({ wanted: uniqueIds([...ids, ...managedIds]) });
                setPicking(false);
              }}
            />
          )}
        </Box>
      )}
    </FormDialog>
  );
}
