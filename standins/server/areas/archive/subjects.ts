/*
 * Manages a team's enterprises and defines the access rules that the other archive handlers reuse.
 * archiveSubjects opens the team's stored list, archiveReader guards reading and editableSubject
 * guards changes. Both creating and updating run through `checked`, which merges, normalizes and
 * validates the fields and refuses duplicates before anything is stored.
 */
import {
  type ArchiveProfileFields,
  type ArchiveSubject,
  type ArchiveSubjectProfile,
  archiveProfileLabels,
  subjectsTable,
} from '../../../../common/api/archive';
import { company, type Team } from '../../company';
import { teamSeeds } from '../../companySeed';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { audienceCheck } from '../apps/audience';
import { ownProfile, shopsProfile } from './seed';

export const teamName = (kit: ServerKit, id: string) => company(kit).teams.find(team => team.id === id)?.name ?? '';

/** The enterprises of a team; the primary one is the team's own. */
export const archiveSubjects = (kit: ServerKit) =>
  teamRecords<ArchiveSubjectProfile>(kit, 'archive-subjects', '企业主体', {
    // Every team's primary subject is built from its id and name. For the first seeded team
    // ownProfile is spread last, so it replaces the blank credit code; for others the spread of
    // false adds nothing.
    start: ({ id }) => [
      {
        id: `subject-${id}`,
        name: teamName(kit, id),
        unifiedSocialCreditCode: '',
        isPrimary: true,
        ...(id === teamSeeds[0].id && ownProfile),
      },
    ],
    seed: () => [{ ...shopsProfile, id: 'subject-shops', isPrimary: false }],
  });

/** Checks who may read the archive. The list of enterprises is exempt: legal affairs choose from it. */
export const archiveReader = (kit: ServerKit) => audienceCheck(kit, 'enterprise-management');

/** The owner edits the team's own enterprise, and managers edit the others. */
export function editableSubject(kit: ServerKit, call: { token: string }, subjectId = '') {
  // The manager check comes first and supplies the team, so the subject is looked up only among
  // the caller's own team's.
  const caller = company(kit).manager(call);
  const subject = archiveSubjects(kit).find(caller.team, subjectId);
  if (subject.isPrimary && caller.member.role !== 'owner') throw new Refusal(403, '只有团队负责人可以修改本企业的档案', 'FORBIDDEN');
  return { caller, team: caller.team, subject };
}

/** The profile fields among the given ones, as trimmed texts. */
export function profileFieldsOf(given: object = {}): Partial<ArchiveProfileFields> {
  // Keys without a label are dropped, and so are nulls, which means that sending null leaves a
  // stored value as it is.
  const known = Object.entries(given).filter(([key, value]) => Object.hasOwn(archiveProfileLabels, key) && value !== null);
  return Object.fromEntries(known.map(([key, value]) => [key, String(value).trim()]));
}

export function serveSubjects(kit: ServerKit): void {
  const people = company(kit);
  const reader = archiveReader(kit);
  const subjects = archiveSubjects(kit);

  // Later layers win: an empty name, then the stored profile, then the sent fields. An update that
  // sends only a phone number therefore keeps the rest and is validated with the stored name.
  function checked(team: Team, sent: object | undefined, stored?: ArchiveSubjectProfile) {
    const fields = { name: '', ...stored, ...profileFieldsOf(sent) };
    const unifiedSocialCreditCode = fields.unifiedSocialCreditCode?.toUpperCase() ?? '';
    if (!fields.name) throw new Refusal(400, '请填写企业名称', 'INVALID_NAME');
    if (!/^([0-9A-Z]{18})?$/.test(unifiedSocialCreditCode))
      throw new Refusal(400, '统一社会信用代码应为 18 位数字或大写字母', 'INVALID_CODE');
    // Enterprises without a code are compared by name alone; otherwise two blank codes would count
    // as duplicates.
    const isSame = (other: ArchiveSubject) =>
      other.name === fields.name || (unifiedSocialCreditCode !== '' && other.unifiedSocialCreditCode === unifiedSocialCreditCode);
    // The record being updated is skipped by identity, so `stored` must be the very object held in
    // the list, not a copy.
    if (subjects.all(team).some(other => other !== stored && isSame(other))) throw new Refusal(409, '该企业已在档案中', 'SUBJECT_EXISTS');
    return { ...fields, unifiedSocialCreditCode };
  }

  kit.serve(subjectsTable, {
    listArchiveSubjects(call) {
      const all = subjects.all(people.caller(call).team).map(toSubject);
      // Primary first; the sort is stable, so the others keep their order, and it works on the
      // mapped array, not the stored list.
      return { subjects: all.sort((one, other) => Number(other.isPrimary) - Number(one.isPrimary)) };
    },
    createArchiveSubject(call) {
      const { team } = people.manager(call);
      // isPrimary is set after the spread, so a new subject can't become the primary one.
      return { subject: toSubject(subjects.add(team, { ...checked(team, call.body), isPrimary: false })) };
    },
    deleteArchiveSubject(call) {
      const { team } = people.manager(call);
      if (subjects.find(team, call.params.id).isPrimary) throw new Refusal(400, '不能移除主企业', 'PRIMARY_SUBJECT');
      subjects.remove(team, call.params.id);
      return {};
    },
    getArchiveSubjectProfile: call => ({ profile: subjects.find(reader(call).team, call.params.id) }),
    updateArchiveSubjectProfile(call) {
      const { team, subject } = editableSubject(kit, call, call.params.id);
      return { profile: subjects.change(team, subject.id, checked(team, call.body, subject)) };
    },
  });
}

function toSubject({ id, name, shortName = '', unifiedSocialCreditCode, isPrimary }: ArchiveSubjectProfile): ArchiveSubject {
  return { id, name, shortName, unifiedSocialCreditCode, isPrimary };
}
