/*
 * Puts a draggable bar with the window controls over the top of the page where the platform needs
 * one, and otherwise returns the page unwrapped.
 */
import type { ReactNode } from 'react';
import { WindowControls } from '../../host/WindowControls';
import { Box, hasTitleBar, uiColors } from '../../kit';

/**
 * Used as bar height and as padding: the fixed bar takes no room, so without the padding it would
 * cover the page's first 32 pixels.
 */
const titleBarHeight = 32;

/** On Windows, draws a title bar above the page. */
export function WindowFrame({ children, leftInset = 0 }: { children: ReactNode; leftInset?: number }) {
  if (!hasTitleBar) return children;
  return (
    <Box data-windows-window-frame="" sx={{ display: 'flex', flex: 1, minWidth: 0, height: '100%', pt: `${titleBarHeight}px` }}>
      <Box
        data-windows-title-bar=""
        sx={{
          position: 'fixed',
          top: 0,
          left: leftInset,
          right: 0,
          zIndex: 2147483647,
          display: 'flex',
          justifyContent: 'flex-end',
          height: titleBarHeight,
          backgroundColor: uiColors.canvas,
          WebkitAppRegion: 'drag',
        }}
      >
        <WindowControls placement="titlebar" />
      </Box>
      {children}
    </Box>
  );
}
