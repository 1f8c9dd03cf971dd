/*
 * Edits the settings of a template and, below them, those of the control selected in the preview.
 * Nothing is stored here: template inputs report just the changed properties, whereas control
 * inputs report a complete new field built from the current one. Settings specific to a control
 * type go into `field.props`, the general ones onto the field itself. Which inputs appear depends
 * on the field's type.
 */
import type { ApprovalFieldProps, ApprovalTemplateDraft, ApprovalTemplateField, HrLeaveType } from '../../../../../common/api/approval';
import {
  approvalGroupLabels,
  chosenLeaveTypeIds,
  isBusinessControl,
  isSelectControl,
  optionsOf,
  timeSettingsOf,
} from '../../../../../common/approval';
import { Box, Checkbox, choicesOf, Divider, ListItemText, MenuItem, NoticeAlert, NumberField, TextField } from '../../../kit';
import { ListInput, SelectInput, SwitchInput, TextInput } from '../fields';
import { column } from '../look';
import { Caption, PaneHeading } from '../texts';

interface ControlProps {
  field: ApprovalTemplateField;
  leaveTypes: HrLeaveType[];
  /**
   * Receives the whole field, not a partial change as `onTemplateChange` does.
   */
  onFieldChange(field: ApprovalTemplateField): void;
}

/** The template's basic settings, and those of the selected control. */
export function ApprovalFieldProperties({
  draft,
  field,
  onTemplateChange,
  ...control
}: Omit<ControlProps, 'field'> & {
  draft: ApprovalTemplateDraft;
  /**
   * Absent while no control is selected; a hint then takes the place of the control settings.
   */
  field?: ApprovalTemplateField;
  onTemplateChange(change: Partial<ApprovalTemplateDraft>): void;
}) {
  // The print mode is merged into the existing `printLayout`, as a bare `{ mode }` would drop its
  // other settings. `ControlSettings` is keyed by the field id, so selecting another control
  // mounts fresh inputs and no half-typed text passes from one control to the next.
  return (
    <Box component="section" sx={column}>
      <PaneHeading title="模板设置">设置模板基础信息和打印方式</PaneHeading>
      <TextInput label="模板名称" required value={draft.name} onChange={name => onTemplateChange({ name })} />
      <TextInput label="模板图标" value={draft.icon} onChange={icon => onTemplateChange({ icon })} />
      <SelectInput
        label="模板分组"
        options={choicesOf(approvalGroupLabels)}
        value={draft.groupKey}
        onChange={groupKey => onTemplateChange({ groupKey })}
      />
      <SelectInput
        label="打印格式"
        options={choicesOf({ default: '默认格式', custom: '自定义格式' })}
        value={draft.printLayout.mode}
        onChange={mode => onTemplateChange({ printLayout: { ...draft.printLayout, mode } })}
      />
      <Divider />
      <PaneHeading title="控件设置">{field ? `正在编辑“${field.label}”` : '请在中间预览中选择一个控件'}</PaneHeading>
      {field && <ControlSettings key={field.id} field={field} {...control} />}
    </Box>
  );
}

function ControlSettings({ field, leaveTypes, onFieldChange }: ControlProps) {
  // Copies the field instead of changing it, so the draft held by the caller stays untouched until
  // it accepts the new one.
  const change = (changed: Partial<ApprovalTemplateField>) => onFieldChange({ ...field, ...changed });
  // Merges one level deeper than `change`. Calling `change({ props: { unit } })` directly would
  // lose the other props, such as `hoursPerDay`.
  const changeProps = (changed: ApprovalFieldProps) => change({ props: { ...field.props, ...changed } });
  // Entering the key `amount` stores `{ fieldKey: 'amount', operator: 'is_not_empty' }` and
  // replaces the earlier condition, including its operator. An empty key removes the property
  // altogether, so no condition is left that points to a nameless field.
  function setCondition(name: 'visibleWhen' | 'readOnlyWhen', fieldKey: string) {
    const { [name]: _earlier, ...without } = field;
    onFieldChange(fieldKey ? { ...without, [name]: { fieldKey, operator: 'is_not_empty' } } : without);
  }
  // Absent values have a meaning here: `required` counts as off unless it is true, printing and
  // export count as on unless they are false, and the visibility defaults to the participants.
  // Business controls get their time settings in place of the placeholder input.
  return (
    <>
      <TextInput label="控件名称" required value={field.label} onChange={label => change({ label })} />
      {isBusinessControl(field.type) ? (
        <BusinessSettings field={field} leaveTypes={leaveTypes} onChange={changeProps} />
      ) : (
        <TextInput label="填写提示" minRows={2} value={field.placeholder ?? ''} onChange={placeholder => change({ placeholder })} />
      )}
      {isSelectControl(field.type) && (
        <ListInput
          label="选项列表"
          helperText="每行一个选项"
          minRows={3}
          separator={'\n'}
          value={optionsOf(field)}
          onChange={options => changeProps({ options })}
        />
      )}
      <SelectInput
        label="敏感字段可见范围"
        options={choicesOf({ participants: '所有参与人', approver_and_admin: '仅当前审批人和管理员' })}
        value={field.sensitiveVisibility ?? 'participants'}
        onChange={sensitiveVisibility => change({ sensitiveVisibility })}
      />
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
        <SwitchInput label="必填" checked={field.required === true} onChange={required => change({ required })} />
        <SwitchInput label="参与打印" checked={field.printable !== false} onChange={printable => change({ printable })} />
        <SwitchInput label="参与导出" checked={field.exportable !== false} onChange={exportable => change({ exportable })} />
      </Box>
      <PaneHeading title="字段条件">本控件的 Key：{field.key}</PaneHeading>
      <TextInput
        label="显示条件字段 Key"
        helperText="留空表示始终显示；条件流程将在审批流画布中进一步配置"
        value={field.visibleWhen?.fieldKey ?? ''}
        onChange={key => setCondition('visibleWhen', key)}
      />
      <TextInput label="只读条件字段 Key" value={field.readOnlyWhen?.fieldKey ?? ''} onChange={key => setCondition('readOnlyWhen', key)} />
    </>
  );
}

