export { hasLocalIntroduction } from './codeIntroduction';
export { type CodeRunner, createCodeRunner } from './codeRunner';
export type { ActiveCodeTask } from './codeTasks';
export { stringEnvironment } from './loginShellEnvironment';
export { assertProjectDirectory } from './projectDirectory';
export { createDesktopAgentJson, createPublishing } from './publishing';
