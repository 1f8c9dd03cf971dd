/*
 * Joins the history file, the journals of active runs and the capture folder behind one set of
 * functions. A run passes through `begin`, then `note` for its progress, then `persistLocalRun`,
 * which moves it from its journal to the history. If the application exits before that last step,
 * the journal stays on disk, and `recoverInterruptedRuns` turns it into a history record at the
 * next start. A run's account is fixed when it begins, so a later change of user doesn't move it.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { type Account, isOwnedBy } from '../../../common/account';
import type { LocalRunRecord } from '../../../common/skill/run';
import { isWithin } from '../../insideFolder';
import { plannedBatch } from '../batchRows';
import type { RunRecords, SkillRun } from '../skillRun';
import { downloadArtifactsFromTrace, mergeRunArtifacts } from './artifacts';
import { createCaptures } from './captures';
import { buildCollectedDataPreview } from './collectionPreview';
import { startCollections } from './collectionState';
import { collectionArtifacts } from './collections';
import { writeExtractionDiagnostics } from './extractionDiagnostics';
import { safeArtifactName } from './fileNames';
import { createRunHistory } from './runHistory';
import { createRunJournals } from './runJournals';

interface RecordsDeps {
  userDataDir: string;
  /** The engine's workspace; runs get their folders there. */
  workspaceRoot(): string;
  /** Who uses this computer. Each run belongs to them, and only their own are listed. */
  account?(): Account | undefined;
  log(message: string): void;
}

/** The records of all runs of this computer. */
export function createRunRecords({ userDataDir, workspaceRoot, account = () => undefined, log }: RecordsDeps) {
  const snapshotRoot = join(userDataDir, 'browser-skill-snapshots');
  const journals = createRunJournals({ folder: join(userDataDir, 'browser-skill-running'), log });
  const history = createRunHistory({ userDataDir, snapshotRoot, isRunning: journals.isRunning, account, log });
  /** The account may sign out before its run has ended. */
  const owners = new WeakMap<SkillRun, Account | undefined>();

  const records: RunRecords = {
    createRunOutputDirectory(runId, meta) {
      // UTC time to the second, so that folder names sort by time: `2026-12-27T08:09:10.123Z`
      // becomes `20261227-080910`.
      const stamp = new Date().toISOString().replace(/[-:]/g, '').replace('T', '-').slice(0, 15);
      const name = safeArtifactName(meta.name, '网页任务').slice(0, 36);
      const suffix = runId.replace(/[^A-Za-z0-9_.-]/g, '_').slice(-48) || '1';
      const path = join(workspaceRoot(), 'browser-tasks', `${stamp}_${name}_${suffix}`);
      mkdirSync(path, { recursive: true });
      return path;
    },
    startCollections,
    begin(run) {
      // Stored even when nobody is signed in, so that `persistLocalRun` can tell a run without an
      // owner from one that didn't begin here.
      owners.set(run, account());
      return journals.begin({ ...about(run), startedAt: new Date().toISOString(), batch: plannedBatch(run) ?? null, ...owners.get(run) });
    },
    note: (run, note) => journals.note(run.id, note),
    ...createCaptures({ snapshotRoot, log }),
    downloadArtifactsFromTrace,
    runArtifacts: (run, trace) => mergeRunArtifacts(collectionArtifacts(run), trace),
    writeExtractionDiagnostics,
    buildCollectedDataPreview: run => run.conceal(buildCollectedDataPreview(run.collections.collectedData.values())),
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
        ...(owners.has(run) ? owners.get(run) : account()),
      });
      // Comes after the history write: an exit between the two leaves a record and a journal,
      // which `isKnown` recognizes later, whereas the reverse order could lose the run.
      journals.end(run.id);
    },
    listLocalRuns: history.listLocalRuns,
    isSnapshot: path => isWithin(snapshotRoot, path),
  };

  return {
    ...records,
    /** Adds the runs interrupted by the last exit to the history, and returns those of the account that uses the computer. */
    recoverInterruptedRuns(): LocalRunRecord[] {
      const known = history.readWithOwners();
      // An id alone isn't enough: a record that finished before this journal was started belongs
      // to an earlier run with the same id.
      const isKnown = ({ localRunId, startedAt }: LocalRunRecord) =>
        known.some(record => record.localRunId === localRunId && record.finishedAt >= startedAt);
      // Fills in for journals that name no user; a stored `userId` wins because the record is
      // spread last.
      const { userId } = account() ?? {};
      const interrupted = journals
        .takeInterrupted()
        .filter(record => !isKnown(record))
        .map(record => ({ userId, ...record }));
      // `takeInterrupted` has deleted the journals, so the records of other accounts must be saved
      // here too, though they aren't returned.
      for (const record of interrupted) history.add(record);
      return interrupted.filter(record => isOwnedBy(account(), record));
    },
  };
}

const about = ({ id, meta, outputDirectory }: SkillRun) => ({
  localRunId: id,
  skillId: String(meta.skillId ?? ''),
  name: String(meta.name ?? ''),
  outputDirectory,
});
