/*
 * Turns a time string into up to three scrolling columns of numbers and back again. The string is
 * read afresh on each render into three parts, and a click in a column replaces one part and
 * reports the joined string through `onChange`. The parent therefore owns the time, while the
 * picker itself holds only whether the popover is open and the element it hangs from.
 * `WheelColumn` draws one part: it keeps the selected number in view and moves the focus with the
 * arrow keys, which by itself reports nothing.
 */
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Popover from '@mui/material/Popover';
import Typography from '@mui/material/Typography';
import { useEffect, useRef, useState } from 'react';
import { ClockIcon } from '../icons';
import { brandColor, fontSizes, radii, uiColors } from '../layout';
import { PickerTextField } from './PickerTextField';

const two = (number: number) => String(number).padStart(2, '0');

/** A time of day without a date: every selection applies immediately, and the popover stays open. */
export function TimePicker({
  value,
  onChange,
  precision = 'hm',
  label,
  placeholder = '选择时间',
  size = 'small',
  fullWidth,
  disabled,
  minuteStep = 1,
  secondStep = 1,
}: {
  value: string;
  /**
   * Gets two-digit parts joined by colons, as many as the precision has: with `h`, choosing 9
   * reports `09`.
   */
  onChange(value: string): void;
  precision?: 'h' | 'hm' | 'hms';
  label?: string;
  placeholder?: string;
  size?: 'small' | 'medium';
  fullWidth?: boolean;
  disabled?: boolean;
  minuteStep?: number;
  secondStep?: number;
}) {
  const [open, setOpen] = useState(false);
  const anchor = useRef<HTMLDivElement>(null);
  // The length of the precision name is the number of parts: `h` is 1, `hm` is 2 and `hms` is 3.
  const count = precision.length;
  // Minutes and seconds are optional, so `9:5` is readable and shown as `09:05`. Text that does
  // not start with a digit gives null and is shown unchanged.
  const read = /^(\d{1,2})(?::(\d{1,2}))?(?::(\d{1,2}))?/.exec(value.trim());
  // A missing part counts as 0, so choosing minute 30 while the value is empty reports `00:30`.
  const parts = [1, 2, 3].map(group => Number(read?.[group] ?? 0));
  // Each column offers the multiples of its step below its limit: a step of 15 gives 0, 15, 30 and
  // 45. The rendering below raises a step under 1 to 1.
  const columns = [
    { unit: '时', below: 24, step: 1 },
    { unit: '分', below: 60, step: minuteStep },
    { unit: '秒', below: 60, step: secondStep },
  ].slice(0, count);

  return (
    <>
      <PickerTextField
        ref={anchor}
        label={label}
        text={read ? parts.slice(0, count).map(two).join(':') : value}
        placeholder={placeholder}
        inputName={label || placeholder}
        size={size}
        fullWidth={fullWidth ?? false}
        disabled={disabled}
        open={open}
        shrink
        icon={<ClockIcon fontSize="small" />}
        onOpen={() => setOpen(true)}
      />
      <Popover
        open={open}
        anchorEl={anchor.current}
        onClose={() => setOpen(false)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        slotProps={{ paper: { role: 'dialog', 'aria-label': label || placeholder, sx: { mt: 0.5, display: 'flex' } } }}
      >
        {columns.map(({ unit, below, step }, index) => (
          <WheelColumn
            key={unit}
            label={unit}
            options={Array.from({ length: Math.ceil(below / Math.max(1, step)) }, (_, at) => at * Math.max(1, step))}
            selected={read ? parts[index] : undefined}
            onSelect={number => onChange(parts.with(index, number).slice(0, count).map(two).join(':'))}
          />
        ))}
      </Popover>
    </>
  );
}

/** A scrolling column of numbers; the selected one stays in its middle. */
function WheelColumn({
  label,
  options,
  selected,
  onSelect,
}: {
  label: string;
  options: number[];
  selected?: number;
  onSelect(number: number): void;
}) {
  const column = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A value between two steps, such as minute 7 with a step of 5, has no pressed button, and the
    // column then keeps its scroll position.
    const entry = selected === undefined ? null : column.current?.querySelector<HTMLElement>('[aria-pressed="true"]');
    // `offsetTop` counts from the scrolling box because that box is positioned. With a height of
    // 200, an entry 32 high at 324 scrolls to 324 - 84 = 240.
    if (entry && column.current) column.current.scrollTop = entry.offsetTop - (column.current.clientHeight - entry.offsetHeight) / 2;
  }, [selected]);
  // Exactly one button can be reached with Tab: the selected one, or the first if the selection is
  // not among the options.
  const entry = selected !== undefined && options.includes(selected) ? selected : options[0];
  return (
    <Box sx={{ '& + &': { borderLeft: `1px solid ${uiColors.border}` } }}>
      <Typography
        variant="caption"
        component="div"
        sx={{ textAlign: 'center', py: 0.5, color: 'text.secondary', borderBottom: `1px solid ${uiColors.border}` }}
      >
        {label}
      </Typography>
      <Box
        ref={column}
        role="group"
        aria-label={label}
        onKeyDown={event => {
          const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
          if (!step) return;
          // Without this the arrow key would also scroll the column.
          event.preventDefault();
          // The event's target is the focused button. At either end there is no sibling, so the
          // focus stays where it is.
          const next = step > 0 ? (event.target as HTMLElement).nextElementSibling : (event.target as HTMLElement).previousElementSibling;
          (next as HTMLElement | null)?.focus();
        }}
        sx={{ position: 'relative', width: 56, height: 200, overflowY: 'auto', scrollbarWidth: 'thin', p: 0.5 }}
      >
        {options.map(option => (
          <ButtonBase
            key={option}
            aria-label={`${option}${label}`}
            aria-pressed={option === selected}
            tabIndex={option === entry ? 0 : -1}
            onClick={() => onSelect(option)}
            sx={{
              display: 'flex',
              width: '100%',
              height: 32,
              borderRadius: `${radii.control}px`,
              fontFamily: 'inherit',
              fontSize: fontSizes.body,
              fontVariantNumeric: 'tabular-nums',
              '&:hover': { backgroundColor: uiColors.canvas },
              '&.Mui-focusVisible': { outline: `2px solid ${brandColor.main}`, outlineOffset: -2 },
              '&[aria-pressed="true"]': { color: uiColors.surface, backgroundColor: brandColor.main },
              '&[aria-pressed="true"].Mui-focusVisible': { outlineColor: uiColors.textStrong },
            }}
          >
            {two(option)}
          </ButtonBase>
        ))}
      </Box>
    </Box>
  );
}
