import type { Area } from '../../kit';
import { serveDemoShop } from './demoShop';
import { serveRecordings } from './recordings';
import { serveRuns } from './runs';
import { serveSkills } from './skills';

/** Browser skills with their recordings, sharing, plans and runs. */
export const browserAutomation: Area = kit => {
  serveSkills(kit);
  serveRecordings(kit);
  serveRuns(kit);
  serveDemoShop(kit);
};
