/*
 * Decides whether an administrator first has to assign permissions, and otherwise creates and
 * starts the workspace behind the page. The store is made before the first render of the page and
 * reaches it through context, and an effect then starts it. Token, access and the creation
 * callback are passed as functions over the latest values, so a change in the application root
 * reaches the store without building a new one and losing its state.
 */
import { useEffect, useMemo } from 'react';
import { enterpriseApi, getAuthToken } from '../../api';
import { qiwu } from '../../host/desktop';
import { useAppRoot } from '../../host/root';
import { canAssignCode, type SectionProps } from '../../host/sections';
import { Box, Button, EmptyState, LockIcon, useLatest } from '../../kit';
import { CodeWorkspacePage } from './CodeWorkspacePage';
import { caption } from './looks';
import { startWorkspace } from './store/start';
import { createWorkspace } from './store/workspace';
import { WorkspaceContext } from './useWorkspace';

/**
 * Denies everything for as long as the application root has no access data.
 */
const noAccess = { effectiveMode: 'disabled', publishingEnabled: false, templatePublishingEnabled: false, canPublish: false } as const;

export default function CodeSection({ shown }: SectionProps) {
  const root = useAppRoot();
  const { session, codeAccess, open } = root;
  // Both conditions are needed: a member who can't assign permissions gets the workspace even when
  // the mode is disabled, since the gate's button would lead them to settings they can't use.
  if (codeAccess?.effectiveMode === 'disabled' && canAssignCode(root))
    return <AccessGate onOpenCodeSettings={() => open({ section: 'settings', page: 'code' })} />;
  // `||` rather than `??`, so that an empty token also falls through to the session's.
  return <RunningWorkspace authToken={getAuthToken() || session.token || ''} shown={shown} />;
}

function RunningWorkspace({ authToken, shown }: { authToken: string; shown: boolean }) {
  const root = useLatest(useAppRoot());
  const latestToken = useLatest(authToken);
  const ws = useMemo(
    () =>
      createWorkspace({
        api: enterpriseApi,
        bridge: qiwu,
        // Read at each call, so a renewed token is used from the next call on.
        authToken: () => latestToken.current,
        access: () => root.current.codeAccess ?? noAccess,
        onProjectCreated: () => root.current.projectCreated(),
      }),
    [latestToken, root],
  );
  // What `startWorkspace` returns is handed to React as the effect's cleanup, for when the section
  // unmounts or the store is replaced.
  useEffect(() => startWorkspace(ws), [ws]);
  return (
    <WorkspaceContext value={ws}>
      <CodeWorkspacePage shown={shown} />
    </WorkspaceContext>
  );
}

function AccessGate({ onOpenCodeSettings }: { onOpenCodeSettings(): void }) {
  const action = (
    <>
      <Button variant="contained" onClick={onOpenCodeSettings}>
        前往 Code 设置
      </Button>
      <Box sx={{ ...caption, mt: 1.5 }}>在设置中可统一管理成员 Code、网络与 API 权限。</Box>
    </>
  );
  return (
    <EmptyState
      icon={<LockIcon />}
      title="先为成员分配 Code 权限"
      description="平台已经为团队开通 Code。你是团队管理员，可以在平台设置的上限内，为自己和其他成员分配标准或全功能 Code。"
      action={action}
      sx={{ height: '100%' }}
    />
  );
}
