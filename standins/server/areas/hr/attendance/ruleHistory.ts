import type { HrAttendanceRule } from '../../../../../common/api/hr';

/** What a rule said until a change; `until` is the first day on which it no longer did. */
export interface PastRule {
  id: string;
  until: string;
  rule: HrAttendanceRule;
}

/** A rule as it was from one day until another. */
export interface RuleVersion {
  rule: HrAttendanceRule;
  since: string;
  until: string;
}

const always = { since: '', until: '9999' };

export const isCurrent = ({ until }: RuleVersion): boolean => until === always.until;

/**
 * All versions of all rules, the current ones first. Special days are entered late and corrected afterwards, so earlier versions of a rule
 * take those of the current one.
 */
export function versionsOf(rules: HrAttendanceRule[], past: PastRule[] = []): RuleVersion[] {
  const endedBefore = (id: string, day: string) =>
    past
      .filter(({ rule, until }) => rule.id === id && until < day)
      .map(({ until }) => until)
      .sort()
      .at(-1) ?? always.since;
  return [
    ...rules.map(rule => ({ ...always, rule, since: endedBefore(rule.id, always.until) })),
    ...past.map(({ rule, until }) => {
      const { specialDays } = rules.find(({ id }) => id === rule.id) ?? rule;
      return { rule: { ...rule, specialDays }, until, since: endedBefore(rule.id, until) };
    }),
  ];
}

/** The first day on which a changed rule applies in its new form: today, unless the rule itself names an earlier one. */
export function changesFrom(before: HrAttendanceRule, after: HrAttendanceRule, today: string): string {
  const isDated = before.ruleStatus === 'draft' || before.effectiveFrom !== after.effectiveFrom;
  return isDated && after.effectiveFrom < today ? after.effectiveFrom : today;
}

/** Keeps what a rule has said until the given day, before it is changed. */
export function keepPast(past: PastRule[], rule: HrAttendanceRule, until: string): void {
  const later = past.filter(entry => entry.rule.id === rule.id && entry.until >= until);
  const [replaced] = later.toSorted((one, other) => one.until.localeCompare(other.until));
  for (const entry of later) past.splice(past.indexOf(entry), 1);
  past.push({ id: `${rule.id}@${until}`, until, rule: replaced?.rule ?? structuredClone(rule) });
}
