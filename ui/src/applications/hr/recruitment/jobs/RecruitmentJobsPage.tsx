/*
 * Lists the jobs of a team, split into those recruiting and those taken down, with a search and a
 * card for each job. The page holds the chosen status and the job being edited; a card reports the
 * job to edit upwards, and the page then opens the drawer. The list and the saves that change jobs
 * share the name hr-jobs, which ties them together. Members without the right to manage see the
 * same cards with their commands disabled.
 */
import { useState } from 'react';
import { type HrPostingStatus, type HrRecruitmentJob, hrEducationLabels } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  AddIcon,
  Box,
  Button,
  CalendarIcon,
  isHrFeatureEnabled,
  LedgerBody,
  MembersIcon,
  ModulePage,
  PersonnelTabs,
  SearchField,
  Tab,
  ToneChip,
  useLedger,
  useSave,
} from '../../../../kit';
import { PayIcon } from '../../icons';
import { PlaceIcon } from '../icons';
import { CardCommands, CardTitle, countedDescription, Fact, inRow, RecordCard, type RecruitmentPageProps, stack } from '../pieces';
import { JobEditorDrawer } from './JobEditorDrawer';
import { salaryText } from './jobForm';

export function RecruitmentJobsPage({ canManage }: RecruitmentPageProps) {
  const [postingStatus, setPostingStatus] = useState<HrPostingStatus>('recruiting');
  // Either a job, the word new for an empty form, or undefined while the drawer is closed. The
  // drawer's key comes from the job's id, so another job gets a fresh form instead of the state of
  // the previous one.
  const [editing, setEditing] = useState<HrRecruitmentJob | 'new'>();
  // The status stands among the filters as well as in the request, since the loader takes query
  // from the ledger but postingStatus from the state above. A change of tab thus reaches both.
  const ledger = useLedger(
    'hr-jobs',
    async ({ query }) => {
      const { jobs } = await enterpriseApi.listHrRecruitmentJobs({ postingStatus, query });
      // The request names no page and the answer is the full list, so its length is the total.
      return { items: jobs, total: jobs.length };
    },
    { postingStatus, query: '' },
    { pageSize: 12, failureText: '岗位加载失败' },
  );
  const isRecruiting = postingStatus === 'recruiting';
  // Offers the first job on the recruiting tab. On the other tab this is false, and spreading
  // false into the empty state adds nothing.
  const first = isRecruiting && { actionLabel: '发布第一个岗位', actionDisabled: !canManage, onAction: () => setEditing('new') };
  return (
    <ModulePage
      title="发布岗位"
      description={countedDescription('创建并管理当前团队的招聘岗位', ledger, `共 ${ledger.total} 个岗位`)}
      actions={
        <Button variant="contained" startIcon={<AddIcon />} disabled={!canManage} onClick={() => setEditing('new')}>
          发布岗位
        </Button>
      }
    >
      <Box sx={{ ...inRow, justifyContent: 'space-between', mb: 1.5 }}>
        <PersonnelTabs aria-label="岗位状态" value={postingStatus} onChange={(_, status) => setPostingStatus(status)}>
          <Tab value="recruiting" label="在招岗位" />
          <Tab value="off_shelf" label="已下架" />
        </PersonnelTabs>
        <SearchField
          apply="typing"
          waitMs={250}
          placeholder={isHrFeatureEnabled('department') ? '搜索岗位、部门或地点' : '搜索岗位或地点'}
          buttonText="搜索"
          value={ledger.filters.query}
          onSearch={query => ledger.filter({ query })}
        />
      </Box>
      <LedgerBody
        ledger={ledger}
        pagerLook={{ fixedSize: true }}
        empty={narrowed =>
          narrowed
            ? { title: '没有找到匹配岗位', description: '可以尝试更换关键词' }
            : { title: isRecruiting ? '还没有在招岗位' : '还没有已下架岗位', description: '发布岗位后将在这里统一管理', ...first }
        }
      >
        {jobs => (
          <Box sx={{ ...stack, mb: 1.5 }}>
            {jobs.map(job => (
              <JobCard key={job.id} job={job} canManage={canManage} onEdit={setEditing} />
            ))}
          </Box>
        )}
      </LedgerBody>
      {editing && (
        <JobEditorDrawer
          key={editing === 'new' ? '' : editing.id}
          job={editing === 'new' ? undefined : editing}
          onClose={() => setEditing(undefined)}
        />
      )}
    </ModulePage>
  );
}

