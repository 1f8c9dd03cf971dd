/*
 * Edits one attendance rule, or a new one, in a drawer whose sections share a single form object.
 * Saving runs in a fixed order: check the form, lay the edits over the stored rule, preview the
 * coverage, then create or update. Each step can stop the ones after it, and onSaved is called
 * only after the rule has been stored. In read-only use the same sections are drawn disabled.
 */
import { useState } from 'react';
import type { HrAttendanceRule, HrAttendanceRulePayload } from '../../../../../common/api/hr';
import { ApiError, enterpriseApi } from '../../../api';
import { Box, Button, isHrFeatureEnabled, NoticeAlert, toast, useChanges, useOverStored, useSave, useToday } from '../../../kit';
import { AttendanceSpecialDaysEditor } from './AttendanceSpecialDaysEditor';
import { AttendanceDrawer } from './pieces';
import { attendanceRules, ruleProblem, storedRule, toAttendanceRuleForm } from './ruleForm';
import { AssignmentSection, BasicSection, LocationSection, WorkingTimeSection } from './ruleSections';

interface AttendanceRuleEditorProps {
  /** Absent for a new rule. */
  rule?: HrAttendanceRule;
  readOnly?: boolean;
  onClose(): void;
  onSaved(rule: HrAttendanceRule): void;
}

export function AttendanceRuleEditor({ rule, readOnly = false, onClose, onSaved }: AttendanceRuleEditorProps) {
  // Filled from rule on mount only, so the parent has to unmount the editor before opening it for
  // another rule.
  const [entered, setForm] = useState(() => toAttendanceRuleForm(rule));
  const { changed } = useChanges(entered);
  const today = useToday();
  // A blank start date is shown and saved as today, yet stays blank in entered. Since useChanges
  // watches entered, filling in this default doesn't by itself count as an unsaved change.
  const form = { ...entered, effectiveFrom: entered.effectiveFrom || today };
  const [coverage, setCoverage] = useState('');

  const save = useSave(
    attendanceRules,
    async (payload: HrAttendanceRulePayload, call) => {
      // Only priority and assignments decide the coverage. The preview's count is shown even if
      // the conflict check below then stops the save. A draft with conflicts passes, as only
      // active rules are checked.
      const { priority, assignments } = payload;
      const { employeeCount, conflictCount } = await enterpriseApi.previewHrAttendanceRuleCoverage({
        ruleId: rule?.id,
        priority,
        assignments,
      });
      setCoverage(`预计覆盖 ${employeeCount} 名员工`);
      // A new rule that is stored already would conflict with itself. The server still refuses real conflicts.
      if (payload.ruleStatus === 'active' && conflictCount > 0 && (rule || !call.isRepeat))
        throw new ApiError({ error: `存在 ${conflictCount} 名员工命中同优先级规则，请调整优先级或适用范围` }, 409);
      return call.store(
        rule,
        async key => (await enterpriseApi.createHrAttendanceRule(payload, key)).rule,
        async ({ id }) => (await enterpriseApi.updateHrAttendanceRule(id, payload)).rule,
      );
    },
    { failure: '考勤规则保存失败' },
  );

  // The form as it was before the user's edits, the base for telling those edits from changes
  // stored meanwhile. After a merge it moves on to merged.current, so a second attempt after a
  // failed save starts from there.
  const [opened, setOpened] = useState(form);
  const { layOver, busy: merging } = useOverStored();
  // A merge without a result ends the attempt and leaves the form untouched. The save gets
  // merged.value and not form, because setForm doesn't change the form of the render this function
  // belongs to.
  async function saveAttendanceRule() {
    const problem = ruleProblem(form, isHrFeatureEnabled('department'));
    if (problem) return toast.warning(problem);
    const merged = rule ? await layOver(opened, form, storedRule(rule)) : { value: form, current: opened };
    if (!merged) return;
    setForm(merged.value);
    setOpened(merged.current);
    const outcome = await save.run(merged.value);
    if (outcome.ok) onSaved(outcome.value);
  }

  const disabled = readOnly || save.busy || merging;
  const section = {
    form,
    disabled,
    // Patches build on the latest state, so several in a row all take effect. In read-only use the
    // state is returned as it is and nothing changes.
    change: (patch: Partial<HrAttendanceRulePayload>) => setForm(now => (readOnly ? now : { ...now, ...patch })),
  };
  return (
    <AttendanceDrawer
      width={840}
      title={readOnly ? '查看打卡规则' : rule ? '编辑打卡规则' : '新建打卡规则'}
      description={readOnly ? '当前账号仅可查看规则详情' : '规则修改后直接覆盖当前配置并立即生效'}
      busy={save.busy || merging}
      unsaved={changed}
      onClose={onClose}
      actions={close => (
        <>
          <Button color="inherit" disabled={save.busy} onClick={close}>
            {readOnly ? '关闭' : '取消'}
          </Button>
          <Button variant="contained" disabled={disabled} onClick={saveAttendanceRule}>
            {save.busy ? '保存中…' : '保存规则'}
          </Button>
        </>
      )}
    >
      {coverage && <NoticeAlert severity="info">{coverage}</NoticeAlert>}
      <BasicSection {...section} />
      <AssignmentSection {...section} />
      <WorkingTimeSection {...section} />
      <Box sx={{ my: 0.5 }}>
        <AttendanceSpecialDaysEditor
          value={form.specialDays}
          disabled={disabled}
          onChange={specialDays => section.change({ specialDays })}
        />
      </Box>
      <LocationSection {...section} />
    </AttendanceDrawer>
  );
}
