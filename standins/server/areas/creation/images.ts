/*
 * Creates image tasks, charges for them and lists them, singly or grouped into records. `create`
 * checks the settings, resolves the source images and hands price and storing to `start`, which
 * runs the paid job. Records are not stored: `toRecords` builds them from tasks that share a
 * `recordId`, using the tasks the caller may see. `toTask` turns a stored task into the form that
 * clients receive.
 */
import {
  type ImageGenerationRecord,
  type ImageGenerationRequest,
  type ImageGenerationTask,
  imageGenerationTable,
  imageTable,
} from '../../../../common/api/creation';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { imageModels, imageRatios, imageTemplates } from './imageCatalogue';
import { findVisible, invalid, paidJobs, visibleTo } from './paidJobs';
import { drawImages, type StoredImageTask } from './results';
import { withSampleUrls } from './samples';
import { seedImageTasks } from './seed';

/** Serves the image tasks and returns the function that creates one. */
export function serveImages(kit: ServerKit) {
  const people = company(kit);
  const tasks = teamRecords<StoredImageTask>(kit, 'image-tasks', '任务', { seed: () => seedImageTasks(kit) });
  const start = paidJobs(kit, tasks, {
    name: 'image-generation',
    applicationName: 'AI 生图',
    seconds: 6,
    failure: '图片生成失败，请调整描述后重试',
    // Draws the pictures for the finished job; `toTask` later pairs them with the items by
    // position.
    results: task => ({ resultImages: drawImages(kit, task) }),
  });

  function findRecord(caller: Caller, id: string): ImageGenerationRecord {
    // The record is built from visible tasks, so one that holds none for this caller gets the same
    // 404 as one that does not exist.
    const record = toRecords(visibleTo(caller, tasks.all(caller.team))).find(entry => entry.id === id);
    if (!record) throw new Refusal(404, '记录不存在或已被删除', 'NOT_FOUND');
    return record;
  }

  /** The source image URLs of a modification; an image with regions is replaced by its mask. */
  function sourcesOf(caller: Caller, { recordId, sourceItemIds = [], sourceImageUrls = [], sourceMaskUrls = {} }: ImageGenerationRequest) {
    // Without a `recordId` there are no items to search, so any source item id is then refused. A
    // given id must lead to a visible record, which also keeps new tasks from joining a foreign
    // one.
    const items = recordId ? findRecord(caller, recordId).tasks!.flatMap(task => task.taskItems ?? []) : [];
    const itemUrls = sourceItemIds.map(id => {
      // An item whose image is not ready has no URL and is refused like an unknown one.
      const url = items.find(item => item.id === id)?.resultImageUrl;
      if (!url) throw invalid('要修改的图片不存在');
      return sourceMaskUrls[id] ?? url;
    });
    return [...itemUrls, ...sourceImageUrls.map(url => sourceMaskUrls[url] ?? url)];
  }

  function create(caller: Caller, request: ImageGenerationRequest): ImageGenerationTask {
    // The price is split off so that it is not stored with the task. The checks up to `start` come
    // before any charge, so a refused request costs nothing.
    const { price, ...settings } = checkedSettings(request);
    const sources = sourcesOf(caller, request);
    const referenceImages = [...sources, ...(request.referenceImages ?? [])];
    if (!settings.userPrompt && referenceImages.length === 0) throw invalid('请填写文案或添加参考图');
    // `count` applies per source image: 2 with 3 sources gives 6, and 2 without sources gives 2.
    // Plain reference images do not multiply it.
    const imageCount = request.count * Math.max(1, sources.length);
    // A modification keeps its record's id and so joins that history; other requests open a new
    // record.
    const fields = { ...settings, referenceImages, imageCount, recordId: request.recordId ?? crypto.randomUUID(), userId: caller.user.id };
    const usageItem = `${sources.length > 0 ? '修改' : '生成'}图片 ${imageCount} 张`;
    // Passed as a function and not run here, so that `start` can turn down a caller with too few
    // credits before a task exists.
    const store = () => tasks.add(caller.team, { ...fields, status: 'pending', createdAt: new Date().toISOString() });
    return toTask(start(caller, price * imageCount, usageItem, store));
  }

  function listTemplates(call: Parameters<typeof people.caller>[0]) {
    people.caller(call);
    return { templates: withSampleUrls(kit, imageTemplates) };
  }

  kit.serve(imageTable, {
    listTemplates,
    listAvailableTemplates: listTemplates,
    getTask: call => ({ task: toTask(findVisible(people.caller(call), tasks, call.params.taskId)) }),
    getRecord: call => ({ record: findRecord(people.caller(call), call.params.recordId) }),
    listRecords(call) {
      const caller = people.caller(call);
      const { keyword, scope = 'mine' } = call.filters;
      // Searches the first prompt, the latest prompt and the latest template name; prompts in
      // between are not searched.
      const found = toRecords(visibleTo(caller, tasks.all(caller.team), scope)).filter(({ userPrompt, latestTask }) =>
        matches(keyword, userPrompt, latestTask?.userPrompt, latestTask?.templateName),
      );
      const { items, total, page, pagination } = pageOf(found, call);
      return { records: items, total, page, hasMore: pagination.hasMore };
    },
  });

  kit.serve(imageGenerationTable, {
    loadGenerationOptions(call) {
      people.caller(call);
      const wanted = call.filters.modelIds?.split(',');
      const imageModelOptions = imageModels.filter(({ id }) => !wanted || wanted.includes(id));
      return { imageModelOptions, imageRatios, imageCountOptions: { options: [1, 2, 4, 6, 9] } };
    },
    createImageGenerationTask: call => ({ task: create(people.caller(call), call.body) }),
  });

  return create;
}

