/*
 * Creates, edits and deletes a task group in one dialog. `toForm` builds the form values, both at
 * the start and when the stored group is reread, and `TaskGroupDialog` saves them and tells
 * `groups` the result so that the sidebar follows. `GroupFields` draws the inputs and opens the
 * pickers for managers, departments and members. The dialog is hidden while a picker or the delete
 * question is open.
 */
import { useState } from 'react';
import { type CollaborationGroup, type CollaborationGroupFields, collaborationApi } from '../../../api';
import {
  Box,
  confirm,
  DefinedFields,
  FieldGroup,
  FolderIcon,
  FormDialog,
  type FormStore,
  findInList,
  PickerFieldButton,
  readPage,
  Switch,
  useSave,
} from '../../../kit';
import { ChoiceToggle } from '../ChoiceToggle';
import { caption, column, row } from '../look';
import { PersonBadge, TeamPicker, useTeam } from '../team';
import type { TaskGroups } from './useTaskGroups';

type Form = CollaborationGroupFields;
const palette = ['#F56616', '#2563EB', '#16A34A', '#7C3AED', '#DB2777', '#0891B2'];
const visibilities = [
  { value: 'enterprise', label: '团队全员' },
  { value: 'restricted', label: '指定成员或部门' },
];

/**
 * The keys are the form fields that hold lists of ids; `labels`, the buttons and the pickers all
 * rely on that match.
 */
const pickers = {
  managerUserIds: {
    label: '分组管理员',
    placeholder: '选择可以编辑该分组的成员',
    helperText: '分组管理员可以编辑名称、可见范围、关联部门和管理员设置，但不能删除分组。',
    title: '选择分组管理员',
  },
  departmentIds: {
    label: '关联部门',
    placeholder: '选择部门',
    helperText: '关联部门用于控制指定范围可见，并可作为部门任务自动入组的依据。',
    title: '选择关联部门',
  },
  memberUserIds: {
    label: '额外可见成员',
    placeholder: '选择成员',
    helperText: '用于补充不在关联部门内、但需要访问此分组的成员。',
    title: '选择额外可见成员',
  },
};
type Picked = keyof typeof pickers;

/**
 * Copies only what can be edited. A new group starts visible to the whole team, with automatic
 * assignment off.
 */
const toForm = (group?: CollaborationGroup): Form => ({
  name: group?.name ?? '',
  visibilityMode: group?.visibilityMode ?? 'enterprise',
  autoAssignDepartmentTasks: group?.autoAssignDepartmentTasks ?? false,
  memberUserIds: group?.memberUserIds ?? [],
  departmentIds: group?.departmentIds ?? [],
  managerUserIds: group?.managerUserIds ?? [],
});

/**
 * Looks the group up in the paged group list and reduces it to form values, so it compares
 * directly with what the dialog started from.
 */
const readGroup = (id: string) => findInList(id, async page => readPage(await collaborationApi.groups(page), 'groups')).then(toForm);

const labels: Partial<Record<string, string>> = {
  name: '分组名称',
  visibilityMode: '谁可以看到这个分组',
  autoAssignDepartmentTasks: '部门任务自动入组',
  ...Object.fromEntries(Object.entries(pickers).map(([key, { label }]) => [key, label])),
};
/**
 * `textOf` has wording only for the two visibility modes; for a name, a switch or a list of ids it
 * returns undefined.
 */
const storedGroup = ({ id }: CollaborationGroup) => ({
  read: () => readGroup(id),
  labelOf: ([name]: string[]) => labels[name],
  textOf: (value: unknown) => visibilities.find(option => option.value === value)?.label,
});

/**
 * A restricted group needs at least one manager, department or member; a single manager is enough.
 * A group for the whole team needs only a name that isn't blank.
 */
const isComplete = (form: Form) =>
  form.name.trim() !== '' &&
  (form.visibilityMode === 'enterprise' || [form.memberUserIds, form.departmentIds, form.managerUserIds].some(ids => ids.length > 0));

