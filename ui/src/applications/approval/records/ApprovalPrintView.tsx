import { createPortal } from 'react-dom';
import type { ApprovalInstance } from '../../../../../common/api/approval';
import { formatApprovalFieldValue, isPrintable } from '../../../../../common/approval';
import { formatBeijingMinute } from '../../../kit';
import { approvalActionLabels, approvalInstanceStatuses } from './approvalCodes';

// The page has a fixed height and an open drawer locks scrolling; printing must undo both to get more than one page.
const printStyle = `
[data-approval-print-view] { display: none; }
@media print {
  @page { margin: 18mm; }
  html, body { height: auto !important; overflow: visible !important; padding: 0 !important; background: #fff !important; }
  body > :not([data-approval-print-view]) { display: none !important; }
  [data-approval-print-view] { display: block; color: #000; font-size: 14px; line-height: 1.7; }
  [data-approval-print-view] p { margin: 6px 0; white-space: pre-wrap; overflow-wrap: anywhere; }
  [data-approval-print-view] header { text-align: center; }
}`;

/** The print version of a record. It is rendered outside the application's root, in normal flow, so that it can span several pages. */
export function ApprovalPrintView({ instance }: { instance: ApprovalInstance }) {
  const fields = (instance.templateSnapshot.form?.fields ?? []).filter(isPrintable);
  const lines = [
    ['申请人', instance.initiatorName],
    ['申请部门', instance.initiatorDepartmentName || '—'],
    ['提交时间', formatBeijingMinute(instance.submittedAt)],
    ...fields.map(field => [field.label, formatApprovalFieldValue(field, instance.formValues[field.key])]),
  ];
  return createPortal(
    <article data-approval-print-view="">
      <style>{printStyle}</style>
      <header>
        <h1>{instance.templateName}</h1>
        <p>{`${instance.instanceNo} · ${approvalInstanceStatuses.label(instance.instanceStatus)}`}</p>
      </header>
      <hr />
      {lines.map(([label, text], index) => (
        <p key={index}>
          <b>{label}：</b>
          {text}
        </p>
      ))}
      <hr />
      <h2>审批轨迹</h2>
      {instance.actions.map(({ id, createdAt, actorName, actionType, commentText }) => (
        <p key={id}>
          {[formatBeijingMinute(createdAt), actorName || '系统', approvalActionLabels.label(actionType)].join('\u3000')}
          {commentText && `：${commentText}`}
        </p>
      ))}
    </article>,
    document.body,
  );
}
