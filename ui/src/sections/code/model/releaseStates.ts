/*
 * Decides what label, tone and actions a release, a template version or an application's public
 * access gets. Each function derives its answer from the record passed in, and the order of its
 * checks sets which state wins when several apply. The rollback rules also need the sibling
 * entries: a release must be recent among its project's, and a template must have no version
 * waiting for review.
 */
import type { CodeAppPublicAccess, CodeRelease, CodeTemplateSubmission } from '../../../../../common/api/code';

interface StateLabel {
  label: string;
  tone: 'success' | 'warning' | 'danger' | 'neutral';
}

/**
 * Counts archived releases; the active one takes no place in it.
 */
const rollbackWindow = 3;
const deploymentLabels: Record<string, string> = {
  created: '等待提交',
  queued: '排队中',
  building: '构建中',
  deploying: '部署中',
  ready: '等待审批',
  cancelled: '已取消',
  superseded: '已替代',
  deleted: '已删除',
};
/**
 * Leaves out ready, superseded and deleted; a hosted release in one of those is checkable only
 * while its own status is publishing.
 */
const checkableStates = ['created', 'queued', 'building', 'deploying', 'failed', 'cancelled'];

type ReleaseState = { status: string; deploymentStatus?: string };

export const hasFailed = ({ status, deploymentStatus }: ReleaseState) => status === 'failed' || deploymentStatus === 'failed';

export function releaseState(release: ReleaseState): StateLabel {
  // Must come first: a release that is still marked active but whose deployment failed shows as
  // failed.
  if (hasFailed(release)) return { label: '发布失败', tone: 'danger' };
  if (release.status === 'active') return { label: '当前线上', tone: 'success' };
  if (release.status === 'archived') return { label: '历史版本', tone: 'neutral' };
  // A deployment status that is missing or not in the table shows the general "发布中".
  return { label: deploymentLabels[release.deploymentStatus ?? ''] ?? '发布中', tone: 'warning' };
}

/** A project's releases, newest first. */
export const releasesOfProject = (releases: CodeRelease[], projectId: string) =>
  releases.filter(release => release.projectId === projectId).toSorted((one, other) => other.version - one.version);

const isHosted = ({ hostingProvider, hostingDeploymentId }: CodeRelease) => hostingProvider === 'vivor' && Boolean(hostingDeploymentId);

export const canCheckRelease = (release: CodeRelease) =>
  release.status === 'publishing' || (isHosted(release) && checkableStates.includes(release.deploymentStatus ?? ''));

/** Why an archived release can't be rolled back to; an empty string when it can. `all` are its project's, newest first. */
export function rollbackBlockedReason(release: CodeRelease, all: CodeRelease[], canPublish: boolean): string {
  if (!canPublish) return '当前账号没有正式发布权限';
  // Taking the first three relies on the newest-first order. Archived releases without a hosted
  // deployment take up a place too.
  const recent = all.filter(({ status }) => status === 'archived').slice(0, rollbackWindow);
  const isRecent = recent.some(({ id }) => id === release.id);
  // An explicit rollbackAvailable, true or false, overrides the window; isRecent decides only when
  // it is null or undefined.
  if (isHosted(release) && release.deploymentStatus === 'ready' && (release.rollbackAvailable ?? isRecent)) return '';
  // A reason stored with the release goes first. Otherwise a recent release is blocked for its
  // deployment data, an older one for its age.
  return (
    release.rollbackUnavailableReason || (isRecent ? '该旧版本缺少可回滚的部署信息' : `仅支持回滚最近 ${rollbackWindow} 个历史发布版本`)
  );
}

/**
 * The version's own status comes before that of the template, which may have other versions.
 */
const versionState = ({ version, status }: CodeTemplateSubmission) => version?.status ?? status;

export function templateState(entry: CodeTemplateSubmission): StateLabel {
  const state = versionState(entry);
  if (state === 'rejected') return { label: '失败', tone: 'danger' };
  if (state === 'disabled') return { label: '历史版本', tone: 'neutral' };
  // Any status not handled above counts as under review, so a new one would show that label.
  if (state !== 'enabled') return { label: '审核中', tone: 'warning' };
  // An enabled version is live only when the template itself is enabled and points to this
  // version; otherwise it is merely approved.
  return { label: entry.status === 'enabled' && entry.currentVersionId === entry.version?.id ? '已上线' : '已通过', tone: 'success' };
}

export function canRollBackTemplate(entry: CodeTemplateSubmission, all: CodeTemplateSubmission[]): boolean {
  // Both ids must be present, since a missing one would also compare as different.
  const isEarlier = Boolean(entry.version?.id && entry.currentVersionId) && entry.currentVersionId !== entry.version?.id;
  // The entries in all that share this id are versions of the same template; one pending version
  // blocks them all.
  return (
    isEarlier && versionState(entry) === 'disabled' && !all.some(other => other.id === entry.id && other.version?.status === 'pending')
  );
}

/**
 * While publishing, the action is disabled whatever the other fields say. "cancel" serves both to
 * end public access and to withdraw a pending request.
 */
export function publicAccessAction({ publishing, allowed, review }: CodeAppPublicAccess) {
  if (publishing) return { label: '申请公开', action: 'submit', disabled: true } as const;
  if (allowed) return { label: '取消公开', action: 'cancel', disabled: false } as const;
  if (review?.status === 'pending') return { label: '撤回申请', action: 'cancel', disabled: false } as const;
  return { label: '申请公开', action: 'submit', disabled: false } as const;
}
