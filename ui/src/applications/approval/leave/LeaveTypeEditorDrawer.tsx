/*
 * Holds the form for creating or changing a leave type and passes it to three sections that edit
 * it together. Their partial changes go through one shared function, so dependent fields are
 * adjusted in one place. On saving an existing type, the user's edits are first laid over the
 * stored version, then the result is turned into a payload, validated and sent. The drawer closes
 * only once the save has succeeded, and it is locked while merging or saving.
 */
import { useState } from 'react';
import type { HrLeaveType, HrLeaveTypeForm } from '../../../../../common/api/approval';
import {
  buildLeaveTypePayload,
  changeLeaveTypeForm,
  createLeaveTypeForm,
  normalizeStoredLeaveType,
  validateLeaveType,
} from '../../../../../common/approval';
import { enterpriseApi } from '../../../api';
import { Box, DialogButtons, Divider, findInList, type StoredRecord, toast, useChanges, useOverStored, useSave } from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { LeaveIcon } from '../icons';
import { column, row } from '../look';
import { LeaveDurationSection } from './LeaveDurationSection';
import { LeaveGrantRuleSection } from './LeaveGrantRuleSection';
import { LeaveTypeBasicSection } from './LeaveTypeBasicSection';

/**
 * Field names for describing stored changes; fields not listed here share one general label.
 */
const labels: Partial<Record<string, string>> = { typeName: '假期名称', unit: '请假单位', scopes: '适用人员', fixedQuota: '发放额度' };

const storedType = ({ id }: HrLeaveType): StoredRecord<HrLeaveTypeForm> => ({
  // The type is looked up by id in the full list and normalized like the form's starting value.
  // Without the same normalization, mere differences in shape could look like changes.
  read: async () =>
    normalizeStoredLeaveType(await findInList(id, async () => ({ items: (await enterpriseApi.listHrLeaveTypes(true)).leaveTypes }))),
  labelOf: ([name]) => labels[name] ?? '假期规则',
});

/** Creates a leave type, or changes the given one. */
export function LeaveTypeEditorDrawer({ value, onClose }: { value?: HrLeaveType; onClose(): void }) {
  // The initializer runs once per mount, so a new value from the parent does not overwrite what is
  // being edited.
  const [form, setForm] = useState(() => (value ? normalizeStoredLeaveType(value) : createLeaveTypeForm()));
  const { changed } = useChanges(form);
  const save = useSave(
    'leave-types',
    (payload: HrLeaveTypeForm, call) =>
      call.store(
        value,
        async key => (await enterpriseApi.createHrLeaveType(payload, key)).leaveType,
        async ({ id }) => (await enterpriseApi.updateHrLeaveType(id, payload)).leaveType,
      ),
    { success: value ? '假期类型已更新' : '假期类型已创建', failure: '保存假期类型失败' },
  );

  // The version the edits are based on. Comparing it with the form shows what the user changed,
  // and comparing it with the stored type shows what changed elsewhere.
  const [opened, setOpened] = useState(form);
  const { layOver, busy: merging } = useOverStored();
  async function submit() {
    // A new type has nothing stored to compare with, so the form is taken as it is.
    const merged = value ? await layOver(opened, form, storedType(value)) : { value: form, current: opened };
    // Without a merged result nothing is saved, and the form keeps the user's edits.
    if (!merged) return;
    // Both states are updated before validation, so if validation or saving fails, the next
    // attempt starts from the merged form and the newer stored version.
    setForm(merged.value);
    setOpened(merged.current);
    // Built from merged.value because form still holds the value from before the merge during this
    // run.
    const payload = buildLeaveTypePayload(merged.value);
    const problem = validateLeaveType(payload);
    if (problem) toast.warning(problem);
    else if ((await save.run(payload)).ok) onClose();
  }

  const section = {
    value: form,
    // The updater form applies each change to the latest state, so two quick changes do not
    // overwrite each other. The last argument tells the helper whether the type is new.
    onChange: (changes: Partial<HrLeaveTypeForm>) => setForm(now => changeLeaveTypeForm(now, changes, !value)),
  };
  return (
    <ApprovalOverlay
      as="drawer"
      width={880}
      title={value ? `编辑${value.typeName || '假期'}` : '添加假期类型'}
      description="配置适用人员、核算方式、发放与余额生命周期"
      icon={<LeaveIcon />}
      closeLabel="关闭假期类型编辑"
      busy={save.busy || merging}
      unsaved={changed}
      onClose={onClose}
      footer={
        <Box data-leave-policy-actions="" sx={row}>
          <DialogButtons busy={save.busy || merging} onConfirm={submit}>
            {save.busy ? '保存中…' : '保存'}
          </DialogButtons>
        </Box>
      }
    >
      <Box data-leave-policy-scroll="" inert={save.busy || merging} sx={{ ...column, gap: 2.5 }}>
        <LeaveTypeBasicSection {...section} editing={value !== undefined} />
        <Divider />
        <LeaveDurationSection {...section} />
        <Divider />
        <LeaveGrantRuleSection {...section} />
      </Box>
    </ApprovalOverlay>
  );
}
