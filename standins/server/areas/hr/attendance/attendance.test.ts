/*
 * Checks attendance at two levels: the result of a single day, computed directly from a rule and
 * its clocks, and whole months, read through the API of an opened server. The month tests work on
 * last month, whose days are all over, and follow it through corrections, settling, unlocking and
 * changes of rules or staff. What they have in common is the question which rule a past day keeps.
 * The tests that open a server don't share one, but they do share the seeded rules, departments
 * and people, which they find by name or id.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { openServer } from '../../../../../tests/support/server';
import { beijingDay } from '../../../beijingDay';
import { departmentSeeds, teamSeeds } from '../../../companySeed';
import { readUploadedSheet } from '../../../sheets';
import { approvalDesk } from '../../approval/desk';
import { submitSample } from '../../approval/samples';
import { monthFromNow } from '../staff';
import { type DayEvidence, dailyResult } from './dailyResult';
import { seedRules } from './seed';
import { attendanceStore, daysBetween } from './store';

// The date stays the same, also when the tests run past midnight.
vi.useFakeTimers({ toFake: ['Date'] });

/**
 * Relies on the order of the seeds: the first rule has fixed hours, the second flexible ones. The
 * date below is a Monday and so an ordinary workday for both.
 */
const [fixed, flexible] = seedRules();
const monday = '2025-03-03';

// The last column is the minutes worked. Under the fixed rule the hour from 12:00 to 13:00 is
// taken off: 09:05 to 17:55 is 530 minutes, less 60 makes 470, and 09:00 to 12:01 gives 180. The
// flexible rule takes off nothing, so 09:50 to 16:30 counts as 400. Five minutes at either end are
// tolerated, the sixth is not. A leave share of 0.125 is one hour of eight and turns a serious
// lateness into a plain one.
test.each<[string, typeof fixed, DayEvidence, string[], number]>([
  ['within the grace', fixed, { clocks: ['09:05', '17:55'] }, [], 470],
  ['a late arrival and an early leave', fixed, { clocks: ['09:06', '17:54'] }, ['late', 'early_leave'], 468],
  ['two hours late', fixed, { clocks: ['11:00', '18:00'] }, ['serious_late'], 360],
  ['a clock outside both windows', fixed, { clocks: ['08:50', '15:00'] }, ['missing_check_out'], 0],
  ['a correction in place of a late clock', fixed, { clocks: ['10:00', '18:00'], correctedIn: '09:00' }, [], 480],
  ['no clock', fixed, { clocks: [] }, ['absent'], 0],
  ['clocks in spite of a leave', fixed, { clocks: ['09:06', '18:00'], leaveShare: 1 }, ['late'], 474],
  ['a morning off', fixed, { clocks: ['13:30', '18:00'], leaveShare: 0.5 }, [], 270],
  ['an afternoon off', fixed, { clocks: ['09:00', '12:01'], leaveShare: 0.5 }, [], 180],
  ['an hour off, but two hours late', fixed, { clocks: ['11:00', '18:00'], leaveShare: 0.125 }, ['late'], 360],
  ['half a day off and no clock', fixed, { clocks: [], leaveShare: 0.5 }, ['absent'], 0],
  ['flexible hours and an afternoon off', flexible, { clocks: ['09:00', '13:00'], leaveShare: 0.5 }, [], 240],
  ['flexible, but too short', flexible, { clocks: ['09:50', '16:30'] }, ['insufficient_hours'], 400],
  ['flexible, with one clock only', flexible, { clocks: ['10:00'] }, ['missing_check_out'], 0],
])('a day with %s', (_what, rule, evidence, exceptionCodes, actualWorkMinutes) => {
  // Lists are compared in full even by `toMatchObject`, so an additional exception code fails the
  // case.
  expect(dailyResult(rule, monday, evidence)).toMatchObject({ exceptionCodes, actualWorkMinutes });
});

