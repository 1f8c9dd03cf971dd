/*
 * Runs a two-step import of leave balances from an Excel file. Validation sends the chosen file to
 * the server and brings back recognised rows, errors and a token; confirming then sends only that
 * token, not the file. Choosing a different file hides the earlier outcome and disables the
 * confirm button until the new file has been validated. The preview table below the buttons shows
 * good rows first and errors after them, with the errors also available as a CSV.
 */
import { memo, useState } from 'react';
import type { HrLeaveBalanceImport, HrLeaveType } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  chooseFiles,
  DialogButtons,
  DownloadIcon,
  NoticeAlert,
  oneLine,
  saveContentAsFile,
  semanticTones,
  Table,
  TableBody,
  TableCell,
  TableContainer,
  TableHead,
  TableRow,
  ToneChip,
  toast,
  UploadIcon,
  useSave,
} from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { column, outlined, row } from '../look';
import { PaneHeading } from '../texts';
import { formatLeaveQuantity, importErrorsAsCsv, unitWordOf } from './leaveTexts';

const saveTemplate = async () => saveContentAsFile(await enterpriseApi.downloadHrLeaveBalanceImportTemplate(), '假期余额导入模板.xlsx');

/** Imports balances in two steps: validate the file, then apply all its rows at once. */
export function LeaveBalanceImportDialog({ types, onClose }: { types: HrLeaveType[]; onClose(): void }) {
  const [file, setFile] = useState<File>();
  // Keeps the File that was sent together with its result, because files can still be chosen while
  // a check is running. If A is being checked and the user picks B, the late answer is stored with
  // A, does not match B, and stays hidden.
  const [checked, setChecked] = useState<{ file: File; result: HrLeaveBalanceImport }>();
  // A validation result is ignored once another file has been chosen.
  const result = checked?.file === file ? checked?.result : undefined;
  const template = useSave<void, void>([], saveTemplate, { failure: '下载导入模板失败' });
  const validation = useSave([], (chosen: File) => enterpriseApi.validateHrLeaveBalanceImport(chosen), { failure: '校验导入文件失败' });
  // Sends the validation token with the request key supplied by useSave. The file itself is not
  // uploaded again, so what gets booked depends on the validation the token belongs to.
  const booking = useSave('leave-balances', (token: string, call) => enterpriseApi.applyHrLeaveBalanceImport(token, call.requestKey), {
    success: ({ appliedCount }) => `已成功入账 ${appliedCount} 条余额`,
    failure: '导入入账失败',
  });

  async function choose() {
    // With nothing chosen the array is empty and chosen is undefined; the current file and its
    // result then stay as they are.
    const [chosen] = await chooseFiles({ accept: '.xlsx,.xls' });
    if (chosen) setFile(chosen);
  }
  async function validate() {
    if (!file) return toast.warning('请先选择 Excel 文件');
    // The file is passed in explicitly and the same variable is stored below, so the stored pair
    // matches even if another file is chosen during the wait.
    const outcome = await validation.run(file);
    // A failed request leaves the previous result in place, including its token, so an already
    // validated file can still be booked.
    if (!outcome.ok) return;
    const { valid, rows, errors, validationToken } = outcome.value;
    // Validating the same file again keeps the first token: that import may have been applied although its response was lost.
    const token = result?.valid && valid ? result.validationToken : validationToken;
    // Rows and errors come from the newest check; only the token may be older. If the first check
    // gave token T1 and a second check of the same file gives T2, both valid, T1 is stored. If the
    // first check was invalid, T2 is stored.
    setChecked({ file, result: { ...outcome.value, validationToken: token } });
    if (valid) toast.success(`校验通过，共 ${rows.length} 行`);
    else toast.warning(`发现 ${errors.length} 个问题，请修正后重新上传`);
  }
  // Closes the dialog only after a successful booking. On failure the result and token stay, so
  // confirming again repeats the request with the same token.
  const book = async () => result && (await booking.run(result.validationToken)).ok && onClose();

  return (
    <ApprovalOverlay
      title="导入假期余额"
      description="先校验预览，再以整批事务确认入账"
      icon={<UploadIcon />}
      closeLabel="关闭假期余额导入"
      width={760}
      busy={booking.busy}
      unsaved={file !== undefined}
      onClose={onClose}
      footer={
        <DialogButtons busy={booking.busy} disabled={!result?.valid} onConfirm={book}>
          {booking.busy ? '入账中…' : '确认入账'}
        </DialogButtons>
      }
    >
      <Box sx={column}>
        <NoticeAlert severity="info">
          导入采用“校验预览 → 确认入账”两步流程。校验阶段不会修改任何余额；确认后整批事务入账，任意一行失败都会回滚。
        </NoticeAlert>
        <Box sx={{ ...row, flexWrap: 'wrap' }}>
          <Button variant="outlined" color="inherit" startIcon={<DownloadIcon />} disabled={template.busy} onClick={() => template.run()}>
            下载导入模板
          </Button>
          <Button variant="outlined" color="inherit" startIcon={<UploadIcon />} disabled={booking.busy} onClick={choose}>
            选择 Excel
          </Button>
          <Box sx={{ ...oneLine, flex: 1, color: 'text.secondary' }}>{file?.name ?? '未选择文件'}</Box>
          <Button variant="outlined" disabled={!file || validation.busy || booking.busy} onClick={validate}>
            {validation.busy ? '校验中…' : '校验预览'}
          </Button>
        </Box>
        {result && <ImportResult result={result} types={types} />}
      </Box>
    </ApprovalOverlay>
  );
}

