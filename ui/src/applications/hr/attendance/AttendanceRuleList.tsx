/*
 * Lists the attendance rules and opens the editor for creating, changing or viewing one. Copying,
 * enabling, disabling and deleting act directly on a row, the last three through the shared
 * actions table and only after a confirmation. The editing state decides whether the editor is
 * mounted and with which rule. Creation can start from the empty table or, through the ref, from a
 * button outside this component.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { HrAttendanceRule } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { type Column, type Command, isHrFeatureEnabled, readPage, ToneChip, toast, useLedger, useSave } from '../../../kit';
import { NameCell } from '../NameCell';
import { AttendanceRuleEditor } from './AttendanceRuleEditor';
import { ruleStatuses, workingTimeText } from './attendanceTexts';
import { AttendanceDataSurface } from './pieces';
import { assignedIds, attendanceRules } from './ruleForm';

/**
 * With 2 departments and 5 employees this reads "2 个部门 · 5 名员工"; with the department feature off,
 * only "5 名员工".
 */
function scopeText(rule: HrAttendanceRule) {
  const departments = isHrFeatureEnabled('department') ? `${assignedIds(rule, 'department').length} 个部门 · ` : '';
  return `${departments}${assignedIds(rule, 'employee').length} 名员工`;
}

const columns: Column<HrAttendanceRule>[] = [
  {
    title: '规则名称',
    cell: rule => <NameCell name={rule.name} notes={[`${rule.effectiveFrom} 起生效`, `特殊日 ${rule.specialDays.length} 天`]} />,
  },
  { title: '类型', cell: rule => (rule.ruleType === 'fixed' ? '固定班' : '弹性班') },
  { title: '工作时间', cell: rule => workingTimeText(rule.config) },
  { title: '适用范围', cell: scopeText },
  // Wide enough that in a laptop window only its empty part lies under the pinned columns.
  { title: '优先级', dataIndex: 'priority', width: 116 },
  { title: '状态', cell: rule => <ToneChip table={ruleStatuses} code={rule.ruleStatus} /> },
];

/**
 * One entry holds all that differs between the three confirmed actions. The verb is used for the
 * button, the dialog and the success message, so it must read well in each of them.
 */
const actions = {
  enable: {
    verb: '启用',
    effect: '启用后将按优先级参与员工规则匹配。',
    send: (id: string) => enterpriseApi.setHrAttendanceRuleStatus(id, 'active'),
  },
  disable: {
    verb: '停用',
    effect: '停用后该规则不再参与员工规则匹配。',
    send: (id: string) => enterpriseApi.setHrAttendanceRuleStatus(id, 'inactive'),
  },
  delete: {
    verb: '删除',
    effect: '删除后将不再出现在规则列表，也不会参与员工规则匹配。',
    send: (id: string) => enterpriseApi.deleteHrAttendanceRule(id),
  },
};
type Action = keyof typeof actions;

export function AttendanceRuleList({ canManage, ref }: { canManage: boolean; ref?: Ref<{ openCreate(): void }> }) {
  // The request takes no query and returns the full rule list, so the page size is unlimited.
  const ledger = useLedger(
    attendanceRules,
    async () => readPage(await enterpriseApi.listHrAttendanceRules(), 'rules'),
    {},
    { failureText: '打卡规则加载失败', pageSize: Infinity },
  );
  // Has three states: undefined means closed, {} a new rule and { rule } an existing one. The
  // wrapping object is needed because a missing rule already means "new".
  const [editing, edit] = useState<{ rule?: HrAttendanceRule }>();
  const openCreate = () => edit({});
  useImperativeHandle(ref, () => ({ openCreate }));
  // Passes the call's request key along with the id, unlike the actions below, because a copy
  // creates a new rule.
  const copy = useSave(attendanceRules, (id: string, call) => enterpriseApi.copyHrAttendanceRule(id, call.requestKey), {
    success: '规则已复制为草稿',
    failure: '复制规则失败',
  });
  const act = useSave(attendanceRules, ({ action, id }: { action: Action; id: string }) => actions[action].send(id), {
    success: (_, { action }) => `规则已${actions[action].verb}`,
    failure: '规则操作失败',
  });

  // Without canManage the only command is to view the details. Otherwise a running copy or action
  // disables the commands of all rows. An active rule can be disabled but not deleted, so it has
  // to be disabled first; any other status, drafts included, offers enabling.
  function commands(rule: HrAttendanceRule): Command[] {
    if (!canManage) return [{ label: '查看详情', onClick: () => edit({ rule }) }];
    const disabled = copy.busy || act.busy;
    const active = rule.ruleStatus === 'active';
    // For disabling a rule named A, the message becomes "确认停用“A”吗？" followed by the effect text.
    const asking = (action: Action): Command => {
      const { verb, effect } = actions[action];
      const ask = { title: `${verb}打卡规则`, message: `确认${verb}“${rule.name}”吗？${effect}`, confirmText: `确认${verb}` };
      return { label: verb, disabled, ask, onClick: () => act.run({ action, id: rule.id }) };
    };
    return [
      { label: '编辑', disabled, onClick: () => edit({ rule }) },
      { label: '复制', disabled, onClick: () => copy.run(rule.id) },
      asking(active ? 'disable' : 'enable'),
      { ...asking('delete'), danger: true, disabled: disabled || active },
    ];
  }

  const description = `先创建固定班或弹性班规则，再关联${isHrFeatureEnabled('department') ? '部门和员工' : '员工'}。`;
  return (
    <>
      <AttendanceDataSurface
        ledger={ledger}
        columns={columns}
        commands={commands}
        minWidth={920}
        pager="pages"
        empty={{ title: '暂无打卡规则', description, ...(canManage && { actionLabel: '新建打卡规则', onAction: openCreate }) }}
      />
      {editing && (
        <AttendanceRuleEditor
          rule={editing.rule}
          readOnly={!canManage}
          onClose={() => edit(undefined)}
          onSaved={() => {
            // editing.rule tells an update from a creation, as it is absent for a new rule.
            toast.success(editing.rule ? '规则已更新并立即生效' : '规则已创建');
            edit(undefined);
          }}
        />
      )}
    </>
  );
}
