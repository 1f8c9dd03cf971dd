/*
 * Lists candidates with filters and paging, and opens the dialogs that work on them. A single
 * overlay state decides what is open, so two overlays can't show at once. Preview and progress
 * first fetch the candidate's detail through a small cache and then set that state, while
 * successful changes drop the cache and refresh the list. The profile dialog gets the same
 * function for dropping the cache, since an edit outdates the details too.
 */
import { useRef, useState } from 'react';
import type { HrRecruitmentCandidate, HrRecruitmentCandidateDetail } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  AddIcon,
  Box,
  Button,
  ChoiceFilter,
  type Command,
  FilterBar,
  LedgerBody,
  ModulePage,
  SearchField,
  useLedger,
  useRecord,
  useSave,
} from '../../../../kit';
import { CandidateProfileDialog } from '../CandidateProfileDialog';
import { jobChoices } from '../ChoiceField';
import { countedDescription, type RecruitmentPageProps, stack } from '../pieces';
import { ResumePreviewDialog } from '../ResumePreviewDialog';
import { resumeStatuses } from '../recruitmentCodes';
import { candidateResume } from '../resumeFiles';
import { AddResumeDialog } from './AddResumeDialog';
import { CandidateProgressDrawer } from './CandidateProgressDrawer';
import { ResumeCard } from './ResumeCard';

/**
 * Editing works on the list's record, whereas preview and progress can't be opened without the
 * loaded detail; the union makes the compiler check this.
 */
type Overlay =
  | { kind: 'add' }
  | { kind: 'profile'; candidate: HrRecruitmentCandidate }
  | { kind: 'preview' | 'progress'; candidate: HrRecruitmentCandidateDetail };

export function RecruitmentResumesPage({ canManage }: RecruitmentPageProps) {
  // The list doesn't wait for the jobs: until they arrive, or if they fail to load, the job
  // choices are built from an empty array.
  const jobs =
    useRecord('hr-jobs', 'all', () => enterpriseApi.listHrRecruitmentJobs(), { failureText: '招聘岗位加载失败' }).value?.jobs ?? [];
  // An empty string means no restriction, as in the option `全部状态`.
  const ledger = useLedger(
    'hr-candidates',
    query => enterpriseApi.listHrRecruitmentCandidates(query),
    { keyword: '', resumeStatus: '', jobId: '' },
    { pageSize: 12, failureText: '简历列表加载失败' },
  );
  const { filters, filter } = ledger;
  const [overlay, setOverlay] = useState<Overlay>();
  const close = () => setOverlay(undefined);
  const { commandsOf, isBusy, forgetDetails } = useCandidateCommands(canManage, setOverlay, ledger.reload);
  return (
    <ModulePage
      title="简历列表"
      description={countedDescription('集中查看当前团队收到的候选人简历与招聘进度', ledger, `共 ${ledger.total} 份简历`)}
      actions={
        <Button variant="contained" startIcon={<AddIcon />} disabled={!canManage} onClick={() => setOverlay({ kind: 'add' })}>
          添加简历
        </Button>
      }
    >
      <FilterBar>
        <SearchField
          apply="typing"
          waitMs={250}
          placeholder="搜索姓名、邮箱、电话或岗位"
          value={filters.keyword}
          onSearch={keyword => filter({ keyword })}
        />
        <ChoiceFilter
          label="简历状态"
          value={filters.resumeStatus}
          options={[{ value: '', label: '全部状态' }, ...resumeStatuses.options]}
          onChange={resumeStatus => filter({ resumeStatus })}
        />
        <ChoiceFilter label="应聘岗位" value={filters.jobId} options={jobChoices(jobs, '全部岗位')} onChange={jobId => filter({ jobId })} />
      </FilterBar>
      <LedgerBody
        ledger={ledger}
        pagerLook={{ fixedSize: true }}
        empty={{ title: '暂无匹配简历', description: '候选人简历由外部投递渠道写入后将在这里展示' }}
      >
        {candidates => (
          <Box sx={{ ...stack, mb: 1.5 }}>
            {candidates.map(candidate => (
              <ResumeCard key={candidate.id} candidate={candidate} commands={commandsOf(candidate)} busy={isBusy(candidate.id)} />
            ))}
          </Box>
        )}
      </LedgerBody>
      {overlay?.kind === 'add' && <AddResumeDialog jobs={jobs} onClose={close} />}
      {overlay?.kind === 'profile' && (
        <CandidateProfileDialog candidate={overlay.candidate} jobs={jobs} onSaved={forgetDetails} onClose={close} />
      )}
      {overlay?.kind === 'preview' && (
        <ResumePreviewDialog key={overlay.candidate.id} file={candidateResume(overlay.candidate)} onClose={close} />
      )}
      {overlay?.kind === 'progress' && <CandidateProgressDrawer candidate={overlay.candidate} onClose={close} />}
    </ModulePage>
  );
}

