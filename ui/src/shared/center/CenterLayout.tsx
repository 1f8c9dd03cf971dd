/*
 * Lays out a page as a header above a navigation column and a scrolling panel, and provides the
 * matching card style and navigation placeholder. Below the `md` breakpoint the navigation moves
 * above the panel.
 */
import type { HTMLAttributes, ReactNode, Ref } from 'react';
import { Box, PageContainer, panelRadius, Skeleton, uiColors, workspaceTokens } from '../../kit';

export const centerCard = {
  p: 2.5,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  backgroundColor: uiColors.surface,
} as const;

/**
 * These attributes and other extra props go to the outer container, not the panel.
 */
interface CenterLayoutProps extends Pick<HTMLAttributes<HTMLElement>, 'role' | 'aria-label' | 'children'> {
  header: ReactNode;
  nav: ReactNode;
  /** The scrolling panel beside the navigation. */
  panelRef?: Ref<HTMLDivElement>;
}

/** A page header above a navigation column and the panel of the selected section. */
export function CenterLayout({ header, nav, panelRef, children, ...rest }: CenterLayoutProps) {
  // The container hides its overflow, so the panel has to scroll; `minHeight: 0` lets it become
  // shorter than its content. The negative right margin and equal padding move the scrollbar
  // outwards without widening the content.
  return (
    <PageContainer {...rest} sx={{ overflow: 'hidden', pt: 2, pb: 0 }}>
      {header}
      <Box sx={{ display: 'flex', flexDirection: { xs: 'column', md: 'row' }, gap: 3, flex: 1, minHeight: 0, mt: 1.5 }}>
        {nav}
        <Box
          ref={panelRef}
          data-center-content=""
          sx={{ flex: 1, minWidth: 0, minHeight: 0, overflowY: 'auto', mr: -3, pr: 3, pb: 3, pl: '2px' }}
        >
          {children}
        </Box>
      </Box>
    </PageContainer>
  );
}

/**
 * Hidden below `md`, where the layout stacks and the placeholder would push the content down.
 */
export function CenterNavSkeleton({ entries }: { entries: number }) {
  return (
    <Box sx={{ display: { xs: 'none', md: 'grid' }, alignContent: 'start', gap: 0.5, width: workspaceTokens.navWidth, flexShrink: 0 }}>
      {[...Array(entries).keys()].map(entry => (
        <Skeleton key={entry} variant="rounded" height={36} />
      ))}
    </Box>
  );
}
