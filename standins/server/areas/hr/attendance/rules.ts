/*
 * Manages clock-in rules. A created or changed rule passes through checked, which refuses
 * incomplete rules and active ones that compete with another active rule of the same priority, and
 * gives new locations and special days their ids. Edits and status changes share one path that
 * also keeps the former version, so that past days can still be evaluated by it. Copies start as
 * drafts, where overlap is allowed.
 */
import { randomUUID } from 'node:crypto';
import { attendanceTable, type HrAttendanceRuleCoverage, type HrAttendanceRulePayload } from '../../../../../common/api/hr';
import { beijingDay } from '../../../beijingDay';
import { Refusal, type ServerKit } from '../../../kit';
import { hrAccess } from '../access';
import { staffOf, type Team } from '../staff';
import { changesFrom, keepPast } from './ruleHistory';
import { type AttendanceStore, coveredBy } from './store';

/**
 * The times each kind of rule must have. They are the ones shiftOf reads without a check, so a
 * time added there belongs here too.
 */
const timesOf = {
  fixed: ['checkInOpenTime', 'checkInTime', 'checkInCloseTime', 'checkOutOpenTime', 'checkOutTime', 'checkOutCloseTime'],
  flexible: ['earliestCheckInTime', 'latestCheckInTime', 'coreStartTime', 'coreEndTime', 'checkOutCloseTime'],
} as const;

/**
 * Returns the first problem found, or undefined for a usable rule. The format of the times is
 * checked before they are compared.
 */
function problemOf({ name, ruleType, config, effectiveFrom, effectiveTo, assignments, locations, specialDays }: HrAttendanceRulePayload) {
  if (!name?.trim()) return '请填写规则名称';
  if (!effectiveFrom || (effectiveTo && effectiveTo < effectiveFrom)) return '请填写有效的生效日期';
  if (!assignments?.length) return '请至少选择一个部门或员工';
  // An unknown rule type has no list, which also ends in this refusal.
  if (!timesOf[ruleType]?.every(key => /^\d\d:\d\d$/.test(config?.[key] ?? ''))) return '请填写完整的工作时间';
  const [start, end] = ruleType === 'fixed' ? [config.checkInTime!, config.checkOutTime!] : [config.coreStartTime!, config.coreEndTime!];
  // Times with two-digit hours compare correctly as text. A shift past midnight, such as 22:00 to
  // 06:00, is refused; the evaluation counts minutes within one day.
  if (start >= end) return '下班时间必须晚于上班时间';
  if (!locations?.length || locations.some(place => !place.name.trim())) return '请填写打卡地点的名称';
  // The negated test for the radius also catches a missing one.
  if (locations.some(place => Math.abs(place.longitude) > 180 || Math.abs(place.latitude) > 90 || !(place.radiusMeters > 0)))
    return '打卡地点的经纬度或半径不正确';
  // isWorkingDay takes the first entry for a date, so a second one would have no effect.
  if (new Set(specialDays.map(day => day.date)).size < specialDays.length) return '该规则已配置此日期';
}

/** Clock-in rules: everybody with the menu reads them, managers change them. */
export function serveRules(kit: ServerKit, { rules, pastRules }: AttendanceStore) {
  const access = hrAccess(kit);

  // With 12 employees covered, 3 of them also by an active rule of equal priority, this gives 12
  // and 3. The id leaves out the rule being edited, which would otherwise conflict with itself.
  function coverageOf(
    team: Team,
    { priority, assignments = [] }: Pick<HrAttendanceRulePayload, 'priority' | 'assignments'>,
    id?: string,
  ): HrAttendanceRuleCoverage {
    const staff = staffOf(kit, team);
    const rivals = rules.all(team).filter(rule => rule.id !== id && rule.ruleStatus === 'active' && rule.priority === priority);
    const taken = new Set(rivals.flatMap(rule => coveredBy(staff, rule.assignments)));
    const covered = coveredBy(staff, assignments);
    return { employeeCount: covered.length, conflictCount: covered.filter(employee => taken.has(employee)).length };
  }

  function checked(team: Team, rule: HrAttendanceRulePayload, id?: string): HrAttendanceRulePayload {
    const problem = problemOf(rule);
    if (problem) throw new Refusal(400, problem, 'INVALID_RULE');
    const { conflictCount } = coverageOf(team, rule, id);
    if (rule.ruleStatus === 'active' && conflictCount > 0)
      throw new Refusal(409, `存在 ${conflictCount} 名员工命中同优先级规则，请调整优先级或适用范围`, 'RULE_CONFLICT');
    const withIds = <Entry extends { id?: string }>(entries: Entry[]) => entries.map(entry => ({ ...entry, id: entry.id ?? randomUUID() }));
    return { ...rule, locations: withIds(rule.locations), specialDays: withIds(rule.specialDays) };
  }

  /** Days that are over keep the rule that applied to them. */
  function change(team: Team, id: string, payload: HrAttendanceRulePayload) {
    // A copy, so that the history gets the old wording even if the stored rule is changed in
    // place.
    const before = structuredClone(rules.find(team, id));
    // The check runs before the change, so a refused rule leaves both the rule and its history
    // untouched.
    const rule = rules.change(team, id, checked(team, payload, id));
    // For an active rule edited on 2024-05-20, the old version ends that day. If the edit moves
    // effectiveFrom to 2024-05-01, it ends there instead.
    keepPast(pastRules.all(team), before, changesFrom(before, rule, beijingDay(Date.now())));
    kit.records.save();
    return { rule };
  }

  kit.serve(attendanceTable, {
    listHrAttendanceRules: call => ({ rules: rules.all(access.enter(call, 'attendance').team) }),
    previewHrAttendanceRuleCoverage: call => coverageOf(access.manage(call).team, call.body, call.body.ruleId),
    createHrAttendanceRule(call) {
      const { team } = access.manage(call);
      return { rule: rules.add(team, checked(team, call.body)) };
    },
    updateHrAttendanceRule(call) {
      const { team } = access.manage(call);
      return change(team, call.params.id, call.body);
    },
    copyHrAttendanceRule(call) {
      const { team } = access.manage(call);
      const rule = structuredClone(rules.find(team, call.params.id));
      return { rule: rules.add(team, { ...rule, name: `${rule.name}（副本）`, ruleStatus: 'draft' }) };
    },
    setHrAttendanceRuleStatus(call) {
      const { team } = access.manage(call);
      const rule = rules.find(team, call.params.id);
      const ruleStatus = call.body.status === 'active' ? 'active' : 'inactive';
      // Takes the same path as an edit, so activating a draft meets the conflict check that it was
      // spared while inactive.
      return change(team, rule.id, { ...rule, ruleStatus });
    },
    deleteHrAttendanceRule(call) {
      const { team } = access.manage(call);
      // Deactivating first puts the active version into the history, which deletion doesn't touch.
      if (rules.find(team, call.params.id).ruleStatus === 'active') throw new Refusal(409, '请先停用该规则', 'RULE_ACTIVE');
      rules.remove(team, call.params.id);
      return {};
    },
  });
}
