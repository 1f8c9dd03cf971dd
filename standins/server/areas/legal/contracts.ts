/*
 * Serves a team's contracts. A create or update enters through the `contracts` menu, passes the
 * rules shared by the legal records and then those for contracts, and only then reaches the store.
 * Updates are written by the shared `change`, which also guards the version. Responses go through
 * `toContract`, which looks up the subject's name at that moment.
 */
import { blankContract, type LegalContract, legalContractStatuses, legalTable } from '../../../../common/api/legal';
import type { Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { change, fresh, type LegalRecords, need, ofSubject } from './legalRecords';

export function serveContracts(kit: ServerKit, { access, contracts, subjectName, check }: LegalRecords) {
  const toContract = (team: Team, row: LegalContract) => ({ ...row, archiveSubjectName: subjectName(team, row.archiveSubjectId) });

  kit.serve(legalTable, {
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
      // Later spreads win: what was sent overrides `fresh`, which overrides `blankContract`.
      return { record: toContract(caller.team, contracts.add(caller.team, { ...blankContract, ...fresh, ...fields })) };
    },
    updateLegalContract(call) {
      const caller = access.enter(call, 'contracts');
      const stored = contracts.find(caller.team, call.params.id);
      const fields = check(caller, call.body ?? {}, stored);
      // An undefined name means that the update leaves it alone; a name that is sent must not be
      // blank.
      if (fields.contractName !== undefined) need(fields.contractName, '请填写合同名称');
      // This has to run before `change`, so that a refused move leaves the record and its version
      // untouched.
      checkStatus(stored, fields);
      return { record: toContract(caller.team, change(contracts, caller, stored, fields)) };
    },
    deleteLegalContract(call) {
      contracts.remove(access.enter(call, 'contracts').team, call.params.id);
      return {};
    },
  });
}

/** A contract moves only to the statuses that may follow its own, and an archived one keeps its counterparty and amount. */
function checkStatus(stored: LegalContract, fields: Partial<LegalContract>) {
  const { status = stored.status } = fields;
  // A stored status that the table does not know may move to any known one, and the refusal shows
  // its raw value as the label.
  const { label, next } = legalContractStatuses[stored.status] ?? { label: stored.status, next: Object.keys(legalContractStatuses) };
  if (status !== stored.status && !next.includes(status))
    throw new Refusal(409, `合同不能从“${label}”变为“${legalContractStatuses[status]?.label ?? status}”`, 'INVALID_STATUS');
  // The lock holds while the contract stays archived. With a stored amount of 880000, sending
  // 880000 passes and sending 1 is refused; a field that is not sent counts as unchanged.
  const settled = stored.status === 'ARCHIVED' && status === stored.status;
  if (
    settled &&
    ((fields.amount ?? stored.amount) !== stored.amount || (fields.counterparty ?? stored.counterparty) !== stored.counterparty)
  )
    throw new Refusal(409, '合同已归档，相对方和金额不能再修改', 'CONTRACT_ARCHIVED');
}
