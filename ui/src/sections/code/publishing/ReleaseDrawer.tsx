/*
 * Lists a project's releases as cards from which one can be opened, rolled back, checked, repaired
 * or resumed. The drawer loads the list and hands each card the whole of it, because rollback and
 * repair depend on the other releases too. Rollback, check and resume name `releasesName`, under
 * which `useReleases` reads the list. A repair leads to the assistant instead, and its progress
 * comes back through `repairs` in the workspace state.
 */
import type { ReactNode } from 'react';
import { type CodeProject, type CodeRelease, enterpriseApi } from '../../../api';
import { useAppRoot } from '../../../host/root';
import {
  Box,
  Button,
  Chip,
  confirm,
  EmptyBlock,
  NoticeAlert,
  OverlayFrame,
  RecordBody,
  Spinner,
  ToneChip,
  toast,
  useSave,
} from '../../../kit';
import { caption, column, row } from '../looks';
import { canCheckRelease, hasFailed, releaseState, rollbackBlockedReason } from '../model/releaseStates';
import { withUserMessage } from '../store/failures';
import { submittedReleases } from '../store/localState';
import { continueRelease, repairRelease } from '../store/publishing';
import { useWorkspace, useWorkspaceState } from '../useWorkspace';
import { HistoryCard } from './HistoryCard';
import { OpenAppButton } from './LiveRelease';
import { releasesName, useReleases } from './useReleases';

/**
 * The drawer's `onClose` is also each card's `onLeave`, so starting a repair closes the drawer in
 * front of the assistant.
 */
export function ReleaseDrawer({ project, onClose }: { project: CodeProject; onClose(): void }) {
  return (
    <OverlayFrame as="drawer" width={480} title="发布历史" subtitle={project.name} onClose={onClose}>
      <RecordBody record={useReleases(project.id)}>
        {releases =>
          releases.length === 0 ? (
            <EmptyBlock text="还没有发布过" hint="发布后，团队成员可以在“AI应用”中打开它。" />
          ) : (
            <Box sx={column}>
              {releases.map(release => (
                <ReleaseCard key={release.id} project={project} release={release} all={releases} onLeave={onClose} />
              ))}
            </Box>
          )
        }
      </RecordBody>
    </OverlayFrame>
  );
}

interface ReleaseProps {
  project: CodeProject;
  release: CodeRelease;
  /** Called when the assistant's session has opened behind the drawer. */
  onLeave(): void;
}

/**
 * `all` is split off here, so that `props` holds just what `RepairButton` takes and can be spread
 * into it.
 */
function ReleaseCard({ all, ...props }: ReleaseProps & { all: CodeRelease[] }) {
  const { project, release } = props;
  // While `codeAccess` is missing, the user counts as not allowed to publish.
  const canPublish = useAppRoot().codeAccess?.canPublish ?? false;
  const rollback = useSave(releasesName, (_: undefined, call) => enterpriseApi.rollbackCodeRelease(release.id, call.requestKey), {
    success(answer) {
      // This is the number of the version that the rollback creates, not of the one rolled back
      // to. If going back to v3 is answered with v8, v8 is recorded and named in the message.
      submittedReleases.set(project.id, answer.release.version);
      return `已提交回滚，新版本为 v${answer.release.version}`;
    },
    failure: '历史版本回滚失败',
  });
  const isArchived = release.status === 'archived';
  // A text here is shown on an archived card as the reason; without one, the card's chip becomes
  // the rollback button.
  const obstacle = rollbackBlockedReason(release, all, canPublish);
  // Comparing by identity works because `release` is an element of `all`. The list is newest
  // first, so if v5 and v4 both failed, only v5 can be repaired, while v4 just shows its failure
  // reason.
  const isRepairable = release === all[0] && hasFailed(release);
  const { label, tone } = releaseState(release);
  const question = {
    title: `回滚到 v${release.version}`,
    message: `确定把“${project.name}”回滚到 v${release.version} 吗？`,
    note: '会用这个版本的发布包生成一个新版本并上线，本地代码不受影响。',
    confirmText: '确认回滚',
  };
  const chip =
    isArchived && !obstacle ? (
      <Chip
        size="small"
        color="primary"
        variant="outlined"
        label="回滚到此版本"
        onClick={() => confirm(question, () => rollback.run(undefined))}
      />
    ) : (
      <ToneChip label={label} tone={tone} data-release-status-tone={tone} />
    );
  // React renders nothing for a condition that is false, so the last box is empty when no button
  // applies, and its `:empty` style then removes it from the layout.
  return (
    <HistoryCard version={release.version} chip={chip} time={release.publishedAt || release.createdAt}>
      <Box sx={{ whiteSpace: 'pre-wrap' }}>{release.releaseNotes}</Box>
      {isArchived && obstacle && <Box sx={caption}>无法回滚：{obstacle}</Box>}
      {hasFailed(release) && release.deploymentError && (
        <NoticeAlert severity="warning" colorMode="semantic">
          失败原因：{release.deploymentError}
        </NoticeAlert>
      )}
      {isRepairable && <Box sx={caption}>发布未完成，可以让 AI 检查并优化当前应用。</Box>}
      <Box sx={{ ...row, '&:empty': { display: 'none' } }}>
        {release.status === 'active' && release.deploymentUrl && (
          <OpenAppButton projectId={project.id} deploymentUrl={release.deploymentUrl} />
        )}
        {canPublish && canCheckRelease(release) && <CheckButton release={release} />}
        {canPublish && isRepairable && <RepairButton {...props} />}
      </Box>
    </HistoryCard>
  );
}

