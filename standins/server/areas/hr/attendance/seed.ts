/*
 * Builds the sample attendance data from the staff and the current moment; the same input gives
 * the same result. The rules come first, the clocks follow whichever rule covers an employee on a
 * day, and the corrections pick clocks with a single time, so they need clocks made for the same
 * staff. The store imports these functions and lends its helpers back, so the helpers may be used
 * only inside functions, not while the modules load.
 */
import {
  createFixedAttendanceRuleConfig,
  createFlexibleAttendanceRuleConfig,
  type HrAttendanceCorrection,
  type HrAttendanceRule,
} from '../../../../../common/api/hr';
import { beijingDay } from '../../../beijingDay';
import { departmentSeeds } from '../../../companySeed';
import { monthFromNow, type Staff } from '../staff';
import { instantOf, isWorkingDay } from './dailyResult';
import { versionsOf } from './ruleHistory';
import { beijingTimeOfDay, type ClockDay, dayId, daysBetween, identityOf, ruleFinder } from './store';

const firstDay = () => `${monthFromNow(-1)}-01`;

const headquarters = { name: '青岚总部', longitude: 120.1216, latitude: 30.2395 };
const shops = [
  { name: '青岚西湖店', longitude: 120.1625, latitude: 30.2551 },
  { name: '青岚滨江店', longitude: 120.2108, latitude: 30.2087 },
];

export function seedRules(): HrAttendanceRule[] {
  const rule = (
    id: string,
    name: string,
    priority: number,
    departments: string[],
    config = createFixedAttendanceRuleConfig(),
    places = [headquarters],
  ): HrAttendanceRule => ({
    id,
    name,
    ruleType: config.ruleType,
    ruleStatus: 'active',
    priority,
    effectiveFrom: firstDay(),
    effectiveTo: null,
    timeZone: 'Asia/Shanghai',
    config,
    assignments: departmentSeeds
      .filter(entry => departments.includes(entry.name))
      .map(entry => ({ subjectType: 'department', subjectId: entry.id })),
    locations: places.map((place, index) => ({
      ...place,
      id: `${id}-place-${index + 1}`,
      address: '',
      radiusMeters: 300,
      maxAccuracyMeters: 200,
    })),
    wifiNetworks: [],
    specialDays: [],
  });
  return [
    rule('rule-office', '总部固定班', 10, ['总经办', '供应链中心', '营销中心', '职能中心']),
    rule('rule-research', '研发弹性班', 20, ['产品研发部'], createFlexibleAttendanceRuleConfig()),
    rule('rule-shops', '门店六天班', 30, ['门店管理部'], { ...createFixedAttendanceRuleConfig(), workdays: [1, 2, 3, 4, 5, 6] }, shops),
  ];
}

const clockText = (minutes: number) => new Date(minutes * 60_000).toISOString().slice(11, 16);

/**
 * Clock records since the start of last month: mostly on time, with occasional late arrivals, early leaves, forgotten clocks and absences.
 */
export function seedClocks(staff: Staff): ClockDay[] {
  const ruleOf = ruleFinder(staff, versionsOf(seedRules()));
  const today = beijingDay(Date.now());
  return daysBetween(firstDay(), today).flatMap((date, day) =>
    staff.working.flatMap((employee, person) => {
      const rule = ruleOf(employee, date);
      if (!rule || !isWorkingDay(rule, date)) return [];
      // A fixed spread from 0 to 100 instead of a random number: person 1 on day 2 gets 157 % 101
      // = 56, hence 08:41 and 18:08. Values below 5 move the arrival to 09:20–09:24, and 5 alone
      // brings the departure forward to 17:20.
      const chance = (person * 37 + day * 53 + person * day * 7) % 101;
      const [arrival, departure] = [
        clockText(515 + (chance % 25) + (chance < 5 ? 45 : 0)),
        clockText(chance === 5 ? 1040 : 1082 + (chance % 50)),
      ];
      // 6 lacks the departure, 7 the arrival, and 8 is an absence: its empty list survives because
      // ?? replaces only a missing entry.
      const times = { 6: [arrival], 7: [departure], 8: [] }[chance] ?? [arrival, departure];
      // Today's times that still lie ahead are dropped; HH:MM texts compare in time order.
      return { id: dayId(employee.id, date), times: times.filter(time => date < today || time <= beijingTimeOfDay(Date.now())) };
    }),
  );
}

/** Correction requests for some of the forgotten clocks; the newest are still pending. */
export function seedCorrections(staff: Staff, clocks: ClockDay[]): HrAttendanceCorrection[] {
  const statuses = ['pending', 'pending', 'pending', 'approved', 'approved', 'rejected', 'withdrawn'] as const;
  const reasons = ['临时外出办事，忘记打卡', '手机没电，未能打卡', '定位漂移，显示不在打卡范围内'];
  // A single time today may only mean that the day isn't over, so today is left out. The clocks
  // run from old to new, hence the reversal.
  const forgotten = clocks.filter(({ id, times }) => times.length === 1 && !id.endsWith(beijingDay(Date.now()))).reverse();
  return forgotten.slice(0, statuses.length).map(({ id, times }, index) => {
    const [archiveId, attendanceDate] = id.split('@');
    // A lone 08:41 lacks its check-out and asks for 18:10; a lone 18:08 asks for a check-in at
    // 08:55.
    const missesOut = times[0] < '12:00';
    return {
      id: `correction-${index + 1}`,
      ...identityOf(staff.find(archiveId)!),
      attendanceDate,
      clockType: missesOut ? 'check_out' : 'check_in',
      correctedAt: instantOf(attendanceDate, missesOut ? '18:10' : '08:55')!,
      reason: reasons[index % reasons.length],
      requestStatus: statuses[index],
    };
  });
}
