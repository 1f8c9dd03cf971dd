/*
 * Creates export jobs for approval records and follows them until their files can be downloaded.
 * The dialog collects the columns and sends them with the filters it was given; the server does
 * the export in the background. RecentJobs lists the jobs and polls while one is unfinished, and
 * each JobBox offers the download or the cancellation that fits its job's status.
 */
import { useEffect, useState } from 'react';
import type {
  ApprovalExportJob,
  ApprovalExportRequest,
  ApprovalHistoryFilters,
  ApprovalTemplateField,
} from '../../../../../common/api/approval';
import { approvalExportBaseFields, approvalExportFormFields } from '../../../../../common/approval';
import { enterpriseApi } from '../../../api';
import {
  ApprovalOverlaySection,
  Box,
  Button,
  Checkbox,
  DownloadIcon,
  FormControlLabel,
  formatBeijingMinute,
  LinearProgress,
  LoadFailure,
  oneLine,
  RegionalLoading,
  Spinner,
  saveContentAsFile,
  ToneChip,
  toast,
  useLedger,
  useSave,
} from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { column, outlined, row } from '../look';
import { Caption } from '../texts';
import { approvalExportJobStatuses } from './approvalCodes';

/**
 * In milliseconds, so unfinished jobs are read again every 1.5 seconds.
 */
const pollMs = 1500;
/**
 * Decides three things at once: whether the list keeps polling, and whether a job shows a progress
 * bar and a cancel button.
 */
const isUnderWay = (job: ApprovalExportJob) => job.jobStatus === 'queued' || job.jobStatus === 'running';

/** Stays mounted while closed, so that the chosen columns are still there at the next opening. */
export function ApprovalExportDialog(props: {
  open: boolean;
  filters: ApprovalHistoryFilters;
  formFields: ApprovalTemplateField[];
  onClose(): void;
}) {
  // Starts with all base fields ticked; form fields have to be ticked by hand. The initial value
  // is used only at the first mount.
  const [chosen, setChosen] = useState<string[]>(approvalExportBaseFields.map(({ key }) => key));
  const create = useSave(
    'approval-exports',
    (request: ApprovalExportRequest, call) => enterpriseApi.createApprovalExport(request, call.requestKey),
    {
      success: '导出任务已创建，文件将在后台生成',
      failure: '创建导出任务失败',
    },
  );
  // Has to stay below the hooks, which React needs in the same order at each render. Returning
  // null also unmounts RecentJobs, so it doesn't poll while the dialog is closed.
  if (!props.open) return null;

  // Worked out at each render, because the form fields on offer follow the props.
  const offered = [...approvalExportBaseFields, ...approvalExportFormFields(props.formFields)];
  function createJob() {
    // The choice may still hold form fields that are no longer offered. They are left out of the
    // request but stay in the state, so they are ticked again if they return. The order is that of
    // ticking: unticking and reticking the first of a, b, c sends b, c, a.
    const fields = chosen.filter(key => offered.some(entry => entry.key === key));
    if (fields.length === 0) toast.warning('请至少选择一个导出字段');
    else void create.run({ filters: props.filters, fields, locale: 'zh-CN' });
  }

  return (
    <ApprovalOverlay
      title="导出审批单据"
      description="选择字段并在后台生成可下载文件"
      icon={<DownloadIcon />}
      closeLabel="关闭导出审批单据"
      width={760}
      busy={create.busy}
      onClose={props.onClose}
      footer={
        <Button color="inherit" onClick={props.onClose}>
          关闭
        </Button>
      }
    >
      <Box sx={column}>
        <ApprovalOverlaySection title="选择导出字段" description="导出条件已按当前历史筛选固定，单次最多导出 50,000 条。">
          <Box sx={{ display: 'grid', gridTemplateColumns: { xs: 'repeat(2, 1fr)', sm: 'repeat(3, 1fr)' }, mb: 1.5 }}>
            {offered.map(({ key, label }) => (
              <FormControlLabel
                key={key}
                label={label}
                checked={chosen.includes(key)}
                onChange={(_, on) => setChosen(on ? [...chosen, key] : chosen.filter(other => other !== key))}
                control={<Checkbox size="small" sx={{ py: 0.5 }} />}
              />
            ))}
          </Box>
          <Button
            variant="contained"
            startIcon={create.busy ? <Spinner placement="inline" color="inherit" /> : <DownloadIcon />}
            disabled={create.busy}
            onClick={createJob}
          >
            创建导出任务
          </Button>
        </ApprovalOverlaySection>
        <ApprovalOverlaySection title="最近导出任务" description="可在此查看进度、取消任务或下载文件">
          <RecentJobs />
        </ApprovalOverlaySection>
      </Box>
    </ApprovalOverlay>
  );
}

