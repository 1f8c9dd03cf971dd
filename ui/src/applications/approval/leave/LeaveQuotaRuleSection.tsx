/*
 * Edits how much leave is granted each year: one fixed amount, or tiers by length of service.
 * Tiers are stored in whole months but typed in years, and they form a chain in which each one
 * begins where the previous one ends. Adding, removing and moving a bound therefore go through
 * shared helpers that work on the complete list. The fixed amount field is also used for monthly
 * grants, with a different lead text.
 */
import {
  addLeaveTier,
  applyLeaveQuotaRule,
  defaultLeaveQuota,
  removeLastLeaveTier,
  setLeaveTierBound,
} from '../../../../../common/approval';
import { AddIcon, Button, Checkbox, choicesOf, DeleteIcon, Divider, FormControlLabel, IconButton } from '../../../kit';
import { BoundedNumberInput, SelectInput, TextInput } from '../fields';
import { typedQuota, unitWordOf } from './leaveTexts';
import { Indented, LeavePolicyRow, type SectionProps, Sentence } from './policyLayout';

const quotaHints = {
  fixed: '将在每年的固定时间自动发放假期余额',
  company_tenure: '将根据员工入职日期自动计算司龄',
  work_tenure: '将根据员工首次参加工作日期自动计算工龄',
};
const quotaField = { width: 104, decimal: true };

/** Two decimals are enough to distinguish whole months. */
const toYears = (months: number) => Number((months / 12).toFixed(2));

export function LeaveQuotaRuleSection(props: SectionProps) {
  const { value, onChange } = props;
  // A type without a rule is treated as fixed. Changing the rule goes through applyLeaveQuotaRule
  // rather than setting the one field, since the rule decides whether the fixed amount or the
  // tiers are edited.
  const rule = value.quotaRule ?? 'fixed';
  // Tier lines can use their index as key because tiers are added and removed through helpers and
  // only the last line offers deletion. The proration checkbox also sets the grant frequency,
  // monthly when on and anniversary when off, so the two must change together.
  return (
    <>
      <LeavePolicyRow
        label="额度计算规则"
        hint={quotaHints[rule]}
        control={
          <SelectInput
            name="额度计算规则"
            options={choicesOf({ fixed: '固定额度', company_tenure: '按司龄发放', work_tenure: '按工龄发放' })}
            value={rule}
            onChange={next => onChange(applyLeaveQuotaRule(value, next))}
          />
        }
      />
      <Indented>
        {rule === 'fixed' ? (
          <FixedQuota {...props} lead="每人每年发放" />
        ) : (
          <>
            {value.tiers.map((_, index) => (
              <TierLine key={index} {...props} index={index} />
            ))}
            <Button startIcon={<AddIcon />} onClick={() => onChange({ tiers: addLeaveTier(value) })} sx={{ justifySelf: 'start' }}>
              添加规则
            </Button>
          </>
        )}
        <Divider />
        <FormControlLabel
          label="按实际工作时长发放余额"
          checked={value.prorateByWorkDays}
          onChange={(_, on) => onChange({ prorateByWorkDays: on, grantFrequency: on ? 'monthly' : 'anniversary' })}
          control={<Checkbox size="small" />}
        />
      </Indented>
    </>
  );
}

/**
 * Shows the default quota while none is stored, without writing it to the form; the field is set
 * once the user types. The value is reported as typed text.
 */
export function FixedQuota({ value, onChange, lead }: SectionProps & { lead: string }) {
  return (
    <Sentence>
      {lead}
      <TextInput
        {...quotaField}
        name="发放额度"
        value={typedQuota(value.fixedQuota ?? defaultLeaveQuota)}
        onChange={fixedQuota => onChange({ fixedQuota })}
      />
      {unitWordOf(value)}
    </Sentence>
  );
}

function TierLine({ value, onChange, index }: SectionProps & { index: number }) {
  const { tiers } = value;
  const { minimumMonths, maximumMonths, annualQuota } = tiers[index];
  // The last tier has no upper bound to edit and reads as "at least"; the others read as "less
  // than". Deletion is offered on the last line alone, and not when a single tier remains.
  const isLast = index === tiers.length - 1;
  const tenure = value.quotaRule === 'company_tenure' ? '司龄' : '工龄';
  // Copies the list and replaces just the tier at this index, so the current form state is not
  // mutated.
  const setQuota = (quota: string) =>
    onChange({ tiers: tiers.map((tier, place) => (place === index ? { ...tier, annualQuota: quota } : tier)) });
  // Typed years are rounded back to whole months, which undoes the loss from two decimals: 7
  // months shows as 0.58, and 0.58 × 12 = 6.96 becomes 7 again. The minimum is one month above the
  // tier's start: a tier from 12 months accepts 1.08 years or more. Without a stored end, it shows
  // 12 months after the start, here 2 years.
  return (
    <Sentence>
      {isLast ? (
        `${tenure} ≥ ${toYears(minimumMonths)} 年时，享有`
      ) : (
        <>
          {`${index > 0 ? `${toYears(minimumMonths)} 年 ≤ ` : ''}${tenure} <`}
          <BoundedNumberInput
            name={`第 ${index + 1} 档年限`}
            width={80}
            decimals={2}
            min={toYears(minimumMonths + 1)}
            value={toYears(maximumMonths ?? minimumMonths + 12)}
            onChange={years => onChange({ tiers: setLeaveTierBound(value, index, Math.round(years * 12)) })}
          />
          年时，享有
        </>
      )}
      <TextInput {...quotaField} name={`第 ${index + 1} 档额度`} value={typedQuota(annualQuota)} onChange={setQuota} />
      {unitWordOf(value)}假期
      {isLast && tiers.length > 1 && (
        <IconButton size="small" aria-label="删除规则" onClick={() => onChange({ tiers: removeLastLeaveTier(value) })}>
          <DeleteIcon fontSize="small" />
        </IconButton>
      )}
    </Sentence>
  );
}
