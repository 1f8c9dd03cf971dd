/*
 * Creates, lists, retries and removes subtitles from video tasks. Each new or retried task is
 * priced from its own fields and goes through the paid job, which charges, stores and later fills
 * in the drawn result or the error. Tasks that are versions of one video share a record id: a
 * matching redo joins the earlier record, and an erased version keeps that of its source. What a
 * caller may see is decided by the same visibility rule for lists, lookups, erasing and retries.
 */
import { isDeepStrictEqual } from 'node:util';
import { estimateVideoCredits, type VideoGenerationRequest, videoTable } from '../../../../common/api/creation';
import { type Caller, company } from '../../company';
import { credits } from '../../credits';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { findVisible, invalid, paidJobs, visibleTo } from './paidJobs';
import { drawVideoResult, type StoredVideoTask } from './results';
import { seedVideoTasks } from './seed';
import { checkedConfiguration, wishOf } from './videoCatalogue';

const eraseCreditsPerSecond = 2;
const isErase = (task: StoredVideoTask) => task.operationType === 'subtitle_erase';

/**
 * Returns the price and the usage text in the order that the paid start function takes them.
 * Erasing has a flat rate, so 5 seconds cost 10 credits. Other tasks are checked against the
 * catalogue again to find their model, which throws if the configuration is no longer supported.
 */
function chargeOf(task: Omit<StoredVideoTask, 'id'>): [price: number, usageItem: string] {
  const { durationSeconds: seconds, resolution } = task;
  if (task.operationType === 'subtitle_erase') return [seconds * eraseCreditsPerSecond, `去字幕 ${seconds} 秒`];
  return [estimateVideoCredits(checkedConfiguration(task).model, resolution, seconds), `生成视频 ${seconds} 秒`];
}

/** Serves the video tasks and returns the function that creates one. */
export function serveVideos(kit: ServerKit) {
  const people = company(kit);
  const tasks = teamRecords<StoredVideoTask>(kit, 'video-tasks', '任务', { seed: () => seedVideoTasks(kit) });
  const start = paidJobs(kit, tasks, {
    name: 'video-generation',
    applicationName: 'AI 生视频',
    seconds: 10,
    failure: '视频处理失败，请稍后重试',
    results: task => drawVideoResult(kit, task),
  });
  // Without a scope, managers get the whole team's tasks; members get their own either way.
  const visible = (caller: Caller, scope?: string) => visibleTo(caller, tasks.all(caller.team), scope);
  /** Says of a failed task whether it can be retried. */
  const toShown = (task: StoredVideoTask) => (task.status === 'failed' ? { ...task, retryable: !isErase(task) } : task);
  // The fields that every new task starts with. The owner is whoever makes the request, even when
  // the source video belongs to someone else.
  const fresh = ({ user }: Caller) => ({ userId: user.id, status: 'pending', createdAt: new Date().toISOString() }) as const;
  // The price is worked out from the very fields that are stored, and before the start function is
  // entered, so an unsupported configuration throws without a charge.
  const add = (caller: Caller, fields: Omit<StoredVideoTask, 'id'>) =>
    start(caller, ...chargeOf(fields), () => tasks.add(caller.team, fields));

  function create(caller: Caller, request: VideoGenerationRequest): StoredVideoTask {
    // The configuration and the prompt are both checked before any search or charge.
    const { template, configuration } = checkedConfiguration(request);
    const prompt = wishOf(request);
    const { creationConversationId } = request;
    // Idempotency keys end with the sign-in, but a script can be confirmed again later. It is still charged only once.
    const isSameScript = (task: StoredVideoTask) => task.creationConversationId === creationConversationId && task.prompt === prompt;
    // Limited to the caller's own tasks, so a manager confirming a script doesn't receive a
    // colleague's task. A task matches whatever its status.
    const confirmed = creationConversationId && visible(caller, 'mine').find(isSameScript);
    if (confirmed) return confirmed;
    // A redo request has no record id; it joins the record of a finished version with the same prompt and configuration.
    const isOriginal = (task: StoredVideoTask) =>
      task.status === 'completed' && task.prompt === prompt && isDeepStrictEqual(checkedConfiguration(task).configuration, configuration);
    // Scripts from a conversation skip this search and start a new record. Comparing checked
    // configurations leaves out fields such as status and owner, and fills in defaults on both
    // sides.
    const original = creationConversationId ? undefined : visible(caller).find(isOriginal);
    const recordId = original?.recordId ?? crypto.randomUUID();
    return add(caller, { ...configuration, ...fresh(caller), prompt, recordId, creationConversationId, templateName: template?.name });
  }

  function eraseSubtitles(caller: Caller, taskIds: string[]): StoredVideoTask[] {
    // The set drops repeated ids, so a video listed twice is charged once. The sources are all
    // checked before the first charge, so one unsuitable id refuses the whole request.
    const versions = [...new Set(taskIds)].map(id => {
      const source = findVisible(caller, tasks, id);
      if (source.status !== 'completed' || isErase(source)) throw invalid('只能为已生成的视频去字幕');
      const { recordId, templateName, prompt } = source;
      return {
        ...checkedConfiguration(source).configuration,
        ...fresh(caller),
        recordId,
        templateName,
        prompt,
        operationType: 'subtitle_erase',
      };
    });
    // Check the total first: a refusal halfway would leave paid versions that the response doesn't report.
    credits(kit).check(
      caller,
      versions.reduce((sum, version) => sum + chargeOf(version)[0], 0),
    );
    // Each version is charged and stored on its own, so one that fails is refunded without
    // touching the others.
    return versions.map(version => add(caller, version));
  }

  kit.serve(videoTable, {
    // The list shows the caller's own tasks unless the request gives another scope, for managers
    // too.
    listVideoGenerationTasksPaged(call) {
      // `view` is ignored, because the client appends pages of both views to one list.
      const { items, pagination } = pageOf(visible(people.caller(call), call.filters.scope ?? 'mine'), call);
      return { tasks: items.map(toShown), hasMore: pagination.hasMore };
    },
    getVideoGenerationTask: call => ({ task: toShown(findVisible(people.caller(call), tasks, call.params.taskId)) }),
    // Returns the visible versions of one record, both generated and erased. An unknown record
    // gives an empty list, not a refusal.
    getVideoGenerationRecordTasks: call => ({
      tasks: visible(people.caller(call))
        .filter(task => task.recordId === call.params.recordId)
        .map(toShown),
    }),
    createVideoGenerationTask: call => ({ task: create(people.caller(call), call.body) }),
    createVideoSubtitleEraseTasks: call => ({ tasks: eraseSubtitles(people.caller(call), call.body.taskIds ?? []) }),
    retryVideoGenerationTask(call) {
      const caller = people.caller(call);
      const task = findVisible(caller, tasks, call.params.taskId);
      // Requiring the failed status also stops a double retry: the first one sets the task back to
      // pending, so the second is refused.
      if (task.status !== 'failed' || isErase(task)) throw new Refusal(409, '只有生成失败的视频可以重新生成', 'NOT_RETRYABLE');
      // Reuses the same task, so its id and record stay. It runs as the store step, after the new
      // charge, so a refused charge leaves the task failed with its error message.
      const reset = () => tasks.change(caller.team, task.id, { status: 'pending', progress: 0, errorMessage: '' });
      return { task: start(caller, ...chargeOf(task), reset) };
    },
  });

  // Lets the assistant create videos with the same checks and charges as the route.
  return create;
}
