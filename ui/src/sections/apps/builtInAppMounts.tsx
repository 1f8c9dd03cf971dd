import { type ComponentType, lazy, Suspense, useMemo } from 'react';
import type { EnterpriseSession } from '../../api';
import { EmptyState, PageErrorBoundary, RegionalLoading } from '../../kit';

/** What the host gives an application; each takes what it needs. */
export interface BuiltInAppProps {
  appName: string;
  session: EnterpriseSession;
}

const names: Record<string, string> = {
  finance: '财务管理',
  'supply-chain': '供应链',
  'legal-compliance': '法务合规',
  'asset-management': '资产管理',
  'store-management': '门店管理',
  'task-collaboration': '任务协作',
  'human-resources': '人事管理',
  'approval-management': '审批管理',
  'enterprise-management': '企业管理',
};

const files = import.meta.glob<{ default: ComponentType<BuiltInAppProps> }>('../../applications/*/*.application.tsx');

/** The applications that are part of the product, by their key: each is a file `<appKey>.application.tsx` in its folder. */
export const builtInAppMounts = new Map(
  Object.entries(files).map(([path, load]) => {
    const appKey = path.replace(/^.*\//, '').replace(/\.application\.tsx$/, '');
    return [appKey, { appName: names[appKey] ?? appKey, load }];
  }),
);

/** One built-in application; its code is loaded when it is first shown. */
export function BuiltInApp({ appKey, session }: { appKey: string; session: EnterpriseSession }) {
  const mount = builtInAppMounts.get(appKey);
  const Application = useMemo(() => mount && lazy(mount.load), [mount]);
  if (!Application) return <EmptyState title="该应用的桌面端正在接入中" sx={{ minHeight: '100%' }} />;
  return (
    <PageErrorBoundary resetKey={appKey}>
      <Suspense fallback={<RegionalLoading minHeight="100%" />}>
        <Application appName={mount!.appName} session={session} />
      </Suspense>
    </PageErrorBoundary>
  );
}
