/*
 * Renders the sections of the attendance rule form: basic settings, people, working time and GPS
 * locations. Each section reads the form it is given and reports an edit as a patch through
 * `change`, so the form's values live with the caller. A patch replaces whole top-level fields,
 * which is why edits to `config`, `assignments` or `locations` are first merged into a complete
 * new value. The only state kept here is which picker is open.
 */
import { useState } from 'react';
import {
  createFixedAttendanceRuleConfig,
  createFlexibleAttendanceRuleConfig,
  type HrAttendanceLocation,
  type HrAttendanceRuleConfig,
  type HrAttendanceRulePayload,
  type HrAttendanceRuleStatus,
} from '../../../../../common/api/hr';
import {
  AddIcon,
  BeijingDateTimePicker,
  Box,
  Button,
  Chip,
  DeleteIcon,
  DepartmentPickerDialog,
  EmployeePickerDialog,
  FormControlLabel,
  IconButton,
  isHrFeatureEnabled,
  Link,
  MenuItem,
  NumberField,
  outsideLink,
  Switch,
  TextField,
  TimePicker,
  ToneChip,
  Typography,
} from '../../../kit';
import { AttendanceDrawerSection } from './pieces';
import { assignedIds, newLocation, withAssigned } from './ruleForm';

interface SectionProps {
  form: HrAttendanceRulePayload;
  disabled: boolean;
  /**
   * Takes just the top-level fields that change. Nested values have to be complete: a `config`
   * holding one time alone would lose the rest.
   */
  change(patch: Partial<HrAttendanceRulePayload>): void;
}

const coordinatePicker = 'https://lbs.qq.com/getPoint/';
/**
 * Monday comes first, and the position plus one is the number stored in `workdays`: 周一 is 1 and 周日
 * is 7. Reordering the labels would change the meaning of stored rules.
 */
const weekdays = ['周一', '周二', '周三', '周四', '周五', '周六', '周日'];
/**
 * Three equal columns from the `sm` width up, one below it. The location rows reuse this but bring
 * their own columns.
 */
const grid = { display: 'grid', gap: 2, alignItems: 'start', gridTemplateColumns: { xs: '1fr', sm: 'repeat(3, minmax(0, 1fr))' } };
const row = { display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 };

export function BasicSection({ form, disabled, change }: SectionProps) {
  // Changing the type starts over from the default config of the new type, so times entered before
  // are dropped. Type and config go out in one patch because `WorkingTimeSection` chooses its
  // fields by `ruleType` and reads them from `config`; the two must not drift apart.
  const changeType = (type: string) => {
    const config = type === 'fixed' ? createFixedAttendanceRuleConfig() : createFlexibleAttendanceRuleConfig();
    change({ ruleType: config.ruleType, config });
  };
  // Drops an end date that would lie before the new start. The dates are compared as text, which
  // follows the calendar for year-month-day values: an end of 2025-10-05 is cleared by a start of
  // 2025-10-06 and kept by a start of 2025-10-05.
  const changeStart = (effectiveFrom: string) =>
    change({ effectiveFrom, effectiveTo: form.effectiveTo && form.effectiveTo < effectiveFrom ? null : form.effectiveTo });
  return (
    <AttendanceDrawerSection title="基础设置">
      <Box sx={{ ...grid, rowGap: 3 }}>
        <TextField
          label="规则名称"
          disabled={disabled}
          value={form.name}
          onChange={event => change({ name: event.target.value })}
          slotProps={{ inputLabel: { shrink: true } }}
        />
        <TextField select label="规则类型" disabled={disabled} value={form.ruleType} onChange={event => changeType(event.target.value)}>
          <MenuItem value="fixed">固定上下班</MenuItem>
          <MenuItem value="flexible">弹性上下班</MenuItem>
        </TextField>
        <NumberField
          label="优先级"
          helperText="数值大的规则优先"
          disabled={disabled}
          value={form.priority}
          onChange={priority => change({ priority: priority ?? 0 })}
        />
        <TextField
          select
          label="保存状态"
          disabled={disabled}
          value={form.ruleStatus}
          onChange={event => change({ ruleStatus: event.target.value as HrAttendanceRuleStatus })}
        >
          <MenuItem value="draft">保存草稿</MenuItem>
          <MenuItem value="active">保存并启用</MenuItem>
          <MenuItem value="inactive">停用</MenuItem>
        </TextField>
        <BeijingDateTimePicker
          mode="date"
          label="生效日期"
          required
          disabled={disabled}
          max={form.effectiveTo ?? undefined}
          value={form.effectiveFrom}
          onChange={changeStart}
        />
        <BeijingDateTimePicker
          mode="date"
          label="失效日期（可选）"
          alwaysShrinkLabel
          disabled={disabled}
          min={form.effectiveFrom}
          value={form.effectiveTo ?? ''}
          onChange={date => change({ effectiveTo: date || null })}
        />
      </Box>
    </AttendanceDrawerSection>
  );
}

