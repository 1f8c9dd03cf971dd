/*
 * Connects the applications page to the host: session, rights and the pending request for this
 * section are read from the root and passed on as props. Callbacks lead back to the host, to mark
 * notices as read, report a denied task or open the code section.
 */
import { qiwu } from '../../host/desktop';
import { markAppNoticesRead } from '../../host/notices/store';
import { useAppRoot } from '../../host/root';
import { findSection, isSectionOpen, type SectionProps } from '../../host/sections';
import { AiApplicationsPage } from './AiApplicationsPage';

export default function ApplicationsSection({ shown = true }: Partial<SectionProps>) {
  const root = useAppRoot();
  const { session, directApplicationKey, open } = root;
  // Without a request for this section every field is undefined and the version is 0.
  const { appKey, taskId, applicationUrl, version = 0 } = root.requests.apps ?? {};
  // The key remounts the page when the team changes, so no state of the previous team survives in
  // it.
  return (
    <AiApplicationsPage
      key={session.enterpriseId}
      shown={shown}
      session={session}
      isEnterpriseAdmin={root.admin}
      applicationMarketplaceEnabled={root.applicationMarketplaceEnabled}
      directApplicationKey={directApplicationKey}
      hideBreadcrumb={!!directApplicationKey}
      requestedAppKey={appKey}
      requestedTaskId={taskId}
      requestedApplicationUrl={applicationUrl}
      taskRequestVersion={version}
      canCreateProject={qiwu !== undefined && isSectionOpen(findSection('code')!, root)}
      hasCodeProjects={root.hasCodeProjects}
      onApplicationOpened={markAppNoticesRead}
      onTaskAccessDenied={root.reportTaskAccessDenied}
      onCreateProject={() => open({ section: 'code', createProject: true })}
      onOpenCodeDevelopment={() => open({ section: 'code' })}
    />
  );
}