test('a clock-in that is not due yet is not missing, and special days override the weekly schedule', () => {
  // The last argument is the present time. At 14:00 the clock-out is still to come, so a single
  // clock in the morning is no exception yet.
  expect(dailyResult(fixed, monday, { clocks: ['08:50'] }, '14:00').exceptionCodes).toEqual([]);
  const day = (date: string, dayType: 'rest' | 'workday') => ({ date, dayType, sourceType: 'company', name: '调休' });
  const rule = { ...fixed, specialDays: [day(monday, 'rest'), day('2025-03-02', 'workday')] };
  // The Monday is turned into a rest day and the Sunday before it into a workday, so only the
  // Sunday without clocks is an absence. The Saturday has no entry and follows the weekly
  // schedule.
  expect([monday, '2025-03-02', '2025-03-01'].map(date => dailyResult(rule, date, { clocks: [] }).exceptionCodes)).toEqual([
    [],
    ['absent'],
    [],
  ]);
});

test('a month: an approved correction changes its reports, settling locks them, and the export shows the same', async () => {
  const server = await openServer();
  const hr = server.signedIn('丁文静').enterprise;
  const month = monthFromNow(-1);
  const [missed] = (
    await hr.listHrAttendanceDaily({ startDate: `${month}-01`, endDate: `${month}-20`, exceptionCode: 'missing_check_out' })
  ).items;
  // Files a correction for the missing clock-out through the operator page. It is only a request
  // at first and changes no report until somebody approves it.
  const form = new URLSearchParams({ archiveId: missed.archiveId, date: missed.attendanceDate, time: '18:30' });
  await fetch(`${server.origin}/operator/attendance/correct`, { method: 'POST', body: form });
  const summary = async () =>
    (await hr.listHrAttendanceMonthly({ month, pageSize: 100 })).items.find(row => row.archiveId === missed.archiveId)!;

  await hr.recalculateHrAttendanceMonth({ month });
  const before = await summary();
  // A month cannot be settled while a correction is open, so all of them are decided below before
  // settling is tried again.
  await expect(hr.settleHrAttendanceMonth({ month })).rejects.toMatchObject({ answer: { code: 'PENDING_CORRECTIONS' } });
  // Takes the first pending entry as the one just filed, which depends on the order of the list.
  const [own, ...others] = (await hr.listHrAttendanceCorrections({ requestStatus: 'pending' })).items;
  // Repeating the same decision, as a client does when the first answer got lost, has to succeed;
  // the opposite decision is refused as already dealt with.
  for (const _attempt of ['lost', 'repeated']) await hr.reviewHrAttendanceCorrection(own.id, { decision: 'approve' });
  await expect(hr.reviewHrAttendanceCorrection(own.id, { decision: 'reject', reviewComment: '不属实' })).rejects.toThrow('已处理');
  for (const { id } of others) await hr.reviewHrAttendanceCorrection(id, { decision: 'reject', reviewComment: '不属实' });
  // The count falls by one without another recalculation: the approval itself updates the month's
  // summary.
  expect((await summary()).missingCheckOutCount).toBe(before.missingCheckOutCount - 1);

  for (const _attempt of ['lost', 'repeated']) await hr.settleHrAttendanceMonth({ month });
  const days = () => hr.listHrAttendanceDaily({ startDate: `${month}-01`, endDate: `${month}-28` });
  const settled = await days();
  const office = (await hr.listHrAttendanceRules()).rules.find(rule => rule.id === 'rule-office')!;
  // Takes effect on the 15th of the settled month, so it would change the days after that if
  // settling did not hold them fast.
  const mondaysOnly = { ...office, effectiveFrom: `${month}-15`, config: { ...office.config, workdays: [1] } };
  await hr.updateHrAttendanceRule(office.id, mondaysOnly);
  expect(await days()).toEqual(settled);
  await expect(hr.recalculateHrAttendanceMonth({ month })).rejects.toMatchObject({ answer: { code: 'MONTH_SETTLED' } });
  const row = (await readUploadedSheet(await hr.exportHrAttendanceMonth({ month }))).find(([name]) => name === missed.employeeName);
  // The last two columns of the export are the minutes worked and the state, which must agree with
  // the summary shown on screen.
  expect(row?.slice(-2)).toEqual([String((await summary()).actualWorkMinutes), '已结算']);

  await hr.unlockHrAttendanceMonth({ month, reason: '规则有误' });
  await hr.recalculateHrAttendanceMonth({ month });
  // Once the month is unlocked and recalculated, the changed rule applies: from the 15th on only
  // Mondays are expected.
  expect((await summary()).expectedWorkDays).toBeLessThan(before.expectedWorkDays);
});