/**
 * Check results for which `CheckButton` raises no toast. Any status that is neither here nor
 * `ready` is announced by its label.
 */
const endedUnpublished = ['failed', 'cancelled', 'superseded', 'deleted'];

function CheckButton({ release: { id } }: { release: CodeRelease }) {
  const check = useSave(
    releasesName,
    async () => {
      // `release` is the one in the answer; the component keeps only the id of its prop. The label
      // below combines that release with the status just checked, so it doesn't depend on an older
      // `deploymentStatus`.
      const { release, checked } = await enterpriseApi.checkCodeRelease(id);
      if (checked.status === 'ready') toast.success('检查完成：应用已经发布成功');
      else if (!endedUnpublished.includes(checked.status))
        toast.info(`检查完成：${releaseState({ ...release, deploymentStatus: checked.status }).label}`);
    },
    { failure: '发布结果检查失败', lock: 'code-release-check' },
  );
  // `busyIds` decides the label and the spinner, while `check.busy` only disables. A button that
  // is busy without ids of its own therefore keeps its normal label.
  const checking = check.busyIds.size > 0;
  return (
    <ActionButton busy={checking} disabled={check.busy} onClick={() => check.run(undefined)}>
      {checking ? '正在检查…' : '检查发布状态'}
    </ActionButton>
  );
}

/**
 * What the button does follows the repair recorded for this release: `running` disables it,
 * `completed` offers to continue the release, and anything else, including no record, offers a
 * repair.
 */
function RepairButton({ project, release, onLeave }: ReleaseProps) {
  const ws = useWorkspace();
  const status = useWorkspaceState(state => state.repairs[release.id]?.status);
  // The drawer is left only if `repairRelease` gives a truthy answer; otherwise it stays open.
  const repair = useSave([], async () => (await repairRelease(ws, project, release)) && onLeave());
  const resume = useSave(
    releasesName,
    (_: undefined, call) => withUserMessage('继续发布失败', () => continueRelease(ws, project, release, call.requestKey)),
    {
      // Both answers count as success; a falsy one only changes the wording.
      success: started => (started ? '已使用优化后的应用继续发布' : '发布任务已恢复'),
    },
  );
  // This return must stay below the `useSave` calls, since React needs the same hooks to run on
  // every render.
  if (status === 'running') return <ActionButton busy>AI优化中</ActionButton>;
  const [action, label] = status === 'completed' ? [resume, '继续发布'] : [repair, 'AI优化'];
  return (
    <ActionButton busy={action.busy} onClick={() => action.run(undefined)}>
      {label}
    </ActionButton>
  );
}

/**
 * `busy` disables the button as well as adding the spinner, so callers needn't pass `disabled` to
 * block a second click.
 */
function ActionButton({ busy, disabled, ...button }: { busy: boolean; disabled?: boolean; onClick?(): void; children: ReactNode }) {
  const spinner = busy && <Spinner placement="inline" color="inherit" aria-hidden />;
  return <Button size="small" variant="outlined" disabled={busy || disabled} startIcon={spinner} {...button} />;
}
