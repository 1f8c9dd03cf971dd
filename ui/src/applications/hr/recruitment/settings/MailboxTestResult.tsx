/*
 * Shows the outcome of a mailbox test in one line, coloured as a success only if SMTP and IMAP
 * both succeeded, and nothing without a result.
 */
import type { HrMailboxTest } from '../../../../../../common/api/hr';
import { Typography } from '../../../../kit';

export function MailboxTestResult({ result }: { result?: HrMailboxTest }) {
  if (!result) return null;
  const { smtp, imap } = result;
  return (
    <Typography
      role="status"
      variant="caption"
      component="div"
      color={smtp.status === 'success' && imap.status === 'success' ? 'success' : 'error'}
    >
      SMTP：{smtp.message}；IMAP：{imap.message}
    </Typography>
  );
}