/**
 * To be called once by the page, not by each card: the saves and the cache serve the whole list.
 * The cache sits in a ref, so it lasts as long as the page does, and changing it causes no render.
 */
function useCandidateCommands(canManage: boolean, show: (overlay: Overlay) => void, reloadList: () => Promise<void>) {
  // The map is replaced, not cleared, so that a request still in flight can't cache an outdated detail.
  const details = useRef(new Map<string, HrRecruitmentCandidateDetail>());
  const forgetDetails = () => {
    details.current = new Map();
  };
  const open = useSave(
    [],
    async ({ id, kind }: { id: string; kind: 'preview' | 'progress' }) => {
      // Has to be read before the await. If a change swaps the map while the request runs, the
      // late answer goes into the old map, which later clicks no longer read; it is still shown
      // this once.
      const known = details.current;
      // If the request fails, nothing is cached and no overlay opens, so the next click asks
      // again.
      const candidate = known.get(id) ?? (await enterpriseApi.getHrRecruitmentCandidate(id)).candidate;
      known.set(id, candidate);
      show({ kind, candidate });
    },
    { failure: '候选人详情加载失败', idOf: ({ id }) => id },
  );

  // Calls a hook itself, so it may only be used unconditionally and in the same order in each
  // render. The details are forgotten only after the request has succeeded; a failed change keeps
  // them.
  const useChange = (change: (id: string) => Promise<unknown>, texts: { success?: string; failure: string }) =>
    useSave('hr-candidates', (id: string) => change(id).then(forgetDetails), { ...texts, idOf: id => id });
  // Success refreshes the list through the cache name of the save, which is why the command below
  // reloads the list only on failure.
  const reparse = useChange(enterpriseApi.reparseHrRecruitmentCandidate, { failure: 'AI重新解析失败' });
  const pass = useChange(enterpriseApi.passHrRecruitmentCandidateScreening, {
    success: '简历已筛选通过，候选人已进入招聘进展',
    failure: '筛选通过失败',
  });
  const reject = useChange(enterpriseApi.rejectHrRecruitmentCandidateScreening, { success: '候选人已淘汰', failure: '淘汰操作失败' });

  function commandsOf(candidate: HrRecruitmentCandidate): Command[] {
    const { id, resumeStatus } = candidate;
    const name = candidate.candidateName || '未命名候选人';
    // Passing and rejecting are offered only while screening is pending. As both share this
    // object, either one running disables both, on all cards, so that a candidate can't be passed
    // and rejected at the same time.
    const screening = { hidden: resumeStatus !== 'pending_screening', disabled: !canManage || pass.busy || reject.busy };
    return [
      { label: '查看简历', onClick: () => open.run({ id, kind: 'preview' }) },
      { label: '查看进度', onClick: () => open.run({ id, kind: 'progress' }) },
      {
        label: '重新解析',
        disabled: !canManage || reparse.busy,
        // A failed parse may still have changed the parse status.
        onClick: async () => ((await reparse.run(id)).ok ? undefined : reloadList()),
      },
      { label: '编辑', disabled: !canManage || resumeStatus === 'passed', onClick: () => show({ kind: 'profile', candidate }) },
      {
        ...screening,
        label: '筛选通过',
        ask: { title: '确认筛选通过', message: `确认将候选人“${name}”加入招聘进展吗？加入后初始状态为“待邀约”。`, confirmText: '确认通过' },
        onClick: () => pass.run(id),
      },
      {
        ...screening,
        label: '淘汰',
        danger: true,
        ask: { title: '确认淘汰候选人', message: `确认淘汰候选人“${name}”吗？淘汰后不会进入招聘进展。`, confirmText: '确认淘汰' },
        onClick: () => reject.run(id),
      },
    ];
  }

  // Tells the cards apart by id, unlike `busy`: while candidate 5 is being reparsed, card 5 counts
  // as busy, and the others merely have their reparse command disabled.
  return { commandsOf, forgetDetails, isBusy: (id: string) => [open, reparse, pass, reject].some(action => action.busyIds.has(id)) };
}
