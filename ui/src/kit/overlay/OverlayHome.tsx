import Box from '@mui/material/Box';
import { type Theme, ThemeProvider, useTheme } from '@mui/material/styles';
import { type ReactNode, useCallback, useState } from 'react';

/** For parts that stay mounted while hidden: the dialogs, drawers and menus that they open are hidden and shown with them. */
export function OverlayHome({ children }: { children: ReactNode }) {
  const [home, setHome] = useState<HTMLElement | null>(null);
  const withHome = useCallback(
    (theme: Theme): Theme => {
      const { MuiModal, MuiPopover } = theme.components ?? {};
      const drawnHere = <Part extends { defaultProps?: object } | undefined>(part: Part) => ({
        ...part,
        defaultProps: { ...part?.defaultProps, container: home },
      });
      return { ...theme, components: { ...theme.components, MuiModal: drawnHere(MuiModal), MuiPopover: drawnHere(MuiPopover) } };
    },
    [home],
  );
  return (
    <Box ref={setHome} sx={{ display: 'contents' }}>
      {home && <ThemeProvider theme={withHome}>{children}</ThemeProvider>}
    </Box>
  );
}

/** The element that the dialogs of this part are drawn in; undefined for the page itself. */
export function useOverlayHome(): HTMLElement | undefined {
  const home = useTheme().components?.MuiModal?.defaultProps?.container;
  return home instanceof HTMLElement ? home : undefined;
}
