import type { TeamRole } from '../../api';

/** The name under which members, roles and departments are read: a change to one of them reads all again. */
export const teamData = 'team';

/** Who looks at the team, and what the team offers. */
export interface Viewer {
  currentUserId: string;
  currentUserRole?: TeamRole;
  /** Owner, administrator or platform administrator. */
  managesTeam: boolean;
  videoEnabled: boolean;
}
