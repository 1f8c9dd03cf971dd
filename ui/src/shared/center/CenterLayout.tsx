import type { HTMLAttributes, ReactNode, Ref } from 'react';
import { Box, PageContainer, panelRadius, Skeleton, uiColors, workspaceTokens } from '../../kit';

export const centerCard = {
  p: 2.5,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  backgroundColor: uiColors.surface,
} as const;

interface CenterLayoutProps extends Pick<HTMLAttributes<HTMLElement>, 'role' | 'aria-label' | 'children'> {
  header: ReactNode;
  nav: ReactNode;
  /** The panel, which is what scrolls. */
  panelRef?: Ref<HTMLDivElement>;
}

/** A page with a head, and below it a column of sections beside the panel of the chosen one. */
export function CenterLayout({ header, nav, panelRef, children, ...rest }: CenterLayoutProps) {
  return (
    <PageContainer {...rest} sx={{ height: '100%', minHeight: 0, display: 'flex', flexDirection: 'column', gap: 2 }}>
      {header}
      <Box sx={{ flex: 1, minHeight: 0, display: 'flex', flexDirection: { xs: 'column', md: 'row' }, gap: 2 }}>
        {nav}
        <Box
          ref={panelRef}
          sx={{
            flex: 1,
            minWidth: 0,
            overflowY: 'auto',
            display: 'grid',
            gridTemplateColumns: 'minmax(0, 1fr)',
            alignContent: 'start',
            gap: 2,
          }}
        >
          {children}
        </Box>
      </Box>
    </PageContainer>
  );
}

export function CenterNavSkeleton({ entries }: { entries: number }) {
  return (
    <Box sx={{ display: { xs: 'none', md: 'grid' }, alignContent: 'start', gap: 0.5, width: workspaceTokens.navWidth, flexShrink: 0 }}>
      {[...Array(entries).keys()].map(entry => (
        <Skeleton key={entry} variant="rounded" height={36} />
      ))}
    </Box>
  );
}
