// Layout components for the sections of the leave type editor.
import type { ReactNode } from 'react';
import type { HrLeaveTypeForm } from '../../../../../common/api/approval';
import { daysInMonth } from '../../../../../common/approval';
import { Box, panelRadius, uiColors } from '../../../kit';
import { SelectInput } from '../fields';
import { column, row } from '../look';
import { Caption, PaneHeading } from '../texts';

/**
 * What a section of the editor gets: the whole form to read, and a callback that takes only the
 * keys to change. Keys left out of the changes have to keep their values.
 */
export interface SectionProps {
  value: HrLeaveTypeForm;
  onChange(changes: Partial<HrLeaveTypeForm>): void;
}

export function LeavePolicySection({ sectionKey, title, children }: { sectionKey: string; title: string; children: ReactNode }) {
  return (
    <Box component="section" data-leave-policy-section={sectionKey} sx={{ ...column, gap: 1.5 }}>
      <PaneHeading title={title} />
      {children}
    </Box>
  );
}

/**
 * The hint may be a falsy value, as in a condition joined with &&; then no caption is drawn and
 * the third column stays empty.
 */
export function LeavePolicyRow({
  label,
  control,
  hint,
  align = 'center',
}: {
  label: string;
  control: ReactNode;
  hint?: ReactNode;
  align?: 'center' | 'start';
}) {
  // On narrow screens label, control and hint are stacked. From md on the label has 112px, the
  // control 180px to 320px, and the hint takes the rest.
  const gridTemplateColumns = { xs: 'minmax(0, 1fr)', md: '112px minmax(180px, 320px) minmax(0, 1fr)' };
  return (
    <Box data-leave-policy-row="" sx={{ display: 'grid', gridTemplateColumns, columnGap: 2, alignItems: align }}>
      <Box sx={{ ...row, minHeight: 40, color: 'text.secondary' }}>{label}</Box>
      <Box sx={row}>{control}</Box>
      {hint && <Caption>{hint}</Caption>}
    </Box>
  );
}

/** An indented block for settings that depend on the row above. */
export function Indented({ children }: { children: ReactNode }) {
  // The left margin of 128px lines the block up with the controls above: 112px for the label
  // column plus its gap, 16px at the usual spacing unit of 8px.
  return (
    <Box sx={{ ...column, gap: 1.5, ml: { md: '128px' }, p: 1.5, borderRadius: panelRadius, backgroundColor: uiColors.canvas }}>
      {children}
    </Box>
  );
}

/** A sentence with fields in it. */
export function Sentence({ children }: { children: ReactNode }) {
  return <Box sx={{ ...row, flexWrap: 'wrap' }}>{children}</Box>;
}

/**
 * Offers 1 to upTo, converting between the select's strings and the caller's numbers. A value
 * above upTo is shown as upTo without a call to onChange: 31 with upTo 30 shows 30.
 */
export function CountSelect({ name, upTo, value, onChange }: { name: string; upTo: number; value: number; onChange(value: number): void }) {
  const options = Array.from({ length: upTo }, (_, index) => ({ value: String(index + 1), label: String(index + 1) }));
  return (
    <SelectInput name={name} width={80} options={options} value={String(Math.min(value, upTo))} onChange={text => onChange(Number(text))} />
  );
}

/** Month and day selects. Choosing a shorter month clamps the day. */
export function MonthAndDay({
  name,
  month,
  day,
  onChange,
}: {
  name: string;
  month: number;
  day: number;
  onChange(month: number, day: number): void;
}) {
  // A new month reports both numbers: going from 31 January to April calls onChange(4, 30). Going
  // back to January keeps 30, as the earlier day isn't remembered.
  return (
    <>
      <CountSelect name={`${name}月份`} upTo={12} value={month} onChange={next => onChange(next, Math.min(day, daysInMonth(next)))} />月
      <CountSelect name={`${name}日期`} upTo={daysInMonth(month)} value={day} onChange={next => onChange(month, next)} />
    </>
  );
}
