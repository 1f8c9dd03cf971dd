import type { HrLeaveType, HrLeaveTypeForm } from '../../../../../common/api/approval';
import { normalizeStoredLeaveType } from '../../../../../common/approval';
import { beijingDay } from '../../../beijingDay';
import { company, type Employee } from '../../../company';
import type { ServerKit } from '../../../kit';
import { teamRecords } from '../../../teamRecords';
import { employeeArchives } from '../../hr/archiveStore';
import { departmentChain } from '../organisation';
import { type Account, addLot, deduct, shift, topUp } from './account';
import { dueGrant } from './grants';
import { seedLeaveTypes, startLeaveTypes } from './seed';

type Team = { id: string };

/** A quantity that a manager books by hand or from a file. */
interface Adjustment {
  count: number;
  expiresAt: string | null;
  reason: string;
  entryType: '人工调整' | '批量导入';
  operatorName: string;
}

/** The leave types of each team and the accounts of its employees. */
export function leaveBooks(kit: ServerKit) {
  const people = company(kit);
  const types = teamRecords<HrLeaveType>(kit, 'leave-types', '假期类型', { start: startLeaveTypes, seed: seedLeaveTypes });
  const accounts = teamRecords<Account>(kit, 'leave-accounts', '假期余额');
  const accountId = (employee: Employee, type: HrLeaveType) => `${type.id}/${employee.id}`;

  function appliesTo({ scopes }: HrLeaveTypeForm, employee: Employee): boolean {
    const own = [employee.id, ...departmentChain(people, employee).map(department => department.id)];
    return scopes.length === 0 || scopes.some(scope => scope.scopeType === 'all' || own.includes(scope.scopeValueId ?? ''));
  }

  /** Brings an account up to date: books due grants, expires lapsed lots, and freezes or unfreezes it with its type. */
  function accountOf(employee: Employee, type: HrLeaveType): Account {
    const all = accounts.all({ id: employee.teamId });
    const id = accountId(employee, type);
    if (!all.some(account => account.id === id)) all.push({ id, lots: [], ledger: [], holds: [] });
    const account = all.find(entry => entry.id === id)!;
    const today = beijingDay(Date.now());
    const isActive = type.typeStatus === 'active';
    if (isActive) shift(account, account.lots, 'suspended', 'available', { entryType: '解除冻结', reason: '假期类型已启用' });
    if (isActive && appliesTo(type, employee))
      grantWhatIsDue(account, type, employee, today, employeeArchives(kit).careerStartOf(employee));
    const lapsed = account.lots.filter(lot => lot.expiresAt !== null && lot.expiresAt < today);
    shift(account, lapsed, 'available', 'expired', { entryType: '到期失效', reason: '超过有效期' });
    if (!isActive && type.disableHandling === 'freeze')
      shift(account, account.lots, 'available', 'suspended', { entryType: '停用冻结', reason: '假期类型已停用' });
    kit.records.save();
    return account;
  }

  return {
    types,
    appliesTo,
    accountOf,
    listTypes: (team: Team) => types.all(team).filter(type => type.typeStatus !== 'deleted'),
    staffOf: (team: Team) => people.employees.filter(employee => employee.teamId === team.id && employee.employmentStatus !== 'resigned'),
    accountsOfType: (team: Team, type: HrLeaveType) =>
      accounts.all(team).filter(({ id, lots }) => id.startsWith(`${type.id}/`) && lots.length > 0),
  };
}
export type LeaveBooks = ReturnType<typeof leaveBooks>;

export function bookAdjustment(
  account: Account,
  type: HrLeaveType,
  { count, expiresAt, reason, entryType, operatorName }: Adjustment,
): void {
  const source = { sourceType: entryType, sourceId: operatorName, grantedAt: beijingDay(Date.now()), policyVersion: type.policyVersion };
  if (count < 0) deduct(account, -count, { entryType, reason });
  else addLot(account, { ...source, expiresAt }, 'adjusted', count, { entryType, reason });
}

/** Each period is granted once; only a prorated grant grows while its period runs. */
function grantWhatIsDue(account: Account, stored: HrLeaveType, employee: Employee, today: string, careerStart?: string): void {
  const type = normalizeStoredLeaveType(stored);
  const due = dueGrant(type, employee.hiredAt || today, today, careerStart);
  if (!due || due.count === 0) return;
  const sourceType = type.grantMode === 'annual_auto' ? '年度发放' : '月度发放';
  // Grants are booked when an account is first read; the ledger's first entry is dated as if it had been booked on time.
  const dueDay = employee.hiredAt > due.periodStart ? employee.hiredAt : due.periodStart;
  const createdAt = account.ledger.length === 0 ? new Date(`${dueDay}T00:00:00+08:00`).toISOString() : undefined;
  const movement = { entryType: sourceType, reason: `${type.typeName}按规则自动发放`, createdAt };
  // A changed grant date moves the period, which must not grant the same year or month again.
  const sourceId = due.periodStart.slice(0, type.grantMode === 'annual_auto' ? 4 : 7);
  const lot = account.lots.find(entry => entry.sourceType === sourceType && entry.sourceId >= sourceId);
  const source = { sourceType, sourceId, grantedAt: dueDay, expiresAt: due.expiresAt, policyVersion: stored.policyVersion };
  if (!lot) addLot(account, source, 'granted', due.count, movement);
  else if (type.prorateByWorkDays && lot.sourceId === sourceId && due.count > lot.granted)
    topUp(account, lot, due.count - lot.granted, movement);
}
