/*
 * Lists stuck approval requests and takes a manager through reassigning one. The panel holds the
 * ledger and two pieces of state: which request's details are open, and how far a reassignment has
 * come. Choosing the command stores the request, the employee picker adds the replacement, and
 * ReassignDialog then asks for a reason and saves. The number of stuck requests is passed up to
 * the parent.
 */
import { useEffect, useState } from 'react';
import type { ApprovalException } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  ApprovalOverlaySection,
  Box,
  type Column,
  DataTable,
  DialogButtons,
  EmployeePickerDialog,
  type EmployeePickerItem,
  formatBeijingMinute,
  ToneChip,
  toast,
  useLedger,
  useSave,
} from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { TextInput } from '../fields';
import { ReassignIcon } from '../icons';
import { Named } from '../texts';
import { ApprovalDetailDrawer } from './ApprovalDetailDrawer';
import { approvalExceptionLabels } from './approvalCodes';
import { RecordCard } from './RecordCard';

/**
 * Shared by the table column and the card, so both show the same reason.
 */
const reasonChip = (item: ApprovalException) => <ToneChip label={approvalExceptionLabels.label(item.exceptionCode)} tone="warning" />;
const columns: Column<ApprovalException>[] = [
  { title: '审批单', cell: item => <Named name={item.templateName} caption={item.instanceNo} /> },
  {
    title: '申请人',
    cell: item => <Named bold={false} name={item.initiatorName} caption={item.initiatorDepartmentName || '未关联部门'} />,
  },
  { title: '异常原因', cell: reasonChip },
  { title: '提交时间', cell: item => formatBeijingMinute(item.submittedAt) },
];

/** Lists the requests that are stuck at a node; a manager can reassign them. */
export function ApprovalExceptionsPanel({
  canManage,
  onPendingCountChange,
}: {
  canManage: boolean;
  onPendingCountChange?(total: number): void;
}) {
  const ledger = useLedger(
    'approval-exceptions',
    query => enterpriseApi.listApprovalExceptions(query),
    {},
    { failureText: '加载异常审批单失败' },
  );
  // An empty id means that the details are closed.
  const [detailId, setDetailId] = useState('');
  // One value carries the whole reassignment: undefined is idle, an item alone opens the picker,
  // and an item with a replacement opens the confirmation. The picker and the confirmation can
  // therefore never be open together.
  const [reassigning, setReassigning] = useState<{ item: ApprovalException; replacement?: EmployeePickerItem }>();
  // Runs when the total or the callback changes, so a parent that passes a new function at each
  // render is called after each render.
  useEffect(() => onPendingCountChange?.(ledger.total), [ledger.total, onPendingCountChange]);
  // Used for both table rows and cards. Without canManage the reassign command is hidden and only
  // the details remain.
  const commands = (item: ApprovalException) => [
    { label: '查看详情', onClick: () => setDetailId(item.id) },
    { label: '管理员改派', hidden: !canManage, onClick: () => setReassigning({ item }) },
  ];
  // Drops the item and the replacement together, so cancelling at either step starts over with the
  // next command. Confirming the picker without a person has the same effect, because the state
  // then becomes undefined.
  const stopReassigning = () => setReassigning(undefined);

  return (
    <>
      <DataTable
        label="审批异常"
        ledger={ledger}
        columns={columns}
        commands={commands}
        pager="always"
        card={item => (
          <RecordCard record={item} caption={item.instanceNo} chip={reasonChip(item)} noDepartment="未关联部门" commands={commands(item)} />
        )}
        empty={{ title: '暂无审批异常', description: '当前所有审批流程均可正常处理' }}
      />
      {detailId && <ApprovalDetailDrawer instanceId={detailId} onClose={() => setDetailId('')} />}
      <EmployeePickerDialog
        open={reassigning !== undefined && !reassigning.replacement}
        title="选择接替审批人"
        multiple={false}
        onClose={stopReassigning}
        onConfirm={(_, [replacement]) => setReassigning(now => now && replacement && { ...now, replacement })}
      />
      {reassigning?.replacement && (
        <ReassignDialog item={reassigning.item} replacement={reassigning.replacement} onClose={stopReassigning} />
      )}
    </>
  );
}

/**
 * Mounted only while a replacement is set, so the reason starts empty for each reassignment.
 */
function ReassignDialog({ item, replacement, onClose }: { item: ApprovalException; replacement: EmployeePickerItem; onClose(): void }) {
  const [reason, setReason] = useState('');
  // Sends the version that the listed request had, so the server can tell whether it has changed
  // since. The request key comes from useSave, and the success message names the chosen
  // replacement.
  const reassign = useSave(
    'approval-exceptions',
    (reason: string, call) =>
      enterpriseApi.reassignApprovalException(
        item.id,
        { replacementArchiveId: replacement.id, reason, expectedVersion: item.instanceVersion },
        call.requestKey,
      ),
    { success: `已将异常审批节点改派给${replacement.realName}`, failure: '管理员改派失败' },
  );
  // A reason of spaces only is refused with a warning and nothing is sent. The dialog closes only
  // after a successful save, so a failure keeps the typed reason for another try.
  async function submit() {
    if (!reason.trim()) toast.warning('请选择接替审批人并填写改派原因');
    else if ((await reassign.run(reason.trim())).ok) onClose();
  }
  // The unsaved mark looks at the untrimmed text, so even a single space counts as input here,
  // although submit would refuse it.
  return (
    <ApprovalOverlay
      title="确认管理员改派"
      description="重新指定当前异常节点的处理人"
      icon={<ReassignIcon />}
      closeLabel="关闭管理员改派"
      width={560}
      busy={reassign.busy}
      unsaved={reason !== ''}
      onClose={onClose}
      footer={
        <DialogButtons disabled={reassign.busy} onConfirm={submit}>
          确认改派
        </DialogButtons>
      }
    >
      <ApprovalOverlaySection title="改派信息" description="原提交路由快照不会被覆盖">
        <Box sx={{ mb: 2.5 }}>
          将“{item.templateName}”当前异常节点改派给 <b>{replacement.realName}</b>。
        </Box>
        <TextInput label="改派原因" autoFocus minRows={3} value={reason} onChange={setReason} />
      </ApprovalOverlaySection>
    </ApprovalOverlay>
  );
}
