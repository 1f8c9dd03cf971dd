/*
 * Decides what a member sees for a marketplace application: deployment progress, a deployment
 * error, a demand to upgrade, or the application itself. The deployment hook supplies the status
 * and the way to start again, and the panel shows its children only when the status is active and
 * no upgrade is required. Over the loading view lies a dialog that can be dismissed, and from
 * which a manager can remove a failed instance.
 */
import { type ReactNode, useState } from 'react';
import type { AiApplication } from '../../../../../common/api/apps';
import { enterpriseApi } from '../../../api';
import { Button, confirm, NoticeAlert, OverlayFrame, RegionalLoading, Stack, useSave } from '../../../kit';
import { closeHostedView } from '../../../shared/applications/hostedViews';
import { ProgressView } from './ProgressView';
import { useSaasDeployment } from './useSaasDeployment';

interface SaasPanelProps {
  application: AiApplication;
  manager: boolean;
  isEnterpriseAdmin: boolean;
  upgrading: boolean;
  updateRequired: boolean;
  onChange(change: Partial<AiApplication>): void;
  onUpgrade(): void;
  onLeave(): void;
  onRemoved(): void;
  /** The application itself, shown once it runs and needs no upgrade. */
  children: ReactNode;
}

/** Shows a marketplace application once it is deployed and needs no forced upgrade; until then, the deployment or upgrade view. */
export function SaasPanel({
  application,
  manager,
  isEnterpriseAdmin,
  upgrading,
  updateRequired,
  onChange,
  onUpgrade,
  onLeave,
  onRemoved,
  children,
}: SaasPanelProps) {
  const deployment = useSaasDeployment(application.id, manager, onChange);
  // A team's only application stays selected because there is no home view, so leaving must also close the dialog.
  const [dismissedStatus, setDismissedStatus] = useState<string>();
  // Remembers which status was dismissed rather than a plain flag. After leaving during
  // 'provisioning', a change to 'failed' no longer matches and the dialog opens again.
  function leave() {
    setDismissedStatus(deployment.status);
    onLeave();
  }

  // Also covers the time before the first answer, when the status is undefined: the loading view
  // shows, but no dialog yet.
  if (deployment.status !== 'active')
    return (
      <>
        <RegionalLoading data-saas-deployment-loading="" minHeight="100%" label="正在部署应用" />
        {deployment.status && deployment.status !== dismissedStatus && (
          <DeploymentDialog application={application} deployment={deployment} manager={manager} onLeave={leave} onRemoved={onRemoved} />
        )}
      </>
    );
  // From here on the application is deployed. A required update replaces the children with the
  // notice, so they are not mounted until it is done.
  if (!updateRequired) return children;
  // For anyone but an enterprise admin this is false, which renders no button; the notice then
  // names whom to ask instead.
  const action = isEnterpriseAdmin && (
    <Button size="small" variant="outlined" color="inherit" disabled={upgrading} onClick={onUpgrade}>
      {upgrading ? '升级中…' : `升级至 ${application.availableVersion?.displayVersion || '最新版'}`}
    </Button>
  );
  return (
    <NoticeAlert severity="warning" action={action} sx={{ m: 1.5 }}>
      开发者要求强制升级后才能继续使用。{!isEnterpriseAdmin && '请联系团队创建者或管理员完成升级。'}
    </NoticeAlert>
  );
}

type DeploymentDialogProps = Pick<SaasPanelProps, 'application' | 'manager' | 'onLeave' | 'onRemoved'> & {
  deployment: ReturnType<typeof useSaasDeployment>;
};

function DeploymentDialog({ application, deployment, manager, onLeave, onRemoved }: DeploymentDialogProps) {
  const { status, startError, beginSaasDeployment } = deployment;
  // A start error is checked before this in the title and the message, because a deployment that
  // could not be started may still be 'pending'. That case offers a retry, whereas a failed
  // deployment offers removal, and only to managers.
  const failed = status === 'failed';
  const remove = useSave(
    'saas-applications',
    async () => {
      // The order matters: if the server rejects the removal, the steps below do not run, so the
      // hosted view stays open and the application stays listed.
      await enterpriseApi.updateSaasApplicationLifecycle(application.id, 'uninstall');
      await closeHostedView(application);
      onRemoved();
    },
    { success: '应用已移除；如需再次使用，请重新添加应用', failure: '移除应用失败' },
  );
  // Nothing is removed until this is confirmed, since uninstalling deletes the instance for all
  // members and a later installation starts afresh.
  const askToRemove = () =>
    confirm(
      {
        title: '移除应用实例',
        message: `确定移除“${application.name}”吗？当前应用实例将被删除，所有成员立即无法使用。`,
        note: '应用中的数据可能丢失，请先做好备份。历史版本和部署记录不会带到新实例，重新添加应用后需要再次部署。',
        confirmText: '确认移除',
        danger: true,
      },
      () => remove.run(undefined),
    );

  // One frame serves the start error, the failure and the progress. During a removal its buttons
  // for leaving and removing are disabled, so that it is not sent twice.
  return (
    <OverlayFrame
      width="small"
      title={startError ? '暂时无法开始部署' : failed ? '应用部署失败' : '正在部署应用'}
      busy={remove.busy}
      onClose={onLeave}
      footer={
        <>
          <Button variant="text" color="inherit" disabled={remove.busy} onClick={onLeave}>
            返回AI应用
          </Button>
          {startError && (
            <Button variant="contained" onClick={beginSaasDeployment}>
              重试部署
            </Button>
          )}
          {failed && manager && (
            <Button variant="contained" color="error" disabled={remove.busy} onClick={askToRemove}>
              {remove.busy ? '移除中…' : '移除应用'}
            </Button>
          )}
        </>
      }
    >
      {startError || failed ? (
        <Stack spacing={1.5}>
          <NoticeAlert severity="error">{startError || '应用部署失败，请联系应用提供商。'}</NoticeAlert>
          {!startError && manager && (
            <NoticeAlert severity="warning">
              移除实例前请先备份需要的数据：再次添加应用会创建新的实例，不会继承旧实例的任何内容。
            </NoticeAlert>
          )}
        </Stack>
      ) : (
        <ProgressView
          label="正在为你独立部署应用"
          title="正在为你独立部署应用中..."
          lines={['你可以关闭此窗口，部署将在云端继续执行。', '预计需要约 10 分钟。']}
        />
      )}
    </OverlayFrame>
  );
}
