import type { DeviceStatus } from '../../common/bridge/index';
import { readServerMessage } from '../../common/device/messages';
import { createAddresses, ENV } from '../env';
import { createAccountTime, messageOf } from './accountTime';
import { createAiDownloads } from './aiDownloads';
import { createBinding } from './binding';
import { createCommands } from './commands';
import { createConnection } from './connection';
import type { BridgeContext } from './context';
import { absoluteFolders } from './filePaths';
import { createTaskSlot } from './taskSlot';
import { createTasks } from './tasks';
import { createUpload } from './upload';

const keepaliveMs = 30_000;

/** The client side of the server connection: binds the computer to an account, stays connected and dispatches messages. */
export function createDeviceBridge(context: BridgeContext) {
  const { env = ENV, store, log, scrapeRunner } = context;
  let keepalive: NodeJS.Timeout | undefined;

  const connection = createConnection({
    openSocket: context.openSocket,
    reconnect: () => binding.connect(),
    onOpen() {
      binding.settle();
      publishReadyContext();
      void binding.fetchMe();
      pushStatus();
    },
    onMessage: handle,
    onClose(code) {
      if (code === 4001) binding.unbind('服务器撤销了绑定（4001）');
      else pushStatus();
    },
    log,
  });
  const account = createAccountTime(connection);
  const slot = createTaskSlot(pushStatus);
  const upload = createUpload({ store, apiBase: createAddresses(env).apiBase });
  const tasks = createTasks({ context, account, slot, upload, pushStatus });
  const commands = createCommands({ context, account, slot, upload });
  const binding = createBinding({
    env,
    store,
    connection,
    account,
    stopTasks: tasks.stopAll,
    sendReady: publishReadyContext,
    pushStatus,
    userId: context.userId,
    log,
  });
  context.browserView.setAiDownloadHandler(createAiDownloads({ slot, upload }));

  /** Reports this computer's capabilities to the server; returns false while disconnected. */
  function publishReadyContext(): boolean {
    const scrape = scrapeRunner.availabilityInfo();
    return connection.send({
      type: 'ready',
      capabilities: [...capabilities, ...(scrape.available ? ['scrape-scrapling'] : [])],
      safeDirs: absoluteFolders(context.zaruRunner.getSecuritySettings().allowedDirs),
      clientVersion: context.clientVersion,
      buildEnv: env,
      capabilityDiagnostics: { scrape },
    });
  }

  function getStatus(): DeviceStatus {
    const { deviceToken, deviceId, deviceName, userDisplayName = '', userAvatarUrl = '', enterpriseName = '' } = store.getState();
    return {
      bound: Boolean(deviceToken),
      online: connection.isOpen(),
      deviceId,
      deviceName,
      userDisplayName,
      userAvatarUrl,
      enterpriseName,
      taskRunning: tasks.isRunning(),
      capabilities: context.input.capabilities(),
    };
  }

  function pushStatus() {
    context.onStatus?.(getStatus());
  }

  /** Nothing is awaited here, so that a `stop` can be handled while its task runs. */
  function handle(frame: string) {
    const message = readServerMessage(frame);
    if (!message) return;
    if (commands.handles(message)) return void commands.run(message);
    switch (message.type) {
      case 'welcome':
        if (message.deviceName) store.saveState({ deviceName: message.deviceName });
        pushStatus();
        return context.onCodeProjectEvent?.({ type: 'sync_required' });
      case 'capabilities_request':
        return void publishReadyContext();
      case 'ping':
        return void connection.send({ type: 'heartbeat' });
      case 'unauthorized':
        return binding.unbind('服务器撤销了绑定');
      case 'execute':
        return void tasks.execute(message).catch(error => log('error', `[bridge] 任务处理失败：${messageOf(error)}`));
      case 'stop':
        return void tasks.stop(message.taskId);
      case 'teach_prompt':
        return context.onPrompt?.({ kind: 'teach', reason: message.reason, intentHint: message.intentHint });
      case 'run_skill_prompt':
        return context.onPrompt?.({ kind: 'dryRun', name: message.name });
      case 'code_project_deleted':
        return context.onCodeProjectEvent?.({
          type: 'deleted',
          projectId: message.projectId,
          projectName: message.projectName || '应用',
          deletedAt: message.deletedAt || Date.now(),
        });
      default:
        message satisfies never;
    }
  }

  return {
    /** Connects, then checks the connection every 30 s. */
    start() {
      binding.connect();
      clearInterval(keepalive);
      keepalive = setInterval(() => (connection.isOpen() ? connection.beat() : binding.retry()), keepaliveMs);
    },
    connect: binding.connect,
    syncAuth: binding.syncAuth,
    startBinding: binding.startBinding,
    pollBinding: binding.pollBinding,
    fetchMe: binding.fetchMe,
    unbind: () => binding.unbind('用户解除了绑定'),
    stopCurrentTask: tasks.stopCurrentTask,
    isKnownTask: tasks.isKnown,
    publishReadyContext,
    getStatus,
    dispose() {
      clearInterval(keepalive);
      connection.dispose();
      tasks.stopAll();
    },
  };
}

const capabilities = [
  'computer',
  'browser',
  'browser-upload-file',
  'browser-capture-media',
  'browser-probe-locator',
  'browser-probe-workflow',
  'browser-debug-skill',
  'browser-pick-element',
  'code-task-control',
  'scrape',
  'scrape-browser-dom',
];
