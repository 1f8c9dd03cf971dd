import { createRoot } from 'react-dom/client';
import { getAuthToken, installUiDiagnostics, serverOrigin } from './api';
import { AppRoot } from './app/AppRoot';
import { TrayPopover } from './app/TrayPopover';
import { windowModeOf } from './app/windowMode';
import { qiwu } from './host/desktop';
import { EmptyState, isDesktop, KitProviders } from './kit';
import './page.css';

installUiDiagnostics({
  getToken: getAuthToken,
  version: import.meta.env.VITE_BUILD_ID,
  getVersion: async () => (await qiwu?.getAppInfo())?.version,
  platform: isDesktop ? 'desktop' : 'web',
  baseUrl: serverOrigin,
});

const mode = windowModeOf(location.hash);
if (mode === 'tray') document.documentElement.classList.add('tray-mode');

const windows = {
  main: <AppRoot />,
  tray: (
    <KitProviders>
      <TrayPopover />
    </KitProviders>
  ),
  'browser-workflow-editor': (
    <KitProviders>
      <EmptyState title="流程编辑" description="你将在这里修改网页技能的每一步，并试着运行。" />
    </KitProviders>
  ),
};
createRoot(document.getElementById('root')!).render(windows[mode]);
