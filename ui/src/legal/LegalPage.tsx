import type { ReactNode } from 'react';
import { FilterBar, NoticeAlert, PersonnelContent, PersonnelPage, PersonnelPageHeader } from '../kit';

/** Head, tabs, filters and content of every page of the application. */
export function LegalPage({
  title,
  subtitle,
  actions,
  tabs,
  toolbar,
  children,
}: {
  title: string;
  subtitle: string;
  actions?: ReactNode;
  tabs?: ReactNode;
  toolbar?: ReactNode;
  children: ReactNode;
}) {
  return (
    <PersonnelPage className="lc-next-page">
      <PersonnelPageHeader heading="h2" title={title} description={subtitle} actions={actions} tabs={tabs} />
      <PersonnelContent>
        {toolbar && <FilterBar className="lc-next-toolbar">{toolbar}</FilterBar>}
        {children}
      </PersonnelContent>
    </PersonnelPage>
  );
}

/** Tells on the page what went wrong, until it is dismissed. */
export function LegalErrorAlert({ error, onClear }: { error?: string; onClear?(): void }) {
  if (!error) return null;
  return (
    <NoticeAlert severity="error" onClose={onClear} closeText="关闭提示" sx={{ mb: 1.5 }}>
      {error}
    </NoticeAlert>
  );
}
