/*
 * Exports approval requests to a spreadsheet through a background job that a member starts,
 * watches, cancels and downloads. Creating an export searches the requests, masks them for the
 * caller, writes the sheet and stores it next to a job record. The job runner afterwards changes
 * just the status and progress of that record, and the download waits for success. Team, user and
 * file address stay in the stored record and are removed from what callers receive.
 */
import { type ApprovalExportJob, type ApprovalInstance, approvalRecordsTable } from '../../../../common/api/approval';
import {
  approvalExportBaseFields,
  approvalExportFormFields,
  approvalExportRowLimit,
  approvalStatusLabels,
  formatApprovalFieldValue,
  isExportable,
} from '../../../../common/approval';
import { beijingDay } from '../../beijingDay';
import type { Caller } from '../../company';
import { jobs } from '../../jobs';
import { Refusal, type ServerKit } from '../../kit';
import { makeSheet, sheetReply } from '../../sheets';
import { readStored, storeFile } from '../../storage';
import { approvalDesk } from './desk';
import type { ApprovalAccess } from './seed';

/** The file is written when the job is created, from the records at that time, and can be downloaded once the job has succeeded. */
type StoredExport = ApprovalExportJob & { teamId: string; userId: string; url: string };

/**
 * This shortens the list alone; older exports can still be downloaded by id.
 */
const listedJobs = 10;

export function serveExports(kit: ServerKit, access: ApprovalAccess): void {
  const desk = approvalDesk(kit);
  const all = kit.records.list<StoredExport>('approval-exports');
  // A manager's file holds sensitive values, so members get only their own.
  const visibleTo = ({ team, user, isManager }: Caller) =>
    all.filter(job => job.teamId === team.id && (isManager || job.userId === user.id));
  const toJob = ({ teamId: _team, userId: _user, url: _url, ...job }: StoredExport): ApprovalExportJob => job;

  function find(caller: Caller, id: string): StoredExport {
    // Searching among the visible jobs makes a foreign id look the same as an unknown one.
    const found = visibleTo(caller).find(job => job.id === id);
    if (!found) throw new Refusal(404, '导出任务不存在', 'NOT_FOUND');
    return found;
  }

  jobs(kit).kind('approval-export', {
    title: '导出审批单据',
    seconds: 2,
    failure: '生成导出文件失败，请重新导出',
    onChange({ id, status, progress, error }) {
      const job = all.find(entry => entry.id === id);
      // Progress is a percentage turned into whole rows: 50 percent of 33 rows counts as 16. A job
      // without an export record is ignored.
      if (job) Object.assign(job, { jobStatus: status, progressRows: Math.floor((job.totalRows * progress) / 100), errorSummary: error });
      kit.records.save();
    },
  });

  kit.serve(approvalRecordsTable, {
    listApprovalExports: call => ({ jobs: visibleTo(access.caller(call)).slice(0, listedJobs).map(toJob) }),
    createApprovalExport(call) {
      const caller = access.caller(call);
      const { filters = {}, fields = [] } = call.body ?? {};
      // Values are masked for the caller before the sheet is written, so a member's file holds no
      // more than that member may read on screen.
      const instances = desk.search(caller.team, filters).map(instance => desk.toInstance(caller, instance));
      if (fields.length === 0) throw new Refusal(400, '请至少选择一个导出字段', 'FIELD_REQUIRED');
      if (instances.length > approvalExportRowLimit) throw new Refusal(400, '单次最多导出 50,000 条，请缩小筛选范围', 'TOO_MANY_ROWS');
      const fileName = `审批单据-${beijingDay(Date.now())}.xlsx`;
      // The refusals come before this point, so a refused export starts no job and stores no file.
      const job: StoredExport = {
        id: jobs(kit).start('approval-export').id,
        jobStatus: 'queued',
        fileName,
        totalRows: instances.length,
        progressRows: 0,
        requesterName: caller.member.displayName,
        createdAt: new Date().toISOString(),
        teamId: caller.team.id,
        userId: caller.user.id,
        url: storeFile(kit, fileName, makeSheet('审批单据', toRows(instances, fields))).url,
      };
      // Newest first, which the shortened list relies on.
      all.unshift(job);
      return { job: toJob(job) };
    },
    cancelApprovalExport(call) {
      const { id, jobStatus } = find(access.caller(call), call.params.id);
      // A queued or running job can be cancelled; an ended one keeps its result.
      if (jobStatus === 'succeeded' || jobStatus === 'failed') throw new Refusal(409, '导出任务已经结束', 'JOB_ENDED');
      jobs(kit).cancel(id);
      return {};
    },
    downloadApprovalExport(call) {
      const { jobStatus, url } = find(access.caller(call), call.params.id);
      if (jobStatus !== 'succeeded') throw new Refusal(409, '导出文件尚未生成', 'JOB_NOT_DONE');
      return sheetReply(readStored(kit, url).content);
    },
  });
}

function toRows(instances: ApprovalInstance[], keys: string[]): unknown[][] {
  const fieldsOf = (instance: ApprovalInstance) => instance.templateSnapshot.form?.fields ?? [];
  // The form columns are gathered from the snapshots of all exported requests, since these may
  // come from different templates or versions.
  const columns = [...approvalExportBaseFields, ...approvalExportFormFields(instances.flatMap(fieldsOf))];
  // Going through the keys, not the columns, keeps the order the caller asked for. Unknown keys
  // are dropped without an error.
  const chosen = keys.flatMap(key => columns.find(column => column.key === key) ?? []);
  const rows = instances.map(instance => {
    // The spread supplies the base columns by property name; the entries after it replace raw
    // status and times with readable text.
    const cells: Record<string, unknown> = {
      ...instance,
      instanceStatus: approvalStatusLabels[instance.instanceStatus],
      submittedAt: beijingTime(instance.submittedAt),
      completedAt: beijingTime(instance.completedAt),
    };
    for (const field of fieldsOf(instance).filter(isExportable)) {
      const value = instance.formValues[field.key];
      // The `form.` prefix keeps a form field from overwriting a base column of the same name.
      // Numbers stay numbers for the sheet; other values, including the text that masks a hidden
      // one, are formatted.
      cells[`form.${field.key}`] = typeof value === 'number' ? value : formatApprovalFieldValue(field, value);
    }
    // A request whose form lacks a chosen field gets an undefined cell there, so the columns stay
    // aligned.
    return chosen.map(({ key }) => cells[key]);
  });
  return [chosen.map(({ label }) => label), ...rows];
}

/**
 * An open request has an empty `completedAt`, which is passed through because it is no valid date.
 * The Swedish locale gives a sortable form: 10:00 UTC on 31 March 2025 becomes `2025-03-31
 * 18:00:00`.
 */
const beijingTime = (instant: string) => instant && new Date(instant).toLocaleString('sv-SE', { timeZone: 'Asia/Shanghai' });
