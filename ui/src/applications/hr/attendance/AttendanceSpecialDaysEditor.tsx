/*
 * Edits the special dates of a rule, split into days that need clocking in and days that don't.
 * Both sections are views of one list owned by the parent: adding, changing or removing a day
 * passes a complete new list to onChange, and nothing is stored here. Duplicate dates are looked
 * for across the whole list, so a date used once in each section is also reported.
 */
import { useEffect } from 'react';
import type { HrAttendanceSpecialDay } from '../../../../../common/api/hr';
import { AddIcon, BeijingDateTimePicker, Box, Button, confirm, MenuItem, TextField, toast } from '../../../kit';
import { AttendanceDrawerSection, AttendanceSectionHeader } from './pieces';
import { repeatedDate, repeatedDateText } from './ruleForm';

const dayTypes = [
  { dayType: 'workday', title: '必须打卡的日期', description: '如调休上班、周末加班', addLabel: '添加工作日' },
  { dayType: 'rest', title: '不用打卡的日期', description: '如法定节假日、公司放假', addLabel: '添加休息日' },
] as const;
/**
 * The keys are the stored source codes; the values are only what the menu shows.
 */
const sources = { statutory: '法定节假日', adjusted: '调休', company: '公司安排' };

interface SpecialDaysProps {
  value: HrAttendanceSpecialDay[];
  disabled: boolean;
  onChange(days: HrAttendanceSpecialDay[]): void;
}

export function AttendanceSpecialDaysEditor({ value, disabled, onChange }: SpecialDaysProps) {
  const repeated = repeatedDate(value);
  // Depends on the repeated date alone, so the message appears when a duplicate arises or changes,
  // not on each edit to another field.
  useEffect(() => {
    if (repeated) toast.error(repeatedDateText);
  }, [repeated]);

  // A day without an id hasn't been saved yet and goes at once; a saved one needs a confirmation.
  // Days are compared by identity, so removing one of two blank rows leaves the other.
  async function remove(day: HrAttendanceSpecialDay) {
    const message = `确认删除“${day.name || day.date || '该特殊日'}”吗？保存规则后生效。`;
    if (!day.id || (await confirm({ title: '删除特殊日', message, confirmText: '确认删除', danger: true })))
      onChange(value.filter(other => other !== day));
  }

  // The index must be the position in the full list, not within the section, since set replaces
  // the day at that place. With a rest day at 0 and a workday at 1, the workday is the first row
  // of its section but still has index 1.
  function drawDay(day: HrAttendanceSpecialDay, index: number) {
    const set = (patch: Partial<HrAttendanceSpecialDay>) => onChange(value.with(index, { ...day, ...patch }));
    const isRepeated = day.date === repeated;
    return (
      <Box key={index} sx={{ display: 'grid', gap: 2, alignItems: 'start', gridTemplateColumns: { xs: '1fr', sm: '1fr 1fr 1.5fr auto' } }}>
        <BeijingDateTimePicker
          mode="date"
          label="日期"
          required
          alwaysShrinkLabel
          disabled={disabled}
          error={isRepeated}
          helperText={isRepeated ? repeatedDateText : undefined}
          value={day.date}
          onChange={date => set({ date })}
        />
        <TextField
          select
          required
          label="来源"
          disabled={disabled}
          value={day.sourceType}
          onChange={event => set({ sourceType: event.target.value })}
        >
          {Object.entries(sources).map(([code, label]) => (
            <MenuItem key={code} value={code}>
              {label}
            </MenuItem>
          ))}
        </TextField>
        <TextField
          required
          label="名称"
          disabled={disabled}
          value={day.name}
          onChange={event => set({ name: event.target.value })}
          slotProps={{ inputLabel: { shrink: true } }}
        />
        <Button color="error" disabled={disabled} onClick={() => remove(day)}>
          {day.id ? '删除' : '移除'}
        </Button>
      </Box>
    );
  }

  // Each section walks the full list and draws only its own day type, which keeps the indexes
  // valid. A new day is added at the end without an id, with company as its source.
  return (
    <Box sx={{ display: 'grid', gap: 1.5 }}>
      <AttendanceSectionHeader title="特殊日期" description="特殊日期优先于每周工作日设置，并跟随当前规则的适用范围。" />
      {dayTypes.map(({ dayType, addLabel, ...head }) => (
        <AttendanceDrawerSection
          key={dayType}
          {...head}
          actions={
            <Button
              variant="outlined"
              startIcon={<AddIcon />}
              disabled={disabled}
              onClick={() => onChange([...value, { date: '', dayType, sourceType: 'company', name: '' }])}
            >
              {addLabel}
            </Button>
          }
        >
          {value.map((day, index) => day.dayType === dayType && drawDay(day, index))}
        </AttendanceDrawerSection>
      ))}
    </Box>
  );
}
