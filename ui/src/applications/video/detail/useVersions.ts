import { enterpriseApi } from '../../../api';
import { isActiveStatus, type VideoGenerationTask } from '../../../api/creation';
import { useSave, useTaskPolling } from '../../../kit';
import { announceTaskEnd, oldestFirst } from '../../../shared/media/creation';
import { promptSummary } from '../script/storyboard';
import { requestFrom } from '../videoRecords';

export type VideoVersion = VideoGenerationTask & { label: string };

export const isErase = (task: VideoGenerationTask): boolean => task.operationType === 'subtitle_erase';

/** Oldest first; only generations are counted. */
function labelled(tasks: VideoGenerationTask[]): VideoVersion[] {
  const sorted = oldestFirst(tasks);
  const generations = sorted.filter(task => !isErase(task));
  return sorted.map(task => ({ ...task, label: isErase(task) ? '字幕擦除' : `第 ${generations.indexOf(task) + 1} 次生成` }));
}

function announce(task: VideoGenerationTask) {
  const [work, usualBody] = isErase(task) ? ['去字幕', '视频去字幕已完成'] : ['生成', 'AI 生视频任务已完成'];
  announceTaskEnd('video-generation', task, work, promptSummary(task.prompt, 60) || usualBody);
}

/** The versions of a task's record, polled while one of them is active. */
export function useVersions(opened: VideoGenerationTask) {
  const recordId = opened.recordId || opened.id;
  const { tasks, reload } = useTaskPolling(
    async () => {
      const answer = await enterpriseApi.getVideoGenerationRecordTasks(recordId);
      return answer.tasks?.length ? answer.tasks : [opened];
    },
    { resetKey: recordId, everyMs: 2500, isActive: task => isActiveStatus(task.status), onFinished: announce, failureText: false },
  );
  return { versions: labelled(tasks.length > 0 ? tasks : [opened]), reload };
}

/**
 * Retry, redo and subtitle erasing; one at a time. Each reads the versions again after a failure too, since part of its work may
 * be done. A redo remembers the versions it has submitted until it succeeds as a whole.
 */
export function useVersionActions(reload: () => Promise<void>) {
  const lock = 'video-versions';
  const retry = useSave([], (id: string, call) => enterpriseApi.retryVideoGenerationTask(id, call.requestKey).finally(reload), {
    lock,
    failure: '重新生成失败',
  });
  const erase = useSave(
    [],
    (ids: string[], { requestKey }) => enterpriseApi.createVideoSubtitleEraseTasks(ids, requestKey).finally(reload),
    { lock, success: ({ tasks }, ids) => `已创建 ${tasks?.length || ids.length} 个去字幕任务`, failure: '去字幕失败' },
  );
  const redo = useSave(
    [],
    async (versions: VideoGenerationTask[], { once, requestKey }) => {
      try {
        for (const [index, version] of versions.entries()) {
          // A version keeps its key, also when the choice of versions has changed before the second try.
          const key = await once(`key ${version.id}`, async () => requestKey.part(index));
          await once(version.id, () => enterpriseApi.createVideoGenerationTask(requestFrom(version, version.prompt ?? ''), key));
        }
      } finally {
        await reload();
      }
    },
    { lock, success: (_done, versions) => `已提交 ${versions.length} 个重做任务`, failure: '重做失败' },
  );
  return { retry: retry.run, erase: erase.run, redo: redo.run, busy: retry.busy };
}
