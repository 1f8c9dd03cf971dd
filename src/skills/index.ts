export type { AutomationTab, BrowserViewFacade } from './browserFacade';
export { createSkillRunner, type SkillRunnerDeps } from './runner';
export { createPlainRecords, type RunRecords } from './runRecords';
export type { SkillRun, SkillRunOptions } from './skillRun';
export type { WebAgent } from './webAgent';
