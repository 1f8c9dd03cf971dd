/*
 * Frames a page: the subtitle becomes the module page's description, the toolbar is wrapped in a
 * filter bar when there is one, and the remaining props pass straight through. A separate alert
 * shows an error text.
 */
import type { ReactNode } from 'react';
import { FilterBar, ModulePage, NoticeAlert } from '../../kit';

/** Head, tabs, filters and content of every page of the application. */
export function LegalPage({
  subtitle,
  toolbar,
  children,
  ...page
}: {
  title: string;
  subtitle: string;
  actions?: ReactNode;
  tabs?: ReactNode;
  toolbar?: ReactNode;
  children: ReactNode;
}) {
  return (
    <ModulePage className="lc-next-page" description={subtitle} {...page}>
      {toolbar && <FilterBar className="lc-next-toolbar">{toolbar}</FilterBar>}
      {children}
    </ModulePage>
  );
}

/** A dismissible error alert. */
export function LegalErrorAlert({ error, onClear }: { error?: string; onClear?(): void }) {
  // An empty string also counts as no error, so callers may clear the text and leave the alert
  // mounted.
  if (!error) return null;
  return (
    <NoticeAlert severity="error" onClose={onClear} closeText="关闭提示" sx={{ mb: 1.5 }}>
      {error}
    </NoticeAlert>
  );
}
