/*
 * Lists attendance correction requests and lets a manager decide the pending ones. The ledger
 * holds the status and keyword filters and supplies the table rows, and commands turns a row into
 * its buttons. Approval carries a confirmation text and goes straight to review, while rejection
 * first stores the request id in rejecting, which opens a dialog for the reason. Both paths end in
 * the one review action, whose busy flag disables the buttons of the whole table.
 */
import { useState } from 'react';
import type { HrAttendanceCorrection } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { ChoiceFilter, type Column, type Command, formatBeijingMinute, SearchField, ToneChip, useLedger, useSave } from '../../../kit';
import { CutText } from '../CutText';
import { NameCell } from '../NameCell';
import { correctionStatuses } from './attendanceTexts';
import { AttendanceDataSurface, AttendanceFilterBar, ReasonDialog } from './pieces';

/**
 * Keyed by the full status type, so a status added to the API type fails to compile until it has a
 * text here. Rejected and withdrawn requests share one text, as neither changes the result.
 */
const effects: Record<HrAttendanceCorrection['requestStatus'], string> = {
  pending: '通过后生效',
  approved: '已计入考勤结果',
  rejected: '考勤结果不变',
  withdrawn: '考勤结果不变',
};

const columns: Column<HrAttendanceCorrection>[] = [
  { title: '员工', cell: row => <NameCell name={row.employeeName} notes={[row.employeeNo]} /> },
  { title: '考勤日期', dataIndex: 'attendanceDate' },
  {
    title: '补卡类型 / 时间',
    cell: row => (
      <>
        {row.clockType === 'check_in' ? '上班卡' : '下班卡'}
        <br />
        {formatBeijingMinute(row.correctedAt)}
      </>
    ),
  },
  { title: '申请原因', cell: row => <CutText text={row.reason} maxWidth={240} /> },
  { title: '处理状态', key: 'status', cell: row => <ToneChip table={correctionStatuses} code={row.requestStatus} /> },
  { title: '考勤生效状态', marker: 'data-attendance-correction-effect-status', cell: row => effects[row.requestStatus] },
];

const approval = { title: '通过补卡申请', message: '确认通过后，补卡记录会立即生效，并重新计算对应日报和月报。', confirmText: '确认通过' };

export function AttendanceCorrectionApprovals({ canManage }: { canManage: boolean }) {
  const ledger = useLedger(
    'hr-corrections',
    query => enterpriseApi.listHrAttendanceCorrections(query),
    { requestStatus: '', keyword: '' },
    { failureText: '补卡申请列表加载失败' },
  );
  // Id of the request being rejected; undefined keeps the dialog closed.
  const [rejecting, setRejecting] = useState<string>();
  // The id is split off as a separate argument and the rest becomes the body: { id: '7', decision:
  // 'reject', reviewComment: 'x' } is sent as '7' with { decision: 'reject', reviewComment: 'x' }.
  // An approval carries no comment.
  const review = useSave(
    'hr-corrections',
    ({ id, ...body }: { id: string; decision: 'approve' | 'reject'; reviewComment?: string }) =>
      enterpriseApi.reviewHrAttendanceCorrection(id, body),
    {
      success: (_, { decision }) => (decision === 'approve' ? '补卡申请已通过，考勤结果已重新计算' : '补卡申请已驳回'),
      failure: '补卡申请处理失败',
    },
  );
  // Without canManage, or once a request has left pending, the row gets no commands, so a decided
  // request can't be decided again from this table.
  const commands = ({ id, requestStatus }: HrAttendanceCorrection): Command[] =>
    canManage && requestStatus === 'pending'
      ? [
          { label: '通过', disabled: review.busy, ask: approval, onClick: () => review.run({ id, decision: 'approve' }) },
          { label: '驳回', disabled: review.busy, danger: true, onClick: () => setRejecting(id) },
        ]
      : [];

  return (
    <div data-attendance-correction-approvals="">
      <AttendanceFilterBar>
        <ChoiceFilter
          labelled
          label="处理状态"
          value={ledger.filters.requestStatus}
          options={[{ value: '', label: '全部状态' }, ...correctionStatuses.options]}
          onChange={requestStatus => ledger.filter({ requestStatus })}
        />
        <SearchField
          apply="typing"
          waitMs={250}
          placeholder="搜索姓名或工号"
          value={ledger.filters.keyword}
          onSearch={keyword => ledger.filter({ keyword })}
        />
      </AttendanceFilterBar>
      <AttendanceDataSurface
        ledger={ledger}
        columns={columns}
        commands={commands}
        minWidth={1120}
        pager="always"
        pagerLook={{ fixedSize: true, 'data-attendance-approval-pagination': '' }}
        empty={narrowed => ({
          title: '暂无补卡申请',
          description: narrowed ? '当前筛选条件下没有补卡申请，请调整搜索条件后重试。' : '员工提交补卡申请后，待处理记录会展示在这里。',
        })}
      />
      {rejecting && (
        <ReasonDialog
          data-attendance-correction-reject-dialog-paper=""
          title="驳回补卡申请"
          warning="驳回不会修改考勤结果，请填写员工可理解的原因。"
          label="驳回原因"
          submitText="确认驳回"
          submitColor="error"
          onSubmit={reviewComment => review.run({ id: rejecting, decision: 'reject', reviewComment })}
          onClose={() => setRejecting(undefined)}
        />
      )}
    </div>
  );
}
