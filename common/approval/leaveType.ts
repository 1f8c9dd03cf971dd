// The model of the leave type editor. Every function returns a new form and leaves the given one untouched.
import type { HrLeaveTypeForm, HrLeaveTypeTier, LeaveGrantMode, LeaveQuotaRule, LeaveValidityMode } from '../api/approval';
import { deepCopy } from './deepCopy';

/**
 * Partial results of this type are spread over a full form. A key that is present overrides the
 * form's value even when it is null, and an absent key leaves it alone.
 */
type Changes = Partial<HrLeaveTypeForm>;

export const annualLeaveCode = 'annual_leave';
export const defaultLeaveQuota = '5.0000';

/**
 * Spread after a form's own fields to clear the grant settings. Values that should survive must
 * come later in the same literal. Tiers are not part of it and have to be reset separately.
 */
const noGrant = {
  grantAnchor: null,
  grantMonth: null,
  grantDay: null,
  quotaRule: null,
  fixedQuota: null,
  prorateByWorkDays: false,
} as const satisfies Changes;
const noDuration = { validityDurationValue: null, validityDurationUnit: null } as const satisfies Changes;
const noFixedDate = { validityMonth: null, validityDay: null } as const satisfies Changes;
const noExtension = { extensionEnabled: false, extensionMonths: null } as const satisfies Changes;
/**
 * Clears duration, fixed date and extension together, so that no value of an earlier validity mode
 * survives the switch.
 */
const permanent = { validityMode: 'permanent', ...noDuration, ...noFixedDate, ...noExtension } as const satisfies Changes;

/**
 * A function rather than a constant, so that each form gets its own scopes and tiers arrays and
 * editing one cannot alter the defaults of another.
 */
const baseDefaults = (): HrLeaveTypeForm => ({
  typeCode: '',
  typeName: '',
  typeStatus: 'active',
  disableHandling: 'freeze',
  scopes: [{ scopeType: 'all', scopeValueId: null }],
  newHireRule: 'immediate',
  newHireWaitMonths: 0,
  unit: 'day',
  dayCalculation: 'workday',
  hoursPerDay: '8',
  ...minimumQuantitiesOf('day'),
  limitMode: 'unlimited',
  grantMode: 'manual_import',
  grantFrequency: 'none',
  ...noGrant,
  tiers: [],
  ...permanent,
});

/** Statutory annual leave: none in the first working year, then 5, 10 and 15 days. */
const annualLeaveTiers = (): HrLeaveTypeTier[] =>
  orderedTiers('work_tenure', [
    { minimumMonths: 0, maximumMonths: 12, annualQuota: '0.0000' },
    { minimumMonths: 12, maximumMonths: 120, annualQuota: '5.0000' },
    { minimumMonths: 120, maximumMonths: 240, annualQuota: '10.0000' },
    { minimumMonths: 240, maximumMonths: null, annualQuota: '15.0000' },
  ]);

export function createLeaveTypeForm(typeCode = ''): HrLeaveTypeForm {
  // Any other code, the empty one included, starts from the plain defaults and only carries the
  // code along.
  if (typeCode !== annualLeaveCode) return { ...baseDefaults(), typeCode };
  return {
    ...baseDefaults(),
    typeCode,
    typeName: '年假',
    limitMode: 'balance',
    grantMode: 'annual_auto',
    grantAnchor: 'calendar_year',
    grantFrequency: 'monthly',
    grantMonth: 1,
    grantDay: 1,
    quotaRule: 'work_tenure',
    prorateByWorkDays: true,
    validityMode: 'after_grant',
    validityDurationValue: 1,
    validityDurationUnit: 'year',
    extensionEnabled: true,
    extensionMonths: 3,
    tiers: annualLeaveTiers(),
  };
}

