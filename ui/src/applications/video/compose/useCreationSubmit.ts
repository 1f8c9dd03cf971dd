/*
 * Turns the composed values into a video task or into a conversation that writes a script. Both
 * ways first need finished uploads and a valid request. A direct same-style template then creates
 * its task and leaves an unfinished script alone; everything else begins a conversation, after a
 * confirmation if a script would be replaced. The values are settled only on success, before the
 * owner receives the result.
 */
import { enterpriseApi } from '../../../api';
import { estimateVideoCredits, type VideoGenerationRequest, type VideoGenerationTask } from '../../../api/creation';
import { confirm, toast, useSave } from '../../../kit';
import type { VideoCreationDraft } from '../script/creationDraft';
import type { VideoCreation } from './useVideoCreation';
import { creationRequest, isDirect, isSameStyle } from './videoCreation';

interface Options {
  /** A script that isn't a video yet would be replaced by a new one. */
  hasUnfinishedScript: boolean;
  onTask(task: VideoGenerationTask): void;
  onDraft(draft: VideoCreationDraft): void;
  /** The video may be in the making although the request failed. */
  onFailed(): void;
}

const failure = '创建视频任务失败';
const replaceQuestion = {
  title: '创建新脚本',
  message: '上次创作的脚本还没有生成视频。创建新脚本后，上次的脚本将无法继续。',
  confirmText: '创建新脚本',
  danger: true,
};

/** The generate action: it makes a task at once, or begins a script. */
export function useCreationSubmit(
  { values, template, output, uploads, settle }: VideoCreation,
  { hasUnfinishedScript, onTask, onDraft, onFailed }: Options,
) {
  const createTask = useSave(
    [],
    (request: VideoGenerationRequest, { requestKey }) => enterpriseApi.createVideoGenerationTask(request, requestKey),
    { success: '已提交视频生成任务', failure },
  );
  const createConversation = useSave([], (request: VideoGenerationRequest) => enterpriseApi.createVideoCreationConversation(request), {
    failure,
  });

  async function submitVideoCreation() {
    // An address enters the values only once its upload has finished, so a request built now would
    // lack it. Frames and slot images are announced as 参考图 too.
    if (uploads.busy) return toast.info(`${uploads.isUploading('referenceVideoUrl') ? '参考视频' : '参考图'}还在上传，请稍候再生成`);
    const checked = creationRequest(values, template, output);
    if ('problem' in checked) return toast.error(checked.problem);
    if (isDirect(template)) {
      const created = await createTask.run(checked.request);
      if (!created.ok) return onFailed();
      settle();
      return onTask(created.value.task);
    }
    // Asked after the request has been checked, so nobody confirms a replacement that then fails
    // for a missing input. Declining leaves the values and the script as they are.
    if (hasUnfinishedScript && !(await confirm(replaceQuestion))) return;
    const begun = await createConversation.run(checked.request);
    // The values aren't settled here, so they still count as unsaved after a failure.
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
