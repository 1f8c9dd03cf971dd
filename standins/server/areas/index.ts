// Every area of the development server, one folder and one line each.

export { apps } from './apps';
export { archive } from './archive';
export { assets } from './assets';
export { accounts } from './auth';
export { recordings } from './browser/recordings';
export { code } from './code';
export { preview } from './code/preview';
export { codePublishing } from './code/publishing';
export { desktop } from './desktop';
export { developer } from './developer';
export { device } from './device';
export { diagnostics } from './diagnostics';
export { finance } from './finance';
export { health } from './health';
export { employees } from './hr/employees';
export { legal } from './legal';
export { notices } from './notices';
export { scheduledTasks } from './tasks';
export { team } from './team';
export { tools } from './tools';
export { updates } from './updates';
export { files } from './uploads';
