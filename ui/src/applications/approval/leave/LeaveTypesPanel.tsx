/*
 * Lists the leave types that are not deleted and lets managers edit them or switch them on and
 * off. The panel has no button for adding a type; its parent opens the empty editor through the
 * ref. Editing and creating share one state and one drawer, while switching asks for confirmation
 * first and then sends the opposite of the current status.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { HrLeaveType } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  brandColor,
  type Column,
  cleanTokens,
  confirm,
  DataTable,
  ownId,
  type Question,
  RowActions,
  ToneChip,
  useLedger,
  useSave,
} from '../../../kit';
import { LeaveIcon } from '../icons';
import { iconTile, row } from '../look';
import { Named } from '../texts';
import { LeaveTypeEditorDrawer } from './LeaveTypeEditorDrawer';
import { dayCalculations, grantTextsOf, leaveUnits, scopeSummary } from './leaveTexts';

/**
 * Every status other than active counts as disabled, so the row offers to enable it.
 */
const isActive = (type: HrLeaveType) => type.typeStatus === 'active';

const columns: Column<HrLeaveType>[] = [
  {
    title: '假期类型',
    cell: type => (
      <Box sx={row}>
        <Box sx={iconTile(brandColor.main, cleanTokens.color.brandSoft)}>
          <LeaveIcon fontSize="small" />
        </Box>
        <Named name={type.typeName} caption={`${type.typeCode} · 版本 ${type.policyVersion}`} />
      </Box>
    ),
  },
  { title: '适用范围', cell: type => scopeSummary(type.scopes) },
  { title: '请假单位', cell: type => leaveUnits.label(type.unit) },
  { title: '时长计算', cell: type => dayCalculations.label(type.dayCalculation) },
  { title: '额度发放', cell: type => <Named {...grantTextsOf(type)} /> },
  { title: '状态', cell: type => (isActive(type) ? <ToneChip label="已启用" /> : <ToneChip label="已停用" />) },
];

/**
 * Loads the whole list in one request, without paging parameters; deleted types are filtered out
 * afterwards by the ledger's local condition.
 */
const loadTypes = async () => ({ items: (await enterpriseApi.listHrLeaveTypes(true)).leaveTypes });

export function LeaveTypesPanel({ canManage, ref }: { canManage: boolean; ref?: Ref<{ openCreate(): void }> }) {
  const ledger = useLedger('leave-types', loadTypes, {}, { local: type => type.typeStatus !== 'deleted', failureText: '加载假期类型失败' });
  // Three states in one: undefined for closed, 'new' for an empty editor, or the type being
  // edited. The word 'new' is turned into undefined for the drawer, which takes a missing value to
  // mean creating.
  const [editing, setEditing] = useState<HrLeaveType | 'new'>();
  // Exposes nothing but openCreate. It does not check canManage, so the parent decides who can
  // reach it.
  useImperativeHandle(ref, () => ({ openCreate: () => setEditing('new') }));
  // Derives the target status from the row that was clicked: active becomes inactive, anything
  // else becomes active.
  const toggle = useSave(
    'leave-types',
    (type: HrLeaveType) => enterpriseApi.setHrLeaveTypeStatus(type.id, isActive(type) ? 'inactive' : 'active'),
    {
      idOf: ownId,
      // Receives the type as it was before the switch, so an active one is reported as disabled
      // and the others as enabled. Reading it as the new state would swap the messages.
      success: (_, type) => (isActive(type) ? '假期类型已停用' : '假期类型已启用'),
      failure: '更新状态失败',
    },
  );
  // Defined inside the component because its buttons need canManage and the local state; the other
  // columns depend on the row alone and stay outside.
  const actions: Column<HrLeaveType> = {
    title: '操作',
    cell: type =>
      canManage ? (
        <RowActions>
          <Button color="inherit" onClick={() => setEditing(type)}>
            编辑
          </Button>
          <Button color={isActive(type) ? 'warning' : 'success'} onClick={() => confirm(statusQuestion(type), () => toggle.run(type))}>
            {isActive(type) ? '停用' : '启用'}
          </Button>
        </RowActions>
      ) : (
        '—'
      ),
  };

  return (
    <>
      <DataTable
        label="假期类型"
        ledger={ledger}
        columns={[...columns, actions]}
        dense
        pager="always"
        empty={{ title: '尚未配置假期类型', description: '添加事假、病假、调休假或年假，并配置适用与发放规则' }}
      />
      {editing && <LeaveTypeEditorDrawer value={editing === 'new' ? undefined : editing} onClose={() => setEditing(undefined)} />}
    </>
  );
}

/**
 * Builds the text of the confirmation for the switch that is about to happen. Enabling is a plain
 * question; disabling is marked as dangerous and explains what happens to remaining balances.
 */
function statusQuestion(type: HrLeaveType): Question {
  if (!isActive(type))
    return { title: '确认启用假期类型', message: `启用“${type.typeName}”后，适用员工可继续发起申请。`, confirmText: '确认启用' };
  // Only freeze is described as freezing. Any other value, including a missing one, is described
  // as keeping the balances.
  const handling = type.disableHandling === 'freeze' ? '冻结' : '保留';
  const message = `停用“${type.typeName}”后将不再允许新的申请。该类型可能仍有员工可用余额，系统会按照“${handling}”规则处理现有额度。`;
  return { title: '确认停用假期类型', message, confirmText: '确认停用', danger: true };
}
