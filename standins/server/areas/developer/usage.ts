/*
 * Reports what one team earned from its shared applications. Installations are narrowed by owner,
 * application and customer name, turned into rows whose credits are summed over the requested
 * time, and then cut into pages. The totals come from the rows before paging, so they stay the
 * same from page to page.
 */
import type { DeveloperSaasAnalytics, DeveloperSaasInstallation } from '../../../../common/api/developer';
import type { Team } from '../../company';
import type { ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { sharedApplications } from '../apps/sharedApplications';

/** The customers of a team's shared applications, with the credits that they used in a range of time. */
export function analyticsOf(kit: ServerKit, team: Team, call: { query: URLSearchParams }): DeveloperSaasAnalytics {
  const shared = sharedApplications(kit);
  const { appId, startAt, endBefore, enterpriseSearch } = Object.fromEntries(call.query);
  // The start belongs to the range and the end doesn't, so adjoining ranges count no charge twice.
  // A missing or empty bound leaves its side open.
  const inRange = (at: string) =>
    (!startAt || Date.parse(at) >= Date.parse(startAt)) && (!endBefore || Date.parse(at) < Date.parse(endBefore));
  const installations = shared.installations
    .filter(entry => shared.applicationOf(entry).teamId === team.id && (!appId || entry.appId === appId))
    .filter(({ teamName }) => matches(enterpriseSearch, teamName));
  const rows = installations.map((installation): DeveloperSaasInstallation => {
    const { name, displayVersion } = shared.toInstallation(installation);
    return {
      installationId: installation.id,
      appId: installation.appId,
      appName: name,
      enterpriseName: installation.teamName,
      displayVersion,
      installedAt: installation.installedAt,
      deploymentStatus: installation.status === 'removed' ? 'removed' : installation.deploymentStatus,
      deploymentHistory: installation.history,
      chargedCredits: installation.charges.reduce((sum, { at, credits }) => sum + (inRange(at) ? credits : 0), 0),
    };
  });
  // A team with several installations counts as one customer. Removed installations are left out
  // of this number, but their rows and credits stay in the report.
  const customers = new Set(installations.filter(({ status }) => status !== 'removed').map(({ teamId }) => teamId));
  const { items, pagination } = pageOf(rows, call, 10);
  return {
    totals: { installedEnterprises: customers.size, chargedCredits: rows.reduce((sum, row) => sum + row.chargedCredits, 0) },
    enterprises: items,
    enterprisePagination: pagination,
  };
}
