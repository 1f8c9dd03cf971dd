import type { Area } from '../../kit';
import { serveApiApplications } from './apiApplications';
import { serveCatalog } from './catalog';
import { serveHostedPages } from './hostedPages';
import { serveMarketplace } from './marketplace';
import { serveDesktopMenu } from './menu';

/** The applications of a team: its menu and catalog, the marketplace, and the pages that hosted applications open. */
export const apps: Area = kit => {
  serveDesktopMenu(kit);
  serveCatalog(kit);
  serveMarketplace(kit);
  serveApiApplications(kit);
  serveHostedPages(kit);
};
