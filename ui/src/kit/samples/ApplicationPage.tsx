import type { EnterpriseSession } from '../../api';
import { BuiltInApp } from '../../sections/apps/builtInAppMounts';
import { EmptyState } from '..';

export function ApplicationPage({ appKey, session }: { appKey: string; session?: EnterpriseSession }) {
  if (!session) return <EmptyState title="开发服务器没有响应" description="启动它之后重新打开这个页面" />;
  return <BuiltInApp appKey={appKey} session={session} />;
}
