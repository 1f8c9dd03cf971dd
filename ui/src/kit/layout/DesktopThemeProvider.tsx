import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { createContext, type ReactNode, useContext, useEffect } from 'react';
import { cleanPreviewTheme, hasTitleBar, withOverlayInset } from './theme';

interface ThemeModeState {
  mode: 'clean-preview';
  isClean: true;
}

const mode = 'clean-preview';
const titleBarHeight = 32;
const ThemeMode = createContext<ThemeModeState>({ mode, isClean: true });

export const useUiThemeMode = (): ThemeModeState => useContext(ThemeMode);
export const isCleanTheme = () => true;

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
    <ThemeMode.Provider value={{ mode, isClean: true }}>
      <ThemeProvider theme={withOverlayInset(cleanPreviewTheme, overlayInset(hash))}>
        <CssBaseline />
        {children}
      </ThemeProvider>
    </ThemeMode.Provider>
  );
}
