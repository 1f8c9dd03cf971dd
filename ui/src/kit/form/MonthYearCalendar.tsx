/*
 * Draws a calendar that zooms between days, months and years around a cursor. The parent owns the
 * view, cursor and selection; clicks come back to it through callbacks, and choosing a year leads
 * to the months, then in a date calendar to the days. Days and months are handled as zero-padded
 * text, whose alphabetical order is also their order in time, so bounds and ranges are plain
 * string comparisons. The three views share one grid for arrow keys and one cell, and each view
 * picks the cell that Tab enters.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import IconButton from '@mui/material/IconButton';
import Typography from '@mui/material/Typography';
import type { KeyboardEvent, ReactNode } from 'react';
import { ChevronLeftIcon, ChevronRightIcon } from '../icons';
import { brandColor, cleanTokens, fontSizes, radii, uiColors } from '../layout';

export type CalendarView = 'day' | 'month' | 'year';
/**
 * The month or year on display, not the selection. Months count from 1 to 12.
 */
interface CalendarCursor {
  year: number;
  month: number;
}

interface Props {
  view: CalendarView;
  cursor: CalendarCursor;
  selectedStart?: string;
  selectedEnd?: string;
  /** Bounds and selections: dates in a date calendar, months in a month calendar. */
  min?: string;
  /**
   * Both bounds are inclusive, and an empty string means no bound, just like `undefined`.
   */
  max?: string;
  calendarMode: 'date' | 'month';
  onViewChange(view: CalendarView): void;
  onCursorChange(cursor: CalendarCursor): void;
  onSelect(value: string): void;
}

/**
 * Fills four rows of three in the year view and sets how far its arrows jump.
 */
const yearsInGroup = 12;
/**
 * Adding this constant is exact because the dates are computed in UTC, where no day is shortened
 * or lengthened by daylight saving.
 */
const dayMs = 24 * 60 * 60 * 1000;
const weekdays = ['一', '二', '三', '四', '五', '六', '日'];
/**
 * The padding is what keeps string comparison correct: without it, `2025-10` would sort before
 * `2025-9`.
 */
const monthText = ({ year, month }: CalendarCursor) => `${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}`;
const moved = ({ year, month }: CalendarCursor, months: number): CalendarCursor => {
  // Counts months from year 0, with January as 0, so year changes need no special case. December
  // 2025 plus 1 is 24312, which gives year 2026 and month 1; January 2025 minus 1 is 24299, which
  // gives December 2024. The count must not be negative, or `%` would yield a month below 1.
  const count = year * 12 + month - 1 + months;
  return { year: Math.floor(count / 12), month: (count % 12) + 1 };
};

/** Whole weeks, from Monday, that cover a month. */
function daysShown(cursor: CalendarCursor): string[] {
  const first = new Date(`${monthText(cursor)}-01T00:00:00Z`).getTime();
  // The distance to the first of the following month gives the month's length, leap years
  // included.
  const next = new Date(`${monthText(moved(cursor, 1))}-01T00:00:00Z`).getTime();
  // Days to show before the first. `getUTCDay` starts with Sunday as 0; the shift makes Monday 0
  // and Sunday 6, in step with `weekdays`.
  const before = (new Date(first).getUTCDay() + 6) % 7;
  // March 2025 starts on a Saturday, so 5 days precede it, and 5 + 31 = 36 days need 6 weeks: 24
  // February to 6 April. A 28-day February that starts on a Monday needs just 4.
  const weeks = Math.ceil((before + (next - first) / dayMs) / 7);
  return Array.from({ length: weeks * 7 }, (_, index) => new Date(first + (index - before) * dayMs).toISOString().slice(0, 10));
}

