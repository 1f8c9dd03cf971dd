import { useAppRoot } from '../../host/root';
import DeveloperCenterPage from './DeveloperCenterPage';

export default function DeveloperSection() {
  const { session, codeAccess, open } = useAppRoot();
  return (
    <DeveloperCenterPage
      saasSharingEnabled={codeAccess?.saasSharingEnabled === true}
      guideStorageScope={`${session.enterpriseId}:${session.user.id}`}
      onReturnToApplications={() => open({ section: 'apps' })}
      onOpenCodeDevelopment={() => open({ section: 'code' })}
      onRequestAiMarketplace={({ sourceProjectId, name }) =>
        open({ section: 'code', projectId: sourceProjectId, marketplaceReview: { projectName: name } })
      }
    />
  );
}