function checkedSettings({
  templateId,
  modelId,
  resolution,
  size = imageRatios[0].id,
  count,
  userPrompt,
  transparent,
}: ImageGenerationRequest) {
  const template = imageTemplates.find(({ id }) => id === templateId);
  if (templateId && !template) throw invalid('模板不存在或已下线');
  // Without a model id the first model matches. The resolution below is chosen in the same way,
  // within that model.
  const model = imageModels.find(({ id }) => !modelId || id === modelId);
  if (!model) throw invalid('模型不存在或已下线');
  const quality = model.resolutions?.find(({ id }) => !resolution || id === resolution);
  if (!quality) throw invalid('当前模型不支持这个清晰度');
  // Accepts two positive whole numbers of up to five digits, not counting leading zeros: `16x9`
  // passes and `0x100` does not. The size need not be one of `imageRatios`.
  if (!/^0*[1-9]\d{0,4}x0*[1-9]\d{0,4}$/.test(size)) throw invalid('图片尺寸不正确');
  // The limit holds for the requested count, before it is multiplied by the number of sources.
  if (!Number.isInteger(count) || count < 1 || count > 9) throw invalid('每次可生成 1 到 9 张图片');
  return {
    templateId,
    templateName: template?.name,
    modelId: model.id,
    resolution: quality.id,
    size,
    transparent,
    userPrompt: userPrompt?.trim() ?? '',
    price: quality.creditsPerImage ?? 0,
  };
}

/** A failed task has no items; otherwise every item has the task's status. */
function toTask({ userId: _userId, transparent: _transparent, resultImages = [], ...task }: StoredImageTask): ImageGenerationTask {
  // A pending task for 2 images yields two items without URLs, so clients can show places for
  // them. Item ids are the task id with `-1`, `-2` and so on; a modification refers to images by
  // these.
  const taskItems = Array.from({ length: task.status === 'failed' ? 0 : task.imageCount }, (_, index) => ({
    id: `${task.id}-${index + 1}`,
    status: task.status,
    resultImageUrl: resultImages[index],
  }));
  return { ...task, taskItems };
}

/** Groups tasks, given newest first, into records in the same order. */
function toRecords(tasks: StoredImageTask[]): ImageGenerationRecord[] {
  const histories = new Map<string, ImageGenerationTask[]>();
  // A `Map` keeps the order of first insertion, so the record with the newest task comes first.
  // Prepending turns each history to oldest first: C and A in one record with B in another, given
  // as C, B, A, become [A, C] and [B].
  for (const task of tasks) histories.set(task.recordId, [toTask(task), ...(histories.get(task.recordId) ?? [])]);
  return [...histories].map(([id, history]) => {
    const latestTask = history.at(-1)!;
    // The record keeps the prompt it began with, while its time follows the latest task.
    return { id, userPrompt: history[0].userPrompt, tasks: history, latestTask, updatedAt: latestTask.createdAt };
  });
}
