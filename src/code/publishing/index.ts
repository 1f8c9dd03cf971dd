/*
 * Creates the publishing services and connects them to two kinds of callers: the pages, through
 * IPC handlers, and a running task's assistant, through the interaction bridge. Both reach the
 * same repository service and JSON client. Calling createPublishing registers the handlers at once
 * and also returns the services for direct use.
 */
import { codeBridge } from '../../../common/bridge/code';
import type { Ipc } from '../../ipc';
import type { CodeInteractionBridge } from '../codeInteractionBridge';
import { assertProjectDirectory } from '../projectDirectory';
import { packageNodeProject } from './codePackaging';
import { type CodePublishingDeps, createCodePublishing } from './codePublishing';
import { createCodeRepositoryService } from './codeRepository';
import { createDesktopAgentJson } from './desktopAgentJson';

export { createDesktopAgentJson } from './desktopAgentJson';
export { collectProjectFiles } from './projectFiles';

interface Options extends Pick<CodePublishingDeps, 'activeCodeTasks' | 'announceRelease' | 'noteUnanswered'> {
  ipc: Pick<Ipc, 'handle'>;
  /** Delivers the requests of a running task's assistant. */
  interactionBridge: Pick<CodeInteractionBridge, 'setPublishHandler' | 'setRepositoryHandler'>;
  /** The server's origin. */
  httpBase(): string;
  getDeviceToken(): string;
  /** An installed application uses only its bundled Git. */
  isPackaged: boolean;
}

/** Packages, cloud copies, templates and releases of applications, for the pages and for the assistant. */
export function createPublishing({ ipc, interactionBridge, httpBase, getDeviceToken, isPackaged, ...tasks }: Options) {
  const apiJson = createDesktopAgentJson(httpBase);
  // Address and token are handed over as functions, so each repository operation reads the token
  // when it starts and each JSON request reads the current address.
  const repository = createCodeRepositoryService({ apiJson, apiBase: httpBase, getToken: getDeviceToken, isPackaged });
  const publishing = createCodePublishing({ ...tasks, repository, apiJson, getToken: getDeviceToken });

  // Spreading turns a missing input into an empty object, so the call fails with the folder
  // check's message rather than with a destructuring error.
  ipc.handle(codeBridge.repositoryStatus, input => repository.status({ ...input }));
  ipc.handle(codeBridge.repositoryPush, input => repository.push({ ...input }));
  ipc.handle(codeBridge.repositoryPull, input => repository.pull({ ...input }));
  ipc.handle(codeBridge.installTemplate, input => repository.installTemplate({ ...input }));
  ipc.handle(codeBridge.packageProject, ({ cwd }) => packageNodeProject(assertProjectDirectory(cwd)));
  interactionBridge.setPublishHandler(publishing.publishCurrentCodeProject);
  interactionBridge.setRepositoryHandler(publishing.repositoryCurrentCodeProject);
  return { repository, ...publishing };
}
