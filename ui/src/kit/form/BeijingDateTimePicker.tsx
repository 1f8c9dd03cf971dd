/*
 * Shows a Beijing date, month, time or range as text in a field and edits it in a popover. The
 * field component splits `mode` into a base mode and a range flag, and turns either kind of value
 * into a start and end pair that the rest works on. The panel exists only while open and edits its
 * own pending copy through the helpers of `beijingPicking`. The caller hears nothing of these
 * edits until the confirm or clear button reports a value; dismissing the popover drops them.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Divider from '@mui/material/Divider';
import Popover from '@mui/material/Popover';
import type { SxProps, Theme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { useRef, useState } from 'react';
import type { BeijingMode, TimePrecision } from '../format/beijingTime';
import { CalendarIcon, ClockIcon } from '../icons';
import { DialogButtons } from '../overlay/DialogButtons';
import {
  type BeijingRange,
  beijingFieldText,
  datePart,
  type Picking,
  pickDate,
  pickTime,
  settlePending,
  startPending,
} from './beijingPicking';
import { type CalendarView, MonthYearCalendar } from './MonthYearCalendar';
import { PickerTextField } from './PickerTextField';
import { PickerTimeSection } from './PickerTimeSection';

interface Shared {
  label?: string;
  /**
   * Comes before `label` in the input's accessible name, but serves as the panel's heading only
   * when `label` is empty.
   */
  ariaLabel?: string;
  placeholder?: string;
  /** Shown in place of the value, also when empty. */
  displayValue?: string;
  min?: string;
  max?: string;
  timePrecision?: TimePrecision;
  name?: string;
  disabled?: boolean;
  required?: boolean;
  error?: boolean;
  helperText?: string;
  size?: 'small' | 'medium';
  fullWidth?: boolean;
  alwaysShrinkLabel?: boolean;
  style?: SxProps<Theme>;
}
/**
 * The `-range` suffix of the mode decides the type of both `value` and `onChange`, so a caller
 * can't pair a range mode with a plain string.
 */
type BeijingDateTimePickerProps = Shared &
  (
    | { mode: BeijingMode; value: string; onChange(value: string): void }
    | { mode: `${BeijingMode}-range`; value: BeijingRange; onChange(value: BeijingRange): void }
  );

const placeholders: Record<BeijingMode, [single: string, range: string]> = {
  date: ['选择日期', '选择日期范围'],
  month: ['选择月份', '选择月份范围'],
  datetime: ['选择日期和时间', '选择时间范围'],
  time: ['选择时间', '选择时间范围'],
};

