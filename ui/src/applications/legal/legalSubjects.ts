import { useMemo, useState } from 'react';
import { type ArchiveSubject, type EnterpriseSession, enterpriseApi } from '../../api';
import { type Choice, useRecord } from '../../kit';

/** The enterprise subjects of the team and the one whose records are shown. */
export interface LegalSubjectContext {
  subjects: ArchiveSubject[];
  /** A subject's id, or `all`. */
  subjectId: string;
  setSubjectId(id: string): void;
  /** The selected subject, or for `all` the one that new records belong to. */
  concreteId: string;
}

const usualSubject = (subjects: ArchiveSubject[], enterpriseId: string) =>
  (subjects.find(subject => subject.isPrimary) ?? subjects[0])?.id ?? enterpriseId;

/** The selection after the subjects have loaded: unchanged if it is still valid. */
function settledSubjectId(chosen: string, subjects: ArchiveSubject[], enterpriseId: string): string {
  return chosen === 'all' || subjects.some(subject => subject.id === chosen) ? chosen : usualSubject(subjects, enterpriseId);
}

export function useLegalSubjects({ enterpriseId }: EnterpriseSession): LegalSubjectContext {
  // The archive's own name for them, so that adding, renaming or removing one there also changes this list.
  const { value: subjects } = useRecord('archive-subjects', enterpriseId, () =>
    enterpriseApi.listArchiveSubjects().then(answer => answer.subjects),
  );
  const [chosen, setSubjectId] = useState('all');
  return useMemo(() => {
    const subjectId = subjects ? settledSubjectId(chosen, subjects, enterpriseId) : chosen;
    const known = subjects ?? [];
    return { subjects: known, subjectId, setSubjectId, concreteId: subjectId === 'all' ? usualSubject(known, enterpriseId) : subjectId };
  }, [subjects, chosen, enterpriseId]);
}

export const subjectChoices = ({ subjects }: LegalSubjectContext) => subjects.map(({ id, name }) => ({ value: id, label: name }));

/** The enterprise that a record belongs to. A stored record keeps it, unless the enterprise was removed from the archive. */
export const subjectField = (subjects: Choice[], stored: { archiveSubjectId: string } | undefined) => ({
  key: 'archiveSubjectId' as const,
  label: '企业主体',
  type: 'select' as const,
  options: subjects,
  disabled: !!stored && (subjects.length === 0 || subjects.some(({ value }) => value === stored.archiveSubjectId)),
});

/** The signed-in user as the person in charge of what they save. */
export const ownerOf = ({ user }: EnterpriseSession) => ({ ownerUserId: user.id, ownerName: user.displayName });

export const entityNameOf = (subjectId: string, { subjects }: LegalSubjectContext, otherwise: string): string =>
  subjects.find(subject => subject.id === subjectId)?.name ?? otherwise;
