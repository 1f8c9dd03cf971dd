/*
 * Holds the video models and templates, serves them to the client and checks generation requests
 * against them. Template pictures and videos are registered as samples when the module loads;
 * their paths become absolute URLs only when an answer is sent. An operator can switch the
 * creation page between two modes, which changes the scenario answer but not the lists. The two
 * exported helpers turn a request into a complete configuration and a prompt, for both scripts and
 * video tasks.
 */
import {
  type VideoConfiguration,
  type VideoGenerationRequest,
  type VideoGenerationTemplate,
  type VideoModelOption,
  videoTable,
} from '../../../../common/api/creation';
import { company } from '../../company';
import { html, Refusal, type ServerKit } from '../../kit';
import { invalid } from './paidJobs';
import { drawCover, drawVideo, sample, withSampleUrls } from './samples';

/**
 * The order matters: the first model is announced as the default and is also used when a request
 * names none. Prices and limits here decide what a request may ask for.
 */
const videoModels: VideoModelOption[] = [
  {
    id: 'video-standard',
    name: '标准',
    aspectRatios: ['16:9', '9:16', '1:1', '3:4'],
    resolutions: [
      { id: '720P', creditsPerSecond: 20 },
      { id: '1080P', creditsPerSecond: 36 },
    ],
    durations: [5, 8, 10, 15],
    minCredits: 100,
    supportsReferenceVideo: true,
    supportsFirstLastFrame: true,
  },
  {
    id: 'video-fast',
    name: '快速',
    aspectRatios: ['16:9', '9:16'],
    resolutions: [
      { id: '480P', creditsPerSecond: 8 },
      { id: '720P', creditsPerSecond: 12 },
    ],
    durations: [5, 10],
    minCredits: 40,
    maxReferenceImageCount: 3,
  },
];

/**
 * Template ids must be unique, because they name the sample files and a second registration under
 * the same name replaces the first.
 */
const icon = (id: string, name: string) => ({ id, name, iconUrl: sample(`${id}.png`, () => drawCover(name, '1:1')) });
/**
 * The cover and the example video share the template's id and differ only in extension. Fields
 * written after the spread add to these or override them.
 */
const sameStyle = (id: string, name: string) => ({
  id,
  name,
  templateType: 'same-style',
  coverImageUrl: sample(`${id}.png`, () => drawCover(name, '9:16')),
  referenceVideoUrl: sample(`${id}.webm`, () => drawVideo(name, '9:16', 5)),
  supportedModelIds: ['video-standard'],
  defaultAspectRatio: '9:16',
});

const templates: VideoGenerationTemplate[] = [
  {
    ...icon('showcase', '商品展示'),
    description: '围绕一件商品，拍出质感和卖点',
    defaultAspectRatio: '9:16',
    promptKeywordGroups: [
      { label: '镜头', selectionMode: 'single', options: ['缓慢推进', '环绕', '俯拍', '微距特写'] },
      { label: '氛围', options: [{ name: '清晨' }, { name: '国风' }, { name: '清爽' }, { name: '节日' }] },
    ],
  },
  { ...icon('store-tour', '门店探访'), description: '从门头到茶席，带顾客走一遍', defaultAspectRatio: '16:9', defaultDurationSeconds: 10 },
  {
    ...sameStyle('unboxing', '礼盒开箱'),
    description: '换上自己的礼盒和茶叶，保留开箱节奏',
    tags: ['product'],
    slots: ['礼盒', '茶叶'],
    prompt: '双手打开礼盒，镜头推近茶叶，最后定格在品牌标志上。',
    promptLabel: '修改要求',
    promptPlaceholder: '想和示例有哪些不同？不填则按示例生成',
  },
  {
    ...sameStyle('tea-master', '茶艺师出镜'),
    description: '由你的茶艺师讲解一款茶',
    tags: ['people'],
    sameStyleMode: 'script',
    slots: ['人物', '茶品'],
    uploadLabel: '替换人物和茶品',
  },
  { ...sameStyle('cold-brew', '冷泡时刻'), tags: ['product'], slots: ['饮品'], prompt: '冰块落入杯中，茶汤慢慢晕开。' },
];

const tags = [
  { key: 'product', name: '商品种草' },
  { key: 'people', name: '真人出镜' },
];