/** Date, month, time or a range of them, always Beijing wall-clock text of fixed width (2025-03-05 09:07:00). */
export function BeijingDateTimePicker(props: BeijingDateTimePickerProps) {
  // `onChange` is taken out under a throwaway name so that `...field` doesn't hand it to the text
  // field, which never reports a value itself.
  const {
    mode,
    value,
    label,
    ariaLabel,
    displayValue,
    min,
    max,
    timePrecision = 'second',
    alwaysShrinkLabel,
    style,
    onChange: _,
    ...field
  } = props;
  const [open, setOpen] = useState(false);
  const anchor = useRef<HTMLDivElement>(null);
  // For example, `datetime-range` gives `range` true and `base` `datetime`, while plain `datetime`
  // gives false and the same base.
  const range = mode.endsWith('-range');
  const base = mode.replace('-range', '') as BeijingMode;
  // The rules that the field text and the picking helpers share; the panel gets the same object,
  // so both sides agree on mode, precision and bounds.
  const picking: Picking = { mode: base, range, precision: timePrecision, min, max };
  // A single value travels as the start of a pair with an empty end. A null or undefined value, or
  // a missing end of a range, becomes an empty string, so the code below needs no null checks.
  const current = typeof value === 'string' ? { start: value, end: '' } : { start: value?.start ?? '', end: value?.end ?? '' };
  const placeholder = props.placeholder ?? placeholders[base][range ? 1 : 0];

  // The casts are needed because TypeScript can't narrow `props` from the derived `range` flag. In
  // a single mode just the start is passed on and the end is dropped.
  function report(next: BeijingRange) {
    setOpen(false);
    if (range) (props.onChange as (value: BeijingRange) => void)(next);
    else (props.onChange as (value: string) => void)(next.start);
  }

  return (
    <>
      <PickerTextField
        {...field}
        ref={anchor}
        label={label}
        placeholder={placeholder}
        text={displayValue ?? beijingFieldText(current, picking)}
        inputName={`${ariaLabel || label || placeholder}，北京时间`}
        open={open}
        shrink={alwaysShrinkLabel}
        icon={base === 'time' ? <ClockIcon fontSize="small" /> : <CalendarIcon fontSize="small" />}
        onOpen={() => setOpen(true)}
        sx={style}
      />
      {open && (
        <PickerPanel
          anchor={anchor.current}
          heading={label || ariaLabel}
          value={current}
          picking={picking}
          onConfirm={report}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

function PickerPanel({
  anchor,
  heading,
  value,
  picking,
  onConfirm,
  onClose,
}: {
  /**
   * Read from the ref while rendering, which works because the panel is first rendered by a click
   * or key press on a field that is already mounted.
   */
  anchor: HTMLElement | null;
  heading?: string;
  value: BeijingRange;
  picking: Picking;
  /**
   * Gets either a settled value or, from the clear button, two empty strings that bypass
   * `settlePending` and its checks.
   */
  onConfirm(value: BeijingRange): void;
  onClose(): void;
}) {
  const { mode, range, precision, min = '', max = '' } = picking;
  // Read once when the panel mounts. A change of `value` from outside while the panel is open
  // doesn't replace what the user has picked so far.
  const [pending, setPending] = useState(() => startPending(value, picking));
  // The month on display is separate from the selection, so paging through the calendar leaves
  // `pending` alone.
  const [cursor, setCursor] = useState(() => cursorOf(pending.start));
  const [view, setView] = useState<CalendarView>(mode === 'month' ? 'month' : 'day');
  const [problem, setProblem] = useState('');
  const hasTime = mode === 'datetime' || mode === 'time';

  // Any new pick clears the message, since it described the previous selection.
  const change = (next: typeof pending) => {
    setPending(next);
    setProblem('');
  };
  // A selection that can't be settled leaves the panel open with its problem shown. Otherwise the
  // settled value, not the raw pending one, goes to the caller.
  const confirm = () => {
    const settled = settlePending(pending, picking);
    if ('problem' in settled) setProblem(settled.problem);
    else onConfirm(settled.value);
  };
  // Cuts the date and the space off a full text: `2025-03-05 09:07:00` becomes `09:07:00`. In time
  // mode the text has no date to cut, and an empty text stays empty.
  const timeOf = (text: string) => (mode === 'time' ? text : text.slice(11));

  return (
    <Popover
      open
      anchorEl={anchor}
      onClose={onClose}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      slotProps={{ paper: { role: 'dialog', 'aria-label': heading || '选择时间', sx: { mt: 0.5, p: hasTime ? 2 : 1.5 } } }}
    >
      {(heading || range) && (
        <Box sx={{ mb: 1 }}>
          {heading && <Typography sx={{ fontWeight: 600 }}>{heading}</Typography>}
          {range && (
            <Typography variant="caption" color="textSecondary" aria-live="polite">
              {pending.active === 'start' ? '请选择开始值' : '请选择结束值'}
            </Typography>
          )}
        </Box>
      )}
      <Box sx={{ display: 'flex', flexDirection: { xs: 'column', sm: 'row' }, gap: 2 }}>
        {mode !== 'time' && (
          <MonthYearCalendar
            view={view}
            cursor={cursor}
            selectedStart={datePart(pending.start, mode)}
            selectedEnd={range ? datePart(pending.end, mode) : undefined}
            min={datePart(min, mode)}
            max={datePart(max, mode)}
            calendarMode={mode === 'month' ? 'month' : 'date'}
            onViewChange={setView}
            onCursorChange={setCursor}
            onSelect={date => {
              // The cursor follows the pick, so choosing a day of a neighbouring month that fills
              // up the grid also turns the calendar to that month.
              change(pickDate(pending, date, picking));
              setCursor(cursorOf(date));
            }}
          />
        )}
        {mode === 'datetime' && <Divider orientation="vertical" flexItem sx={{ display: { xs: 'none', sm: 'block' } }} />}
        {hasTime && (
          <Box sx={{ minWidth: { sm: 304 }, display: 'flex', flexDirection: 'column', gap: 2 }}>
            <PickerTimeSection
              label={range ? '开始时间' : undefined}
              value={timeOf(pending.start)}
              precision={precision}
              onChange={time => change(pickTime(pending, 'start', time, picking))}
            />
            {range && <Divider />}
            {range && (
              <PickerTimeSection
                label="结束时间"
                value={timeOf(pending.end)}
                precision={precision}
                onChange={time => change(pickTime(pending, 'end', time, picking))}
              />
            )}
          </Box>
        )}
      </Box>
      {problem && (
        <Typography role="alert" color="error" sx={{ mt: 1 }}>
          {problem}
        </Typography>
      )}
      <Box sx={{ display: 'flex', gap: 1, mt: 1.5 }}>
        <Button variant="text" color="inherit" onClick={() => onConfirm({ start: '', end: '' })}>
          清空
        </Button>
        <Box sx={{ flex: 1 }} />
        <DialogButtons onCancel={onClose} onConfirm={confirm}>
          确认
        </DialogButtons>
      </Box>
    </Popover>
  );
}

/**
 * Works for dates and months alike: `2025-03-05` and `2025-03` both give year 2025 and month 3. An
 * empty text yields 0 for both parts, which `||` replaces with January 1970.
 */
const cursorOf = (value: string) => ({ year: Number(value.slice(0, 4)) || 1970, month: Number(value.slice(5, 7)) || 1 });
