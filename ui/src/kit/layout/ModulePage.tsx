import type { ReactNode } from 'react';
import { PersonnelContent, PersonnelPage, PersonnelPageHeader } from './personnel';

/** One page of an application: its head with actions and tabs, and the content, which scrolls. */
export function ModulePage({
  title,
  description,
  actions,
  tabs,
  children,
  ...outer
}: {
  title: string;
  description?: ReactNode;
  actions?: ReactNode;
  tabs?: ReactNode;
  children: ReactNode;
  className?: string;
  [marker: `data-${string}`]: string;
}) {
  return (
    <PersonnelPage {...outer}>
      <PersonnelPageHeader heading="h2" title={title} description={description} actions={actions} tabs={tabs} />
      <PersonnelContent>{children}</PersonnelContent>
    </PersonnelPage>
  );
}
