/*
 * Lets a team's members list its leave types and its managers create, edit and switch them on or
 * off. A sent form passes through `checked` before it is stored, and creating or editing sets the
 * status and policy version on the server, whatever the form says. Editing the unit also converts
 * the balances already held in that type.
 */
import { type HrLeaveTypeForm, leaveTable } from '../../../../../common/api/approval';
import { buildLeaveTypePayload, normalizeStoredLeaveType, validateLeaveType } from '../../../../../common/approval';
import { company } from '../../../company';
import { Refusal, type ServerKit } from '../../../kit';
import { convert } from './account';
import { leaveBooks } from './books';

export function serveLeaveTypes(kit: ServerKit): void {
  const people = company(kit);
  const books = leaveBooks(kit);

  kit.serve(leaveTable, {
    listHrLeaveTypes(call) {
      const all = books.listTypes(people.caller(call).team);
      return { leaveTypes: all.filter(type => call.filters.withInactive === 'true' || type.typeStatus === 'active') };
    },
    createHrLeaveType(call) {
      const { team } = people.manager(call);
      const type = checked(call.body);
      // The list is not filtered by status here, so the code of an inactive type stays taken too.
      if (books.listTypes(team).some(other => other.typeCode === type.typeCode))
        throw new Refusal(409, '该假期编码已被使用', 'LEAVE_CODE_EXISTS');
      return { leaveType: books.types.add(team, { ...type, typeStatus: 'active', policyVersion: 1 }) };
    },
    updateHrLeaveType(call) {
      const { team } = people.manager(call);
      const stored = books.types.find(team, call.params.id);
      // The stored code overrides the sent one, so a type keeps its code for life.
      const type = checked({ ...call.body, typeCode: stored.typeCode });
      if (type.unit !== normalizeStoredLeaveType(stored).unit) {
        // With 8 hours a day, changing from days to hours multiplies by 8, so 2 days become 16
        // hours; the way back multiplies by 0.125. The hours per day come from the new form.
        const factor = type.unit === 'hour' ? Number(type.hoursPerDay) : 1 / Number(type.hoursPerDay);
        const movement = { entryType: '单位换算', reason: `请假单位改为按${type.unit === 'hour' ? '小时' : '天'}` };
        for (const account of books.accountsOfType(team, stored)) convert(account, factor, movement);
      }
      // The higher version marks later grants, since each overtime lot records the policy version
      // it was granted under.
      const kept = { typeStatus: stored.typeStatus, policyVersion: Number(stored.policyVersion) + 1 };
      return { leaveType: books.types.change(team, stored.id, { ...type, ...kept }) };
    },
    setHrLeaveTypeStatus(call) {
      // Anything but `active`, even a missing body, deactivates the type.
      books.types.change(people.manager(call).team, call.params.id, { typeStatus: call.body?.status === 'active' ? 'active' : 'inactive' });
      return {};
    },
  });
}

/**
 * A missing body is validated as an empty form.
 */
function checked(sent: Partial<HrLeaveTypeForm> = {}): HrLeaveTypeForm {
  const type = buildLeaveTypePayload(sent);
  const problem = validateLeaveType(type);
  if (problem) throw new Refusal(400, problem, 'INVALID_LEAVE_TYPE');
  return type;
}
