import type { LegalContract, LegalIntellectualProperty, LegalLitigation } from '../../../../common/api/legal';
import { applicationAccess } from '../../applicationAccess';
import type { Caller, Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { archiveSubjects, teamName } from '../archive';
import { seedContracts, seedLitigations, seedProperties } from './seed';

const menus = ['contract-review', 'contracts', 'intellectual-properties', 'litigations'];
const maxAttachments = 20;
/** Defaults of a new record; its subject's name is filled in for each response. */
export const fresh = { version: 1, archiveSubjectName: '' };

/** The three legal collections with the rules that they share. */
export function legalRecords(kit: ServerKit) {
  const access = applicationAccess(kit, 'legal-compliance', '法务合规', menus, { seededGrants: { 高翔: menus } });
  const subjects = archiveSubjects(kit);
  const ownSubject = (team: { id: string }) => subjects.all(team).find(subject => subject.isPrimary)?.id ?? '';
  const contracts = teamRecords<LegalContract>(kit, 'legal-contracts', '合同', {
    seed: team => seedContracts(kit, ownSubject(team)),
  });
  const properties = teamRecords<LegalIntellectualProperty>(kit, 'legal-properties', '产权记录', {
    seed: team => seedProperties(ownSubject(team), teamName(kit, team.id)),
  });
  const litigations = teamRecords<LegalLitigation>(kit, 'legal-litigations', '案件', { seed: team => seedLitigations(ownSubject(team)) });

  const subjectName = (team: Team, id: string) => subjects.all(team).find(subject => subject.id === id)?.name ?? '';

  /** Validation shared by all legal records, on create and update. A record keeps its subject until that is removed from the archive. */
  function check<Row extends { archiveSubjectId: string; attachments: unknown[] }>(
    { team }: Caller,
    fields: Partial<Row>,
    stored?: Row,
  ): Partial<Row> {
    const known = [stored?.archiveSubjectId, fields.archiveSubjectId].find(id => id && subjectName(team, id));
    const archiveSubjectId = known ?? stored?.archiveSubjectId;
    if (archiveSubjectId === undefined) throw new Refusal(400, '请选择企业主体', 'SUBJECT_NOT_FOUND');
    if ((fields.attachments?.length ?? 0) > maxAttachments) throw new Refusal(400, `最多可添加 ${maxAttachments} 个附件`, 'TOO_MANY_FILES');
    return { ...fields, archiveSubjectId };
  }

  return { access, contracts, properties, litigations, subjectName, check };
}
export type LegalRecords = ReturnType<typeof legalRecords>;

export function need(value: unknown, sentence: string) {
  if (typeof value !== 'string' || !value.trim()) throw new Refusal(400, sentence, 'FIELD_REQUIRED');
}

/**
 * Updates a record. An outdated version is refused, unless the newer change was the caller's own, whose response may have
 * been lost.
 */
export function change<Row extends LegalContract | LegalIntellectualProperty | LegalLitigation>(
  records: { change(team: Team, id: string, fields: Partial<Row>): Row },
  { team, user }: Caller,
  stored: Row & { changedBy?: string },
  { version, ...fields }: Partial<Row>,
): Row {
  const current = stored.version ?? 1;
  if (version !== undefined && version !== current && stored.changedBy !== user.id)
    throw new Refusal(409, '该记录已被其他人修改，请刷新后重试', 'VERSION_CONFLICT', { currentVersion: current });
  const changed = records.change(team, stored.id, fields as Partial<Row>);
  return Object.assign(changed, { version: current + 1, changedBy: user.id });
}

export const ofSubject = (asked: string | undefined) => (row: { archiveSubjectId: string }) =>
  !asked || asked === 'all' || row.archiveSubjectId === asked;
