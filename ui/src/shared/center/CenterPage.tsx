import type { ReactNode } from 'react';
import { CenterSectionNav, type CenterSectionNavProps, PageHeader } from '../../kit';
import { CenterLayout } from './CenterLayout';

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
    <CenterLayout
      {...markers}
      header={<PageHeader title={title} description={description} actions={actions} />}
      nav={<CenterSectionNav {...nav} />}
    >
      {children}
    </CenterLayout>
  );
}
