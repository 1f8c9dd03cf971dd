import { type ComponentType, lazy, Suspense, useMemo } from 'react';
import type { EnterpriseSession } from '../../api';
import { EmptyState, LoadingBlock, PageErrorBoundary } from '..';

/** What an application's file exports: the application with everything that its host gives it. */
export type ApplicationMount = ComponentType<{ session: EnterpriseSession }>;

const modules = import.meta.glob<{ default: ApplicationMount }>('../../*/*.application.tsx');
export const applications = Object.fromEntries(
  Object.entries(modules).map(([path, load]) => [path.replace(/^.*\//, '').replace(/\.application\.tsx$/, ''), load]),
);

export function ApplicationPage({ appKey, session }: { appKey: string; session?: EnterpriseSession }) {
  const load = applications[appKey];
  const Application = useMemo(() => load && lazy(load), [load]);
  if (!Application) return <EmptyState title={`没有键为“${appKey}”的应用`} />;
  if (!session) return <EmptyState title="开发服务器没有响应" description="启动它之后重新打开这个页面" />;
  return (
    <PageErrorBoundary resetKey={appKey}>
      <Suspense fallback={<LoadingBlock />}>
        <Application session={session} />
      </Suspense>
    </PageErrorBoundary>
  );
}
