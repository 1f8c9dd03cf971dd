import type { BrowserSkillRun, ReportedRunResult } from '../../../../../common/api/browser';
import type { Qiwu } from '../../../../../common/bridge';
import type { LocalRunRecord } from '../../../../../common/skill/run';
import type { AutomationApi } from '../../../api/browser';
import { jsonStorage } from '../../../kit';

const storageKey = 'qiwu-unreported-runs';
const keptMs = 7 * 24 * 3_600_000;
/** A run begins at most so long after it was requested: its window has to open first. */
const maxStartMs = 60_000;

interface StartedRun {
  /** The user and team that the run belongs to. */
  owner: string;
  skillId: string;
  startedAt: string;
}

const readAll = () => jsonStorage.get<StartedRun[]>(storageKey, []);
const forget = (run: StartedRun) =>
  jsonStorage.set(
    storageKey,
    readAll().filter(({ skillId, startedAt }) => skillId !== run.skillId || startedAt !== run.startedAt),
  );

/** The runs that are going on or being reported in this page. */
const taken = new Set<string>();
const keyOf = ({ skillId, startedAt }: StartedRun) => `${skillId} ${startedAt}`;

/** Each run is reported to the server when it ends. What a reload or a lost connection has prevented is made up for by `reportLeft`. */
export function createUnreportedRuns(
  owner: string,
  browser: Pick<Qiwu['browser'], 'localRunHistory'>,
  api: Pick<AutomationApi, 'listBrowserSkillRuns' | 'reportBrowserSkillRun'>,
) {
  const isRecent = ({ startedAt }: StartedRun) => Date.now() - Date.parse(startedAt) < keptMs;
  jsonStorage.set(storageKey, readAll().filter(isRecent));

  return {
    /** Call the returned function once the run has ended, and say whether it is reported. */
    begin(skillId: string): (isReported: boolean) => void {
      const run = { owner, skillId, startedAt: new Date().toISOString() };
      taken.add(keyOf(run));
      jsonStorage.set(storageKey, [...readAll(), run]);
      return isReported => {
        taken.delete(keyOf(run));
        if (isReported) forget(run);
      };
    },
    /** Reports the runs that have ended without being reported. */
    async reportLeft() {
      const waiting = readAll().filter(run => run.owner === owner && !taken.has(keyOf(run)));
      if (waiting.length === 0) return;
      for (const run of waiting) taken.add(keyOf(run));
      const [history, reported] = await Promise.all([
        browser.localRunHistory({ limit: 50 }).catch(() => []) as Promise<LocalRunRecord[]>,
        api.listBrowserSkillRuns({ pageSize: 50 }).then(
          ({ runs }) => runs,
          (): BrowserSkillRun[] => [],
        ),
      ]);
      for (const run of waiting) {
        const sinceRequest = ({ startedAt }: LocalRunRecord) => Date.parse(startedAt) - Date.parse(run.startedAt);
        const record = history.findLast(
          known => known.skillId === run.skillId && sinceRequest(known) >= 0 && sinceRequest(known) < maxStartMs,
        );
        // The response to an earlier report may have been lost, or its page closed.
        const isKnown = () => reported.some(({ skillId, startedAt }) => skillId === run.skillId && startedAt === record?.startedAt);
        const isReported =
          record !== undefined &&
          (isKnown() ||
            (await api.reportBrowserSkillRun(run.skillId, toResult(record)).then(
              () => true,
              () => false,
            )));
        taken.delete(keyOf(run));
        if (isReported) forget(run);
      }
    },
  };
}

/** The result as the runner gave it: what the rows of a batch were run with stays on this computer. */
function toResult({ localRunId: _id, skillId: _skill, summary, batch, ...record }: LocalRunRecord): ReportedRunResult {
  const items = batch?.items.map(({ values: _values, ...item }) => item) ?? [];
  return {
    ...record,
    ok: record.status === 'success',
    summary: summary ?? undefined,
    ...(batch && { batch: { ...batch, items, stepIdByField: undefined } }),
  };
}
