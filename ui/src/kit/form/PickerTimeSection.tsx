/*
 * Edits a time text through one select per unit. The text is normalized to the given precision and
 * split at its colons; a choice replaces one part, and the joined text is normalized again and
 * reported. No time is kept here, so the selects follow `value`.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import MenuItem from '@mui/material/MenuItem';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { Fragment } from 'react';
import { currentBeijingValue, normalizeBeijingValue, type TimePrecision } from '../format/beijingTime';
import { ClockIcon } from '../icons';

/**
 * The order matches the parts of the time text: an index here is also the index into `fields`.
 * With minute precision the last entry is cut off.
 */
const units = [
  { name: '时', count: 24 },
  { name: '分', count: 60 },
  { name: '秒', count: 60 },
];

/** Selects for hour, minute and second, and a button for the current time. */
export function PickerTimeSection({
  label = '选择时间',
  value,
  precision,
  onChange,
}: {
  label?: string;
  value: string;
  precision: TimePrecision;
  onChange(time: string): void;
}) {
  const normal = (time: string) => normalizeBeijingValue(time, 'time', precision);
  // A function, so that the button reports the time of the click and not that of the last render.
  const current = () => normal(currentBeijingValue('time'));
  // An empty value shows the current time without reporting it. If that is 14:05, choosing 30
  // minutes turns `['14', '05']` into `14:30`, so the hour shown is taken along.
  const fields = (normal(value) || current()).split(':');
  return (
    <Box role="group" aria-label={label}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, mb: 1 }}>
        <ClockIcon sx={{ fontSize: 18, color: 'text.secondary' }} />
        <Typography sx={{ flex: 1, fontWeight: 600 }}>{label}</Typography>
        <Button variant="text" onClick={() => onChange(current())}>
          此刻
        </Button>
      </Box>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
        {units.slice(0, precision === 'minute' ? 2 : 3).map(({ name, count }, unit) => (
          <Fragment key={name}>
            {unit > 0 && <span aria-hidden>:</span>}
            <TextField
              select
              label={name}
              value={fields[unit]}
              onChange={event => onChange(normal(fields.with(unit, event.target.value).join(':')))}
              slotProps={{ select: { MenuProps: { slotProps: { paper: { sx: { maxHeight: 280 } } } } } }}
              sx={{ width: 88 }}
            >
              {Array.from({ length: count }, (_, index) => String(index).padStart(2, '0')).map(option => (
                <MenuItem key={option} value={option}>
                  {option}
                </MenuItem>
              ))}
            </TextField>
          </Fragment>
        ))}
      </Box>
    </Box>
  );
}
