import { useRef, useState } from 'react';
import { enterpriseApi } from '../../../api';
import { type ImageGenerationTask, isActiveStatus } from '../../../api/creation';
import { useTaskPolling } from '../../../kit';
import { announceTaskEnd, oldestFirst } from '../../../shared/media/creation';

const isActive = ({ status, taskItems = [] }: ImageGenerationTask) =>
  isActiveStatus(status) || taskItems.some(item => isActiveStatus(item.status));

/** Polls one task and its record's history until nothing in them is active. Remount it for another task. */
export function useImageTask(taskId: string) {
  const [task, setTask] = useState<ImageGenerationTask>();
  const lastStatus = useRef<string>(undefined);

  // The task is kept apart from the history, so that it is shown even when its record cannot be read.
  async function load(signal: AbortSignal) {
    const { task: loaded } = await enterpriseApi.getTask(taskId);
    signal.throwIfAborted();
    if (isActiveStatus(lastStatus.current)) announceTaskEnd('image-generation', loaded, '生成', loaded.userPrompt || 'AI 生图任务已完成');
    lastStatus.current = loaded.status;
    setTask(loaded);
    const record = loaded.recordId ? (await enterpriseApi.getRecord(loaded.recordId)).record : undefined;
    return record?.tasks?.length ? record.tasks.map(entry => (entry.id === loaded.id ? loaded : entry)) : [loaded];
  }

  const { tasks, loading, reload } = useTaskPolling(load, { resetKey: taskId, everyMs: 2500, isActive, failureText: '加载失败' });
  return { task, history: tasks.length > 0 || !task ? oldestFirst(tasks) : [task], loading, reload };
}
