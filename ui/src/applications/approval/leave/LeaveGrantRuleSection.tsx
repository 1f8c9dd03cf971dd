/*
 * Edits whether a leave type has a limited balance and, if so, how and when that balance is
 * granted. Changes of limit, grant mode or yearly anchor pass through shared helpers that return a
 * form suited to the new choice, because these fields depend on each other. Simple values such as
 * a day or month are reported directly. The chosen mode decides which timing and quota rows
 * appear, and the validity rules follow for every limited type.
 */
import type { LeaveGrantMode } from '../../../../../common/api/approval';
import { annualLeaveCode, applyLeaveGrantMode, normalizeLeaveTypeByMode } from '../../../../../common/approval';
import { choicesOf } from '../../../kit';
import { SelectInput } from '../fields';
import { FixedQuota, LeaveQuotaRuleSection } from './LeaveQuotaRuleSection';
import { LeaveValiditySection } from './LeaveValiditySection';
import { grantModeLabels } from './leaveTexts';
import { CountSelect, Indented, LeavePolicyRow, LeavePolicySection, MonthAndDay, type SectionProps, Sentence } from './policyLayout';

/**
 * Doubles as the list of modes this section knows: the check for an unknown stored mode looks at
 * these keys, so a new mode needs an entry here.
 */
const grantHints: Record<LeaveGrantMode, string> = {
  annual_auto: '将在每年的固定时间自动发放假期余额',
  monthly_auto: '将在每月的固定时间自动发放假期余额',
  manual_import: '保存成功后，可在“假期余额”中手动导入余额',
  overtime_comp: '加班时长可自动计入假期余额，并按打卡规则中的单位换算规则折算',
};

export function LeaveGrantRuleSection(props: SectionProps) {
  const { value, onChange } = props;
  const limited = value.limitMode === 'balance';
  // A stored mode without a hint is displayed as manual import. This affects the display alone;
  // the form keeps its value until the user chooses a mode.
  const mode = value.grantMode in grantHints ? (value.grantMode as LeaveGrantMode) : 'manual_import';
  // Choosing unlimited normalizes the whole form with the new limit. Choosing limited starts from
  // a default grant mode instead: yearly for the annual leave code, manual import for the rest.
  // The chosen limitMode is not passed on in that branch, so the helper's result has to carry it.
  function chooseLimit(limitMode: typeof value.limitMode) {
    if (limitMode === 'unlimited') onChange(normalizeLeaveTypeByMode({ ...value, limitMode }));
    else onChange(applyLeaveGrantMode(value, value.typeCode === annualLeaveCode ? 'annual_auto' : 'manual_import'));
  }
  return (
    <LeavePolicySection sectionKey="grant" title="假期余额发放规则">
      <LeavePolicyRow
        label="是否限额"
        hint={!limited && '员工申请该假期时不校验余额'}
        control={
          <SelectInput
            name="是否限额"
            options={choicesOf({ unlimited: '不限额', balance: '限额' })}
            value={value.limitMode}
            onChange={chooseLimit}
          />
        }
      />
      {limited && (
        <>
          <LeavePolicyRow
            label="发放方式"
            hint={grantHints[mode]}
            control={
              <SelectInput
                name="发放方式"
                options={choicesOf(grantModeLabels)}
                value={mode}
                onChange={next => onChange(applyLeaveGrantMode(value, next))}
              />
            }
          />
          {mode === 'annual_auto' && <AnnualGrant {...props} />}
          {mode === 'monthly_auto' && <MonthlyGrant {...props} />}
          <LeaveValiditySection {...props} />
        </>
      )}
    </LeavePolicySection>
  );
}

function AnnualGrant({ value, onChange }: SectionProps) {
  // A missing anchor counts as the calendar year. Only then is a fixed month and day asked for,
  // with 1 January shown if none is set; with the hire date each employee has their own
  // anniversary.
  const onHireDate = value.grantAnchor === 'hire_date';
  return (
    <>
      <LeavePolicyRow
        label="发放时间"
        hint={onHireDate && '按员工入职周年日期发放'}
        control={
          <SelectInput
            name="发放时间"
            options={choicesOf({ calendar_year: '自然年', hire_date: '员工入职日期发放' })}
            value={value.grantAnchor ?? 'calendar_year'}
            onChange={grantAnchor => onChange(normalizeLeaveTypeByMode({ ...value, grantAnchor }))}
          />
        }
      />
      {!onHireDate && (
        <Indented>
          <Sentence>
            每年
            <MonthAndDay
              name="发放"
              month={value.grantMonth ?? 1}
              day={value.grantDay ?? 1}
              onChange={(grantMonth, grantDay) => onChange({ grantMonth, grantDay })}
            />
            日发放
          </Sentence>
        </Indented>
      )}
      <LeaveQuotaRuleSection value={value} onChange={onChange} />
    </>
  );
}

function MonthlyGrant(props: SectionProps) {
  // Uses the same grantDay field as the yearly grant, here as a day of each month from 1 to 31,
  // and shows 1 if it is empty.
  const day = (
    <CountSelect name="发放日期" upTo={31} value={props.value.grantDay ?? 1} onChange={grantDay => props.onChange({ grantDay })} />
  );
  return (
    <>
      <LeavePolicyRow label="发放时间" control={<Sentence>每月{day}日发放</Sentence>} />
      <LeavePolicyRow label="额度计算规则" control={<FixedQuota {...props} lead="每人每月发放" />} />
    </>
  );
}