export function AssignmentSection({ form, disabled, change }: SectionProps) {
  // One value serves both dialogs, so at most one of them is open; undefined means neither.
  const [picking, pick] = useState<'department' | 'employee'>();
  // With the feature off, the department button and count disappear. The department dialog is
  // still rendered but stays closed, because nothing else opens it.
  const departments = isHrFeatureEnabled('department');
  // The props both dialogs share. `mayBeEmpty` lets the user confirm an empty choice, which is how
  // the last employee or department is taken out again.
  const picker = (type: 'department' | 'employee') => ({
    open: picking === type,
    multiple: true,
    mayBeEmpty: true,
    idList: assignedIds(form, type),
    onClose: () => pick(undefined),
    onConfirm(ids: string[]) {
      // Exchanges only the ids of this type, so confirming employees leaves the chosen departments
      // as they were.
      change({ assignments: withAssigned(form, type, ids) });
      pick(undefined);
    },
  });
  // Takes the id list itself and reads just its length; an empty list is shown in the neutral
  // tone.
  const count = (label: string, { length }: string[]) => <ToneChip label={`${label} ${length}`} tone={length ? 'attention' : 'neutral'} />;
  return (
    <AttendanceDrawerSection title="适用人员">
      <Box sx={row}>
        {departments && (
          <Button variant="outlined" disabled={disabled} onClick={() => pick('department')}>
            选择部门
          </Button>
        )}
        <Button variant="outlined" disabled={disabled} onClick={() => pick('employee')}>
          选择员工
        </Button>
        {departments && count('部门', assignedIds(form, 'department'))}
        {count('员工', assignedIds(form, 'employee'))}
      </Box>
      <DepartmentPickerDialog title="选择适用部门" {...picker('department')} />
      <EmployeePickerDialog title="选择适用员工" {...picker('employee')} />
    </AttendanceDrawerSection>
  );
}

/**
 * The config fields shown for each rule type, in display order with their labels. `as const` keeps
 * the keys as literal types, so `config[key]` below is checked against the config type. A field
 * used by both types, such as `standardWorkMinutes`, has to be listed under each.
 */
const configFields = {
  fixed: {
    times: [
      ['checkInTime', '应上班'],
      ['checkOutTime', '应下班'],
      ['checkInOpenTime', '上班打卡开放'],
      ['checkInCloseTime', '上班打卡截止'],
      ['checkOutOpenTime', '下班打卡开放'],
      ['checkOutCloseTime', '下班打卡截止'],
    ],
    minutes: [
      ['lateGraceMinutes', '迟到宽限（分钟）'],
      ['seriousLateMinutes', '严重迟到阈值（分钟）'],
      ['standardWorkMinutes', '标准工时（分钟）'],
    ],
  },
  flexible: {
    times: [
      ['earliestCheckInTime', '最早上班打卡'],
      ['latestCheckInTime', '最晚到岗'],
      ['coreStartTime', '核心工作开始'],
      ['coreEndTime', '核心工作结束'],
      ['checkOutCloseTime', '下班打卡截止'],
    ],
    minutes: [['standardWorkMinutes', '标准工时（分钟）']],
  },
} as const;