test('a month settled by an earlier version keeps its days, which now have a file of their own', async () => {
  const data = mkdtempSync(join(tmpdir(), 'attendance-'));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const month = monthFromNow(-1);
  const range = { startDate: `${month}-01`, endDate: `${month}-28` };
  const day = { id: 'day', attendanceDate: `${month}-03`, employeeName: '陈思雨', ruleName: '旧规则', exceptionCodes: [] };
  const file = join(data, 'records', `${encodeURIComponent(`hr-attendance-months/${teamSeeds[0].id}`)}.json`);
  mkdirSync(join(data, 'records'));
  // Writes a stored month whose days still sit inside its own row, under `settledDays`. The file
  // has to be there before the server opens, since the server reads its records from this folder.
  writeFileSync(file, JSON.stringify([{ id: month, rows: [{ id: 'row' }], settledDays: [day] }]));

  // The first start has to move the days out of the month's file, and the second has to find them
  // in their new place. Closing the server in between lets the next one open the same folder.
  for (const _start of ['first', 'second']) {
    const server = await openServer({ data });
    const hr = server.signedIn('丁文静').enterprise;
    expect((await hr.listHrAttendanceMonthly({ month })).items).toMatchObject([{ id: 'row', summaryStatus: 'settled' }]);
    // The stored day has only a few fields and is the only one in the range, so an exact match
    // shows that it was read and not worked out again.
    expect((await hr.listHrAttendanceDaily(range)).items).toEqual([day]);
    expect(readFileSync(file, 'utf8')).not.toContain('旧规则');
    await server.close();
  }
  const hr = (await openServer({ data })).signedIn('丁文静').enterprise;
  await hr.unlockHrAttendanceMonth({ month, reason: '规则有误' });
  // Unlocking gives up the stored days, and the month is computed from rules and clocks again,
  // which yields more than the single day.
  expect((await hr.listHrAttendanceDaily(range)).items.length).toBeGreaterThan(1);
});

test('a rule that is changed, stopped or deleted keeps the days that it has applied to', async () => {
  const hr = (await openServer()).signedIn('丁文静').enterprise;
  const today = beijingDay(Date.now());
  // The large page size puts two months of days for the whole team on one page, so that the
  // comparison misses none.
  const days = async () =>
    (await hr.listHrAttendanceDaily({ startDate: `${monthFromNow(-1)}-01`, endDate: today, pageSize: 10_000 })).items;
  // Today is left out because it already follows the changed rules, while the days before it must
  // not.
  const earlier = async () => (await days()).filter(day => day.attendanceDate < today);
  const before = await earlier();
  const [office, , shops] = (await hr.listHrAttendanceRules()).rules;
  // Changes the rule twice on the same day, so the second change must not overwrite what was kept
  // for the past days by the first.
  for (const checkInTime of ['08:00', '08:30'])
    await hr.updateHrAttendanceRule(office.id, { ...office, config: { ...office.config, checkInTime } });
  await hr.setHrAttendanceRuleStatus(shops.id, 'inactive');
  await hr.deleteHrAttendanceRule(shops.id);
  expect(await earlier()).toEqual(before);
  expect((await days()).filter(day => day.attendanceDate === today).map(day => day.ruleName)).not.toContain(shops.name);
});

