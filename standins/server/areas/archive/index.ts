import type { Area } from '../../kit';
import { serveLicenseDownloads } from './licenseDownloads';
import { servePaidUpdate } from './paidUpdate';
import { serveRecognition } from './recognition';
import { serveRegistry } from './registry';
import { serveSubjects } from './subjects';

export { archiveSubjects, teamName } from './subjects';

/** The enterprise archive: subjects with their profiles, registry data and licences. */
export const archive: Area = kit => {
  serveSubjects(kit);
  serveRecognition(kit);
  serveRegistry(kit);
  servePaidUpdate(kit);
  serveLicenseDownloads(kit);
};
