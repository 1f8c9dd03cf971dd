/*
 * Edits the rule that picks the members of a node. MemberSelectorFields chooses the mode, and
 * ModeFields shows the inputs belonging to it. The selector itself lives with the caller: a change
 * produces a new selector for onChange, and the only local state is whether the employee picker is
 * open. FieldChoice is also used for the fields of condition branches.
 */
import { useState } from 'react';
import type { ApprovalMemberSelector, ApprovalTemplateField } from '../../../../../common/api/approval';
import { defaultMemberSelector, highestLevel, memberFields, memberModeLabels } from '../../../../../common/approval';
import { enterpriseApi } from '../../../api';
import { Box, Button, Chip, choicesOf, EmployeePickerDialog, NoticeAlert, useRecord } from '../../../kit';
import { BoundedNumberInput, SelectInput, TextInput } from '../fields';
import { row } from '../look';
import { Caption } from '../texts';

interface SelectorProps {
  selector: ApprovalMemberSelector;
  fields: ApprovalTemplateField[];
  pickerTitle: string;
  disabled: boolean;
  onChange(selector: ApprovalMemberSelector): void;
}

/** Edits how the members of an approver or carbon-copy node are chosen. */
export function MemberSelectorFields(props: SelectorProps) {
  const { selector, fields, disabled, onChange } = props;
  // Choosing members from the form needs a member control in the template. Without one the mode
  // stays visible but disabled, with the reason added to its label.
  const modes = choicesOf(memberModeLabels).map(mode =>
    mode.value === 'form_member' && memberFields(fields).length === 0
      ? { ...mode, label: `${mode.label}（需先添加成员控件）`, disabled: true }
      : mode,
  );
  return (
    <>
      <SelectInput
        label="成员来源"
        options={modes}
        disabled={disabled}
        value={selector.mode}
        onChange={mode => onChange(defaultMemberSelector(mode, fields))}
      />
      <ModeFields {...props} />
    </>
  );
}

/**
 * Switching on selector.mode narrows the selector, so a case can read only the properties of its
 * own mode. Spreading the selector in the handlers keeps the mode and the untouched properties.
 */
function ModeFields(props: SelectorProps) {
  const { selector, fields, disabled, onChange } = props;
  switch (selector.mode) {
    case 'specified':
      return <SpecifiedMembers {...props} archiveIds={selector.archiveIds} />;
    case 'direct_supervisor':
    case 'department_leader': {
      // Both modes store a `level` and share one input; just the label differs.
      const label = selector.mode === 'direct_supervisor' ? '第几级直属上级' : '第几级部门负责人';
      return (
        <BoundedNumberInput
          label={label}
          max={highestLevel}
          disabled={disabled}
          value={selector.level}
          onChange={level => onChange({ ...selector, level })}
        />
      );
    }
    case 'role':
      return (
        <TextInput
          label="角色标识"
          placeholder="例如 finance_manager"
          disabled={disabled}
          value={selector.roleKey}
          onChange={roleKey => onChange({ ...selector, roleKey })}
        />
      );
    case 'form_member':
      // The mode can still be set when the template has no member control, for example after the
      // last one was deleted. The warning then replaces an empty choice.
      return memberFields(fields).length === 0 ? (
        <NoticeAlert severity="warning" colorMode="semantic">
          当前模板没有“成员”控件。这里引用的是申请表单中的成员字段，不是直接选择团队员工；请先返回模板设置添加“成员”控件，或将成员来源改为“指定成员”。
        </NoticeAlert>
      ) : (
        <FieldChoice
          label="表单成员字段"
          helperText="申请人在此字段中选择的成员，将成为本节点的审批人"
          fields={memberFields(fields)}
          disabled={disabled}
          value={selector.fieldKey}
          onChange={fieldKey => onChange({ ...selector, fieldKey })}
        />
      );
    case 'initiator_selected':
      return (
        <Box sx={row}>
          <BoundedNumberInput label="最少人数" disabled={disabled} value={selector.min} onChange={min => onChange({ ...selector, min })} />
          <BoundedNumberInput
            label="最多人数"
            min={selector.min}
            disabled={disabled}
            value={selector.max}
            onChange={max => onChange({ ...selector, max })}
          />
        </Box>
      );
  }
}

/**
 * Shows the chosen members as chips and opens the picker to change them. The picker's confirmed
 * ids become the whole new list; they are not added to the old one.
 */
function SpecifiedMembers({ archiveIds, pickerTitle, disabled, onChange }: SelectorProps & { archiveIds: string[] }) {
  const [picking, setPicking] = useState(false);
  // The joined ids form the record key, so a different selection is a different record: ids 7 and
  // 9 give "7,9". An empty list gives undefined instead of an empty key.
  const { value } = useRecord('approval-node-members', archiveIds.join() || undefined, () =>
    enterpriseApi.resolveEmployeePickerItems(archiveIds),
  );
  // Until the names are loaded, or when an id is not found, filter drops the missing name and the
  // chip shows the bare id.
  const textOf = (id: string) => [value?.items.find(item => item.id === id)?.realName, id].filter(Boolean).join(' · ');
  return (
    <>
      <Button variant="outlined" disabled={disabled} onClick={() => setPicking(true)}>
        选择成员
      </Button>
      <Box sx={{ ...row, flexWrap: 'wrap', mt: -1 }}>
        {archiveIds.map(id => (
          <Chip key={id} size="small" label={textOf(id)} />
        ))}
        {archiveIds.length === 0 && <Caption color="error">请至少选择一名成员</Caption>}
      </Box>
      <EmployeePickerDialog
        open={picking}
        title={pickerTitle}
        multiple
        idList={archiveIds}
        onClose={() => setPicking(false)}
        onConfirm={ids => {
          // Builds the selector from scratch, which is complete because this mode consists of the
          // id list alone.
          onChange({ mode: 'specified', archiveIds: ids });
          setPicking(false);
        }}
      />
    </>
  );
}

/** Selects a form control by its key. A key whose control was deleted is shown as a disabled option. */
export function FieldChoice({
  fields,
  ...select
}: {
  fields: ApprovalTemplateField[];
  label: string;
  helperText?: string;
  disabled: boolean;
  value: string;
  onChange(key: string): void;
}) {
  const options = fields.map(({ key, label }) => ({ value: key, label }));
  // An empty value means nothing has been chosen yet and is not treated as deleted. With controls
  // a and b, the value c gets an extra disabled option, so the select still has an entry matching
  // its value.
  const isGone = select.value !== '' && !options.some(({ value }) => value === select.value);
  return (
    <SelectInput {...select} options={isGone ? [...options, { value: select.value, label: '已删除的控件', disabled: true }] : options} />
  );
}
