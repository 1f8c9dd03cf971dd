/*
 * Lets the user set how long granted leave stays usable. The mode picked in the first row decides
 * which sentence of fields follows: a duration counted from the grant, a fixed day of the year, or
 * nothing for permanent leave. The component keeps no state of its own: it draws from the form
 * value and reports only the changed keys through onChange, so the parent has to merge them into
 * the form.
 */
import { leaveValidityChanges } from '../../../../../common/approval';
import { Checkbox, choicesOf, Divider, FormControlLabel } from '../../../kit';
import { BoundedNumberInput, SelectInput } from '../fields';
import { Indented, LeavePolicyRow, MonthAndDay, type SectionProps, Sentence } from './policyLayout';

/**
 * The fallbacks in the fields (1, year, 31 December) are for display only, since rendering never
 * calls onChange. Ticking the extension stores at least one month, because null or 0 becomes 1,
 * and unticking it stores null while the disabled field goes on showing 1.
 */
export function LeaveValiditySection({ value, onChange }: SectionProps) {
  const { validityMode, extensionEnabled, extensionMonths } = value;
  // A null or unknown stored mode is shown as permanent, but the stored value stays as it is until
  // the user picks another mode.
  const mode = validityMode === 'after_grant' || validityMode === 'annual_fixed_date' ? validityMode : 'permanent';
  return (
    <>
      <LeavePolicyRow
        label="假期有效期"
        hint={mode === 'permanent' && '余额发放后永久有效'}
        control={
          <SelectInput
            name="假期有效期"
            options={choicesOf({ permanent: '永久有效', after_grant: '按发放日期失效', annual_fixed_date: '每年固定日期失效' })}
            value={mode}
            onChange={next => onChange(leaveValidityChanges(value, next))}
          />
        }
      />
      {mode !== 'permanent' && (
        <Indented>
          {mode === 'after_grant' ? (
            <Sentence>
              自发放日起
              <BoundedNumberInput
                name="有效时长"
                width={80}
                value={value.validityDurationValue ?? 1}
                onChange={validityDurationValue => onChange({ validityDurationValue })}
              />
              <SelectInput
                name="有效时长单位"
                width={80}
                options={choicesOf({ month: '月', year: '年' })}
                value={value.validityDurationUnit ?? 'year'}
                onChange={validityDurationUnit => onChange({ validityDurationUnit })}
              />
              后失效
            </Sentence>
          ) : (
            <Sentence>
              <MonthAndDay
                name="失效"
                month={value.validityMonth ?? 12}
                day={value.validityDay ?? 31}
                onChange={(validityMonth, validityDay) => onChange({ validityMonth, validityDay })}
              />
              日失效
            </Sentence>
          )}
          <Divider />
          <Sentence>
            <FormControlLabel
              label="允许延长有效期"
              checked={extensionEnabled}
              onChange={(_, on) => onChange({ extensionEnabled: on, extensionMonths: on ? extensionMonths || 1 : null })}
              control={<Checkbox size="small" />}
            />
            超过有效期
            <BoundedNumberInput
              name="延长月数"
              width={80}
              disabled={!extensionEnabled}
              value={extensionMonths ?? 1}
              onChange={months => onChange({ extensionMonths: months })}
            />
            月仍然有效
          </Sentence>
        </Indented>
      )}
    </>
  );
}
