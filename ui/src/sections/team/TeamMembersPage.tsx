import { getMyQuota } from '../../api';
import { PageContainer, PageHeader, useRecord } from '../../kit';
import { fetchVelinDirectory } from '../../shared/directory';
import { OrganizationDirectoryView } from './directory/OrganizationDirectoryView';
import { LocalTeamView } from './LocalTeamView';
import { TeamMembersSkeleton } from './members/TeamMembersSkeleton';
import type { Viewer } from './viewer';

/** A team whose organisation is managed on the collaboration platform sees that directory; other teams see their local departments. */
export function TeamMembersPage(props: Omit<Viewer, 'videoEnabled'>) {
  const directory = useRecord('team-directory', 'summary', fetchVelinDirectory).value;
  const quota = useRecord('team-quota', 'mine', () => getMyQuota()).value;
  const viewer = { ...props, videoEnabled: quota?.videoGenerationEnabled === true };
  return (
    <PageContainer sx={{ pt: 2 }}>
      <PageHeader title="团队成员" description={directory?.enabled ? '栖梧协作平台同步' : undefined} />
      {!directory && <TeamMembersSkeleton withTree />}
      {directory?.enabled && <OrganizationDirectoryView viewer={viewer} departments={directory.departments} />}
      {directory?.enabled === false && <LocalTeamView viewer={viewer} />}
    </PageContainer>
  );
}
