import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type {
  CapturePhase,
  DomSnapshotReference,
  LocalRunRecord,
  RunArtifact,
  SkillRunResult,
  StepSnapshot,
  TraceEntry,
} from '../../common/skill/run';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import { downloadArtifactsFromTrace, mergeRunArtifacts } from './records/artifacts';
import { createCaptures } from './records/captures';
import { buildCollectedDataPreview } from './records/collectionPreview';
import { type CollectionState, collectionArtifacts, startCollections } from './records/collections';
import { writeExtractionDiagnostics } from './records/extractionDiagnostics';
import { safeArtifactName } from './records/fileNames';
import { createRunHistory } from './records/runHistory';
import { createRunJournals, type RunNote } from './records/runJournals';
import type { SkillRun } from './skillRun';

/** Stores a run's output: its folder, files, screenshots and history entry. */
export interface RunRecords {
  /** Throws if the folder can't be created; the run then doesn't start. */
  createRunOutputDirectory(runId: string, meta: NonNullable<BrowserSkillSpec['meta']>): string;
  startCollections(): CollectionState;
  begin(run: SkillRun): void;
  /** Saves an intermediate result, in case the application exits before the run ends. */
  note(run: SkillRun, note: RunNote): void;
  /** Null if the run's policy disables the screenshot, or if it couldn't be taken. */
  captureStepSnapshot(
    step: BrowserSkillStep,
    phase: CapturePhase,
    run: SkillRun,
    extra?: Record<string, unknown>,
  ): Promise<StepSnapshot | null>;
  captureDomSnapshot(step: BrowserSkillStep, phase: CapturePhase, run: SkillRun): Promise<DomSnapshotReference | null>;
  downloadArtifactsFromTrace(trace: TraceEntry[]): RunArtifact[];
  /** The collection files, then the downloads, each path once. */
  runArtifacts(run: SkillRun, trace: TraceEntry[]): RunArtifact[];
  writeExtractionDiagnostics(run: SkillRun): void;
  buildCollectedDataPreview(run: SkillRun): unknown;
  /** Completes the record that `begin` started. Never throws. */
  persistLocalRun(run: SkillRun, result: SkillRunResult): void;
  listLocalRuns(query?: Record<string, unknown>): LocalRunRecord[];
}

interface RecordsDeps {
  userDataDir: string;
  /** The engine's workspace; runs get their folders there. */
  workspaceRoot(): string;
  log(message: string): void;
}

/** The records of all runs of this computer. */
export function createRunRecords({ userDataDir, workspaceRoot, log }: RecordsDeps) {
  const snapshotRoot = join(userDataDir, 'browser-skill-snapshots');
  const journals = createRunJournals({ folder: join(userDataDir, 'browser-skill-running'), log });
  const history = createRunHistory({ userDataDir, snapshotRoot, isRunning: journals.isRunning, log });

  const records: RunRecords = {
    createRunOutputDirectory(runId, meta) {
      const stamp = new Date().toISOString().replace(/[-:]/g, '').replace('T', '-').slice(0, 15);
      const name = safeArtifactName(meta.name, '网页任务').slice(0, 36);
      const suffix = runId.replace(/[^A-Za-z0-9_.-]/g, '_').slice(-48) || '1';
      const path = join(workspaceRoot(), 'browser-tasks', `${stamp}_${name}_${suffix}`);
      mkdirSync(path, { recursive: true });
      return path;
    },
    startCollections,
    begin: run => journals.begin({ ...about(run), startedAt: new Date().toISOString() }),
    note: (run, note) => journals.note(run.id, note),
    ...createCaptures({ snapshotRoot, log }),
    downloadArtifactsFromTrace,
    runArtifacts: (run, trace) => mergeRunArtifacts(collectionArtifacts(run), trace),
    writeExtractionDiagnostics,
    buildCollectedDataPreview: run => buildCollectedDataPreview(run.collections.collectedData.values()),
    persistLocalRun(run, result) {
      const { status, startedAt, finishedAt, summary, artifacts, batch = null, runTrace, technicalEvidence, error = '' } = result;
      const { localRunId, skillId, name, outputDirectory } = about(run);
      history.add({
        localRunId,
        skillId,
        name,
        status,
        startedAt,
        finishedAt,
        summary,
        artifacts,
        outputDirectory,
        batch,
        runTrace,
        technicalEvidence,
        error,
      });
      journals.end(run.id);
    },
    listLocalRuns: history.listLocalRuns,
  };

  return {
    ...records,
    /** Adds the runs interrupted by the last exit to the history, and returns them. */
    recoverInterruptedRuns(): LocalRunRecord[] {
      const known = history.readLocalRunHistory();
      const isKnown = ({ localRunId, startedAt }: LocalRunRecord) =>
        known.some(record => record.localRunId === localRunId && record.finishedAt >= startedAt);
      const interrupted = journals.takeInterrupted().filter(record => !isKnown(record));
      for (const record of interrupted) history.add(record);
      return interrupted;
    },
  };
}

const about = ({ id, meta, outputDirectory }: SkillRun) => ({
  localRunId: id,
  skillId: String(meta.skillId ?? ''),
  name: String(meta.name ?? ''),
  outputDirectory,
});
