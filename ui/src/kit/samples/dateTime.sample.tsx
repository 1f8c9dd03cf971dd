/*
 * Shows the date and time pickers side by side in their modes, with limits, an error and a
 * disabled state. Values are plain strings held in local state, and each picker gets its value and
 * a setter. The two pickers with fixed values ignore changes, so they keep showing the error and
 * the disabled look.
 */
import { useState } from 'react';
import { BeijingDateTimePicker, Box, currentBeijingValue, DateField, PageContainer, PageHeader, TimePicker } from '..';

export default function DateTime() {
  // Shared by the entry date and the execution date, so changing one moves the other; only the
  // latter limits its choice to 3 to 20 March.
  const [date, setDate] = useState('2025-03-05');
  const [month, setMonth] = useState('2025-03');
  // Starts empty. Its lower limit is computed during render, so it moves on with each render.
  const [meeting, setMeeting] = useState('');
  const [time, setTime] = useState('09:30');
  const [range, setRange] = useState({ start: '2025-03-05', end: '2025-03-18' });
  // An empty range is two empty strings, not undefined.
  const [shift, setShift] = useState({ start: '', end: '' });
  // The const assertion keeps the literal type true when the object is spread into the pickers.
  const shared = { alwaysShrinkLabel: true } as const;
  return (
    <PageContainer>
      <PageHeader title="日期和时间" description="所有的值都是北京时间，与电脑的时区无关" />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(240px, 1fr))', gap: 2.5, mt: 1 }}>
        <BeijingDateTimePicker {...shared} mode="date" label="入职日期" value={date} onChange={setDate} />
        <BeijingDateTimePicker {...shared} mode="month" label="结算月份" value={month} onChange={setMonth} />
        <BeijingDateTimePicker
          {...shared}
          mode="datetime"
          label="面试时间"
          value={meeting}
          onChange={setMeeting}
          timePrecision="minute"
          min={currentBeijingValue('datetime')}
        />
        <BeijingDateTimePicker {...shared} mode="date-range" label="出差日期" value={range} onChange={setRange} />
        <BeijingDateTimePicker
          {...shared}
          mode="datetime-range"
          label="加班时间"
          value={shift}
          onChange={setShift}
          timePrecision="minute"
        />
        <BeijingDateTimePicker
          {...shared}
          mode="date"
          label="合同到期日"
          value=""
          onChange={() => {}}
          error
          helperText="请选择合同到期日"
          required
        />
        <DateField label="执行日期" value={date} onChange={setDate} minDate="2025-03-03" maxDate="2025-03-20" />
        <TimePicker label="上班时间" value={time} onChange={setTime} minuteStep={15} fullWidth />
        <BeijingDateTimePicker {...shared} mode="date" label="不可修改" value="2025-03-05" onChange={() => {}} disabled />
      </Box>
    </PageContainer>
  );
}
