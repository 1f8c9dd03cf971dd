/*
 * Provides executors that do no work but keep their callers running. Methods that would have to
 * deliver a result reject with one common message, while those that register, stop or query return
 * at once with an empty or negative answer. The outcome functions still tell a stopped task from a
 * failed one.
 */
import type { BridgeContext } from './context';

/**
 * Picked from the context's own type, so a member added to one of these executors fails to compile
 * until it gets an answer here.
 */
type Executors = Pick<
  BridgeContext,
  | 'browserView'
  | 'browserSkillRunner'
  | 'browserAgent'
  | 'browserElementPicker'
  | 'browserFileTransfer'
  | 'browserExecutionOutcome'
  | 'browserExecutionErrorOutcome'
  | 'scrapeRunner'
  | 'input'
>;

/**
 * Being async, it rejects instead of throwing at the call. `Promise<never>` fits wherever a
 * promise is expected, whatever its result.
 */
const refuse = async (): Promise<never> => {
  throw new Error('该功能尚不可用');
};
const nothing = () => undefined;
/**
 * The abort is tested first: `outcome(true, true)` gives `stopped` with `success: false`, and
 * `outcome(false, false)` gives `failed`.
 */
const outcome = (aborted: boolean, success: boolean) => ({
  success: success && !aborted,
  status: aborted ? 'stopped' : success ? 'success' : 'failed',
  message: '',
});

/** Stands in for the rooms that are not there yet: whoever asks the computer for their work is told so. */
export const unavailableExecutors: Executors = {
  browserView: {
    getActiveWebContents: nothing,
    navigateActiveOrNew: refuse,
    lockFitWidth: nothing,
    setAiDownloadHandler: nothing,
    setAiFileChooserBlocked: nothing,
    resetAiFileChooserBlockedResult: nothing,
    consumeAiFileChooserBlockedResult: () => false,
  },
  browserSkillRunner: {
    run: refuse,
    stop: nothing,
    isBusy: () => false,
    listLocalRuns: () => [],
    probeLocator: refuse,
    probeWorkflow: refuse,
    startDebugSession: refuse,
    inspectDebugSession: refuse,
    setDebugVariables: refuse,
    stepDebugSession: refuse,
    continueDebugSession: refuse,
    stopDebugSession: nothing,
  },
  browserAgent: { runTask: refuse, stopTask: nothing, isBusy: () => false },
  browserElementPicker: { openPicker: refuse },
  browserFileTransfer: { uploadFileToActiveBrowserPage: refuse, captureActiveBrowserMedia: refuse },
  browserExecutionOutcome: (_result, aborted) => outcome(aborted, true),
  browserExecutionErrorOutcome: (_error, aborted) => outcome(aborted, false),
  scrapeRunner: { availabilityInfo: () => ({ available: false, source: '该功能尚不可用' }), run: refuse, stopAll: nothing },
  input: { capabilities: () => ({ screenshot: false, input: false }), screenshotPng: refuse },
};
