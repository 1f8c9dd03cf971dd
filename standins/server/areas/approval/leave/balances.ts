/*
 * Shows a team's leave balances with their lots and ledgers, exports them as a sheet, and books
 * manual adjustments. The list and the export share one selection of employee and type pairs,
 * while calls about a single account look it up by employee and type. Every account is opened
 * through `accountOf`, so even a read can book a due grant or an expiry. Adjusting requires a
 * manager; the other calls need only a caller of the team.
 */
import { type HrLeaveBalance, type HrLeaveBalanceFilters, type HrLeaveType, leaveTable } from '../../../../../common/api/approval';
import { beijingDay } from '../../../beijingDay';
import { company, type Employee, type Team } from '../../../company';
import { Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { makeSheet, sheetReply } from '../../../sheets';
import { departmentChain } from '../organisation';
import type { ApprovalAccess } from '../seed';
import { byExpiry, toLot, totalOf } from './account';
import { bookAdjustment, leaveBooks } from './books';
import { expiryProblem, quantityProblem, toCount, toQuantity } from './quantities';

export function serveLeaveBalances(kit: ServerKit, access: ApprovalAccess): void {
  const people = company(kit);
  const books = leaveBooks(kit);

  // `archiveId` is compared with the employee's id. Resigned staff are not in `staffOf`, so their
  // accounts cannot be reached here.
  function find(team: Team, { archiveId, leaveTypeId }: Record<string, string>) {
    const employee = books.staffOf(team).find(entry => entry.id === archiveId);
    if (!employee) throw new Refusal(404, '员工不存在或已离职', 'NOT_FOUND');
    const type = books.types.find(team, leaveTypeId);
    return { type, account: books.accountOf(employee, type) };
  }

  // Pairs every matching employee with every matching type, then drops pairs that mean nothing:
  // three employees and two types give at most six. A type that is disabled or no longer applies
  // stays listed while the account has lots, so its remaining balance does not vanish. The
  // department filter accepts any department in the chain, not just the first, which is the one
  // displayed.
  function listPairs(team: Team, { keyword, departmentId, leaveTypeId }: HrLeaveBalanceFilters) {
    const types = books.listTypes(team).filter(type => !leaveTypeId || type.id === leaveTypeId);
    return books
      .staffOf(team)
      .filter(employee => matches(keyword, employee.realName, employee.employeeNo))
      .filter(employee => !departmentId || departmentChain(people, employee).some(({ id }) => id === departmentId))
      .flatMap(employee => types.map(type => ({ employee, type })))
      .filter(({ employee, type }) => (type.typeStatus === 'active' && books.appliesTo(type, employee)) || hasLots(employee, type));
  }
  // Runs only for pairs that the first condition rejects; accounts of the others are opened later,
  // by `toBalance`.
  const hasLots = (employee: Employee, type: HrLeaveType) => books.accountOf(employee, type).lots.length > 0;

  function toBalance({ employee, type }: { employee: Employee; type: HrLeaveType }): HrLeaveBalance {
    const account = books.accountOf(employee, type);
    return {
      archiveId: employee.id,
      leaveTypeId: type.id,
      employeeName: employee.realName,
      employeeNo: employee.employeeNo,
      departmentName: departmentChain(people, employee)[0]?.name ?? '',
      leaveTypeName: type.typeName,
      leaveTypeCode: type.typeCode,
      limitMode: type.limitMode,
      available: toQuantity(totalOf(account, 'available')),
      frozen: toQuantity(totalOf(account, 'held') + totalOf(account, 'suspended')),
      consumed: toQuantity(totalOf(account, 'consumed')),
      nextExpiresAt: byExpiry(account.lots).find(lot => lot.available > 0)?.expiresAt ?? null,
    };
  }

  kit.serve(leaveTable, {
    listHrLeaveBalances(call) {
      // Pages the pairs first, so that balances are computed only for the rows returned.
      const { items, total } = pageOf(listPairs(access.caller(call).team, call.filters), call);
      return { items: items.map(toBalance), total };
    },
    // Reversing puts the newest lot first, as in the ledger. `map` has already made a new array,
    // so the account's own order is kept.
    listHrLeaveBalanceLots: call => ({ lots: find(access.caller(call).team, call.params).account.lots.map(toLot).reverse() }),
    listHrLeaveBalanceLedger(call) {
      const { items, total } = pageOf(find(access.caller(call).team, call.params).account.ledger, call);
      return { items, total };
    },
    exportHrLeaveBalances(call) {
      const rows = listPairs(access.caller(call).team, call.filters).map(pair => toSheetRow(toBalance(pair), pair.type));
      return sheetReply(
        makeSheet('假期余额', [['姓名', '工号', '部门', '假期类型', '假期编码', '单位', '可用', '冻结', '已使用', '最近到期'], ...rows]),
      );
    },
    adjustHrLeaveBalance(call) {
      const { team, member } = access.manager(call);
      const { archiveId, leaveTypeId, quantity = '', expiresAt, reason = '', clientRequestId } = call.body ?? {};
      const booked = kit.records.list<string>(`leave-adjustments/${team.id}`);
      if (!clientRequestId) throw new Refusal(400, '缺少客户端请求 ID', 'FIELD_REQUIRED');
      // A repeated request gets the same empty reply as the first and books nothing.
      if (booked.includes(clientRequestId)) return {};
      const { type, account } = find(team, { archiveId, leaveTypeId });
      const count = toCount(quantity);
      // The first problem found is reported. `count` is used only after `quantityProblem` has
      // passed, and the expiry matters only for additions, because a deduction creates no lot.
      const problem =
        (type.limitMode !== 'balance' && '不限额的假期无需调整余额') ||
        quantityProblem(String(quantity)) ||
        (!reason.trim() && '请填写调整原因') ||
        (count > 0 && expiryProblem(expiresAt ?? '', beijingDay(Date.now())));
      if (problem) throw new Refusal(400, problem, 'INVALID_ADJUSTMENT');
      const operatorName = member.displayName;
      bookAdjustment(account, type, { count, expiresAt: expiresAt || null, reason: reason.trim(), entryType: '人工调整', operatorName });
      // Recorded after the booking: if that is refused for lack of balance, the same id can be
      // sent again.
      booked.push(clientRequestId);
      kit.records.save();
      return {};
    },
  });
}

function toSheetRow(row: HrLeaveBalance, { unit }: HrLeaveType): unknown[] {
  // An unlimited type fills only the 可用 column and leaves the rest of the row off. Other
  // quantities become numbers, so "2.6000" is exported as 2.6.
  const amounts =
    row.limitMode === 'unlimited' ? ['不限额'] : [...[row.available, row.frozen, row.consumed].map(Number), row.nextExpiresAt];
  return [
    row.employeeName,
    row.employeeNo,
    row.departmentName,
    row.leaveTypeName,
    row.leaveTypeCode,
    unit === 'hour' ? '小时' : '天',
    ...amounts,
  ];
}
