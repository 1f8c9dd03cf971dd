/*
 * Edits the unit in which leave is requested and the way its length is counted. Each control
 * reports just the fields it changes, and the parent merges them into the form. The conversion
 * between days and hours is shown only while natural days are counted.
 */
import { minimumQuantitiesOf } from '../../../../../common/approval';
import { choicesOf } from '../../../kit';
import { SelectInput, TextInput } from '../fields';
import { dayCalculations } from './leaveTexts';
import { LeavePolicyRow, LeavePolicySection, type SectionProps } from './policyLayout';

export function LeaveDurationSection({ value, onChange }: SectionProps) {
  // Any unit other than hour is treated as day, both in the hint and in the select. Changing the
  // unit also replaces the minimum quantities in the same change, because a minimum meant for days
  // does not fit hours.
  const inHours = value.unit === 'hour';
  // Switching away from natural days merely hides the conversion row; this section does not clear
  // hoursPerDay.
  const inNaturalDays = value.dayCalculation === 'natural_day';
  return (
    <LeavePolicySection sectionKey="duration" title="请假时长核算规则">
      <LeavePolicyRow
        label="请假单位"
        hint={inHours ? '员工请假时最少可申请0.1小时，打卡报表按小时统计' : '员工请假时最少可申请0.5天，打卡报表按天统计'}
        control={
          <SelectInput
            name="请假单位"
            options={choicesOf({ day: '按天', hour: '按小时' })}
            value={inHours ? 'hour' : 'day'}
            onChange={unit => onChange({ unit, ...minimumQuantitiesOf(unit) })}
          />
        }
      />
      <LeavePolicyRow
        label="时长计算"
        hint={inNaturalDays ? '请假时长按自然日计算（含法定节假日及周末）' : '请假时长仅包括打卡规则中设置的工作时段'}
        control={
          <SelectInput
            name="时长计算"
            options={dayCalculations.options}
            value={value.dayCalculation}
            onChange={dayCalculation => onChange({ dayCalculation })}
          />
        }
      />
      {inNaturalDays && (
        <LeavePolicyRow
          label="单位换算"
          hint="若修改请假单位，则打卡报表中的请假时长将按此规则换算后展示"
          control={
            <>
              1天 =
              <TextInput
                name="一天折算小时数"
                width={150}
                decimal
                value={String(value.hoursPerDay)}
                onChange={hoursPerDay => onChange({ hoursPerDay })}
              />
              小时
            </>
          }
        />
      )}
    </LeavePolicySection>
  );
}
