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

// Each window loads only its own code. React's renderer is loaded beside it, so that this file asks for both at once.
const windows = {
  main: () => import('./app/AppRoot').then(({ AppRoot }) => AppRoot),
  tray: () => import('./app/TrayWindow').then(({ TrayWindow }) => TrayWindow),
  'browser-workflow-editor': () => import('./app/EditorWindow').then(({ EditorWindow }) => EditorWindow),
};
void Promise.all([windows[mode](), import('react-dom/client')]).then(([Content, { createRoot }]) =>
  createRoot(document.getElementById('root')!).render(<Content />),
);