/** Days, months or years to choose from; the arrow keys move within the grid. */
export function MonthYearCalendar(props: Props) {
  const { view, cursor, onViewChange, onCursorChange } = props;
  // The groups are fixed multiples of 12 rather than centred on the cursor: 2025 % 12 is 9, so
  // 2025 lies in 2016–2027.
  const firstYear = cursor.year - (cursor.year % yearsInGroup);
  // What the two arrows do in the current view. In the year view they put the cursor on the first
  // year of the adjacent group, so from 2025 they lead to 2004 or 2028. Bounds don't stop them;
  // they merely disable cells.
  const steps = {
    day: { names: ['上个月', '下个月'], to: (step: number) => moved(cursor, step) },
    month: { names: ['上一年', '下一年'], to: (step: number) => ({ ...cursor, year: cursor.year + step }) },
    year: { names: ['上一组年份', '下一组年份'], to: (step: number) => ({ ...cursor, year: firstYear + step * yearsInGroup }) },
  }[view];
  return (
    <Box data-calendar-view={view} sx={{ width: 280 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mb: 1 }}>
        <IconButton size="small" aria-label={steps.names[0]} onClick={() => onCursorChange(steps.to(-1))} sx={focusRing}>
          <ChevronLeftIcon fontSize="small" />
        </IconButton>
        {view === 'day' && (
          <Button
            variant="text"
            color="inherit"
            aria-label={`${cursor.year} 年 ${cursor.month} 月，选择月份`}
            onClick={() => onViewChange('month')}
            sx={focusRing}
          >
            {cursor.year} 年 {cursor.month} 月
          </Button>
        )}
        {view === 'month' && (
          <Button
            variant="text"
            color="inherit"
            aria-label={`${cursor.year} 年，选择年份`}
            onClick={() => onViewChange('year')}
            sx={focusRing}
          >
            {cursor.year} 年
          </Button>
        )}
        {view === 'year' && (
          <Typography aria-live="polite" sx={{ fontWeight: 600 }}>
            {firstYear}–{firstYear + yearsInGroup - 1} 年
          </Typography>
        )}
        <IconButton size="small" aria-label={steps.names[1]} onClick={() => onCursorChange(steps.to(1))} sx={focusRing}>
          <ChevronRightIcon fontSize="small" />
        </IconButton>
      </Box>
      {view === 'day' ? <Days {...props} /> : view === 'month' ? <Months {...props} /> : <Years {...props} firstYear={firstYear} />}
    </Box>
  );
}

function Days({ cursor, selectedStart = '', selectedEnd = '', min, max, onSelect }: Props) {
  const days = daysShown(cursor);
  const isOut = (day: string) => (!!min && day < min) || (!!max && day > max);
  const isSelected = (day: string) => day === selectedStart || day === selectedEnd;
  // The day that Tab reaches: a selected one if it is on display and within bounds, else the first
  // allowed day of the month itself rather than of the neighbouring weeks. With neither, no day
  // takes the focus.
  const entry = days.find(day => isSelected(day) && !isOut(day)) ?? days.find(day => day.startsWith(monthText(cursor)) && !isOut(day));
  return (
    <>
      <Box
        aria-hidden
        sx={{
          display: 'grid',
          gridTemplateColumns: 'repeat(7, 1fr)',
          textAlign: 'center',
          color: uiColors.subtle,
          fontSize: fontSizes.caption,
          mb: 0.5,
        }}
      >
        {weekdays.map(day => (
          <span key={day}>{day}</span>
        ))}
      </Box>
      <Grid columns={7}>
        {days.map(day => {
          const selected = isSelected(day);
          // Excludes both ends, which are marked as selected instead. With one end missing,
          // nothing is tinted.
          const between = !!selectedStart && !!selectedEnd && day > selectedStart && day < selectedEnd;
          return (
            <Box key={day} sx={between ? { backgroundColor: cleanTokens.color.brandSoft } : undefined}>
              <Cell
                name={selected ? `${day}，已选择` : day}
                selected={selected}
                disabled={isOut(day)}
                faded={!day.startsWith(monthText(cursor))}
                entry={day === entry}
                round
                onClick={() => onSelect(day)}
              >
                {Number(day.slice(8))}
              </Cell>
            </Box>
          );
        })}
      </Grid>
    </>
  );
}

function Months({ cursor, selectedStart, min, max, calendarMode, onViewChange, onCursorChange, onSelect }: Props) {
  // In a date calendar this view is a way to navigate, so it marks the month on display; in a
  // month calendar it marks the chosen value.
  const highlighted = calendarMode === 'month' ? selectedStart : monthText(cursor);
  const months = Array.from({ length: 12 }, (_, index) => ({ year: cursor.year, month: index + 1 }));
  // Bounds may be full dates, so they are cut to months first. With a minimum of `2025-03-05`,
  // March 2025 stays open because part of it is allowed.
  const isOut = (month: string) => (!!min && month < min.slice(0, 7)) || (!!max && month > max.slice(0, 7));
  const entry =
    months.map(monthText).find(month => month === highlighted && !isOut(month)) ?? months.map(monthText).find(month => !isOut(month));
  return (
    <Grid columns={3}>
      {months.map(month => (
        <Cell
          key={month.month}
          name={`${month.year}年${month.month}月`}
          selected={monthText(month) === highlighted}
          disabled={isOut(monthText(month))}
          entry={monthText(month) === entry}
          onClick={() => {
            // The cursor moves in both calendar modes, so that the day view opens on the chosen
            // month.
            onCursorChange(month);
            if (calendarMode === 'month') onSelect(monthText(month));
            else onViewChange('day');
          }}
        >
          {month.month} 月
        </Cell>
      ))}
    </Grid>
  );
}

