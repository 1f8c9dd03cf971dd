/*
 * A controlled drop-down over the enterprise subjects. The context holds both the chosen id and
 * its setter, so the choice lives with the caller, and "all" stands beside the real ids for no
 * restriction.
 */
import { MenuItem, TextField } from '../kit';
import type { LegalSubjectContext } from './legalSubjects';

/** Whose records the ledgers show. */
export function LegalSubjectSelect({ subjects: { subjects, subjectId, setSubjectId } }: { subjects: LegalSubjectContext }) {
  return (
    <TextField
      select
      label="企业主体"
      value={subjectId}
      onChange={event => setSubjectId(event.target.value)}
      slotProps={{ inputLabel: { shrink: true }, select: { displayEmpty: true } }}
      sx={{ '&&.MuiFormControl-root': { width: 'auto', minWidth: 200, maxWidth: 320 } }}
    >
      <MenuItem value="all">全部主体</MenuItem>
      {subjects.map(subject => (
        <MenuItem key={subject.id} value={subject.id}>
          {subject.name}
          {subject.isPrimary && '（主企业）'}
        </MenuItem>
      ))}
    </TextField>
  );
}
