import { basename, extname } from 'node:path';
import type { RunArtifact, TraceEntry } from '../../../common/skill/run';

/** How a download ended, as recorded in its step's result. */
export interface DownloadOutcome {
  state: 'completed' | 'cancelled' | 'interrupted' | 'skipped' | 'timeout' | 'not-started';
  path?: string;
  fileName?: string;
  url?: string;
}

/** The files that the steps of a trace have downloaded, each once. */
export function downloadArtifactsFromTrace(trace: TraceEntry[]): RunArtifact[] {
  const found = new Map<string, RunArtifact>();
  function look(entries: TraceEntry[]) {
    for (const { download, children } of entries) {
      const { state, path } = (download ?? {}) as Partial<DownloadOutcome>;
      if (state === 'completed' && path && !found.has(path)) {
        const format = extname(path).slice(1).toLowerCase() || 'file';
        found.set(path, { kind: 'downloaded-file', name: basename(path), path, count: 1, format });
      }
      look(children ?? []);
    }
  }
  look(trace);
  return [...found.values()];
}

/** All files of a run: what was collected, then what was downloaded. */
export function mergeRunArtifacts(collected: RunArtifact[], trace: TraceEntry[]): RunArtifact[] {
  const files = new Map<string, RunArtifact>();
  for (const artifact of [...collected, ...downloadArtifactsFromTrace(trace)])
    if (!files.has(artifact.path)) files.set(artifact.path, artifact);
  return [...files.values()];
}
