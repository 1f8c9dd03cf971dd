import { type BrowserWindow, dialog, type OpenDialogOptions } from 'electron';
import type { BrowserSession, BrowserViewFacade } from '../../browser';
import { createDownloads, type Downloads } from '../records/downloads';
import { createWorkflowPythonRunner, type WorkflowPythonRunner } from './workflowPythonRunner';

/** Reads the page that is open in the run's browser; returns JSON text. */
type Scrape = (
  payload: Record<string, unknown>,
  options: {
    browserView: BrowserViewFacade;
    signal: AbortSignal;
    timeoutMs: number;
    onProgress(event: unknown): void;
    onDiagnostic(diagnostic: Record<string, unknown>): void;
  },
) => Promise<unknown>;

/** External services that some step actions need. */
export interface StepServices {
  /** Shows a file dialog in this browser's window; returns an empty list if the user cancels. */
  choosePaths(browser: BrowserViewFacade, options: OpenDialogOptions): Promise<string[]>;
  downloads: Downloads;
  workflowPythonRunner: WorkflowPythonRunner;
  scrape: Scrape;
}

interface StepServicesDeps {
  mainWindow(): BrowserWindow | undefined;
  takeDownloads: BrowserSession['takeDownloads'];
  scrape: Scrape;
}

export const createStepServices = ({ mainWindow, takeDownloads, scrape }: StepServicesDeps): StepServices => ({
  async choosePaths(browser, options) {
    const owner = browser.getOwnerWindow?.() ?? mainWindow();
    const { canceled, filePaths } = await (owner ? dialog.showOpenDialog(owner, options) : dialog.showOpenDialog(options));
    return canceled ? [] : filePaths;
  },
  downloads: createDownloads({ takeDownloads }),
  workflowPythonRunner: createWorkflowPythonRunner(),
  scrape,
});
