import type { ReportedRunResult } from '../../../../../common/api/browser';
import type { RunArtifact } from '../../../../../common/skill/run';
import { fileNameOf, listOf, recordOf, textOf } from '../../../../../common/skill/values';

type RunVerdict = 'success' | 'partial' | 'stopped' | 'failed';

export function verdictOf({ status, ok }: ReportedRunResult): RunVerdict {
  if (status === 'success' || (!status && ok === true)) return 'success';
  return status === 'partial' || status === 'stopped' ? status : 'failed';
}

/** The runner's note that the flow has no verification step. It is not shown to the user. */
export const isUnverifiedNote = (note?: string) => textOf(note).includes('未设置成果验收依据');

export function resultMessageOf(result: ReportedRunResult): string {
  const error = textOf(result.error).trim();
  const { outcome, failedSteps = 0 } = result.summary ?? {};
  const verdict = verdictOf(result);
  if (verdict === 'stopped') return error || '执行已停止，已完成的步骤和执行记录均已保留。';
  if (verdict !== 'success')
    return (
      error ||
      (failedSteps > 0 ? `执行过程中有 ${failedSteps} 个步骤失败，失败位置和执行记录均已保留。` : '自动化未能完成，请修改技能后重新执行。')
    );
  const note = textOf(outcome?.note).trim();
  if (isUnverifiedNote(note)) return '';
  return note || (outcome?.processedItems ? `已完成执行，共处理 ${outcome.processedItems} 项。` : '所有自动化步骤均已执行完成。');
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
