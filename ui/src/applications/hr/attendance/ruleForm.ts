/*
 * Converts an attendance rule into the payload that the form edits, and supplies the helpers that
 * read, change and validate it. A rule being opened and the stored rule read again by `storedRule`
 * both pass through `toAttendanceRuleForm`, so they have the same shape. The helpers return new
 * arrays and leave the form they are given unchanged.
 */
import {
  createFixedAttendanceRuleConfig,
  defaultWorkdays,
  type HrAttendanceAssignment,
  type HrAttendanceLocation,
  type HrAttendanceRule,
  type HrAttendanceRulePayload,
  type HrAttendanceSpecialDay,
} from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { findInList, type StoredRecord } from '../../../kit';

/** The cache name of the rule list. */
export const attendanceRules = 'hr-attendance-rules';
export const repeatedDateText = '该规则已配置此日期';

type SubjectType = HrAttendanceAssignment['subjectType'];

/** A new rule begins on the current day, until the user picks another one. */
export function toAttendanceRuleForm(rule?: HrAttendanceRule): HrAttendanceRulePayload {
  // Falls back to the fixed config, in step with the `fixed` default of `ruleType` below; change
  // the two together.
  const config = rule?.config ?? createFixedAttendanceRuleConfig();
  // Time zone and Wi-Fi list are set here whatever the rule holds. Special days are cut down to
  // five fields, so others aren't sent back. Assignments and locations are the rule's own arrays,
  // not copies: replace them, don't modify them.
  return {
    name: rule?.name ?? '',
    ruleType: rule?.ruleType ?? 'fixed',
    ruleStatus: rule?.ruleStatus ?? 'draft',
    priority: rule?.priority ?? 100,
    effectiveFrom: rule?.effectiveFrom ?? '',
    effectiveTo: rule?.effectiveTo ?? null,
    timeZone: 'Asia/Shanghai',
    config: { ...config, workdays: config.workdays ?? defaultWorkdays() },
    assignments: rule?.assignments ?? [],
    locations: rule?.locations ?? [],
    wifiNetworks: [],
    specialDays: (rule?.specialDays ?? []).map(({ id, date, dayType, sourceType, name }) => ({ id, date, dayType, sourceType, name })),
  };
}

/**
 * Fields without an entry, such as `ruleType`, have no label.
 */
const labels: Partial<Record<string, string>> = {
  name: '规则名称',
  ruleStatus: '规则状态',
  priority: '优先级',
  effectiveFrom: '生效日期',
  effectiveTo: '失效日期',
  config: '考勤时间',
  assignments: '适用范围',
  locations: '打卡地点',
  specialDays: '特殊日',
};

/** The stored rule, which others may change while it is being edited. */
export const storedRule = ({ id }: HrAttendanceRule): StoredRecord<HrAttendanceRulePayload> => ({
  entryKeys: ['subjectId'],
  // Fetches the whole list and picks the rule by its id; `rules` is renamed to `items` for
  // `findInList`.
  read: async () =>
    toAttendanceRuleForm(await findInList(id, async () => ({ items: (await enterpriseApi.listHrAttendanceRules()).rules }))),
  // Uses only the first element, so anything inside `config` is named 考勤时间.
  labelOf: ([name]) => labels[name],
});

export const newLocation = (): HrAttendanceLocation => ({
  name: '',
  address: '',
  longitude: 0,
  latitude: 0,
  radiusMeters: 300,
  maxAccuracyMeters: 200,
});

export const assignedIds = ({ assignments }: HrAttendanceRulePayload, type: SubjectType) =>
  assignments.filter(entry => entry.subjectType === type).map(entry => entry.subjectId);

/** Replaces the assignments of one kind; the others come first, unchanged. */
export const withAssigned = ({ assignments }: HrAttendanceRulePayload, subjectType: SubjectType, ids: string[]) => [
  ...assignments.filter(entry => entry.subjectType !== subjectType),
  ...ids.map(subjectId => ({ subjectType, subjectId })),
];

/** The first date that more than one special day carries. */
export const repeatedDate = (days: HrAttendanceSpecialDay[]) =>
  days.find(({ date }, index) => date && days.findIndex(other => other.date === date) < index)?.date;

/** The first validation message for a rule, if any. */
export function ruleProblem({ name, assignments, locations, config, specialDays }: HrAttendanceRulePayload, departments: boolean) {
  if (!name.trim()) return '请填写规则名称';
  // `departments` changes only the wording; either kind of assignment satisfies the check.
  if (assignments.length === 0) return departments ? '请至少选择一个部门或员工' : '请至少选择一名员工';
  if (locations.length === 0) return '请至少配置一个 GPS 打卡地点';
  // An empty week is accepted when workdays need no clocking.
  if (config.isWorkday && !config.workdays?.length) return '请至少选择一个每周工作日';
  if (specialDays.some(day => !day.date || !day.sourceType || !day.name.trim())) return '请完整填写特殊日的日期、来源和名称';
  // Undefined when no date repeats, which means the rule has no problem. For the dates 1, 2, 1 the
  // third entry is found, as its first match at index 0 lies before its own index 2.
  return repeatedDate(specialDays) && repeatedDateText;
}