/** Merges changes into the form. Giving a new type the annual-leave code applies that preset, keeping the name and scopes chosen so far. */
export function changeLeaveTypeForm(form: HrLeaveTypeForm, changes: Changes, isNew: boolean): HrLeaveTypeForm {
  // The preset is applied only at the moment the code becomes annual_leave. If the form already
  // has that code, sending it again is a plain merge, so edits made on top of the preset are kept.
  if (!isNew || changes.typeCode !== annualLeaveCode || form.typeCode === annualLeaveCode) return { ...form, ...changes };
  // The order decides what wins: changes override the preset, while name and scopes come from the
  // form even if changes holds them. Everything else in the old form is dropped.
  return { ...createLeaveTypeForm(annualLeaveCode), ...changes, typeName: form.typeName || '年假', scopes: form.scopes };
}

export function minimumQuantitiesOf(unit: HrLeaveTypeForm['unit']) {
  const smallest = unit === 'hour' ? '0.1000' : '0.5000';
  return { minimumApplicationQuantity: smallest, minimumRelease: smallest };
}

/**
 * Returns only the fields to override. Current modes fall through to the empty object, so a form
 * that is already converted passes unchanged. The proration flag set here later decides the
 * frequency: true becomes monthly, false becomes anniversary.
 */
function mapLegacyLeaveGrantMode({ grantMode }: Changes): Changes {
  switch (grantMode) {
    case 'unlimited':
    case 'manual':
      return { grantMode: 'manual_import' };
    case 'overtime_conversion':
      return { grantMode: 'overtime_comp' };
    case 'work_tenure_monthly':
      return { grantMode: 'annual_auto', grantAnchor: 'calendar_year', quotaRule: 'work_tenure', prorateByWorkDays: true };
    case 'company_tenure_anniversary':
      return { grantMode: 'annual_auto', grantAnchor: 'hire_date', quotaRule: 'company_tenure', prorateByWorkDays: false };
    default:
      return {};
  }
}

/**
 * A stored fixed_months with 6 months becomes after_grant with a duration of 6 and the unit month.
 * The old calendar_year becomes a yearly expiry on 31 December. Other modes are left as they are.
 */
function mapLegacyLeaveValidity({ validityMode, validityMonths }: Changes): Changes {
  if (validityMode === 'fixed_months')
    return { validityMode: 'after_grant', validityDurationValue: validityMonths ?? 1, validityDurationUnit: 'month', ...noFixedDate };
  if (validityMode === 'calendar_year') return { validityMode: 'annual_fixed_date', ...noDuration, validityMonth: 12, validityDay: 31 };
  return {};
}

/** Makes the grant fields consistent with the limit and the grant mode. */
export function normalizeLeaveTypeByMode(type: HrLeaveTypeForm): HrLeaveTypeForm {
  // This test comes first because an unlimited type has no balance: whatever grant mode, tiers or
  // validity it still carries is wiped.
  if (type.limitMode === 'unlimited')
    return { ...type, ...noGrant, ...permanent, grantMode: 'manual_import', grantFrequency: 'none', tiers: [] };
  // Read before noGrant clears the field in the results below. Only null or undefined gives the
  // default; an empty string is kept for validation to judge.
  const fixedQuota = type.fixedQuota ?? defaultLeaveQuota;
  // The day is taken from the given type, not from the cleared fields, so a chosen day 15
  // survives. Month, anchor and proration are reset.
  if (type.grantMode === 'monthly_auto')
    return { ...type, ...noGrant, grantFrequency: 'monthly', grantDay: type.grantDay ?? 1, quotaRule: 'fixed', fixedQuota, tiers: [] };
  // Manual import and overtime compensation have no schedule or quota of their own, so all grant
  // fields go. The validity fields are not touched here.
  if (type.grantMode !== 'annual_auto')
    return { ...type, ...noGrant, grantFrequency: type.grantMode === 'overtime_comp' ? 'event' : 'none', tiers: [] };

  // What remains is annual_auto. A calendar-year grant needs a date and gets 1 January by default;
  // with a hire-date anchor, month and day become null. Quota and tiers exclude each other: a
  // fixed rule empties the tiers, a tenure rule clears the fixed quota.
  const grantAnchor = type.grantAnchor ?? 'calendar_year';
  const quotaRule = type.quotaRule ?? 'fixed';
  const onCalendarDate = grantAnchor === 'calendar_year';
  return {
    ...type,
    grantAnchor,
    grantMonth: onCalendarDate ? (type.grantMonth ?? 1) : null,
    grantDay: onCalendarDate ? (type.grantDay ?? 1) : null,
    grantFrequency: type.prorateByWorkDays ? 'monthly' : 'anniversary',
    quotaRule,
    fixedQuota: quotaRule === 'fixed' ? fixedQuota : null,
    tiers: quotaRule === 'fixed' ? [] : orderedTiers(quotaRule, type.tiers),
  };
}

