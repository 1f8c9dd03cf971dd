/*
 * Draws a select from a list of choices and builds such a list for jobs. The empty value counts as
 * a real choice here, so the select displays its label and the field label stays shrunk above it.
 */
import type { HrRecruitmentJob } from '../../../../../common/api/hr';
import { type Choice, type FieldProps, MenuItem, TextField } from '../../../kit';

/** A select whose empty value can be a labelled option. */
export function ChoiceField({ options, onChange, ...field }: FieldProps<string> & { options: readonly Choice[] }) {
  return (
    <TextField
      {...field}
      select
      fullWidth
      onChange={event => onChange(event.target.value)}
      slotProps={{ inputLabel: { shrink: true }, select: { displayEmpty: true } }}
    >
      {options.map(option => (
        <MenuItem key={option.value} value={option.value} disabled={option.disabled}>
          {option.label}
        </MenuItem>
      ))}
    </TextField>
  );
}

/**
 * The first option has the value '', which forms use for no job.
 */
export const jobChoices = (jobs: HrRecruitmentJob[], noJob: string): Choice[] => [
  { value: '', label: noJob },
  ...jobs.map(job => ({ value: job.id, label: job.title })),
];
