import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { CapturePhase, DomSnapshotReference, RunArtifact, SkillRunResult, StepSnapshot, TraceEntry } from '../../common/skill/run';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import type { SkillRun } from './skillRun';

/** What the collecting steps of one run gather; only they and `RunRecords` look into it. */
// biome-ignore lint/complexity/noBannedTypes: filled by the collecting steps
export type CollectionState = {};

/** What a run leaves behind besides the pages: its folder, files, pictures and place in the history. */
export interface RunRecords {
  /** Fails when the folder cannot be made: the run then does not begin. */
  createRunOutputDirectory(runId: string, meta: NonNullable<BrowserSkillSpec['meta']>): string;
  startCollections(): CollectionState;
  /** Null where the run's policy wants no picture, and where it could not be taken. */
  captureStepSnapshot(
    step: BrowserSkillStep,
    phase: CapturePhase,
    run: SkillRun,
    extra?: Record<string, unknown>,
  ): Promise<StepSnapshot | null>;
  captureDomSnapshot(step: BrowserSkillStep, phase: CapturePhase, run: SkillRun): Promise<DomSnapshotReference | null>;
  downloadArtifactsFromTrace(trace: TraceEntry[]): RunArtifact[];
  /** The collection files, then the downloads, each path once. May fail to write. */
  runArtifacts(run: SkillRun, trace: TraceEntry[]): RunArtifact[];
  writeExtractionDiagnostics(run: SkillRun): void;
  buildCollectedDataPreview(run: SkillRun): unknown;
  persistLocalRun(result: SkillRunResult, spec: BrowserSkillSpec): void;
  listLocalRuns(query?: Record<string, unknown>): Record<string, unknown>[];
}

/** Keeps a folder for each run and nothing else. */
export const createPlainRecords = (folder: string): RunRecords => ({
  createRunOutputDirectory(runId) {
    const path = join(folder, runId);
    mkdirSync(path, { recursive: true });
    return path;
  },
  startCollections: () => ({}),
  captureStepSnapshot: async () => null,
  captureDomSnapshot: async () => null,
  downloadArtifactsFromTrace: () => [],
  runArtifacts: () => [],
  writeExtractionDiagnostics() {},
  buildCollectedDataPreview: () => null,
  persistLocalRun() {},
  listLocalRuns: () => [],
});
