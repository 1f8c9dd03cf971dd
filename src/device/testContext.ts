/*
 * Puts together an in-memory context for the bridge and returns it with the arrays and flags that
 * its callbacks write to, so a test can act through the context and then look at what was
 * recorded. Overrides are merged over the defaults last, just before the return. The store keeps
 * its state in one closure variable, which its methods replace instead of changing. Calling the
 * function again gives a new folder and new recorders.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DeviceStatus } from '../../common/bridge/index';
import { createEnv } from '../env';
import type { AiDownloadRequest, BridgeContext, DeviceState, DeviceStore } from './context';

/**
 * A member may be given in part: a test names the methods it cares about, and the merge in
 * `testContext` keeps the defaults of the others.
 */
type Overrides = { [Name in keyof BridgeContext]?: Partial<BridgeContext[Name]> };

/** For tests: a computer on which everything works and nothing happens, but for what a test replaces. */
export function testContext(origin: string, overrides: Overrides = {}) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'device-'));
  const statuses: DeviceStatus[] = [];
  const lines: string[] = [];
  const told: Record<string, unknown>[] = [];
  // The context's callbacks change this object in place and the test holds the same object, so
  // `files.handle` is the handler registered last and can be called as the browser would call it.
  const files = { handle: (_request: AiDownloadRequest) => false, blocked: false, wasBlocked: false };
  const unused = async () => '';
  const context: BridgeContext = {
    userDataDir,
    clientVersion: '1.2.3',
    log: (level, message) => void lines.push(`[${level}] ${message}`),
    env: createEnv({ QIWU_APP_DEV: '1', QIWU_API_DEV: origin }),
    store: testStore(),
    zaruRunner: {
      runZaruTask: async task => `做完了：${task}`,
      getSecuritySettings: () => ({ allowedDirs: [], denyPaths: [] }),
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
      // Reading clears the flag: after a test sets `wasBlocked` to true, the first call returns
      // true and the next one false.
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
    browserExecutionOutcome: (_result, aborted) => ({ success: !aborted, status: aborted ? 'stopped' : 'success', message: '' }),
    browserExecutionErrorOutcome: (error, aborted) => ({
      success: false,
      status: aborted ? 'stopped' : 'failed',
      message: String(error),
    }),
    scrapeRunner: { availabilityInfo: () => ({ available: false, source: '没有' }), run: unused, stopAll: () => 0 },
    input: { capabilities: () => ({ screenshot: true, input: false }), screenshotPng: async () => new Uint8Array([137, 80, 78, 71]) },
    onStatus: status => void statuses.push(status),
    onBrowserExecutionProgress: event => void told.push(event),
    finishBrowserExecution: outcome => void told.push({ ...outcome }),
  };
  for (const [name, part] of Object.entries(overrides)) {
    const own = context[name as keyof BridgeContext];
    // The merge is one level deep: `{ browserAgent: { isBusy: () => true } }` keeps the default
    // `runTask` and `stopTask`. Functions, strings and arrays replace the default whole.
    Object.assign(context, { [name]: typeof part === 'object' && !Array.isArray(part) ? { ...(own as object), ...part } : part });
  }
  return { context, statuses, lines, told, files, userDataDir };
}

/** The local state, in memory. */
export function testStore(start: DeviceState = {}): DeviceStore & { savedSecurity: Record<string, string> } {
  let state: DeviceState & { security?: string } = { clientId: 'c'.repeat(32), ...start };
  const savedSecurity: Record<string, string> = {};
  return {
    savedSecurity,
    // Callers get a copy, so changing what they read doesn't change the store.
    getState: () => structuredClone(state),
    saveState(patch) {
      state = { ...state, ...patch };
    },
    getClientId: () => state.clientId ?? '',
    // The client id and the legacy settings survive; the rest, such as the device token, is
    // dropped.
    clearState() {
      const { clientId, legacySecurity } = state;
      state = { clientId, legacySecurity };
    },
    // `savedSecurity` isn't touched here, so `activateSecurityUser` can bring the user's settings
    // back after the next binding.
    suspendBinding() {
      const { security: _security, securityUserId: _user, deviceToken: _token, ...rest } = state;
      state = rest;
    },
    activateSecurityUser(userId) {
      state = { ...state, securityUserId: userId, security: savedSecurity[userId] };
    },
    // Legacy settings go to the user whose token they were stored with. An entry that the user
    // already has wins, and clearing `legacySecurity` makes a second call do nothing.
    migrateLegacySecurity(userId, token) {
      if (!token || state.legacySecurity?.deviceToken !== token) return;
      savedSecurity[userId] ??= 'legacy';
      state = { ...state, legacySecurity: undefined };
    },
  };
}
