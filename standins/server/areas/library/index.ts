/*
 * Assembles the library area on one kit. Browsing, organizing and intake receive the same shelves
 * object, so it has to be created before them, while entities, member profiles and the directory
 * need only the kit.
 */
import type { Area } from '../../kit';
import { serveBrowsing } from './browsing';
import { serveDirectory } from './directory';
import { serveEntities } from './entities';
import { serveIntake } from './intake';
import { serveMemberProfiles } from './memberProfiles';
import { serveOrganizing } from './organizing';
import { libraryShelves } from './shelves';

/** The knowledge library, the member profiles, and the mirrored member directory. */
export const library: Area = kit => {
  const shelves = libraryShelves(kit);
  serveBrowsing(kit, shelves);
  serveOrganizing(kit, shelves);
  serveIntake(kit, shelves);
  serveEntities(kit);
  serveMemberProfiles(kit);
  serveDirectory(kit);
};
