import type { Area } from '../../kit';
import { serveCodeAccess } from './codeAccess';
import { serveDepartments } from './departments';
import { serveMembers } from './members';
import { serveProfile } from './profile';

/** A team's members, departments, profile and grants for AI programming. */
export const team: Area = kit => {
  serveMembers(kit);
  serveDepartments(kit);
  serveProfile(kit);
  serveCodeAccess(kit);
};
