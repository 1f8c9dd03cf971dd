import { enterpriseApi } from '../../../api';
import { estimateVideoCredits, type VideoGenerationRequest, type VideoGenerationTask } from '../../../api/creation';
import { toast, useSave } from '../../../kit';
import type { VideoCreationDraft } from '../script/creationDraft';
import type { VideoCreation } from './useVideoCreation';
import { creationRequest, isDirect, isSameStyle } from './videoCreation';

interface Results {
  onTask(task: VideoGenerationTask): void;
  onDraft(draft: VideoCreationDraft): void;
  /** The video may be in the making although the request failed. */
  onFailed(): void;
}

const failure = '创建视频任务失败';

/** The generate action: it makes a task at once, or begins a script. */
export function useCreationSubmit({ values, template, output, settle }: VideoCreation, { onTask, onDraft, onFailed }: Results) {
  const createTask = useSave(
    [],
    (request: VideoGenerationRequest, { requestKey }) => enterpriseApi.createVideoGenerationTask(request, requestKey),
    { success: '已提交视频生成任务', failure },
  );
  const createConversation = useSave([], (request: VideoGenerationRequest) => enterpriseApi.createVideoCreationConversation(request), {
    failure,
  });

  async function submitVideoCreation() {
    const checked = creationRequest(values, template, output);
    if ('problem' in checked) return toast.error(checked.problem);
    if (isDirect(template)) {
      const created = await createTask.run(checked.request);
      if (!created.ok) return onFailed();
      settle();
      return onTask(created.value.task);
    }
    const begun = await createConversation.run(checked.request);
    if (!begun.ok) return;
    settle();
    onDraft({
      conversationId: begun.value.conversation.id,
      createdAt: new Date().toISOString(),
      estimatedCredits: estimateVideoCredits(output.model, output.resolution, output.durationSeconds),
      isSameStyle: isSameStyle(template),
    });
  }

  return { run: submitVideoCreation, busy: createTask.busy || createConversation.busy };
}