describe('a Saturday and a Monday of last month, both without a clock,', () => {
  const month = monthFromNow(-1);
  // The first seven days of a month contain exactly one Saturday. A date without a time is read as
  // UTC, so the weekday is asked for in UTC too and does not depend on the machine's time zone.
  const saturday = daysBetween(`${month}-01`, `${month}-07`).find(day => new Date(day).getUTCDay() === 6)!;
  // Two days later is the 9th at the latest, so the Monday lies in the same month.
  const monday = new Date(Date.parse(saturday) + 2 * 86_400_000).toISOString().slice(0, 10);
  type Hr = ReturnType<Awaited<ReturnType<typeof openServer>>['signedIn']>['enterprise'];
  const ruleOf = async (hr: Hr, id: string) => (await hr.listHrAttendanceRules()).rules.find(rule => rule.id === id)!;
  // Fetches the rule as it is now and sends it back whole, so that only the fields from `changes`
  // differ.
  async function changeRule(hr: Hr, changes: (rule: typeof fixed) => Partial<typeof fixed>, id = 'rule-office') {
    const rule = await ruleOf(hr, id);
    await hr.updateHrAttendanceRule(id, { ...rule, ...changes(rule) });
  }
  // The paths are emptied on purpose: the store derives a path from `departmentId` only when none
  // is sent, and would otherwise keep the old department.
  async function moveTo(hr: Hr, archiveId: string, departmentId: string) {
    const { archive } = await hr.getHrEmployeeArchive(archiveId);
    await hr.updateHrEmployeeArchive(archiveId, { ...archive, employment: { ...archive.employment, departmentId, departmentPaths: [] } });
  }
  // Adds the employee to those already assigned and sets the first day from which the rule,
  // changed in this way, applies.
  const include = (archiveId: string, effectiveFrom: string) => (rule: typeof fixed) => ({
    effectiveFrom,
    assignments: [...rule.assignments, { subjectType: 'employee' as const, subjectId: archiveId }],
  });
  const holiday = { date: monday, dayType: 'rest' as const, sourceType: 'company', name: '店庆' };
  const [online, shops] = ['电商运营部', '门店管理部'].map(name => departmentSeeds.find(entry => entry.name === name)!.id);

  // The last column lists the outcomes of Saturday and Monday, in that order; a day without a rule
  // has no entry. If the first case reached back, workdays of [6] would give an absence on
  // Saturday and a rest on Monday, the reverse of what is expected. The rule of the shops also
  // covers Saturdays, hence two absences in the last case.
  test.each<[string, string, (hr: Hr, archiveId: string) => Promise<unknown>, string[]]>([
    [
      'keep the rule that applied to them',
      '陈思雨',
      hr => changeRule(hr, rule => ({ config: { ...rule.config, workdays: [6] } })),
      ['rest', 'absent'],
    ],
    ['follow a holiday entered afterwards', '陈思雨', hr => changeRule(hr, () => ({ specialDays: [holiday] })), ['rest', 'rest']],
    ['keep the rule of the former department', '陈思雨', (hr, id) => moveTo(hr, id, shops), ['rest', 'absent']],
    [
      'keep it when that department no longer exists',
      '陈思雨',
      async (hr, id) => {
        // The move comes first, so that the department deleted next is the former one, which only
        // the past days still refer to.
        await moveTo(hr, id, shops);
        await hr.deleteDepartment(online);
      },
      ['rest', 'absent'],
    ],
    ['have no rule for somebody who is in none', '汪海', async () => {}, []],
    [
      'take the rule that somebody forgotten is added to',
      '汪海',
      (hr, id) => changeRule(hr, include(id, `${month}-01`)),
      ['rest', 'absent'],
    ],
    ['take it only from its first day on', '汪海', (hr, id) => changeRule(hr, include(id, monday)), ['absent']],
    ['take the rule of the first department that is entered', '汪海', (hr, id) => moveTo(hr, id, shops), ['absent', 'absent']],
  ])('%s', async (_what, name, change, expected) => {
    const server = await openServer();
    const hr = server.signedIn('丁文静').enterprise;
    const { id } = server.people.employees.find(({ realName }) => realName === name)!;
    const clocks = attendanceStore(server.kit).clocks.all(server.people.teams[0]);
    // Replaces the contents of the store's own array in place, because a new array would not reach
    // the store. The ids are made of employee and date, so the prefix finds every clock day of
    // this person.
    clocks.splice(0, Infinity, ...clocks.filter(day => !day.id.startsWith(`${id}@`)));
    await change(hr, id);
    const { items } = await hr.listHrAttendanceDaily({ startDate: saturday, endDate: monday, keyword: name });
    // Drops the Sunday in between and turns the list, which starts with the latest day, into
    // calendar order.
    const outcomes = items.filter(day => day.attendanceDate !== daysBetween(saturday, monday)[1]).reverse();
    expect(outcomes.map(day => day.exceptionCodes[0] ?? day.baseStatus)).toEqual(expected);
  });
});

