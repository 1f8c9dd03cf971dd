/*
 * Mounts a single built-in application by its key, wrapped in an error boundary that is reset by
 * that key. The session supplies the administrator flags, the application list supplies the
 * display name, and the route lives in local state that is handed down together with its setter.
 */
import { useState } from 'react';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import { BuiltInApp } from '../../sections/apps/builtInAppMounts';
import { EmptyState, isTeamAdmin, PageErrorBoundary, toast, useRecord } from '..';

/** One built-in application by itself, with what the applications page would give it. */
export function ApplicationPage({ appKey, session }: { appKey: string; session?: EnterpriseSession }) {
  const [route, setRoute] = useState('');
  // Called before the early return because hooks must run in the same order on each render;
  // without a session the key is undefined. Until a name arrives, the application key serves as
  // the name.
  const listed = useRecord('sample-application', session && appKey, () => enterpriseApi.listApplications({ appKey }));
  if (!session) return <EmptyState title="开发服务器没有响应" description="启动它之后重新打开这个页面" />;
  return (
    <PageErrorBoundary resetKey={appKey}>
      <BuiltInApp
        appKey={appKey}
        appName={listed.value?.requestedApplication?.name ?? appKey}
        session={session}
        isEnterpriseAdmin={isTeamAdmin(session)}
        canManage={isTeamAdmin(session)}
        taskRequestVersion={0}
        onTaskAccessDenied={() => toast.error('暂无权限查看该任务')}
        route={route}
        onNavigate={setRoute}
        embedded
      />
    </PageErrorBoundary>
  );
}