export function serveVideoCatalogue(kit: ServerKit) {
  const people = company(kit);
  // Kept in memory for the whole server, not per team, and back to this value after a restart.
  let mode = 'same-style';
  // A function rather than a constant, so that the operator's button and the confirmation name the
  // mode current at that moment.
  const modeName = () => (mode === 'same-style' ? '做同款' : '场景模板');
  kit.operator.section(
    'AI 生视频',
    () => html`<form method="post" action="/operator/video/mode"><button class="quiet">切换创作页（当前：${modeName()}）</button></form>`,
  );
  kit.operator.action('video/mode', () => {
    mode = mode === 'same-style' ? 'template' : 'same-style';
    return `创作页已切换为${modeName()}`;
  });

  // Wraps a catalogue answer as a route. The caller is resolved first but not used, so the answer
  // doesn't depend on who asks. The answer is a function because the mode can change between
  // requests.
  const forMembers =
    <Answer>(answer: () => Answer) =>
    (call: Parameters<typeof people.caller>[0]) => {
      people.caller(call);
      return withSampleUrls(kit, answer());
    };
  // Sent only in same-style mode; in the other mode the spread value is false, which adds no
  // fields.
  const hero = { videoHeroTemplateId: 'showcase', videoHeroTitle: '一键做商品视频' };

  kit.serve(videoTable, {
    getScenario: forMembers(() => ({ scenario: { miniProgram: { videoInspirationMode: mode, ...(mode === 'same-style' && hero) } } })),
    getVideoGenerationOptions: forMembers(() => ({ models: videoModels, defaultModelId: videoModels[0].id })),
    listVideoGenerationTemplates: forMembers(() => ({ templates })),
    listVideoGenerationTemplateTags: forMembers(() => ({ tags })),
    getVideoGenerationTemplate(call) {
      // Resolved before the lookup, as in the wrapped routes; this one needs the template id from
      // the call, so it can't use the wrapper.
      people.caller(call);
      const template = templates.find(({ id }) => id === call.params.id);
      if (!template) throw new Refusal(404, '模板不存在或已下线', 'NOT_FOUND');
      return { template: withSampleUrls(kit, template) };
    },
  });
}

/** Fills in a request's defaults and refuses settings that the model doesn't support. */
export function checkedConfiguration(request: VideoConfiguration) {
  const { templateId, modelId, referenceImages = [], referenceVideoUrl, firstFrameUrl, lastFrameUrl } = request;
  // These defaults are checked like chosen values, so each model must support 16:9, 720P and 5
  // seconds, or a request without settings would be refused for it. A template's own default ratio
  // or duration is not applied here.
  const { aspectRatio = '16:9', resolution = '720P', durationSeconds = 5 } = request;
  const template = templates.find(({ id }) => id === templateId);
  // A request without a template is fine; only an id that matches no template is refused.
  if (templateId && !template) throw invalid('模板不存在或已下线');
  // Without a model id the condition holds for the first entry, so the standard model is chosen.
  const model = videoModels.find(({ id }) => !modelId || id === modelId);
  if (!model) throw invalid('模型不存在或已下线');
  if (!model.aspectRatios?.includes(aspectRatio)) throw invalid('当前模型不支持这个比例');
  if (!model.resolutions?.some(({ id }) => id === resolution)) throw invalid('当前模型不支持这个清晰度');
  if (!model.durations?.includes(durationSeconds)) throw invalid('当前模型不支持这个时长');
  if (firstFrameUrl && !model.supportsFirstLastFrame) throw invalid('当前模型不支持首尾帧，请更换模型');
  if (referenceVideoUrl && !model.supportsReferenceVideo) throw invalid('当前模型不支持参考视频，请更换模型');
  // A model without its own limit gets 9: the standard model accepts 9 reference pictures, the
  // fast one 3.
  const max = model.maxReferenceImageCount || 9;
  if (referenceImages.length > max) throw invalid(`当前模型最多支持 ${max} 张参考图`);
  const materials = { referenceImages, referenceVideoUrl, firstFrameUrl, lastFrameUrl };
  // Uses the id of the model found, not the requested one. A request that omits the model and one
  // that names the default therefore give equal configurations, which the search for an earlier
  // version relies on.
  return { template, model, configuration: { templateId, modelId: model.id, ...materials, aspectRatio, resolution, durationSeconds } };
}

/** The request's prompt followed by its quick keywords. */
export function wishOf({ prompt = '', promptKeywordSelections = [] }: VideoGenerationRequest): string {
  // A group labelled 镜头 with the options 环绕 and 俯拍 becomes 镜头：环绕、俯拍.
  const keywords = promptKeywordSelections.map(({ label, options }) => `${label}：${options.join('、')}`);
  // Blank parts are dropped before joining, so keywords alone make a valid wish and no separator
  // is left at the start.
  const wish = [prompt.trim(), ...keywords].filter(Boolean).join('；');
  if (!wish) throw invalid('请输入视频生成要求');
  return wish;
}
