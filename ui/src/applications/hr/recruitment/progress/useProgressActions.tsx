/*
 * Builds the commands of a progress row and keeps the one dialog that they can open. A click
 * either opens a dialog straight away, loads a candidate first and then opens it, or sends a
 * decision to the server. What is open lives in a single state value, which OpenDialog turns into
 * the matching component. Saved invitations, rounds and offers are reported to the board through
 * its callbacks, so the caller has to render the returned dialog as well as the commands.
 */
import { useState } from 'react';
import type {
  HrCandidateStatus,
  HrRecruitmentCandidateDetail,
  HrRecruitmentInterview,
  HrRecruitmentJob,
  HrRecruitmentProgress as Row,
} from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import { type Command, toast, useSave } from '../../../../kit';
import { CandidateProfileDialog } from '../CandidateProfileDialog';
import { ResumePreviewDialog } from '../ResumePreviewDialog';
import { candidateResume } from '../resumeFiles';
import { InterviewInviteDialog, InterviewRoundDialog } from './interviewDialogs';
import { OfferSendDrawer } from './OfferSendDrawer';

/**
 * Each kind carries just the data that its dialog needs. The profile and preview kinds hold loaded
 * details, so they can be shown only after their requests have succeeded.
 */
type Overlay =
  | { kind: 'invite' | 'offer'; row: Row }
  | { kind: 'round'; row: Row; interview?: HrRecruitmentInterview }
  | { kind: 'profile'; candidate: HrRecruitmentCandidateDetail; jobs: HrRecruitmentJob[] }
  | { kind: 'preview'; candidate: HrRecruitmentCandidateDetail };

interface Board {
  canManage: boolean;
  /** Called with a candidate's new status, so that the board can switch to that tab. */
  onMoved(status: HrCandidateStatus): void;
  /**
   * Receives the id of the progress row, not that of the interview.
   */
  onRoundSaved(progressId: string): void;
}

/** The row commands of the board, and the dialog that they open. */
export function useProgressActions(board: Board) {
  const { canManage } = board;
  // Undefined means that nothing is open; showing another overlay replaces the current one.
  const [overlay, show] = useState<Overlay>();
  // Passing and rejecting share one save, so while either is running its busy flag disables both,
  // for every row.
  const decide = useSave(
    'hr-candidates',
    ({ id, passed }: { id: string; passed: boolean }) =>
      enterpriseApi.updateHrRecruitmentProgressStatus(id, passed ? 'interview_passed' : 'interview_rejected'),
    { success: (_, { passed }) => (passed ? '候选人已标记为面试通过' : '候选人已淘汰'), failure: '候选人状态更新失败' },
  );
  const edit = useSave(
    [],
    async (id: string) => {
      // The two requests run side by side. If either fails, show is not reached and no half-filled
      // dialog opens.
      const [{ candidate }, { jobs }] = await Promise.all([
        enterpriseApi.getHrRecruitmentCandidate(id),
        enterpriseApi.listHrRecruitmentJobs(),
      ]);
      show({ kind: 'profile', candidate, jobs });
    },
    { failure: '候选人信息加载失败', idOf: id => id },
  );
  const preview = useSave([], async (id: string) => show({ kind: 'preview', ...(await enterpriseApi.getHrRecruitmentCandidate(id)) }), {
    failure: '简历加载失败',
    // Names the candidate whose loading is under way, which lets commandsOf change the label of
    // that row alone, although the command is disabled in every row meanwhile.
    idOf: id => id,
  });

  function commandsOf(row: Row): Command[] {
    // Two ids are in play: id belongs to the progress row and goes to the status update, while
    // candidateId is used to load the person.
    const { id, candidateId, candidateStatus, candidateEmail } = row;
    const name = row.candidateName || '该候选人';
    // Shared by the three commands of the interview stage. For a candidate at 'interview_passed'
    // hidden is true and all three disappear; for one still being interviewed they are visible,
    // but disabled without the right to manage.
    const interviewing = { hidden: candidateStatus !== 'invited_pending_interview', disabled: !canManage || decide.busy };
    // Commands that do not fit the status are hidden, while those that fit but cannot run now are
    // disabled. The offer command stays visible at 'offer_sent', so an offer can be sent again,
    // and its hint explains a missing address.
    return [
      {
        label: '邀约',
        hidden: candidateStatus !== 'pending_invitation',
        disabled: !canManage,
        onClick: () => show({ kind: 'invite', row }),
      },
      { ...interviewing, label: '添加面试', onClick: () => show({ kind: 'round', row }) },
      {
        ...interviewing,
        label: '通过',
        positive: true,
        ask: { title: '确认面试通过', message: `确认将“${name}”流转到已面试通过吗？`, confirmText: '确认通过' },
        onClick: () => decide.run({ id, passed: true }),
      },
      {
        ...interviewing,
        label: '淘汰',
        danger: true,
        ask: { title: '确认淘汰候选人', message: `确认淘汰“${name}”吗？操作后面试轮次仍会保留为只读记录。`, confirmText: '确认淘汰' },
        onClick: () => decide.run({ id, passed: false }),
      },
      {
        label: '发送 Offer',
        hidden: candidateStatus !== 'interview_passed' && candidateStatus !== 'offer_sent',
        disabled: !canManage || !candidateEmail,
        hint: candidateEmail ? '发送 Offer 邮件' : '候选人未填写邮箱',
        onClick: () => show({ kind: 'offer', row }),
      },
      {
        label: edit.busyIds.has(candidateId) ? '加载中…' : '编辑',
        disabled: !canManage || edit.busy,
        onClick: () => edit.run(candidateId),
      },
      { label: preview.busyIds.has(candidateId) ? '加载中…' : '查看简历', disabled: preview.busy, onClick: () => preview.run(candidateId) },
    ];
  }

  return {
    commandsOf,
    /** Rounds can be edited only while the candidate is being interviewed. */
    roundEditorOf: (row: Row) =>
      canManage && row.candidateStatus === 'invited_pending_interview'
        ? (interview: HrRecruitmentInterview) => show({ kind: 'round', row, interview })
        : undefined,
    dialog: overlay && <OpenDialog overlay={overlay} board={board} onClose={() => show(undefined)} />,
  };
}

/**
 * The switch covers every kind of Overlay; a new kind needs a case here.
 */
function OpenDialog({ overlay, board, onClose }: { overlay: Overlay; board: Board; onClose(): void }) {
  switch (overlay.kind) {
    case 'invite':
      return <InterviewInviteDialog row={overlay.row} onSaved={() => board.onMoved('invited_pending_interview')} onClose={onClose} />;
    case 'round':
      return (
        <InterviewRoundDialog
          row={overlay.row}
          interview={overlay.interview}
          onSaved={() => board.onRoundSaved(overlay.row.id)}
          onClose={onClose}
        />
      );
    case 'offer': {
      // The drawer has a single callback for success, so closing it and moving the board to the
      // offer tab are joined here.
      const onSent = () => {
        onClose();
        board.onMoved('offer_sent');
      };
      return <OfferSendDrawer progress={overlay.row} onSent={onSent} onClose={onClose} />;
    }
    case 'profile':
      return (
        <CandidateProfileDialog
          title="编辑候选人"
          showSource={false}
          candidate={overlay.candidate}
          jobs={overlay.jobs}
          saveProfile={enterpriseApi.updateHrRecruitmentProgressCandidateProfile}
          onSaved={() => toast.success('候选人信息已更新')}
          onClose={onClose}
        />
      );
    case 'preview':
      return <ResumePreviewDialog file={candidateResume(overlay.candidate)} onClose={onClose} />;
  }
}
