import { type ArchiveSubject, archiveTable } from '../../../../common/api/archive';
import { company } from '../../company';
import { type Area, Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';

export const teamName = (kit: ServerKit, id: string) => company(kit).teams.find(team => team.id === id)?.name ?? '';

/** The enterprises of a team; the first one is the team's own. */
export const archiveSubjects = (kit: ServerKit) =>
  teamRecords<ArchiveSubject>(kit, 'archive-subjects', '企业主体', {
    start: ({ id }) => [{ id: `subject-${id}`, name: teamName(kit, id), unifiedSocialCreditCode: '91330106MA2QL0001X', isPrimary: true }],
    seed: () => [
      { id: 'subject-shops', name: '杭州青岚门店管理有限公司', unifiedSocialCreditCode: '91330108MA2QL0002Y', isPrimary: false },
    ],
  });

/** The enterprise archive, as far as other applications refer to it. */
export const archive: Area = kit => {
  const people = company(kit);
  const subjects = archiveSubjects(kit);

  kit.serve(archiveTable, {
    listArchiveSubjects(call) {
      const { team } = people.caller(call);
      return { subjects: [...subjects.all(team)].sort((one, other) => Number(other.isPrimary) - Number(one.isPrimary)) };
    },
    createArchiveSubject(call) {
      const { team } = people.manager(call);
      const { name = '', unifiedSocialCreditCode = '' } = call.body ?? {};
      if (!name.trim()) throw new Refusal(400, '请填写企业名称', 'INVALID_NAME');
      if (subjects.all(team).some(subject => subject.name === name.trim())) throw new Refusal(409, '该企业已在档案中', 'SUBJECT_EXISTS');
      return { subject: subjects.add(team, { name: name.trim(), unifiedSocialCreditCode, isPrimary: false }) };
    },
    deleteArchiveSubject(call) {
      const { team } = people.manager(call);
      if (subjects.find(team, call.params.id).isPrimary) throw new Refusal(400, '不能移除主企业', 'PRIMARY_SUBJECT');
      subjects.remove(team, call.params.id);
      return {};
    },
  });
};
