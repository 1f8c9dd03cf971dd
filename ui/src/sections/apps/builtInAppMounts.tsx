import type { ComponentType } from 'react';
import type { BuiltInAppProps } from '../../host/applications';
import { onDemand } from '../../host/onDemand';
import { EmptyState } from '../../kit';

const files = import.meta.glob<{ default: ComponentType<BuiltInAppProps> }>('../../applications/*/*.application.tsx');

/**
 * The applications that are part of the product, by their key: each is a file `<appKey>.application.tsx` in its folder, and its
 * code is loaded when it is first shown.
 */
export const builtInAppMounts = new Map<string, ComponentType<BuiltInAppProps>>(
  Object.entries(files).map(([path, load]) => [path.replace(/^.*\/|\.application\.tsx$/g, ''), onDemand(load, '正在打开应用')]),
);

export function BuiltInApp({ appKey, ...props }: BuiltInAppProps & { appKey: string }) {
  const Application = builtInAppMounts.get(appKey);
  return Application ? <Application {...props} /> : <EmptyState title="该应用的桌面端正在接入中" sx={{ minHeight: '100%' }} />;
}