/** The editor's form for a stored type, older formats included. A type stored without scopes is one for the whole company. */
export function normalizeStoredLeaveType(stored: Changes): HrLeaveTypeForm {
  // The conversion turns null scopes into an empty list, so the length can be read here. The
  // fallback is made in this function and not in the conversion, because the payload shares the
  // conversion and must keep empty scopes.
  const form = toCurrentFormat(stored);
  return form.scopes.length > 0 ? form : { ...form, scopes: baseDefaults().scopes };
}

/** Switches to a limited type with this grant mode and that mode's defaults. */
export function applyLeaveGrantMode(type: HrLeaveTypeForm, grantMode: LeaveGrantMode): HrLeaveTypeForm {
  const automatic = grantMode === 'annual_auto' || grantMode === 'monthly_auto';
  const validity: Changes = automatic
    ? { validityMode: 'after_grant', validityDurationValue: 1, validityDurationUnit: grantMode === 'annual_auto' ? 'year' : 'month' }
    : { validityMode: 'permanent', ...noDuration };
  // Normalization fills the cleared grant fields with the mode's defaults.
  const { prorateByWorkDays } = type;
  // The proration flag is put back after noGrant because normalization derives the annual
  // frequency from it. Switching to annual_auto thus gives a fixed quota of 5.0000 on 1 January,
  // valid for one year, without extension or tiers.
  return normalizeLeaveTypeByMode({
    ...type,
    ...validity,
    ...noGrant,
    ...noExtension,
    prorateByWorkDays,
    limitMode: 'balance',
    grantMode,
    tiers: [],
  });
}

export function applyLeaveQuotaRule(type: HrLeaveTypeForm, quotaRule: LeaveQuotaRule): HrLeaveTypeForm {
  // Existing tiers are kept and only get the new tenure basis; without any, one open tier from
  // month 0 is created. The chosen rule lasts only for annual_auto, since normalization sets or
  // clears it in the other modes.
  const isFixed = quotaRule === 'fixed';
  return normalizeLeaveTypeByMode({
    ...type,
    quotaRule,
    fixedQuota: isFixed ? (type.fixedQuota ?? defaultLeaveQuota) : null,
    tiers: isFixed ? [] : orderedTiers(quotaRule, type.tiers.length > 0 ? type.tiers : [onlyTier]),
  });
}

/** The fields that change with the validity mode; those of the chosen mode keep their values. */
export function leaveValidityChanges(type: HrLeaveTypeForm, validityMode: LeaveValidityMode): Changes {
  // This is the shared constant itself: merge it into a form instead of modifying it.
  if (validityMode === 'permanent') return permanent;
  if (validityMode === 'annual_fixed_date')
    return { validityMode, ...noDuration, validityMonth: type.validityMonth ?? 12, validityDay: type.validityDay ?? 31 };
  const { validityDurationValue, validityDurationUnit } = type;
  return {
    validityMode,
    ...noFixedDate,
    validityDurationValue: validityDurationValue ?? 1,
    validityDurationUnit: validityDurationUnit ?? 'year',
  };
}

/** The payload for create and update. Empty scopes stay empty, so that validation rejects them. */
export function buildLeaveTypePayload(form: Changes): HrLeaveTypeForm {
  // Converts and normalizes first, so a form in an older format can be sent too. The spreads below
  // must follow the type to override it; a condition that is false spreads nothing. They remove
  // values left from a validity mode chosen earlier.
  const type = toCurrentFormat(form);
  return {
    ...type,
    typeCode: type.typeCode.trim().toLowerCase(),
    typeName: type.typeName.trim(),
    ...(type.validityMode !== 'after_grant' && noDuration),
    ...(type.validityMode !== 'annual_fixed_date' && noFixedDate),
    ...((type.validityMode === 'permanent' || !type.extensionEnabled) && noExtension),
  };
}

