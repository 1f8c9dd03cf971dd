/*
 * Asks the server for the signed-in user before showing the members page, and derives from the
 * answer who is looking and whether they may manage the team. A skeleton fills the page until the
 * request has either succeeded or failed.
 */
import { authApi } from '../../api';
import { useAppRoot } from '../../host/root';
import { isTeamAdmin, PageContainer, PageHeader, useRecord } from '../../kit';
import { TeamMembersSkeleton } from './members/TeamMembersSkeleton';
import { TeamMembersPage } from './TeamMembersPage';

export default function MembersSection() {
  const root = useAppRoot();
  // The rights may have changed since the window was opened.
  const { value, error } = useRecord('team-viewer', 'own', () => authApi.getMe());
  if (!value && !error)
    return (
      <PageContainer sx={{ pt: 2 }}>
        <PageHeader title="团队成员" />
        <TeamMembersSkeleton withTree />
      </PageContainer>
    );
  // After a failed request the session of the app root is used, so the page still opens, with the
  // rights known earlier.
  const session = value ?? root.session;
  const managesTeam = isTeamAdmin(session) || session.isPlatformAdmin === true;
  return <TeamMembersPage currentUserId={session.user.id} currentUserRole={session.member?.role} managesTeam={managesTeam} />;
}