/**
 * Renames jobs to items, the key under which the ledger gets its rows.
 */
const loadJobs = async () => ({ items: (await enterpriseApi.listApprovalExports()).jobs });

function RecentJobs() {
  const { rows, read, error, reload } = useLedger(
    'approval-exports',
    loadJobs,
    {},
    {
      pageSize: 100,
      failure: 'notice',
      failureText: '加载导出任务失败',
      // Gives 1500 while at least one job is queued or running and false otherwise, so polling
      // ends with the last unfinished job.
      reloadEvery: jobs => jobs.some(isUnderWay) && pollMs,
    },
  );
  // Only a failed first load is reported; polling continues silently after a failure.
  useEffect(() => {
    if (error && !read) toast.error(error);
  }, [error, read]);

  // Before the first successful read there is either an error with a reload button or a loading
  // mark. After it this line no longer applies, so a failed poll leaves the known jobs on screen.
  if (!read) return error ? <LoadFailure description="请稍后重新加载" onReload={reload} /> : <RegionalLoading minHeight={96} />;
  if (rows.length === 0) return <Caption>暂无导出任务</Caption>;
  return (
    <Box sx={{ ...column, gap: 1 }}>
      {rows.map(job => (
        <JobBox key={job.id} job={job} />
      ))}
    </Box>
  );
}

/**
 * The two buttons exclude each other: the download appears only for a succeeded job, the
 * cancellation only for one that is queued or running. Each box has its own busy states, so a
 * download here doesn't block the other jobs.
 */
function JobBox({ job }: { job: ApprovalExportJob }) {
  const { id, fileName, totalRows, progressRows } = job;
  // A job without a file name is saved under a name made from its id, which keeps such files
  // apart.
  const download = useSave<void, void>(
    [],
    async () => saveContentAsFile(await enterpriseApi.downloadApprovalExport(id), fileName || `审批单据-${id}.xlsx`),
    {
      failure: '下载导出文件失败',
    },
  );
  const cancel = useSave<void, object>('approval-exports', () => enterpriseApi.cancelApprovalExport(id), {
    success: '导出任务已取消',
    failure: '取消导出任务失败',
  });
  // 250 of 1000 rows give 25, and a count above the total is capped at 100. With a total of 0
  // there is no percentage, which avoids dividing by zero and makes the bar run without a fixed
  // position.
  const percent = totalRows > 0 ? Math.min(100, (progressRows / totalRows) * 100) : undefined;
  return (
    <Box sx={{ ...outlined, ...row, gap: 2, p: 1.5 }}>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={row}>
          <Box sx={{ ...oneLine, fontWeight: 600 }}>{fileName || '审批单据导出'}</Box>
          <ToneChip table={approvalExportJobStatuses} code={job.jobStatus} sx={{ flexShrink: 0 }} />
        </Box>
        <Caption>
          {`${job.requesterName} · ${formatBeijingMinute(job.createdAt)}`}
          {totalRows > 0 && ` · ${progressRows}/${totalRows} 条`}
        </Caption>
        {isUnderWay(job) && (
          <LinearProgress
            aria-label="导出进度"
            variant={percent === undefined ? 'indeterminate' : 'determinate'}
            value={percent}
            sx={{ mt: 1 }}
          />
        )}
        {job.errorSummary && <Caption color="error">{job.errorSummary}</Caption>}
      </Box>
      {job.jobStatus === 'succeeded' && (
        <Button disabled={download.busy} onClick={() => download.run()}>
          下载文件
        </Button>
      )}
      {isUnderWay(job) && (
        <Button color="inherit" disabled={cancel.busy} onClick={() => cancel.run()}>
          取消
        </Button>
      )}
    </Box>
  );
}
