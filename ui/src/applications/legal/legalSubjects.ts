import { useMemo, useState } from 'react';
import { type ArchiveSubject, type EnterpriseSession, enterpriseApi } from '../../api';
import { useRecord } from '../../kit';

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
  const { value: subjects } = useRecord('legal-subjects', enterpriseId, () =>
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

/** The signed-in user as the person in charge of what they save. */
export const ownerOf = ({ user }: EnterpriseSession) => ({ ownerUserId: user.id, ownerName: user.displayName });

export const entityNameOf = (subjectId: string, { subjects }: LegalSubjectContext, session: EnterpriseSession): string =>
  subjects.find(subject => subject.id === subjectId)?.name ?? session.enterpriseName;