function Years({ cursor, min, max, firstYear, onViewChange, onCursorChange }: Props & { firstYear: number }) {
  const years = Array.from({ length: yearsInGroup }, (_, index) => firstYear + index);
  // Compares whole years, so a year that is only partly within the bounds can still be opened.
  const isOut = (year: number) => (!!min && year < Number(min.slice(0, 4))) || (!!max && year > Number(max.slice(0, 4)));
  const entry = years.includes(cursor.year) && !isOut(cursor.year) ? cursor.year : years.find(year => !isOut(year));
  return (
    <Grid columns={3}>
      {years.map(year => (
        <Cell
          key={year}
          name={`${year}年`}
          selected={year === cursor.year}
          disabled={isOut(year)}
          entry={year === entry}
          onClick={() => {
            // A year is never a final choice: the cursor keeps its month, and the month view
            // follows in both calendar modes.
            onCursorChange({ ...cursor, year });
            onViewChange('month');
          }}
        >
          {year}
        </Cell>
      ))}
    </Grid>
  );
}

/**
 * Listens on the container, so cells need no key handlers and may be wrapped in other elements, as
 * the days are.
 */
function Grid({ columns, children }: { columns: number; children: ReactNode }) {
  function move(event: KeyboardEvent<HTMLElement>) {
    const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[event.key];
    // Other keys, such as Tab and Enter, keep their normal behaviour.
    if (!step) return;
    // Keeps the arrow keys from scrolling the page or the popover.
    event.preventDefault();
    // Document order matches reading order, so a step of `columns` lands one row up or down, and a
    // step of 1 from the end of a row continues on the next.
    const cells = [...event.currentTarget.querySelectorAll('button')];
    let at = cells.indexOf(event.target as HTMLButtonElement) + step;
    // Disabled cells can't take focus, so the same step is repeated past them. Beyond either end
    // `cells[at]` is undefined, which ends the loop and leaves the focus where it was.
    while (cells[at]?.disabled) at += step;
    cells[at]?.focus();
  }
  return (
    <Box
      onKeyDown={move}
      sx={{
        display: 'grid',
        gridTemplateColumns: `repeat(${columns}, 1fr)`,
        rowGap: columns === 7 ? 0.25 : 1,
        columnGap: columns === 7 ? 0 : 1,
      }}
    >
      {children}
    </Box>
  );
}

/**
 * MUI sets this class for keyboard focus, so a mouse click draws no outline.
 */
const focusRing = { '&.Mui-focusVisible': { outline: `2px solid ${brandColor.main}`, outlineOffset: 2 } };

function Cell({
  name,
  selected,
  disabled,
  faded,
  entry,
  round,
  onClick,
  children,
}: {
  /**
   * Replaces the visible text for screen readers, so that a day is read as its full date instead
   * of a bare number.
   */
  name: string;
  selected: boolean;
  disabled: boolean;
  faded?: boolean;
  /**
   * Gives the cell `tabIndex` 0 while the others get -1, which makes the grid a single Tab stop;
   * the arrow keys do the rest.
   */
  entry: boolean;
  round?: boolean;
  onClick(): void;
  children: ReactNode;
}) {
  return (
    <ButtonBase
      aria-label={name}
      aria-pressed={selected}
      disabled={disabled}
      tabIndex={entry ? 0 : -1}
      onClick={onClick}
      sx={{
        ...focusRing,
        display: 'flex',
        mx: 'auto',
        width: round ? 34 : '100%',
        height: round ? 34 : 40,
        borderRadius: round ? '50%' : `${radii.control}px`,
        fontFamily: 'inherit',
        fontSize: fontSizes.body,
        fontVariantNumeric: 'tabular-nums',
        color: faded ? 'text.disabled' : 'text.primary',
        '&:hover': { backgroundColor: uiColors.canvas },
        '&.Mui-disabled': { color: 'text.disabled', opacity: 0.7 },
        ...(selected && {
          color: uiColors.surface,
          fontWeight: 600,
          backgroundColor: brandColor.main,
          '&:hover': { backgroundColor: brandColor.hover },
        }),
      }}
    >
      {children}
    </ButtonBase>
  );
}
