import type { ReportedRunResult } from '../../../../../common/api/browser';
import type { RunArtifact } from '../../../../../common/skill/run';
import { fileNameOf, listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { verdictOf } from '../../../../../common/skill/verdict';

export function resultMessageOf(result: ReportedRunResult): string {
  const { outcome, failedSteps = 0 } = result.summary ?? {};
  const { status, reason } = verdictOf(result);
  if (reason) return reason;
  if (status === 'stopped') return '执行已停止，已完成的步骤和执行记录均已保留。';
  if (status !== 'success')
    return failedSteps > 0
      ? `执行过程中有 ${failedSteps} 个步骤失败，失败位置和执行记录均已保留。`
      : '自动化未能完成，请修改技能后重新执行。';
  return outcome?.note
    ? ''
    : outcome?.processedItems
      ? `已完成执行，共处理 ${outcome.processedItems} 项。`
      : '所有自动化步骤均已执行完成。';
}

function downloadsIn(trace: unknown): unknown[] {
  return listOf(trace).flatMap(entry => {
    const { download, children } = recordOf(entry);
    const { state, path, fileName } = recordOf(download);
    return [...(state === 'completed' ? [{ kind: 'downloaded-file', path, name: fileName }] : []), ...downloadsIn(children)];
  });
}

/** The files that a run produced, without duplicates and without its working files in hidden folders. */
export function artifactsOf({ artifacts, summary, runTrace }: ReportedRunResult): RunArtifact[] {
  const byPath = new Map<string, RunArtifact>();
  for (const entry of [...listOf(artifacts), ...listOf(summary?.artifacts), ...downloadsIn(runTrace)]) {
    const given = recordOf(entry);
    const path = typeof given.path === 'string' ? given.path.trim() : '';
    if (!path || /(^|[\\/])\./.test(path) || byPath.has(path)) continue;
    byPath.set(path, {
      kind: given.kind === 'downloaded-file' ? given.kind : 'collected-content',
      name: textOf(given.name).trim() || fileNameOf(path),
      path,
      count: Math.max(1, Number(given.count) || 1),
      format: textOf(given.format).trim() || (/\.([^.]+)$/.exec(fileNameOf(path))?.[1] ?? 'file'),
    });
  }
  return [...byPath.values()];
}
