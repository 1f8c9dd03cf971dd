/*
 * Loads one approval request by id and shows it in a drawer, with its applicant, form, trail and
 * attachments. ApprovalDetailDrawer owns the loading and the frame, and RecordBody passes the
 * loaded record to Sections, which lays out the content. The print view is rendered inside
 * Sections as well, so it is in the page only once the record has loaded. Form labels and values
 * come from the snapshot stored with the request.
 */
import type { ApprovalAction, ApprovalInstance, ApprovalTemplateField } from '../../../../../common/api/approval';
import { formatApprovalFieldValue } from '../../../../../common/approval';
import { enterpriseApi } from '../../../api';
import {
  ApprovalOverlaySection,
  Box,
  Button,
  brandColor,
  DetailGrid,
  Divider,
  formatBeijingMinute,
  RecordBody,
  ToneChip,
  useRecord,
} from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { PrintIcon } from '../icons';
import { column, line, spreadRow } from '../look';
import { Caption } from '../texts';
import { ApprovalAttachmentList } from './ApprovalAttachmentList';
import { ApprovalPrintView } from './ApprovalPrintView';
import { approvalActionLabels, approvalInstanceStatuses } from './approvalCodes';

/**
 * Unwraps the response, so that the record's value is the instance itself.
 */
const loadInstance = async (id: string) => (await enterpriseApi.getApprovalHistoryDetail(id)).instance;

export function ApprovalDetailDrawer({ instanceId, onClose }: { instanceId: string; onClose(): void }) {
  const record = useRecord('approval-record', instanceId, loadInstance, { failureText: '加载审批详情失败' });
  // Without a value yet, the title falls back to a general one, and the status chip and print
  // button are left out. Printing calls window.print on the current page, which needs the print
  // view that Sections renders.
  const instance = record.value;
  return (
    <ApprovalOverlay
      as="drawer"
      width={760}
      title={instance?.templateName ?? '审批单详情'}
      description={record.loading ? '正在加载审批单' : instance?.instanceNo}
      status={instance && <ToneChip table={approvalInstanceStatuses} code={instance.instanceStatus} />}
      actions={
        instance && (
          <Button variant="outlined" startIcon={<PrintIcon />} onClick={() => window.print()}>
            打印
          </Button>
        )
      }
      closeLabel="关闭审批详情"
      onClose={onClose}
    >
      <RecordBody record={record}>{loaded => <Sections instance={loaded} />}</RecordBody>
    </ApprovalOverlay>
  );
}

/**
 * Fields of these types pass true as the third entry of their row in the detail grid; the other
 * types pass false.
 */
const wideTypes = ['textarea', 'detail', 'description'];

function Sections({ instance }: { instance: ApprovalInstance }) {
  const { actions, tasks, attachments, routeSnapshot } = instance;
  // A snapshot without a form counts as one without fields, which shows the caption in place of
  // the values.
  const fields = instance.templateSnapshot.form?.fields ?? [];
  // A description is text of the template itself, so it comes from the field's content, or from
  // its placeholder when that is empty. The values of other fields are looked up in formValues by
  // the field's key.
  const textOf = (field: ApprovalTemplateField) =>
    field.type === 'description'
      ? field.props?.content || field.placeholder
      : formatApprovalFieldValue(field, instance.formValues[field.key]);
  // The dl selector sets the columns of the detail grids further down from here: one on narrow
  // screens, two from sm on. The note on tasks names route version 1 when the snapshot has none,
  // and the attachments section is left out when there are no files.
  return (
    <Box sx={{ ...column, '& dl': { gridTemplateColumns: { xs: '1fr', sm: '1fr 1fr' } } }}>
      <ApprovalOverlaySection title="申请信息" description="审批提交时的申请人快照">
        <DetailGrid
          values={[
            ['申请人', <b key="name">{instance.initiatorName}</b>],
            ['申请部门', <b key="department">{instance.initiatorDepartmentName || '—'}</b>],
            ['提交时间', formatBeijingMinute(instance.submittedAt)],
            ['完成时间', formatBeijingMinute(instance.completedAt)],
          ]}
        />
      </ApprovalOverlaySection>
      <ApprovalOverlaySection title="提交时表单" description="保留提交时的字段和值">
        <DetailGrid emptyMark="—" values={fields.map(field => [field.label, textOf(field), wideTypes.includes(field.type)])} />
        {fields.length === 0 && <Caption>该版本没有表单字段</Caption>}
      </ApprovalOverlaySection>
      <ApprovalOverlaySection title="审批轨迹" description="按发生时间记录每一步处理结果">
        <Trail actions={actions} />
        {tasks.length > 0 && (
          <>
            <Divider sx={{ my: 1.5 }} />
            <Caption>{`共 ${tasks.length} 个审批任务，已完整保留提交时路由快照（版本 ${routeSnapshot?.routeVersion ?? 1}）`}</Caption>
          </>
        )}
      </ApprovalOverlaySection>
      {attachments.length > 0 && (
        <ApprovalOverlaySection title="附件" description={`${attachments.length} 个文件`}>
          <ApprovalAttachmentList attachments={attachments} />
        </ApprovalOverlaySection>
      )}
      <ApprovalPrintView instance={instance} />
    </Box>
  );
}

/**
 * Draws the timeline with pseudo-elements. The dot spans 0 to 9px across, so its middle is at
 * 4.5px, which is also the middle of the 1px line at left 4. The line starts at 20px, 4px below
 * the dot, and runs 3px past its item towards the next dot. The last item has no line.
 */
const trailLook = {
  m: 0,
  p: 0,
  listStyle: 'none',
  '& li': { position: 'relative', pl: 2.5, '&:not(:last-child)': { pb: 1.5 } },
  '& li::before': {
    content: '""',
    position: 'absolute',
    left: 0,
    top: 7,
    width: 9,
    height: 9,
    borderRadius: '50%',
    backgroundColor: brandColor.main,
  },
  '& li:not(:last-child)::after': { content: '""', position: 'absolute', left: 4, top: 20, bottom: -3, borderLeft: line },
};

/**
 * Shows the actions in the order they arrive, without sorting them. An action without an actor's
 * name is credited to 系统, and the comment gets its own line only when there is one.
 */
function Trail({ actions }: { actions: ApprovalAction[] }) {
  if (actions.length === 0) return <Caption>暂无审批操作记录</Caption>;
  return (
    <Box component="ol" sx={trailLook}>
      {actions.map(({ id, actorName, actionType, createdAt, commentText }) => (
        <li key={id}>
          <Box sx={spreadRow}>
            <span>{`${actorName || '系统'} · ${approvalActionLabels.label(actionType)}`}</span>
            <Caption>{formatBeijingMinute(createdAt)}</Caption>
          </Box>
          {commentText && <Caption>{commentText}</Caption>}
        </li>
      ))}
    </Box>
  );
}
