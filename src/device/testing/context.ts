/*
 * Assembles a bridge context for tests from harmless defaults, together with the recorders that
 * its callbacks fill. Unlike the other dependencies, the store is the real one, working on a state
 * file in a temporary folder with a readable fake in place of encryption. Overrides are applied
 * last, so they win over the defaults. The context's store and its user data share one folder,
 * which a test can inspect through the returned `userDataDir`.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DeviceStatus } from '../../../common/bridge';
import type { AiDownloadRequest } from '../../browser';
import { createEnv } from '../../env';
import type { Store } from '../../shell';
// biome-ignore lint/style/noRestrictedImports: the module's entry point would start a desktop for each test file
import { createStore } from '../../shell/store';
import type { BridgeContext } from '../context';

type Overrides = { [Name in keyof BridgeContext]?: Partial<BridgeContext[Name]> };

/** A test context in which every dependency succeeds and does nothing, unless the test overrides it. */
export function testContext(origin: string, overrides: Overrides = {}) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'device-'));
  const statuses: DeviceStatus[] = [];
  const lines: string[] = [];
  const windowEvents: Record<string, unknown>[] = [];
  // Shared between the context's callbacks and the test, so it has to be changed in place. A test
  // sets `wasBlocked` itself to act out a blocked file chooser.
  const files = { handle: (_request: AiDownloadRequest) => false, blocked: false, wasBlocked: false };
  const unused = async () => '';
  const context: BridgeContext = {
    userDataDir,
    clientVersion: '1.2.3',
    log: (level, message) => void lines.push(`[${level}] ${message}`),
    env: createEnv({ QIWU_APP_DEV: '1', QIWU_API_DEV: origin }),
    store: testStore(userDataDir),
    zaruRunner: {
      runZaruTask: async task => `做完了：${task}`,
      getSecuritySettings: () => ({ allowedDirs: [], denyPaths: [], allowComputerUse: true }),
      workspaceRoot: () => userDataDir,
      outputRoot: () => userDataDir,
    },
    browserView: {
      getActiveWebContents: () => undefined,
      navigateActiveOrNew: async url => url,
      lockFitWidth: () => true,
      setAiDownloadHandler: handler => void (files.handle = handler),
      setAiFileChooserBlocked: async blocked => void (files.blocked = blocked),
      resetAiFileChooserBlockedResult: () => void (files.wasBlocked = false),
      // Hands the flag over once: it is reset before the return, so a second call gives false.
      consumeAiFileChooserBlockedResult: () => {
        const { wasBlocked } = files;
        files.wasBlocked = false;
        return wasBlocked;
      },
    },
    browserSkillRunner: {
      run: unused,
      stop: () => false,
      isBusy: () => false,
      listLocalRuns: () => [],
      isSnapshot: () => true,
      probeLocator: unused,
      probeWorkflow: unused,
      startDebugSession: unused,
      inspectDebugSession: unused,
      setDebugVariables: unused,
      stepDebugSession: unused,
      continueDebugSession: unused,
      stopDebugSession: unused,
    },
    browserAgent: { runTask: unused, stopTask: () => false, isBusy: () => false },
    browserElementPicker: { openPicker: unused },
    browserFileTransfer: { uploadFileToActiveBrowserPage: unused, captureActiveBrowserMedia: async () => ({ url: '', fileName: '' }) },
    // An abort outweighs the result: with `aborted` true the outcome is `stopped` and
    // unsuccessful, whatever the run returned.
    browserExecutionOutcome: (_result, aborted) => ({ success: !aborted, status: aborted ? 'stopped' : 'success', message: '' }),
    browserExecutionErrorOutcome: (error, aborted) => ({
      success: false,
      status: aborted ? 'stopped' : 'failed',
      message: String(error),
    }),
    scrapeRunner: { availabilityInfo: () => ({ available: false, source: '没有' }), run: unused, stopAll: () => 0 },
    input: { capabilities: () => ({ screenshot: true, input: false }), screenshotPng: async () => new Uint8Array([137, 80, 78, 71]) },
    onStatus: status => void statuses.push(status),
    onBrowserExecutionProgress: event => void windowEvents.push(event),
    // The outcome is copied, so later changes to it don't alter the record. It lands in the same
    // array as the progress events, which lets a test check their order.
    finishBrowserExecution: outcome => void windowEvents.push({ ...outcome }),
  };
  for (const [name, part] of Object.entries(overrides)) {
    const own = context[name as keyof BridgeContext];
    // An object is spread over the default one level deep, so `{ scrapeRunner: { stopAll: () => 2
    // } }` leaves `run` as it was. Anything else, such as a function or an array, takes the
    // default's place.
    Object.assign(context, { [name]: typeof part === 'object' && !Array.isArray(part) ? { ...(own as object), ...part } : part });
  }
  return { context, statuses, lines, windowEvents, files, userDataDir };
}

/** A store with a new state file and fake encryption that tests can read. */
export function testStore(userDataDir = mkdtempSync(join(tmpdir(), 'device-'))): Store {
  // The default folder is made anew at each call, so two stores created without an argument don't
  // see each other's state. Pass the same folder twice to test what survives a restart.
  return createStore({
    userDataDir,
    protection: {
      isEncryptionAvailable: () => true,
      // Reversed bytes differ from the plain text in general, yet a test can undo them: `abc`
      // becomes `cba`.
      encryptString: text => Buffer.from(text).reverse(),
      // `Buffer.from` copies the buffer first, because `reverse` works in place and would
      // otherwise change the caller's bytes.
      decryptString: bytes => Buffer.from(bytes).reverse().toString(),
    },
    // Throwing makes a failure that the store reports visible to the test.
    onFailure(message) {
      throw new Error(message);
    },
  });
}