/** Memoized, since it can have thousands of rows. */
const ImportResult = memo(function ImportResult({
  result: { valid, rows, errors },
  types,
}: {
  /**
   * The dialog passes the very object held in its state, so a render caused by a busy flag does
   * not redraw the table. Building a new result object while rendering would defeat the memo.
   */
  result: HrLeaveBalanceImport;
  types: HrLeaveType[];
}) {
  // Keyed by type code, because the imported rows are matched by leaveTypeCode rather than by id.
  // A code without an entry gives an undefined unit word.
  const unitWords = new Map(types.map(type => [type.typeCode, unitWordOf(type)]));
  // The CSV is built from the errors already in memory when the button is clicked, without another
  // request.
  const download = useSave<void, void>(
    [],
    () => saveContentAsFile(new Blob([importErrorsAsCsv(errors)], { type: 'text/csv;charset=utf-8' }), '假期余额导入错误.csv'),
    { failure: '下载错误明细失败' },
  );
  // Errors are keyed by index because several of them can name the same row, while recognised rows
  // use their row number. An error without a field is shown as concerning the whole row.
  return (
    <Box sx={{ ...outlined, overflow: 'hidden' }}>
      <Box sx={{ ...row, minHeight: 48, px: 1.5 }}>
        <PaneHeading title={valid ? '校验通过' : '校验未通过'} />
        <ToneChip label={`${rows.length} 行可识别`} tone="success" />
        <ToneChip label={`${errors.length} 个错误`} tone={errors.length > 0 ? 'danger' : 'neutral'} />
        {errors.length > 0 && (
          <Button disabled={download.busy} onClick={() => download.run()} sx={{ ml: 'auto' }}>
            下载错误明细
          </Button>
        )}
      </Box>
      <TableContainer tabIndex={0} role="region" aria-label="校验结果" sx={{ maxHeight: 320 }}>
        <Table stickyHeader size="small">
          <TableHead>
            <TableRow>
              {['行号', '员工', '假期类型', '额度', '到期', '原因 / 错误'].map(title => (
                <TableCell key={title}>{title}</TableCell>
              ))}
            </TableRow>
          </TableHead>
          <TableBody>
            {rows.map(line => (
              <TableRow key={line.rowNumber}>
                <TableCell>{line.rowNumber}</TableCell>
                <TableCell>{line.employeeName || line.employeeNo}</TableCell>
                <TableCell>{line.leaveTypeName || line.leaveTypeCode}</TableCell>
                <TableCell>{formatLeaveQuantity(line.quantity, unitWords.get(line.leaveTypeCode))}</TableCell>
                <TableCell>{line.expiresAt || '永久'}</TableCell>
                <TableCell>{line.reason || '—'}</TableCell>
              </TableRow>
            ))}
            {errors.map(({ rowNumber, field, message }, index) => (
              <TableRow key={`error-${index}`} sx={{ backgroundColor: semanticTones.error.light }}>
                <TableCell>{rowNumber}</TableCell>
                <TableCell colSpan={4}>{field || '整行'}</TableCell>
                <TableCell>
                  <Box sx={{ color: 'error.main' }}>{message}</Box>
                </TableCell>
              </TableRow>
            ))}
          </TableBody>
        </Table>
      </TableContainer>
    </Box>
  );
});
