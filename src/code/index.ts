export { hasLocalIntroduction } from './codeIntroduction';
export { type CodeRunner, createCodeRunner } from './codeRunner';
export type { ActiveCodeTask } from './codeTasks';
export { stringEnvironment } from './loginShellEnvironment';
export { rethrowConnectionError } from './lostConnection';
export { assertProjectDirectory } from './projectDirectory';
export { createDesktopAgentJson, createPublishing } from './publishing';
