/*
 * Gives each run a real output folder and the real `startCollections`, while every other member
 * does nothing or answers that there is nothing.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { startCollections } from '../records/collectionState';
import type { RunRecords } from '../skillRun';

/** Minimal records that only create a folder for each run. */
export const createPlainRecords = (folder: string): RunRecords => ({
  // `recursive` also accepts a folder that already exists, so using a run id twice doesn't throw.
  createRunOutputDirectory(runId) {
    const path = join(folder, runId);
    mkdirSync(path, { recursive: true });
    return path;
  },
  startCollections,
  begin: () => undefined,
  note() {},
  captureStepSnapshot: async () => null,
  captureDomSnapshot: async () => null,
  downloadArtifactsFromTrace: () => [],
  runArtifacts: () => [],
  writeExtractionDiagnostics: async () => {},
  buildCollectedDataPreview: () => null,
  persistLocalRun() {},
  listLocalRuns: () => [],
  isSnapshot: () => false,
});