/**
 * Keyed by the present status and describing the way out of it: a job that is recruiting gets the
 * verb 下架 and next off_shelf. The verb also fills the title and the button of the question, so the
 * words and the status sent can't drift apart.
 */
const shelving = {
  recruiting: { verb: '下架', next: 'off_shelf', effect: '下架后将不再显示在在招岗位中。' },
  off_shelf: { verb: '上架', next: 'recruiting', effect: '上架后将重新显示在在招岗位中。' },
} as const;

/**
 * Keeps its own three calls, so work on one card leaves the commands of the others usable.
 */
function JobCard({ job, canManage, onEdit }: { job: HrRecruitmentJob; canManage: boolean; onEdit(job: HrRecruitmentJob): void }) {
  const { verb, next, effect } = shelving[job.postingStatus];
  // Loads the job anew before the editor opens, so the form starts from the server's state and not
  // from the list row. If that fails, onEdit is not called and no drawer appears. The call changes
  // nothing, hence the empty list.
  const open = useSave([], async (id: string) => onEdit((await enterpriseApi.getHrRecruitmentJob(id)).job), {
    failure: '岗位详情加载失败',
  });
  const shelve = useSave('hr-jobs', (id: string) => enterpriseApi.setHrRecruitmentJobPostingStatus(id, next), {
    failure: '岗位状态更新失败',
  });
  const remove = useSave('hr-jobs', (id: string) => enterpriseApi.deleteHrRecruitmentJob(id), { failure: '岗位删除失败' });
  // Any one of the three blocks all commands of the card, so a job can't be deleted while its
  // status is still changing.
  const busy = open.busy || shelve.busy || remove.busy;
  const disabled = !canManage || busy;
  // Ends with the separator, so that the headcount can follow directly: a department D and 3
  // people give “D · 招 3 人”, and without a department “招 3 人” remains.
  const department = isHrFeatureEnabled('department') && job.hiringDepartmentName ? `${job.hiringDepartmentName} · ` : '';
  // A code without a label is shown as it is; an empty one gets no chip.
  const education = job.educationRequirement;
  return (
    <RecordCard name={job.title}>
      <Box sx={inRow}>
        <CardTitle>{job.title}</CardTitle>
        {job.postingStatus === 'recruiting' ? <ToneChip label="进行中" tone="success" /> : <ToneChip label="已下架" tone="muted" />}
        <CardCommands
          busy={busy}
          commands={[
            { label: '编辑', disabled, onClick: () => open.run(job.id) },
            {
              label: verb,
              disabled,
              ask: { title: `${verb}岗位`, message: `确认${verb}岗位“${job.title}”吗？${effect}`, confirmText: `确认${verb}` },
              // Returns no outcome, so that the confirmation also closes after a failure.
              onClick: async () => void (await shelve.run(job.id)),
            },
            {
              label: '删除',
              danger: true,
              disabled,
              ask: { title: '删除岗位', message: `确定删除岗位“${job.title}”吗？删除后不会出现在岗位列表中。`, confirmText: '确认删除' },
              // Returns the outcome, unlike the command above, so the confirmation can tell a
              // failed deletion from a finished one.
              onClick: () => remove.run(job.id),
            },
          ]}
        />
      </Box>
      <Box sx={{ ...inRow, columnGap: 2.5 }}>
        <Fact icon={<MembersIcon />}>{`${department}招 ${job.headcount} 人`}</Fact>
        <Fact icon={<PayIcon />}>{salaryText(job)}</Fact>
        <Fact icon={<PlaceIcon />}>{job.workLocation || '地点待定'}</Fact>
        <Fact icon={<CalendarIcon />}>{job.deadline ? `截止 ${job.deadline}` : '长期招聘'}</Fact>
        {education && <ToneChip label={hrEducationLabels[education] ?? education} />}
      </Box>
    </RecordCard>
  );
}
