/*
 * Uploads one filled-in Excel file for a payroll formula and a chosen month, and shows what was
 * wrong with it if it is refused. The month also keys the lookup of existing runs; the newest one
 * for this formula becomes a warning before confirming. Confirming sends file and month together.
 * Success is passed to the parent through `onSuccess`, while a failure stays in the dialog, as a
 * table of row errors or as a single message.
 */
import { useState } from 'react';
import type { HrPayrollFormula, PayrollImportRowError } from '../../../../../common/api/hr';
import { ApiError, enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  chooseFiles,
  currentBeijingValue,
  DialogButtons,
  FileDrop,
  formatBeijingMinute,
  NoticeAlert,
  OverlayFrame,
  RowErrorTable,
  Spinner,
  Typography,
  useRecord,
  useSave,
} from '../../../kit';
import { newestRun, payrollRuns } from './payrollRuns';

export function PayrollDataUploadDialog({
  formula,
  onClose,
  onSuccess,
}: {
  formula: HrPayrollFormula;
  onClose(): void;
  onSuccess(): void;
}) {
  const [payrollMonth, setMonth] = useState(() => currentBeijingValue('month'));
  const [file, setFile] = useState<File>();
  /** The file that was uploaded last; its problems say nothing about another one. */
  const [sent, setSent] = useState<File>();
  // Filled only when a failure carries an array of details. While it is empty, the render falls
  // through to `upload.error`.
  const [rowErrors, setRowErrors] = useState<PayrollImportRowError[]>([]);
  const runs = useRecord(payrollRuns, payrollMonth || undefined, month => enterpriseApi.listHrPayrollCalculations({ month }));
  const earlier = newestRun(runs.value?.runs, formula.id);
  // Inside this callback `sent` is the argument given to `run`, not the state of the same name
  // above.
  const upload = useSave(
    payrollRuns,
    (sent: { file: File; payrollMonth: string }, call) =>
      enterpriseApi.importHrPayrollFormulaData({ formulaId: formula.id, ...sent }, call.requestKey),
    {
      success: ({ calculationRunId }) => `薪资数据已核算并保存（${calculationRunId.slice(0, 8)}）`,
      failure: '薪资数据上传或核算失败',
      report: 'caller',
    },
  );

  async function submit() {
    // Both resets come before the request. With `sent` equal to `file`, row errors left from the
    // previous attempt would otherwise stay on screen during the new one.
    setSent(file);
    setRowErrors([]);
    // `file!` holds because the confirm button is disabled while the file or the month is missing.
    const outcome = await upload.run({ file: file!, payrollMonth });
    if (outcome.ok) onSuccess();
    else if (outcome.cause instanceof ApiError && Array.isArray(outcome.cause.details)) setRowErrors(outcome.cause.details);
  }

  // Takes the first file and ignores the rest; an empty list sets `file` to undefined. The
  // comparison with `sent` goes by object identity, so a corrected file picked under the same name
  // still hides the old errors.
  const add = async ([first]: File[]) => setFile(first);
  const intake = { busy: upload.busy, add, choose: async () => add(await chooseFiles({ accept: '.xlsx' })) };
  return (
    <OverlayFrame
      title="上传薪资数据"
      busy={upload.busy}
      unsaved={file !== undefined}
      onClose={onClose}
      footer={
        <DialogButtons
          startIcon={upload.busy && <Spinner placement="inline" />}
          busy={upload.busy}
          disabled={!file || !payrollMonth}
          onConfirm={submit}
        >
          {upload.busy ? '正在校验并核算' : '上传并核算'}
        </DialogButtons>
      }
    >
      <Box sx={{ display: 'grid', gap: 2 }}>
        <div>
          <b>{formula.name || '薪资公式'}</b>
          <Typography color="textSecondary">选择核算月份并上传该公式对应的 Excel 模板。校验通过后将立即计算并写入薪资数据。</Typography>
        </div>
        <BeijingDateTimePicker
          mode="month"
          label="薪资月份"
          fullWidth
          alwaysShrinkLabel
          disabled={upload.busy}
          value={payrollMonth}
          onChange={setMonth}
        />
        {earlier && (
          <NoticeAlert severity="warning" colorMode="semantic">
            {`该月已有核算结果（${earlier.totalEmployees} 人，${formatBeijingMinute(earlier.completedAt)}）。再次上传后，薪资数据和成本管理将以新的结果为准。`}
          </NoticeAlert>
        )}
        <FileDrop intake={intake} title={file?.name ?? '点击选择 Excel 文件'} hint="仅支持由当前公式下载的 .xlsx 模板" />
        {sent !== file ? null : rowErrors.length > 0 ? (
          <>
            <NoticeAlert severity="warning" colorMode="semantic">
              数据校验未通过，本次未写入任何薪资结果。
            </NoticeAlert>
            <RowErrorTable
              reasonTitle="问题"
              maxHeight={230}
              errors={rowErrors.map(({ rowNumber, fieldKey, message }) => ({ row: rowNumber, field: fieldKey || '—', message }))}
            />
          </>
        ) : (
          upload.error && (
            <NoticeAlert severity="error" colorMode="semantic">
              {upload.error}
            </NoticeAlert>
          )
        )}
      </Box>
    </OverlayFrame>
  );
}