export function TaskGroupDialog({ group, groups, onClose }: { group?: CollaborationGroup; groups: TaskGroups; onClose(): void }) {
  const [picking, setPicking] = useState<Picked>();
  const [asking, setAsking] = useState(false);
  const save = useSave(
    'collaboration-counts',
    async (form: Form, call) => {
      const body = { ...form, name: form.name.trim() };
      // The number of groups loaded becomes the new group's position and picks its colour: with
      // seven, the position is 7 and 7 % 6 = 1 takes the second colour. The remainder lets the
      // palette start over. An update sends neither value.
      const sortOrder = groups.items.length;
      // Takes one function for creating and one for updating; `group` is undefined for a new one.
      // The key goes along only with creating.
      const saved = await call.store(
        group,
        async key => (await collaborationApi.createGroup({ ...body, sortOrder, color: palette[sortOrder % palette.length] }, key)).group,
        async ({ id }) => (await collaborationApi.updateGroup(id, body)).group,
      );
      groups.showSaved(saved, !group);
    },
    { success: group ? '分组设置已更新' : '分组已创建', failure: '保存分组失败' },
  );
  const remove = useSave('collaboration-counts', (id: string) => collaborationApi.deleteGroup(id), {
    success: '分组已删除，任务仍保留',
    failure: '删除分组失败',
  });

  // Hides the form while the question is open. The deletion runs from within the question, and its
  // outcome decides what follows: unless the group was removed, the form comes back with its
  // values and nothing else changes.
  async function removeGroup({ id, name }: CollaborationGroup) {
    setAsking(true);
    const message = `删除“${name}”后，分组中的任务不会被删除，只会回到未分组状态。`;
    const removed = await confirm({ title: '删除任务分组', message, confirmText: '删除分组', danger: true }, () => remove.run(id));
    setAsking(false);
    if (!removed) return;
    // The list drops the group before the dialog closes, so the sidebar doesn't go on offering a
    // deleted group.
    groups.showRemoved(id);
    onClose();
  }

  return (
    <FormDialog
      title={group ? '编辑任务分组' : '新建任务分组'}
      subtitle="设置名称、自动入组和分组可见范围"
      icon={<FolderIcon />}
      hidden={picking !== undefined || asking}
      start={toForm(group)}
      stored={group && storedGroup(group)}
      ready={isComplete}
      submitText={group ? '保存设置' : '创建分组'}
      leftCommands={group?.canDelete ? [{ label: '删除分组', danger: true, onClick: () => removeGroup(group) }] : []}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => <GroupFields form={form} group={group} picking={picking} onPicking={setPicking} />}
    </FormDialog>
  );
}

function GroupFields({
  form,
  group,
  picking,
  onPicking,
}: {
  form: FormStore<Form>;
  group?: CollaborationGroup;
  picking?: Picked;
  onPicking(picked?: Picked): void;
}) {
  const { currentUserId, people, departments } = useTeam();
  const { values } = form;
  // A group not yet saved has no creator, so the current user stands in.
  const creatorId = group?.createdByUserId ?? currentUserId;
  const hasDepartments = values.departmentIds.length > 0;

  function pickerButton(key: Picked) {
    const { title: _title, ...texts } = pickers[key];
    const ofDepartments = key === 'departmentIds';
    const ids = values[key];
    // Ids without a known name drop out: `?? []` gives an empty list, which `flatMap` flattens to
    // nothing.
    const names = ids.flatMap(id => (ofDepartments ? departments.find(entry => entry.id === id)?.name : people.get(id)?.displayName) ?? []);
    // Shows two names at most, but the number counts all ids, also those without a name. Five
    // people read as two names followed by 等 5 人; two ids show just the names.
    const summary = names.slice(0, 2).join('、') + (ids.length > 2 ? ` 等 ${ids.length} ${ofDepartments ? '个部门' : '人'}` : '');
    return <PickerFieldButton {...texts} summary={summary} icon={ofDepartments ? 'department' : 'member'} onClick={() => onPicking(key)} />;
  }
  function take(key: Picked, ids: string[]) {
    // The creator is never stored among the managers, even if the list passed in has them. The
    // picker for managers is also given the creator as `without`.
    form.set({ [key]: key === 'managerUserIds' ? ids.filter(id => id !== creatorId) : ids });
    // Without departments the switch is disabled and shown as off. Clearing the value too keeps a
    // hidden `true` from being saved, or from coming back once a department is chosen again.
    if (key === 'departmentIds' && ids.length === 0) form.set({ autoAssignDepartmentTasks: false });
  }

  return (
    <Box sx={column}>
      <DefinedFields form={form} fields={[{ key: 'name', label: '分组名称', placeholder: '例如：品牌日常、内容制作' }]} />
      <FieldGroup title="创建人">
        <PersonBadge userId={creatorId} fallback={group ? '已停用成员' : '当前用户'} />
      </FieldGroup>
      {pickerButton('managerUserIds')}
      {pickerButton('departmentIds')}
      <Box sx={{ ...row, justifyContent: 'space-between' }}>
        <div>
          部门任务自动入组
          <Box sx={caption}>
            {hasDepartments ? '开启后，负责人属于关联部门的任务会自动加入该分组。' : '请先选择关联部门，再开启自动入组。'}
          </Box>
        </div>
        <Switch
          checked={hasDepartments && values.autoAssignDepartmentTasks}
          disabled={!hasDepartments}
          onChange={(_, on) => form.set({ autoAssignDepartmentTasks: on })}
          slotProps={{ input: { role: 'switch', 'aria-label': '关联部门成员负责的任务自动入组' } }}
        />
      </Box>
      <FieldGroup title="谁可以看到这个分组">
        <ChoiceToggle
          label="谁可以看到这个分组"
          options={visibilities}
          value={values.visibilityMode}
          onChange={visibilityMode => form.set({ visibilityMode })}
        />
      </FieldGroup>
      {values.visibilityMode === 'restricted' && (
        <>
          {pickerButton('memberUserIds')}
          <Box sx={caption}>组内任务同时继承分组可见范围；任务创建人、负责人、协作人和单独设置的可见人仍可访问任务。</Box>
        </>
      )}
      {picking && (
        <TeamPicker
          mode={picking === 'departmentIds' ? 'department' : 'member'}
          title={pickers[picking].title}
          without={picking === 'managerUserIds' ? creatorId : undefined}
          selectedIds={values[picking]}
          onConfirm={ids => take(picking, ids)}
          onClose={() => onPicking(undefined)}
        />
      )}
    </Box>
  );
}