/**
 * Here `onChange` takes changed props alone; `changeProps` merges them into the field.
 */
type BusinessProps = Omit<ControlProps, 'onFieldChange'> & { onChange(changed: ApprovalFieldProps): void };

function BusinessSettings({ field, leaveTypes, onChange }: BusinessProps) {
  // Hours a day are rounded to the nearest half hour when they change: 7.3 doubles to 14.6, rounds
  // to 15 and is stored as 7.5, while 7.2 becomes 14.4, then 14, and is stored as 7.
  const { unit, durationCalculation, hoursPerDay } = timeSettingsOf(field);
  // The choice of leave types and the balance switch apply to leave alone. The switch is on unless
  // `showBalance` is explicitly false.
  const isLeave = field.type === 'business_leave';
  return (
    <>
      {isLeave && <LeaveTypeChoice field={field} leaveTypes={leaveTypes} onChange={onChange} />}
      <SelectInput label="时间单位" options={choicesOf({ day: '天', hour: '小时' })} value={unit} onChange={unit => onChange({ unit })} />
      <SelectInput
        label="时长计算"
        options={choicesOf({ work_schedule: '按工作排班', natural: '按自然时间' })}
        value={durationCalculation}
        onChange={durationCalculation => onChange({ durationCalculation })}
      />
      <NumberField
        label="每天折算小时数"
        min={0.5}
        max={24}
        decimals={1}
        value={hoursPerDay}
        onChange={hours => onChange({ hoursPerDay: Math.round((hours ?? 0) * 2) / 2 })}
      />
      {isLeave && (
        <SwitchInput
          label="选择假期类型时展示可用余额"
          checked={field.props?.showBalance !== false}
          onChange={showBalance => onChange({ showBalance })}
        />
      )}
      {field.type === 'business_overtime' && (
        <NoticeAlert severity="info">
          审批通过后按 1:1 增加调休余额
          <Caption>加班时长按照当前模板的时间单位和每天折算小时数自动入账。</Caption>
        </NoticeAlert>
      )}
    </>
  );
}

function LeaveTypeChoice({ field, leaveTypes, onChange }: BusinessProps) {
  // The ids come from the shared helper, not straight from the props, so the ticks follow its
  // reading of the field.
  const chosen = chosenLeaveTypeIds(field, leaveTypes);
  // An id without a matching leave type yields an empty array, which flatMap drops, so the joined
  // text has no gaps.
  const names = chosen.flatMap(id => leaveTypes.find(type => type.id === id)?.typeName ?? []);
  // A multiple select reports an array, but a browser's autofill can deliver a comma-separated
  // string, which is split into ids. The checkboxes mirror the selection and stay out of the tab
  // order, as the menu item itself takes the click.
  return (
    <TextField
      select
      label="可选假期类型"
      value={chosen}
      onChange={({ target: { value } }) => onChange({ allowedLeaveTypeIds: typeof value === 'string' ? value.split(',') : value })}
      slotProps={{ inputLabel: { shrink: true }, select: { multiple: true, renderValue: () => names.join('、') } }}
    >
      {leaveTypes.map(({ id, typeName, limitMode }) => (
        <MenuItem key={id} value={id} sx={{ height: 'auto' }}>
          <Checkbox size="small" checked={chosen.includes(id)} tabIndex={-1} />
          <ListItemText primary={typeName} secondary={limitMode === 'balance' ? '按余额校验' : '不限余额'} />
        </MenuItem>
      ))}
    </TextField>
  );
}
