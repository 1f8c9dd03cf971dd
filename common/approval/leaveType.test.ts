/*
 * Checks how leave types stored in older formats are opened, what the check before saving reports,
 * and how a form changes when a grant mode, quota rule, tier or type code is set. The annual-leave
 * preset is the valid baseline, and most cases overlay just the fields under test.
 */
import { expect, test } from 'vitest';
import type { HrLeaveTypeForm } from '../api/approval';
import {
  addLeaveTier,
  applyLeaveGrantMode,
  applyLeaveQuotaRule,
  buildLeaveTypePayload,
  changeLeaveTypeForm,
  createLeaveTypeForm,
  normalizeStoredLeaveType,
  removeLastLeaveTier,
  setLeaveTierBound,
  validateLeaveType,
} from '.';

type Changes = Partial<HrLeaveTypeForm>;
const annual = createLeaveTypeForm('annual_leave');
/**
 * The position in the arguments becomes `sortOrder`, and a null maximum means no upper limit:
 * `tiers([0, 12], [12, null])` gives two adjoining tiers numbered 0 and 1.
 */
const tiers = (...bounds: [number, number | null][]): Changes => ({
  tiers: bounds.map(([minimumMonths, maximumMonths], sortOrder) => ({
    tenureBasis: 'work',
    minimumMonths,
    maximumMonths,
    annualQuota: '5',
    sortOrder,
  })),
});

test.each<[Changes, Changes]>([
  [
    { grantMode: 'work_tenure_monthly' },
    { grantMode: 'annual_auto', grantAnchor: 'calendar_year', quotaRule: 'work_tenure', grantFrequency: 'monthly', grantDay: 1 },
  ],
  [
    { grantMode: 'company_tenure_anniversary' },
    { grantAnchor: 'hire_date', quotaRule: 'company_tenure', grantFrequency: 'anniversary', grantMonth: null },
  ],
  [{ grantMode: 'overtime_conversion' }, { grantMode: 'overtime_comp', grantFrequency: 'event' }],
  [
    { validityMode: 'fixed_months', validityMonths: 6 },
    { validityMode: 'after_grant', validityDurationValue: 6, validityDurationUnit: 'month' },
  ],
  [{ validityMode: 'calendar_year' }, { validityMode: 'annual_fixed_date', validityMonth: 12, validityDay: 31 }],
  [
    { unit: 'half_day', newHireRule: 'after_probation' },
    { unit: 'day', minimumRelease: '0.5000', newHireRule: 'after_months', newHireWaitMonths: 1 },
  ],
  [{ scopes: [] }, { scopes: [{ scopeType: 'all', scopeValueId: null }] }],
  [
    { ...annual, limitMode: 'unlimited' },
    { grantMode: 'manual_import', quotaRule: null, tiers: [], validityMode: 'permanent', extensionMonths: null },
  ],
])('a type stored with %j opens in the current format', (stored, opened) => {
  // `limitMode` stands before the spread so that a case can override it, as the unlimited one
  // does. Only the listed fields are compared.
  expect(normalizeStoredLeaveType({ limitMode: 'balance', ...stored })).toMatchObject(opened);
});

// Undefined means that the type may be saved. The first case passes although its code has spaces
// and capitals, its grant date is 29 February and its tiers are out of order: taken by their
// bounds, 0 to 12, 12 to 60 and 60 upwards join without a gap.
test.each<[string | undefined, Changes]>([
  [undefined, { typeCode: ' Long_Leave ', grantMonth: 2, grantDay: 29, ...tiers([12, 60], [0, 12], [60, null]) }],
  [undefined, { validityMode: 'permanent', extensionMonths: null }],
  ['请填写假期名称和假期编码', { typeName: ' ' }],
  ['假期编码只能包含小写字母、数字和下划线', { typeCode: '1st' }],
  ['请至少选择一个适用范围', { scopes: [] }],
  ['一天折算小时数必须大于0', { hoursPerDay: '' }],
  ['请设置有效的年度发放日期', { grantMonth: 4, grantDay: 31 }],
  ['请设置每月发放日期', { grantMode: 'monthly_auto', grantDay: 32 }],
  ['请填写有效的固定发放额度', { quotaRule: 'fixed', fixedQuota: '-1' }],
  ['请至少设置一条额度阶梯', tiers()],
  ['额度阶梯必须从0开始且最后一档不设上限', tiers([6, null])],
  ['额度阶梯必须连续且不能重叠', tiers([0, 12], [24, null])],
  ['请设置有效的每年失效日期', { validityMode: 'annual_fixed_date', validityMonth: 2, validityDay: 30 }],
  ['请填写延长有效期月数', { extensionMonths: 0 }],
])('the check before saving reports %s', (problem, changes) => {
  expect(validateLeaveType(buildLeaveTypePayload({ ...annual, ...changes }))).toBe(problem);
});

test('a grant mode sets its own defaults, and a quota rule keeps the tiers that it can use', () => {
  // The detour through another mode shows that earlier choices aren't remembered: month 6 comes
  // back as 1, and the preset's tiers are gone.
  const back = applyLeaveGrantMode(applyLeaveGrantMode({ ...annual, grantMonth: 6 }, 'monthly_auto'), 'annual_auto');
  expect(back).toMatchObject({
    grantMonth: 1,
    grantDay: 1,
    fixedQuota: '5.0000',
    tiers: [],
    validityDurationUnit: 'year',
    extensionEnabled: false,
  });
  // A tenure rule needs tiers, so an empty list gets one that covers everything from month 0.
  // Existing tiers are kept and only change their basis.
  expect(applyLeaveQuotaRule(back, 'work_tenure')).toMatchObject({ fixedQuota: null, tiers: [{ minimumMonths: 0, maximumMonths: null }] });
  expect(applyLeaveQuotaRule(annual, 'company_tenure').tiers).toEqual(annual.tiers.map(tier => ({ ...tier, tenureBasis: 'company' })));
});

test('tiers stay contiguous when one is added, moved or removed', () => {
  const type = { ...annual, ...tiers([0, 30], [30, null]) };
  // The open last tier is closed 12 months after its start, at 42, and a new open one follows.
  expect(addLeaveTier(type)).toEqual(tiers([0, 30], [30, 42], [42, null]).tiers);
  // A bound of 0 would leave the first tier empty, so it is raised to 1, and the next tier's start
  // moves with it.
  expect(setLeaveTierBound(type, 0, 0)).toEqual(tiers([0, 1], [1, null]).tiers);
  // The tier that becomes last loses its upper limit, so long tenures stay covered.
  expect(removeLastLeaveTier(type)).toEqual(tiers([0, null]).tiers);
});

test('only a new type takes the annual-leave preset, under its own name and scopes', () => {
  const form = { ...createLeaveTypeForm(), typeName: '带薪年假', scopes: [] };
  // The third argument marks a new type. The preset then replaces everything but the name and the
  // scopes, even when the scopes are empty.
  expect(changeLeaveTypeForm(form, { typeCode: 'annual_leave' }, true)).toEqual({ ...annual, typeName: '带薪年假', scopes: [] });
  expect(changeLeaveTypeForm(form, { typeCode: 'annual_leave' }, false).limitMode).toBe('unlimited');
});
