/*
 * Shows candidates by hiring stage, filtered by a job chosen in the side panel. The page reads the
 * open jobs and owns the filter; the board below it owns the stage and the list of collapsed rows,
 * and reads the matching page of candidates. Commands and dialogs come from a shared actions hook,
 * which calls back to switch the stage or open a row's interview rounds.
 */
import { useState } from 'react';
import type { HrCandidateStatus, HrRecruitmentProgress as Row } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  Box,
  ChoiceFilter,
  type Column,
  DataTable,
  EmptyState,
  ModulePage,
  PersonnelTabs,
  RegionalLoading,
  Tab,
  useLedger,
  useRecord,
} from '../../../../kit';
import { jobChoices } from '../ChoiceField';
import { type RecruitmentPageProps, SidePanelEntry, SidePanelLayout, stack } from '../pieces';
import { candidateStatuses } from '../recruitmentCodes';
import { CandidateStatus, EmailAddress, InterviewRounds, nameOf, ProgressCandidateCard, RoundsToggle } from './progressRows';
import { useProgressActions } from './useProgressActions';

/**
 * Shares one text value with the job ids and the empty text for all jobs. It is only a marker
 * within the page: the board turns it into a flag before querying and never sends it as a job id.
 */
const unassigned = 'unassigned';
const readJobs = () => enterpriseApi.listHrRecruitmentJobs({ postingStatus: 'recruiting' });

export function RecruitmentProgressPage({ canManage }: RecruitmentPageProps) {
  // The readJobs query asks for recruiting jobs only, so the filter doesn't offer jobs in another
  // posting status.
  const { value, loading } = useRecord('hr-jobs', 'recruiting', readJobs, { failureText: '岗位加载失败' });
  const jobs = value?.jobs ?? [];
  // Undefined means that the user hasn't chosen yet, and the first job is used. An empty text is a
  // deliberate choice of all jobs, which is why the fallback uses `??`: with `||`, clearing the
  // filter would jump back to the first job.
  const [chosen, setChosen] = useState<string>();
  /** A job's id, `unassigned`, or the empty text for all jobs. */
  const jobFilter = chosen ?? jobs[0]?.id ?? '';

  // Clicking the selected entry clears the filter. This is the panel's way to reach all jobs, as
  // it has no entry for them; the select in narrow windows has an option instead.
  const entry = (id: string, title: string, line: string) => (
    <SidePanelEntry
      key={id}
      data-recruitment-progress-job={id}
      data-recruitment-progress-job-item={id === jobFilter ? 'selected' : 'idle'}
      title={title}
      line={line}
      selected={id === jobFilter}
      onClick={() => setChosen(id === jobFilter ? '' : id)}
    />
  );
  // The board waits for the jobs. Until they are known the filter would be empty, and the board
  // would first query the candidates of all jobs and then again for the first job. In the select,
  // the choice for candidates without a job is inserted at index 1, right behind the option for
  // all jobs.
  return (
    <ModulePage data-recruitment-progress="" title="招聘进展" description="跟进招聘流程与候选人阶段">
      <SidePanelLayout
        data-recruitment-progress-jobs=""
        heading="岗位筛选"
        slim
        loading={loading}
        entries={
          <>
            {entry(unassigned, '未关联岗位', '未绑定招聘岗位')}
            {jobs.map(job => entry(job.id, job.title, job.recruiterNameSnapshot || '暂未设置负责人'))}
            {value && jobs.length === 0 && (
              <EmptyState compact title="暂无在招岗位" description="发布招聘岗位后，可在这里查看各岗位的招聘进展。" />
            )}
          </>
        }
        select={
          <ChoiceFilter
            label="岗位筛选"
            value={jobFilter}
            options={jobChoices(jobs, '全部在招岗位').toSpliced(1, 0, { value: unassigned, label: '未关联岗位' })}
            onChange={setChosen}
          />
        }
      >
        {loading ? <RegionalLoading /> : <Board jobFilter={jobFilter} canManage={canManage} />}
      </SidePanelLayout>
    </ModulePage>
  );
}

/** The five commands of an interviewed candidate take two lines, so that all columns fit a laptop window. */
const wrappedCommands = { '&& [data-commands]': { flexWrap: 'wrap', rowGap: 0, maxWidth: { xs: 156, xl: 'none' } } };

