import { createRoot } from 'react-dom/client';
import { getAuthToken, installUiDiagnostics, serverOrigin } from './api';
import { windowModeOf } from './app/windowMode';
import { qiwu } from './host/desktop';
import './page.css';

installUiDiagnostics({
  getToken: getAuthToken,
  version: import.meta.env.VITE_BUILD_ID,
  getVersion: async () => (await qiwu?.getAppInfo())?.version,
  platform: qiwu ? 'desktop' : 'web',
  baseUrl: serverOrigin,
});

const mode = windowModeOf(location.hash);
if (mode === 'tray') document.documentElement.classList.add('tray-mode');

// Each window loads only its own code.
const windows = {
  main: () => import('./app/AppRoot').then(({ AppRoot }) => AppRoot),
  tray: () => import('./app/TrayWindow').then(({ TrayWindow }) => TrayWindow),
  'browser-workflow-editor': () => import('./app/EditorWindow').then(({ EditorWindow }) => EditorWindow),
};
void windows[mode]().then(Content => createRoot(document.getElementById('root')!).render(<Content />));
