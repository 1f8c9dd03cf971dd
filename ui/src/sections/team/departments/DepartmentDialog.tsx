import { useState } from 'react';
import { type Department, enterpriseApi } from '../../../api';
import {
  Box,
  DefinedFields,
  type FieldDefinition,
  FormDialog,
  type FormStore,
  findInList,
  MemberDepartmentPicker,
  PickerFieldButton,
  pickedSummary,
  pickMembersInOrder,
  SearchSelect,
  uniqueIds,
  useSave,
} from '../../../kit';
import { memberRoleLabels } from '../members/memberRules';
import { asLocal, type Organization, possibleParents } from './organization';

/** The department to edit, or the parent of a new one. */
export interface DepartmentDialogState {
  department?: Department;
  parentId?: string;
}

interface DepartmentDialogProps extends DepartmentDialogState {
  organization: Organization;
  onChanged(): void;
  onDelete(department: Department): void;
  onClose(): void;
}

const topLevel = 'top-level';

const toForm = ({ department, parentId }: DepartmentDialogState) => ({
  name: department?.name ?? '',
  parentId: department?.parentId || parentId || topLevel,
  memberUserIds: department?.memberUserIds ?? [],
  managerUserIds: department?.managerUserIds ?? [],
});
type DepartmentForm = ReturnType<typeof toForm>;

const readDepartment = async (id: string): Promise<DepartmentForm> =>
  toForm({ department: await findInList(id, async () => ({ items: (await enterpriseApi.listDepartments()).departments })) });

const toPayload = (form: DepartmentForm) => ({
  ...form,
  // Somebody else may have made a manager of a member who is removed here, or the other way round.
  memberUserIds: uniqueIds([...form.memberUserIds, ...form.managerUserIds]),
  name: form.name.trim(),
  parentId: form.parentId === topLevel ? null : form.parentId,
});

export function DepartmentDialog({ organization, onChanged, onDelete, onClose, ...state }: DepartmentDialogProps) {
  const { department } = state;
  const save = useSave(
    'departments',
    (form: DepartmentForm, call) =>
      call
        .store(
          department && { department },
          key => enterpriseApi.createDepartment(toPayload(form), key),
          stored => enterpriseApi.updateDepartment(stored.department.id, toPayload(form)),
        )
        .finally(onChanged),
    { success: department ? '部门已更新' : '部门已创建', failure: '保存部门失败' },
  );
  const parents = [
    { value: topLevel, label: '无（一级部门）' },
    ...possibleParents(organization, department?.id).map(({ id, name }) => ({ value: id, label: name })),
  ];
  const fields: FieldDefinition<DepartmentForm>[] = [
    { key: 'name', label: '部门名称', required: true, maxLength: 160 },
    { key: 'parentId', label: '上级部门', control: field => <SearchSelect {...field} options={parents} clearable={false} /> },
  ];
  return (
    <FormDialog<DepartmentForm>
      title={department ? '编辑部门' : '新建部门'}
      subtitle="维护部门层级、成员与负责人"
      start={toForm(state)}
      stored={
        department && {
          read: () => readDepartment(department.id),
          labelOf: ([name]) => fields.find(({ key }) => key === name)?.label,
          textOf: value => parents.find(parent => parent.value === value)?.label,
        }
      }
      ready={form => form.name.trim() !== ''}
      leftCommands={department ? [{ label: '删除', danger: true, onClick: () => onDelete(department) }] : []}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2.5 }}>
          <DefinedFields form={form} fields={fields} />
          <PeopleFields form={form} organization={organization} />
        </Box>
      )}
    </FormDialog>
  );
}

const peopleFields = {
  memberUserIds: { label: '部门成员', placeholder: '选择部门成员', helperText: '从团队已启用账号中选择，支持按组织架构筛选。' },
  managerUserIds: { label: '部门负责人', placeholder: '选择部门负责人', helperText: '负责人会自动加入该部门成员。' },
};
type PeopleField = keyof typeof peopleFields;

/** Members and managers. Every manager is a member, whichever of the two is changed. */
function PeopleFields({
  form: { values, set },
  organization: { members, departments },
}: {
  form: FormStore<DepartmentForm>;
  organization: Organization;
}) {
  const [picking, setPicking] = useState<PeopleField>();
  const summaryOf = (ids: string[]) =>
    pickedSummary(
      pickMembersInOrder(members, ids).map(({ userId, displayName }) => ({ id: userId, name: displayName })),
      '人',
    );
  const offered = members
    .filter(member => member.status === 'active')
    .map(({ userId, displayName, avatarUrl, loginPhone, role }) => ({
      id: userId,
      name: displayName,
      avatarUrl,
      subtitle: loginPhone || memberRoleLabels[role],
      departmentIds: departments.filter(({ memberUserIds }) => memberUserIds.includes(userId)).map(({ id }) => id),
    }));

  function confirmPick(ids: string[]) {
    if (picking === 'managerUserIds') set({ managerUserIds: ids, memberUserIds: uniqueIds([...values.memberUserIds, ...ids]) });
    else set({ memberUserIds: ids, managerUserIds: values.managerUserIds.filter(id => ids.includes(id)) });
    setPicking(undefined);
  }

  return (
    <>
      {(Object.keys(peopleFields) as PeopleField[]).map(key => (
        <PickerFieldButton key={key} {...peopleFields[key]} summary={summaryOf(values[key])} onClick={() => setPicking(key)} />
      ))}
      {picking && (
        <MemberDepartmentPicker
          open
          mode="member"
          title={peopleFields[picking].placeholder}
          members={offered}
          departments={asLocal(departments)}
          selectedIds={values[picking]}
          onConfirm={confirmPick}
          onClose={() => setPicking(undefined)}
        />
      )}
    </>
  );
}
