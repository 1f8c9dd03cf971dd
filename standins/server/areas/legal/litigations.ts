/*
 * Serves a team's litigation cases. Callers enter through the `litigations` menu, and new or
 * changed fields pass the shared check before they are stored. Follow-ups are kept on the case but
 * cannot be written through these endpoints; the operator's section of the legal area adds them.
 * `toCase` shapes the responses and gives their number in place of the list.
 */
import { blankLitigation, type LegalLitigation, legalTable } from '../../../../common/api/legal';
import type { Team } from '../../company';
import type { ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { change, fresh, type LegalRecords, need, ofSubject } from './legalRecords';

export function serveLitigations(kit: ServerKit, { access, litigations, subjectName, check }: LegalRecords) {
  // Takes the follow-ups out of the row and leaves their count: three entries give 3, and a case
  // without a list gives 0.
  const toCase = (team: Team, { followups = [], ...row }: LegalLitigation) => ({
    ...row,
    archiveSubjectName: subjectName(team, row.archiveSubjectId),
    followupCount: followups.length,
  });

  kit.serve(legalTable, {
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
      // Only the single case carries its follow-ups in full, so they are put back after `toCase`
      // has removed them.
      return { record: { ...toCase(team, row), followups: row.followups ?? [] } };
    },
    createLegalLitigation(call) {
      const caller = access.enter(call, 'litigations');
      // Follow-ups in the body are dropped, so a new case cannot bring its own history.
      const { followups: _sent, ...fields } = check<LegalLitigation>(caller, call.body ?? {});
      need(fields.caseNumber, '请填写案件编号');
      return { record: toCase(caller.team, litigations.add(caller.team, { ...blankLitigation, ...fresh, ...fields })) };
    },
    updateLegalLitigation(call) {
      const caller = access.enter(call, 'litigations');
      const stored = litigations.find(caller.team, call.params.id);
      // A client may send back a case as it read it. Dropping both fields keeps an old list from
      // overwriting newer follow-ups, and the computed count from being stored. `version` stays in
      // `fields`, because `change` compares it.
      const { followups: _sent, followupCount: _count, ...fields } = check(caller, call.body ?? {}, stored);
      return { record: toCase(caller.team, change(litigations, caller, stored, fields)) };
    },
    deleteLegalLitigation(call) {
      litigations.remove(access.enter(call, 'litigations').team, call.params.id);
      return {};
    },
  });
}
