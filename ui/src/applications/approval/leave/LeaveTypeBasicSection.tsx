/*
 * Edits a leave type's name and code, who may use it, and how long new employees must wait. The
 * scope is a single list that holds either one entry for the whole company or separate entries for
 * departments and employees, and the choice between the two is read from that list rather than
 * kept apart. Since the list is replaced as a whole, the member part always rebuilds both kinds of
 * entry together.
 */
import { useState } from 'react';
import { Button, Chip, choicesOf, DepartmentTreeSelect, EmployeePickerDialog } from '../../../kit';
import { BoundedNumberInput, SelectInput, TextInput } from '../fields';
import { scopeIdsOf } from './leaveTexts';
import { Indented, LeavePolicyRow, LeavePolicySection, type SectionProps, Sentence } from './policyLayout';

export function LeaveTypeBasicSection({ value, onChange, editing }: SectionProps & { editing: boolean }) {
  // One entry of type all is enough to count as company-wide. An empty list therefore means that
  // specific members were chosen but none have been picked yet.
  const forAll = value.scopes.some(scope => scope.scopeType === 'all');
  // Every rule other than immediate is shown as a restriction, in the select as well.
  const restricted = value.newHireRule !== 'immediate';
  // Pressing a button replaces the whole list, so it also discards chosen departments and
  // employees: going to the whole company and back starts with an empty selection. Pressing the
  // button for chosen members again empties it too.
  const scopeButton = (text: string, chosen: boolean, scopes: typeof value.scopes) => (
    <Button variant={chosen ? 'contained' : 'outlined'} aria-pressed={chosen} onClick={() => onChange({ scopes })}>
      {text}
    </Button>
  );
  // The code is lowercased while typing and locked for an existing type. Turning the waiting rule
  // off sets the months to 0; turning it on keeps an existing number but at least 1, so 0 becomes
  // 1 and 3 stays 3.
  return (
    <LeavePolicySection sectionKey="basic" title="基础信息设置">
      <LeavePolicyRow
        label="假期名称"
        control={<TextInput name="假期名称" required value={value.typeName} onChange={typeName => onChange({ typeName })} />}
      />
      <LeavePolicyRow
        label="假期编码"
        hint="保存后不可修改，仅支持小写字母、数字和下划线"
        control={
          <TextInput
            name="假期编码"
            required
            disabled={editing}
            value={value.typeCode}
            onChange={code => onChange({ typeCode: code.toLowerCase() })}
          />
        }
      />
      <LeavePolicyRow
        label="适用成员范围"
        hint="可对全公司、指定部门或指定员工生效"
        control={
          <>
            {scopeButton('全公司', forAll, [{ scopeType: 'all', scopeValueId: null }])}
            {scopeButton('指定成员', !forAll, [])}
          </>
        }
      />
      {!forAll && <ChosenMembers value={value} onChange={onChange} />}
      <LeavePolicyRow
        label="新员工请假"
        hint={!restricted && '入职即可请假'}
        control={
          <SelectInput
            name="新员工请假"
            options={choicesOf({ immediate: '不限制', after_months: '限制' })}
            value={restricted ? 'after_months' : 'immediate'}
            onChange={newHireRule =>
              onChange({ newHireRule, newHireWaitMonths: newHireRule === 'immediate' ? 0 : Math.max(1, value.newHireWaitMonths || 1) })
            }
          />
        }
      />
      {restricted && (
        <Indented>
          <Sentence>
            入职时长小于
            <BoundedNumberInput
              name="限制月数"
              width={88}
              value={value.newHireWaitMonths}
              onChange={newHireWaitMonths => onChange({ newHireWaitMonths })}
            />
            个月时，不可申请此假期
          </Sentence>
        </Indented>
      )}
    </LeavePolicySection>
  );
}

function ChosenMembers({ value, onChange }: SectionProps) {
  const [picking, setPicking] = useState(false);
  // Splits the mixed list by kind, so that each picker receives just its own ids.
  const [departmentIds, archiveIds] = [scopeIdsOf(value.scopes, 'department'), scopeIdsOf(value.scopes, 'archive')];
  // Writes departments first and employees after them, replacing the previous list. Callers must
  // pass the ids they did not change as well, or those would be lost.
  const setScopes = (departments: string[], archives: string[]) =>
    onChange({
      scopes: [
        ...departments.map(scopeValueId => ({ scopeType: 'department' as const, scopeValueId })),
        ...archives.map(scopeValueId => ({ scopeType: 'archive' as const, scopeValueId })),
      ],
    });
  return (
    <Indented>
      <DepartmentTreeSelect multiple label="适用部门（可选）" value={departmentIds} onChange={ids => setScopes(ids, archiveIds)} />
      <Sentence>
        <Button variant="outlined" onClick={() => setPicking(true)}>
          选择指定员工
        </Button>
        <Chip size="small" label={`已选择 ${archiveIds.length} 人`} />
      </Sentence>
      <EmployeePickerDialog
        open={picking}
        title="选择适用员工"
        multiple
        mayBeEmpty
        idList={archiveIds}
        onClose={() => setPicking(false)}
        onConfirm={ids => {
          // Confirming may return no ids, which removes all employees but keeps the departments.
          setScopes(departmentIds, ids);
          setPicking(false);
        }}
      />
    </Indented>
  );
}
