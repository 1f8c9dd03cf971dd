import { randomUUID } from 'node:crypto';
import {
  blankContract,
  blankLitigation,
  blankProperty,
  type LegalContract,
  type LegalIntellectualProperty,
  type LegalLitigation,
  legalContractStatuses,
  legalPropertyTypes,
  legalStreams,
  legalTable,
} from '../../../../common/api/legal';
import { applicationAccess } from '../../applicationAccess';
import type { Caller, Team } from '../../company';
import { teamSeeds } from '../../companySeed';
import { type Area, html, Refusal } from '../../kit';
import { matches, pageOf } from '../../paging';
import { storeFile } from '../../storage';
import { teamRecords } from '../../teamRecords';
import { archiveSubjects, teamName } from '../archive';
import { identifyParties, recognizeFiles, reviewContract } from './reading';
import { sampleContract, seedContracts, seedLitigations, seedProperties } from './seed';

const menus = ['contract-review', 'contracts', 'intellectual-properties', 'litigations'];
const mostAttachments = 20;
/** Where a new record begins; the name of its subject is looked up for each answer. */
const fresh = { version: 1, archiveSubjectName: '' };

/** Legal compliance: contracts, intellectual property, litigation, and the AI that reads and reviews their files. */
export const legal: Area = kit => {
  const access = applicationAccess(kit, 'legal-compliance', '法务合规', menus);
  const subjects = archiveSubjects(kit);
  const ownSubject = (team: { id: string }) => subjects.all(team).find(subject => subject.isPrimary)?.id ?? '';
  const contracts = teamRecords<LegalContract>(kit, 'legal-contracts', '合同', {
    seed: team => seedContracts(ownSubject(team), storeFile(kit, '明前龙井年度采购合同.docx', sampleContract())),
  });
  const properties = teamRecords<LegalIntellectualProperty>(kit, 'legal-properties', '产权记录', {
    seed: team => seedProperties(ownSubject(team), teamName(kit, team.id)),
  });
  const litigations = teamRecords<LegalLitigation>(kit, 'legal-litigations', '案件', { seed: team => seedLitigations(ownSubject(team)) });

  const subjectName = (team: Team, id: string) => subjects.all(team).find(subject => subject.id === id)?.name ?? '';
  const toContract = (team: Team, row: LegalContract) => ({ ...row, archiveSubjectName: subjectName(team, row.archiveSubjectId) });
  const toCase = (team: Team, { followups = [], ...row }: LegalLitigation) => ({
    ...row,
    archiveSubjectName: subjectName(team, row.archiveSubjectId),
    followupCount: followups.length,
  });

  /** What every legal record must keep to, new or changed. The subject of a record stays. */
  function check<Row extends { archiveSubjectId: string; attachments: unknown[] }>(
    { team }: Caller,
    fields: Partial<Row>,
    stored?: Row,
  ): Partial<Row> {
    const archiveSubjectId = stored?.archiveSubjectId ?? fields.archiveSubjectId ?? '';
    if (!stored && !subjectName(team, archiveSubjectId)) throw new Refusal(400, '请选择企业主体', 'SUBJECT_NOT_FOUND');
    if ((fields.attachments?.length ?? 0) > mostAttachments)
      throw new Refusal(400, `最多可添加 ${mostAttachments} 个附件`, 'TOO_MANY_FILES');
    return { ...fields, archiveSubjectId };
  }

  function need(value: unknown, sentence: string) {
    if (typeof value !== 'string' || !value.trim()) throw new Refusal(400, sentence, 'FIELD_REQUIRED');
  }

  /**
   * Changes a record. A state that somebody else has changed since it was read is refused; the own last change is not one,
   * because its answer may have been lost on the way.
   */
  function change<Row extends LegalContract | LegalIntellectualProperty | LegalLitigation>(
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

  const ofSubject = (asked: string | undefined) => (row: { archiveSubjectId: string }) =>
    !asked || asked === 'all' || row.archiveSubjectId === asked;

  kit.serve(legalTable, {
    getLegalComplianceAccess: call => ({ access: access.access(call) }),
    listLegalComplianceMembers: call => ({ members: access.list(call) }),
    saveLegalComplianceMember: call => ({ member: access.save(call) }),
    removeLegalComplianceMember: access.remove,

    listLegalContracts(call) {
      const { team } = access.enter(call, 'contracts');
      const { archiveSubjectId, keyword, status } = call.filters;
      const found = contracts
        .all(team)
        .filter(ofSubject(archiveSubjectId))
        .filter(row => !status || row.status === status)
        .filter(row => matches(keyword, row.contractName, row.contractNo, row.counterparty));
      const { items, pagination } = pageOf(found, call);
      return { data: items.map(row => toContract(team, row)), pagination };
    },
    createLegalContract(call) {
      const caller = access.enter(call, 'contracts');
      const fields = check<LegalContract>(caller, call.body ?? {});
      need(fields.contractName, '请填写合同名称');
      return { record: toContract(caller.team, contracts.add(caller.team, { ...blankContract, ...fresh, ...fields })) };
    },
    updateLegalContract(call) {
      const caller = access.enter(call, 'contracts');
      const stored = contracts.find(caller.team, call.params.id);
      const fields = check(caller, call.body ?? {}, stored);
      if (fields.contractName !== undefined) need(fields.contractName, '请填写合同名称');
      const { status = stored.status } = fields;
      const { label, next } = legalContractStatuses[stored.status] ?? { label: stored.status, next: Object.keys(legalContractStatuses) };
      if (status !== stored.status && !next.includes(status))
        throw new Refusal(409, `合同不能从“${label}”变为“${legalContractStatuses[status]?.label ?? status}”`, 'INVALID_STATUS');
      const settled = stored.status === 'ARCHIVED' && status === stored.status;
      if (
        settled &&
        ((fields.amount ?? stored.amount) !== stored.amount || (fields.counterparty ?? stored.counterparty) !== stored.counterparty)
      )
        throw new Refusal(409, '合同已归档，相对方和金额不能再修改', 'CONTRACT_ARCHIVED');
      return { record: toContract(caller.team, change(contracts, caller, stored, fields)) };
    },
    deleteLegalContract(call) {
      contracts.remove(access.enter(call, 'contracts').team, call.params.id);
      return {};
    },

    listLegalIntellectualProperties(call) {
      const { team } = access.enter(call, 'intellectual-properties');
      const { archiveSubjectId, type, keyword, status } = call.filters;
      const found = properties
        .all(team)
        .filter(ofSubject(archiveSubjectId))
        .filter(row => (!type || row.propertyType === type) && (!status || row.legalStatus === status))
        .filter(row => matches(keyword, row.name, row.applicationNo, row.registrationNo, row.legalStatus));
      const { items, pagination } = pageOf(found, call);
      return { data: items, pagination };
    },
    listLegalIntellectualPropertyStatuses(call) {
      const { team } = access.enter(call, 'intellectual-properties');
      const rows = properties.all(team).filter(ofSubject(call.filters.archiveSubjectId));
      const statuses = rows.filter(row => row.propertyType === call.filters.type).map(row => row.legalStatus);
      return { statuses: [...new Set(statuses)].filter(Boolean) };
    },
    createLegalIntellectualProperty(call) {
      const caller = access.enter(call, 'intellectual-properties');
      const fields = check<LegalIntellectualProperty>(caller, call.body ?? {});
      need(fields.name, '请填写产权名称');
      if (!legalPropertyTypes[fields.propertyType ?? '']) throw new Refusal(400, '请选择产权类型', 'INVALID_TYPE');
      return { record: properties.add(caller.team, { ...blankProperty, ...fresh, ...fields }) };
    },
    updateLegalIntellectualProperty(call) {
      const caller = access.enter(call, 'intellectual-properties');
      const stored = properties.find(caller.team, call.params.id);
      const fields = check(caller, call.body ?? {}, stored);
      if (fields.name !== undefined) need(fields.name, '请填写产权名称');
      return { record: change(properties, caller, stored, fields) };
    },
    deleteLegalIntellectualProperty(call) {
      properties.remove(access.enter(call, 'intellectual-properties').team, call.params.id);
      return {};
    },

    listLegalLitigations(call) {
      const { team } = access.enter(call, 'litigations');
      const { archiveSubjectId, keyword, status } = call.filters;
      const found = litigations
        .all(team)
        .filter(ofSubject(archiveSubjectId))
        .filter(row => !status || row.status === status)
        .filter(({ caseNumber, caseTitle, details }) =>
          matches(keyword, caseNumber, caseTitle, details.plaintiff, details.defendant, details.latestProgress),
        );
      const { items, pagination } = pageOf(found, call);
      return { data: items.map(row => toCase(team, row)), pagination };
    },
    getLegalLitigation(call) {
      const { team } = access.enter(call, 'litigations');
      const row = litigations.find(team, call.params.id);
      return { record: { ...toCase(team, row), followups: row.followups ?? [] } };
    },
    createLegalLitigation(call) {
      const caller = access.enter(call, 'litigations');
      const { followups: _sent, ...fields } = check<LegalLitigation>(caller, call.body ?? {});
      need(fields.caseNumber, '请填写案件编号');
      return { record: toCase(caller.team, litigations.add(caller.team, { ...blankLitigation, ...fresh, ...fields })) };
    },
    updateLegalLitigation(call) {
      const caller = access.enter(call, 'litigations');
      const stored = litigations.find(caller.team, call.params.id);
      const { followups: _sent, followupCount: _count, ...fields } = check(caller, call.body ?? {}, stored);
      return { record: toCase(caller.team, change(litigations, caller, stored, fields)) };
    },
    deleteLegalLitigation(call) {
      litigations.remove(access.enter(call, 'litigations').team, call.params.id);
      return {};
    },

    async identifyLegalContractParties(call) {
      access.enter(call, 'contract-review');
      return { parties: await identifyParties(kit, call.body.fileUrl, call.signal) };
    },
    recognizeLegalComplianceFiles(call) {
      const { team } = access.enter(call);
      const { kind, propertyType, attachments: files = [] } = call.body ?? {};
      return recognizeFiles(kit, { kind, propertyType, files }, team.name, call.signal);
    },
  });

  kit.serve(legalStreams, {
    streamContractReview(call) {
      access.enter(call, 'contract-review');
      return reviewContract(kit, call.body, call.signal);
    },
  });

  kit.operator.section('法务', () => {
    const options = litigations.all({ id: teamSeeds[0].id }).map(row => html`<option value="${row.id}">${row.caseNumber}</option>`);
    const [{ fileUrl, fileName }] = contracts.all({ id: teamSeeds[0].id }).filter(row => row.fileUrl);
    return html`<p>样例合同，用来试 AI 识别和审查：<a href="${fileUrl}">${fileName}</a></p><form method="post" action="/operator/legal/followup"><select name="id">${options}</select>
<input name="content" size="40" placeholder="法院来电：开庭改到下周三" required><button>添加跟进记录</button></form>`;
  });
  kit.operator.action('legal/followup', ({ id, content }) => {
    const team = { id: teamSeeds[0].id };
    const followup = { id: randomUUID(), content, createdByName: '高翔', followedAt: new Date().toISOString() };
    litigations.change(team, id, { followups: [followup, ...(litigations.find(team, id).followups ?? [])] });
    return '已添加跟进记录';
  });
};
