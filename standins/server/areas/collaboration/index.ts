import type { Area } from '../../kit';
import { serveTaskGroups } from './groups';
import { serveTaskLists } from './lists';
import { serveTasks } from './tasks';
import { serveTaskUpdates } from './updates';

/** Task collaboration: what each member sees and may do, the counts, and the change log. */
export const collaboration: Area = kit => {
  serveTaskLists(kit);
  serveTasks(kit);
  serveTaskUpdates(kit);
  serveTaskGroups(kit);
};
