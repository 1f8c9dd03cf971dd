/*
 * Turns the subjects of the context into filter choices, led by the value 'all', and passes the
 * selection straight to setSubjectId, so the component keeps no state of its own.
 */
import { ChoiceFilter } from '../../kit';
import type { LegalSubjectContext } from './legalSubjects';

/** Selects the subject whose records the ledgers show. */
export function LegalSubjectSelect({ subjects: { subjects, subjectId, setSubjectId } }: { subjects: LegalSubjectContext }) {
  const own = subjects.map(({ id, name, isPrimary }) => ({ value: id, label: isPrimary ? `${name}（主企业）` : name }));
  return (
    <ChoiceFilter
      labelled
      label="企业主体"
      width={200}
      value={subjectId}
      options={[{ value: 'all', label: '全部主体' }, ...own]}
      onChange={setSubjectId}
    />
  );
}
