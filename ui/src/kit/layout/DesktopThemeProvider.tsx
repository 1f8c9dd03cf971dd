import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { type ReactNode, useEffect } from 'react';
import { cleanPreviewTheme, hasTitleBar, withOverlayInset } from './theme';

const mode = 'clean-preview';
const titleBarHeight = 32;

/** The tray popover and the workflow editor have windows without a title bar. */
export function overlayInset(hash: string, titleBar = hasTitleBar): number {
  const route = hash.replace(/^#\/?/, '').split('?')[0];
  return titleBar && route !== 'tray' && route !== 'browser-workflow-editor' ? titleBarHeight : 0;
}

/** The shared theme of every product UI window. */
export function DesktopThemeProvider({ children }: { children: ReactNode }) {
  const hash = typeof window === 'undefined' ? '' : window.location.hash;
  if (typeof document !== 'undefined') document.documentElement.dataset.uiTheme = mode;
  useEffect(() => {
    try {
      localStorage.setItem('qiwu-desktop-theme-mode-v1', mode);
    } catch {
      // only other pages read the stored value; this one doesn't depend on it
    }
  }, []);
  return (
    <ThemeProvider theme={withOverlayInset(cleanPreviewTheme, overlayInset(hash))}>
      <CssBaseline />
      {children}
    </ThemeProvider>
  );
}
