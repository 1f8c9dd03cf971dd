// Every area of the development server, one file and one line each.
export { accounts } from './accounts';
export { archive } from './archive';
export { assets } from './assets';
export { desktop } from './desktop';
export { device } from './device';
export { diagnostics } from './diagnostics';
export { employees } from './employees';
export { files } from './files';
export { finance } from './finance';
export { health } from './health';
export { legal } from './legal';
export { notices } from './notices';
export { recordings } from './recordings';
export { scheduledTasks } from './scheduledTasks';
export { team } from './team';
export { tools } from './tools';
export { updates } from './updates';
