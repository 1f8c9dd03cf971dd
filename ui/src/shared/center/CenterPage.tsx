import type { ReactNode } from 'react';
import { Box, CenterSectionNav, type CenterSectionNavProps, PageContainer, PageHeader } from '../../kit';

interface CenterPageProps {
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  nav: CenterSectionNavProps;
  children: ReactNode;
  [marker: `data-${string}`]: string;
}

/** A page with its sections listed at the left; the chosen one scrolls by itself. */
export function CenterPage({ title, description, actions, nav, children, ...markers }: CenterPageProps) {
  return (
    <PageContainer {...markers} sx={{ overflow: 'hidden', pt: 2, pb: 0 }}>
      <PageHeader title={title} description={description} actions={actions} />
      <Box sx={{ display: 'flex', flexDirection: { xs: 'column', md: 'row' }, gap: 3, flex: 1, minHeight: 0, mt: 1.5 }}>
        <CenterSectionNav {...nav} />
        <Box data-center-content="" sx={{ flex: 1, minWidth: 0, minHeight: 0, overflowY: 'auto', mr: -3, pr: 3, pb: 3, pl: '2px' }}>
          {children}
        </Box>
      </Box>
    </PageContainer>
  );
}
