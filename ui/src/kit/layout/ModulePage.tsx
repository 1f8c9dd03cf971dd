import type { ReactNode } from 'react';
import { PersonnelContent, PersonnelPage, PersonnelPageHeader } from './personnel';
import { workspaceTokens } from './tokens';

const panel = {
  border: `1px solid ${workspaceTokens.shellBorder}`,
  borderRadius: workspaceTokens.shellRadius,
  backgroundColor: workspaceTokens.shellBg,
};

/** One page of an application: its head with actions and tabs, and the content, which scrolls. */
export function ModulePage({
  title,
  description,
  actions,
  tabs,
  framed = false,
  children,
  ...outer
}: {
  title: string;
  description?: ReactNode;
  actions?: ReactNode;
  tabs?: ReactNode;
  /** Draws the panel that `AppFrame` gives its pages, for an application of a single page. */
  framed?: boolean;
  children: ReactNode;
  className?: string;
  [marker: `data-${string}`]: string;
}) {
  return (
    <PersonnelPage {...outer} style={framed ? panel : undefined}>
      <PersonnelPageHeader heading="h2" title={title} description={description} actions={actions} tabs={tabs} />
      <PersonnelContent>{children}</PersonnelContent>
    </PersonnelPage>
  );
}