test('an employee who has left keeps the days up to the last one, and stays in the report of that month', async () => {
  const hr = (await openServer()).signedIn('林晓').enterprise;
  const month = monthFromNow(-1);
  const daysUntil = async (day: string) =>
    (await hr.listHrAttendanceDaily({ startDate: `${month}-01`, endDate: `${month}-${day}`, keyword: '周远' })).items;
  const worked = await daysUntil('15');
  // One entry for each calendar day from the 1st to the 15th, rest days included.
  expect(worked).toHaveLength(15);

  const { archive } = await hr.getHrEmployeeArchive(worked[0].archiveId);
  Object.assign(archive.employment, { employmentStatus: 'resigned', resignationDate: `${month}-15` });
  await hr.updateHrEmployeeArchive(archive.id, archive);
  await hr.recalculateHrAttendanceMonth({ month });
  // Asking up to the 28th returns the same fifteen days, so nothing is reported after the
  // resignation date.
  expect(await daysUntil('28')).toEqual(worked);
  await hr.deleteHrEmployeeArchive(archive.id);
  await hr.recalculateHrAttendanceMonth({ month });
  // The deleted archive stays in the store with its employee. For somebody who resigned, the last
  // day of work is still the resignation date and not the day of the deletion, so no days are
  // added.
  expect(await daysUntil('28')).toEqual(worked);
  const { items } = await hr.listHrAttendanceMonthly({ month, pageSize: 100 });
  // The person is still in the monthly report, with as many expected days as there are days other
  // than rest among the fifteen.
  expect(items.find(row => row.archiveId === archive.id)?.expectedWorkDays).toBe(worked.filter(day => day.baseStatus !== 'rest').length);
});

test('the whole days of a leave need no attendance once it is approved, and a weekend uses none of them', async () => {
  const { kit, people } = await openServer();
  const employee = people.employees.find(({ realName }) => realName === '陈思雨')!;
  const team = { id: employee.teamId };
  const store = attendanceStore(kit);
  employee.hiredAt = '2025-01-01';
  // Leaves a single rule that covers only this employee, so that `daily` returns one row for each
  // date asked for. The earlier hiring date above makes sure that all of them count as employed
  // days.
  store.rules.all(team).splice(0, Infinity, {
    ...fixed,
    effectiveFrom: '2025-01-01',
    assignments: [{ ...fixed.assignments[0], subjectType: 'employee', subjectId: employee.id }],
  });
  const thursdayToTuesday = ['2025-02-27', '2025-02-28', monday, '2025-03-04'];
  const outcomes = () => store.daily(team, thursdayToTuesday).map(day => day.exceptionCodes[0] ?? day.baseStatus);

  const leave = { templateId: 'template-leave', leaveTypeId: 'leave-sick_leave', duration: 2.5, amount: 0, reason: '感冒' };
  // 01:00 UTC is 09:00 in Beijing on Friday. The 2.5 days cover Friday, Monday and half of
  // Tuesday, and the weekend between uses none.
  const { id } = submitSample(kit, { ...leave, employee, at: '2025-02-28T01:00:00.000Z' });
  // A leave that is still waiting for approval excuses nothing.
  expect(outcomes()).toEqual(['absent', 'absent', 'absent', 'absent']);
  approvalDesk(kit).act(team, id, 'approve');
  // Tuesday stays an absence because half a day off still calls for clocks; those added below for
  // the afternoon make it normal.
  expect(outcomes()).toEqual(['absent', 'rest', 'rest', 'absent']);
  store.clocks.all(team).push({ id: `${employee.id}@2025-03-04`, times: ['14:00', '18:00'] });
  expect(outcomes().at(-1)).toBe('normal');
});

test('a member with the menu reads but changes nothing, and a rule of the same priority is not enabled', async () => {
  const server = await openServer();
  // The member's client is made before the menu is granted and works afterwards without a new
  // sign-in, so the right is looked up when a call is made.
  const [owner, member] = [server.signedIn('林晓').enterprise, server.signedIn('潘晓彤').enterprise];
  await expect(server.signedIn('袁梦').enterprise.listHrAttendanceRules()).rejects.toMatchObject({ answer: { status: 403 } });
  await owner.saveHrApplicationMember({ userId: 'user-26', displayName: '潘晓彤', menuKeys: ['attendance'] });
  expect((await member.listHrAttendanceRules()).rules).toHaveLength(3);
  await expect(member.copyHrAttendanceRule('rule-office')).rejects.toMatchObject({ answer: { status: 403 } });
  const { rule } = await owner.copyHrAttendanceRule('rule-office');
  // Copying is allowed, but the copy has the same priority as its original, and enabling both
  // would leave open which one applies.
  await expect(owner.setHrAttendanceRuleStatus(rule.id, 'active')).rejects.toMatchObject({ answer: { code: 'RULE_CONFLICT' } });
});
