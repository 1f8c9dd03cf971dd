import Box from '@mui/material/Box';
import { type Theme, ThemeProvider, useTheme } from '@mui/material/styles';
import { type ReactNode, useCallback, useId } from 'react';

/** For parts that stay mounted while hidden: the dialogs, drawers and menus that they open are hidden and shown with them. */
export function OverlayHome({ children }: { children: ReactNode }) {
  const id = useId();
  const withHome = useCallback(
    (theme: Theme): Theme => {
      const { MuiModal, MuiPopover } = theme.components ?? {};
      const drawnHere = <Part extends { defaultProps?: object } | undefined>(part: Part) => ({
        ...part,
        // A function, so that the children are rendered at once and not only after this element is in the page.
        defaultProps: { ...part?.defaultProps, container: () => document.getElementById(id) },
      });
      return { ...theme, components: { ...theme.components, MuiModal: drawnHere(MuiModal), MuiPopover: drawnHere(MuiPopover) } };
    },
    [id],
  );
  return (
    <Box id={id} sx={{ display: 'contents' }}>
      <ThemeProvider theme={withHome}>{children}</ThemeProvider>
    </Box>
  );
}

/** The container that the dialogs of this part are drawn in; undefined for the page itself. */
export const useOverlayHome = () => useTheme().components?.MuiModal?.defaultProps?.container;