/** Closes the last tier and adds a new one after it, with the same quota. */
export function addLeaveTier({ tiers, quotaRule }: HrLeaveTypeForm): HrLeaveTypeTier[] {
  const last = tiers.at(-1);
  if (!last) return orderedTiers(quotaRule, [onlyTier]);
  // An open last tier from month 240 is closed at 252 and the new tier runs from 252 without
  // limit. If the last tier already has a maximum, the new one starts there.
  const bound = last.maximumMonths ?? Math.max(12, last.minimumMonths + 12);
  const added = { minimumMonths: bound, maximumMonths: null, annualQuota: last.annualQuota };
  return orderedTiers(quotaRule, [...tiers.slice(0, -1), { ...last, maximumMonths: bound }, added]);
}

export function removeLastLeaveTier({ tiers, quotaRule }: HrLeaveTypeForm): HrLeaveTypeTier[] {
  // The tier before the removed one becomes the last and is opened. With four tiers, index 2 loses
  // its maximum. Removing the only tier leaves an empty list.
  const rest = tiers.slice(0, -1).map((tier, index) => (index === tiers.length - 2 ? { ...tier, maximumMonths: null } : tier));
  return orderedTiers(quotaRule, rest);
}

/** Moves the bound between a tier and the next one; a tier keeps at least one month. */
export function setLeaveTierBound({ tiers, quotaRule }: HrLeaveTypeForm, index: number, months: number): HrLeaveTypeTier[] {
  // The index must be that of an existing tier. For a tier starting at month 12, a requested bound
  // of 5 becomes 13. The same number is written to both neighbours, so no gap opens between them.
  const bound = Math.max(tiers[index].minimumMonths + 1, months);
  const moved = tiers.map((tier, place) => ({
    ...tier,
    ...(place === index && { maximumMonths: bound }),
    ...(place === index + 1 && { minimumMonths: bound }),
  }));
  return orderedTiers(quotaRule, moved);
}

const onlyTier = { minimumMonths: 0, maximumMonths: null, annualQuota: defaultLeaveQuota };

/**
 * Numbers the tiers by their position without sorting them, so callers must pass them in order.
 * Any rule other than company_tenure, null included, gives the basis work.
 */
function orderedTiers(rule: LeaveQuotaRule | null, tiers: Omit<HrLeaveTypeTier, 'tenureBasis' | 'sortOrder'>[]): HrLeaveTypeTier[] {
  return tiers.map((tier, sortOrder) => ({ ...tier, tenureBasis: rule === 'company_tenure' ? 'company' : 'work', sortOrder }));
}

function toCurrentFormat(stored: Changes): HrLeaveTypeForm {
  // Defaults fill only keys missing from the stored object. A stored null overrides them, which is
  // why scopes and tiers get a fallback again below.
  const type = { ...baseDefaults(), ...deepCopy(stored) };
  const unit = type.unit === 'half_day' ? 'day' : type.unit;
  const newHire: Changes =
    type.newHireRule === 'after_probation'
      ? { newHireRule: 'after_months', newHireWaitMonths: Math.max(1, type.newHireWaitMonths || 1) }
      : {};
  // The legacy values must be mapped before normalization, which would treat an old mode such as
  // work_tenure_monthly as not automatic and clear its grant fields. The minimum quantities are
  // derived from the unit again, replacing stored ones.
  return normalizeLeaveTypeByMode({
    ...type,
    unit,
    scopes: type.scopes ?? [],
    tiers: type.tiers ?? [],
    ...newHire,
    ...mapLegacyLeaveGrantMode(type),
    ...mapLegacyLeaveValidity(type),
    ...minimumQuantitiesOf(unit),
  });
}