function Board({ jobFilter, canManage }: RecruitmentPageProps & { jobFilter: string }) {
  const [candidateStatus, setCandidateStatus] = useState<HrCandidateStatus>('pending_invitation');
  // Stores the closed rows and not the open ones, so that rows start expanded, including those
  // that arrive with another page or stage.
  const [collapsed, setCollapsed] = useState<string[]>([]);
  // The filter becomes two query fields. A job's id is sent with `unassigned` false; the marker
  // sends an empty id with `unassigned` true; all jobs send an empty id with false.
  const ledger = useLedger(
    'hr-candidates',
    query => enterpriseApi.listHrRecruitmentProgress(query),
    { candidateStatus, jobId: jobFilter === unassigned ? '' : jobFilter, unassigned: jobFilter === unassigned },
    { pageSize: 12, failureText: '招聘进展加载失败' },
  );
  // Also runs after a round is saved, so that the new or changed round is visible even if the row
  // was collapsed.
  const expand = (id: string) => setCollapsed(ids => ids.filter(other => other !== id));
  // `onMoved` sets the stage filter, so the board follows a candidate to the tab of the new stage.
  // The returned `dialog` has to be rendered below, or the commands would have nothing to open.
  const { commandsOf, roundEditorOf, dialog } = useProgressActions({ canManage, onMoved: setCandidateStatus, onRoundSaved: expand });

  const isExpanded = (row: Row) => !collapsed.includes(row.id);
  // Gives false for a row without interviews, which renders nothing, so there is no toggle with
  // nothing to unfold.
  const toggleOf = (row: Row) =>
    row.interviews.length > 0 && (
      <RoundsToggle expanded={isExpanded(row)} onToggle={() => (isExpanded(row) ? setCollapsed([...collapsed, row.id]) : expand(row.id))} />
    );
  // `nobody` stands in for a missing interviewer: the table uses a dash, while the cards pass a
  // full phrase.
  const roundsOf = (row: Row, nobody = '—') =>
    row.interviews.length > 0 && isExpanded(row) && <InterviewRounds row={row} nobody={nobody} onEdit={roundEditorOf(row)} />;
  // Only this stage wraps its commands; the others keep them on one line.
  const isCrowded = candidateStatus === 'invited_pending_interview';
  // In these stages the address column may take 220px at any width. In the others it shrinks to
  // 84px below the xl breakpoint to leave room for the remaining columns.
  const hasRoom = candidateStatus === 'pending_invitation' || candidateStatus === 'interview_rejected';
  const columns: Column<Row>[] = [
    {
      title: '候选人',
      cell: row => (
        <Box sx={{ display: 'flex', alignItems: 'center', maxWidth: 160 }}>
          {toggleOf(row)}
          {nameOf(row)}
        </Box>
      ),
    },
    { title: '联系电话', cell: row => row.candidatePhone || '—' },
    { title: '邮箱', cell: row => <EmailAddress address={row.candidateEmail} maxWidth={hasRoom ? 220 : { xs: 84, xl: 220 }} /> },
    { title: '应聘岗位', cell: row => row.jobName || '未关联岗位' },
    { title: '当前状态', cell: row => <CandidateStatus row={row} /> },
  ];
  // The table and the cards share the same toggles, rounds and commands, so collapsing a row holds
  // in both views.
  return (
    <Box sx={{ ...stack, ...(isCrowded && wrappedCommands) }}>
      <PersonnelTabs
        data-recruitment-progress-status-tabs=""
        aria-label="招聘进展状态筛选"
        value={candidateStatus}
        onChange={(_, status) => setCandidateStatus(status)}
      >
        {candidateStatuses.options.map(({ value, label }) => (
          <Tab key={value} value={value} label={label} />
        ))}
      </PersonnelTabs>
      <DataTable
        data-recruitment-progress-table=""
        label="招聘进展"
        dense
        ledger={ledger}
        whileLoading="replace"
        columns={columns}
        commands={commandsOf}
        underRow={row => roundsOf(row)}
        card={row => (
          <ProgressCandidateCard row={row} toggle={toggleOf(row)} rounds={roundsOf(row, '未设置面试官')} commands={commandsOf(row)} />
        )}
        pagerLook={{ fixedSize: true, 'data-recruitment-progress-pagination': '' }}
        empty={{ 'data-recruitment-progress-empty': '', title: '暂无招聘进展', description: '简历筛选通过后，候选人会进入这里' }}
      />
      {dialog}
    </Box>
  );
}