export function WorkingTimeSection({ form: { config, ruleType }, disabled, change }: SectionProps) {
  // Spreads the present config first so that untouched fields survive. It starts from the config
  // of the current render, so put several changes made in one event into a single call; a second
  // call would overwrite the first.
  const set = (patch: Partial<HrAttendanceRuleConfig>) => change({ config: { ...config, ...patch } });
  // A config without the list counts as having no day chosen.
  const { workdays = [] } = config;
  // Removes a chosen day or appends a new one, so the list follows the order of clicks and isn't
  // sorted: toggling 1 in [1, 2] leaves [2], and toggling it again gives [2, 1].
  const toggle = (day: number) => set({ workdays: workdays.includes(day) ? workdays.filter(other => other !== day) : [...workdays, day] });
  // Switching `isWorkday` off disables the day chips but keeps the chosen days, so they are back
  // when it is switched on. A cleared minutes field is stored as 0.
  return (
    <AttendanceDrawerSection title="工作时间">
      <FormControlLabel
        label="工作日需要打卡"
        disabled={disabled}
        control={<Switch checked={config.isWorkday} onChange={(_, isWorkday) => set({ isWorkday })} />}
      />
      <div>
        <Typography variant="caption" color="textSecondary">
          每周工作日
        </Typography>
        <Box role="group" aria-label="每周工作日" sx={{ ...row, mt: 0.5, mb: 1 }}>
          {weekdays.map((label, index) => {
            const chosen = workdays.includes(index + 1);
            return (
              <Chip
                key={label}
                label={label}
                aria-pressed={chosen}
                color={chosen ? 'primary' : 'default'}
                variant={chosen ? 'filled' : 'outlined'}
                disabled={disabled || !config.isWorkday}
                onClick={() => toggle(index + 1)}
              />
            );
          })}
        </Box>
      </div>
      <Box sx={grid}>
        {configFields[ruleType].times.map(([key, label]) => (
          <TimePicker
            key={key}
            label={label}
            fullWidth
            disabled={disabled}
            value={config[key] ?? ''}
            onChange={time => set({ [key]: time })}
          />
        ))}
        {configFields[ruleType].minutes.map(([key, label]) => (
          <NumberField
            key={key}
            label={label}
            disabled={disabled}
            value={config[key] ?? 0}
            onChange={minutes => set({ [key]: minutes ?? 0 })}
          />
        ))}
      </Box>
    </AttendanceDrawerSection>
  );
}

/**
 * The numbers a user can edit. `maxAccuracyMeters` isn't among them and keeps the value from
 * `newLocation` or from the stored rule.
 */
const locationNumbers = [
  ['longitude', '经度'],
  ['latitude', '纬度'],
  ['radiusMeters', '半径(米)'],
] as const;

export function LocationSection({ form: { locations }, disabled, change }: SectionProps) {
  // `with` returns a copy in which one place is replaced, so the form's own array stays unchanged.
  // With two places, `set(1, { name: '总部' })` renames the second and keeps its coordinates.
  const set = (index: number, patch: Partial<HrAttendanceLocation>) =>
    change({ locations: locations.with(index, { ...locations[index], ...patch }) });
  // A new place goes to the end, so the rows before it keep their index. The link ignores
  // `disabled`; only the button follows it.
  const actions = (
    <>
      <Link {...outsideLink(coordinatePicker)}>获取经纬度</Link>
      <Button
        variant="outlined"
        startIcon={<AddIcon />}
        disabled={disabled}
        onClick={() => change({ locations: [...locations, newLocation()] })}
      >
        添加地点
      </Button>
    </>
  );
  // Rows are keyed by index, which works because the fields take their values from the form: after
  // a deletion the later places move up one row. The column template gives the name a double
  // share, the three numbers one each, and the delete button just the width it needs.
  return (
    <AttendanceDrawerSection title="GPS 打卡地点" actions={actions}>
      {locations.map((place, index) => (
        <Box key={index} sx={{ ...grid, gridTemplateColumns: { xs: '1fr', sm: '2fr 1fr 1fr 1fr auto' } }}>
          <TextField
            label="地点名称"
            disabled={disabled}
            value={place.name}
            onChange={event => set(index, { name: event.target.value })}
            slotProps={{ inputLabel: { shrink: true } }}
          />
          {locationNumbers.map(([key, label]) => (
            <NumberField
              key={key}
              label={label}
              disabled={disabled}
              value={place[key]}
              onChange={number => set(index, { [key]: number ?? 0 })}
            />
          ))}
          <IconButton aria-label="删除地点" disabled={disabled} onClick={() => change({ locations: locations.toSpliced(index, 1) })}>
            <DeleteIcon fontSize="small" />
          </IconButton>
        </Box>
      ))}
    </AttendanceDrawerSection>
  );
}
