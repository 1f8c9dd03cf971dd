// Every area of the development server, one folder and one line each.

export { archive } from './archive';
export { assets } from './assets';
export { accounts } from './auth';
export { brands } from './brands';
export { browserAutomation } from './browser';
export { code } from './code';
export { preview } from './code/preview';
export { codePublishing } from './code/publishing';
export { desktop } from './desktop';
export { device } from './device';
export { diagnostics } from './diagnostics';
export { finance } from './finance';
export { health } from './health';
export { hrWorkspace } from './hr/access';
export { hrArchives } from './hr/archives';
export { employees } from './hr/employees';
export { hrLifecycleTasks } from './hr/lifecycleTasks';
export { hrReading } from './hr/reading';
export { hrTags } from './hr/tags';
export { legal } from './legal';
export { notices } from './notices';
export { scheduledTasks } from './tasks';
export { team } from './team';
export { tools } from './tools';
export { updates } from './updates';
export { files } from './uploads';
