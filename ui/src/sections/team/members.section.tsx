import { useAppRoot } from '../../host/root';
import { TeamMembersPage } from './TeamMembersPage';

export default function MembersSection() {
  const { session, admin } = useAppRoot();
  return <TeamMembersPage currentUserId={session.user.id} currentUserRole={session.member?.role} managesTeam={admin} />;
}
