/*
 * Assembles the coding feature: it creates the task state, the interaction bridge, the audience
 * and the shell environment once, and hands the same instances to the tasks. It then registers the
 * IPC handlers, some of which go straight to the tasks while others use the state or the project
 * folder helpers. The bridge is started last, because its notices are relayed by the tasks. The
 * returned object adds access to these parts and a `dispose` that shuts them down in order.
 */
import { realpathSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { codeBridge } from '../../common/bridge/code';
import { isWithin } from '../insideFolder';
import type { Ipc } from '../ipc';
import { createCodeInteractionBridge } from './codeInteractionBridge';
import { hasPublishedIntroduction } from './codeIntroduction';
import type { CodeTasksDeps } from './codeTaskRun';
import { createCodeTaskStateStore } from './codeTaskStateStore';
import { createCodeTasks } from './codeTasks';
import { createLoginShellEnvironment } from './loginShellEnvironment';
import { assertProjectDirectory, createProjectDirectory } from './projectDirectory';
import { createTaskAudience } from './taskAudience';
import { prepareCodeTemplateWorkspace } from './templateWorkspace';

interface CodeRunnerOptions
  extends Pick<
    CodeTasksDeps,
    | 'engine'
    | 'userDataDir'
    | 'account'
    | 'confirmUrl'
    | 'getDeviceToken'
    | 'getDeviceId'
    | 'codeMediaLlmProxyBaseUrl'
    | 'reportFailure'
    | 'log'
  > {
  ipc: Pick<Ipc, 'handle' | 'handleFrom' | 'push'>;
  /** Opens a folder in the system's file manager; resolves to an error message on failure. */
  openPath(path: string): Promise<string>;
}

export type CodeRunner = ReturnType<typeof createCodeRunner>;

/** AI programming: its tasks, the model's requests to the application and the user, and the IPC handlers for both. */
export function createCodeRunner(options: CodeRunnerOptions) {
  const { ipc, log, userDataDir, account } = options;
  const state = createCodeTaskStateStore({ userDataDir, account, log: line => log('warn', line) });
  const bridge = createCodeInteractionBridge();
  const audience = createTaskAudience(ipc);
  const loginShellEnvironment = createLoginShellEnvironment({ log });
  const tasks = createCodeTasks({ ...options, state, bridge, audience, loginShellEnvironment });
  const getTaskState = (sessionId: string) => state.snapshot(sessionId);
  // Computed at each call, so the result follows tasks as they start and end.
  const activeCodeTaskCwds = () => [...tasks.activeCodeTasks.values()].map(({ cwd }) => cwd);

  ipc.handleFrom(codeBridge.runTask, tasks.runTask);
  ipc.handle(codeBridge.stopTask, tasks.stopTask);
  ipc.handle(codeBridge.stopProjectTasks, tasks.stopProjectTasks);
  // `handleFrom` also passes the calling page, which `handle` does not. Asking for the state
  // subscribes the page, and does so before the snapshot is taken.
  ipc.handleFrom(codeBridge.getTaskState, (page, sessionId) => {
    audience.subscribe(page);
    return getTaskState(sessionId);
  });
  ipc.handle(codeBridge.acknowledgeTask, (request: { sessionId?: string; executionId?: string } | string) => {
    // Accepts a bare session ID or an object; with the bare form the execution ID is undefined. A
    // null request is treated as an empty object.
    const { sessionId = '', executionId } = typeof request === 'string' ? { sessionId: request } : (request ?? {});
    return { acknowledged: state.acknowledge(sessionId, executionId) };
  });
  ipc.handleFrom(codeBridge.resolveInteraction, tasks.resolveInteraction);
  ipc.handleFrom(codeBridge.cancelSubagent, tasks.cancelSubagent);
  // Wrapped so that only the address is passed on: the function's second parameter would replace
  // `fetch`.
  ipc.handle(codeBridge.hasPublishedIntroduction, address => hasPublishedIntroduction(address));
  ipc.handle(codeBridge.createProjectFolder, async path => ({ path: await createProjectDirectory(path) }));
  ipc.handle(codeBridge.revealProject, async path => {
    // The folder is checked before the system is asked to open it. `openPath` reports failure as a
    // text and not by rejecting, so the text is turned into an error for the page.
    const failure = await options.openPath(assertProjectDirectory(path));
    if (failure) throw new Error(`无法打开应用文件夹：${failure}`);
    return { opened: true };
  });
  ipc.handle(codeBridge.prepareTemplateWorkspace, request =>
    // Template sessions outlive a restart, which the system's temporary folder may not.
    prepareCodeTemplateWorkspace({ ...request, basePath: join(userDataDir, 'code-template-workspaces') }),
  );
  // Not awaited: the runner is returned while the bridge may still be starting, and a failed start
  // is logged without preventing the rest from working.
  bridge.start(tasks.relayInteraction()).catch(error => log('error', `[code interaction] ${error.message}`));

  return {
    ...tasks,
    /** Its handlers are set by publishing and by the preview. */
    interactionBridge: bridge,
    loginShellEnvironment,
    getTaskState,
    activeCodeTaskCwds,
    /** Whether a folder belongs to a task that is running. */
    isTaskFolder: (folder: string) => activeCodeTaskCwds().some(cwd => isWithin(realPath(cwd), realPath(folder))),
    async dispose() {
      // Tasks are stopped first, so that the flush includes the state changes this causes, and the
      // bridge goes last because the tasks use it.
      tasks.stopAllTasks();
      state.flush();
      await bridge.stop();
    },
  };
}

/**
 * Folders are compared by their real paths, since the same folder can be reached through a
 * symbolic link. For a path that is gone only the text is made absolute, and links in it stay
 * unresolved.
 */
function realPath(path: string) {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path); // the path no longer exists
  }
}
