import type { TeamRole } from '../../api';

/** The cache name of members, roles and departments; a save under this name reloads all of them. */
export const teamData = 'team';
/** The cache name of the WeCom connections and their directory. */
export const wecomData = 'wecom';

/** The signed-in user's rights, and whether the team has video generation. */
export interface Viewer {
  currentUserId: string;
  currentUserRole?: TeamRole;
  /** Owner, administrator or platform administrator. */
  managesTeam: boolean;
  videoEnabled: boolean;
}
