/*
 * Holds the rules that turn the user's entries into a video request, as pure functions that return
 * new objects and leave their arguments unchanged. Choosing a template writes its defaults into
 * the values. resolveOutput then narrows the settings to what template and model offer, without
 * writing them back, and creationRequest combines that result with the values and the template.
 * All three must come from the same state, or the request would mix settings of different choices.
 */
import type {
  PromptKeywordGroup,
  VideoGenerationRequest,
  VideoGenerationTemplate,
  VideoModelOption,
} from '../../../../../common/api/creation';
import { allowedBy } from '../../../shared/media/creation/mediaSizes';
import type { VideoCatalogue } from '../useVideoLists';
import { defaultOutput } from '../videoRecords';

/** The names chosen in each keyword group, by the group's label. */
export type VideoKeywordSelection = Record<string, string[]>;

/** Everything that the user has entered for the next video. */
export interface CreationValues {
  /** Empty: free creation. */
  templateId: string;
  prompt: string;
  /**
   * Can hold groups that the current template doesn't have; they are filtered out when the request
   * is built.
   */
  keywords: VideoKeywordSelection;
  /**
   * Decides which of the materials below are sent. It has no effect with a same-style template.
   */
  referenceMode: 'reference' | 'frames';
  referenceImages: string[];
  /**
   * An empty string means that nothing is chosen, here and in the two frame fields.
   */
  referenceVideoUrl: string;
  firstFrameUrl: string;
  lastFrameUrl: string;
  /** The images of a same-style template's slots, by the slot's index. */
  slotImages: Record<number, string>;
  /**
   * This and the three settings below are wishes that the model or the template may not offer. The
   * effective ones come from resolveOutput.
   */
  modelId: string;
  aspectRatio: string;
  resolution: string;
  durationSeconds: number;
}

export const firstValues: CreationValues = {
  templateId: '',
  prompt: '',
  keywords: {},
  referenceMode: 'reference',
  referenceImages: [],
  referenceVideoUrl: '',
  firstFrameUrl: '',
  lastFrameUrl: '',
  slotImages: {},
  modelId: '',
  ...defaultOutput,
};

export const maxPromptLength = 5000;

export const isSameStyle = (template: VideoGenerationTemplate | undefined): boolean => template?.templateType === 'same-style';

/** Whether generating makes the video at once, without writing a script first. */
export const isDirect = (template: VideoGenerationTemplate | undefined): boolean =>
  isSameStyle(template) && template?.sameStyleMode !== 'script';

/**
 * A missing count and a count of 0 both give 9.
 */
export const referenceImageLimit = (model: VideoModelOption | undefined): number => model?.maxReferenceImageCount || 9;

/**
 * A setting that the template leaves open keeps its value. Without a template the id becomes
 * empty, which means free creation.
 */
const withDefaults = (values: CreationValues, template: VideoGenerationTemplate | undefined): CreationValues => ({
  ...values,
  templateId: template?.id ?? '',
  modelId: template?.defaultModelId || values.modelId,
  aspectRatio: template?.defaultAspectRatio || values.aspectRatio,
  resolution: template?.defaultResolution || values.resolution,
  durationSeconds: template?.defaultDurationSeconds || values.durationSeconds,
});

/**
 * Clears what was picked for the previous choice, but keeps the prompt, the reference mode, the
 * reference video and the frames.
 */
export const applyVideoTemplate = (values: CreationValues, template: VideoGenerationTemplate): CreationValues => ({
  ...withDefaults(values, template),
  referenceImages: [],
  slotImages: {},
  keywords: {},
});

/** Selects the template that a catalogue starts with. One whose slots hold images stays selected, or they would be lost. */
export function startWithCatalogue(
  values: CreationValues,
  { templates, models, defaultModelId, scenario }: VideoCatalogue,
): CreationValues {
  // An empty address doesn't count as an image. If the template is no longer in the catalogue, its
  // slots are gone too, and a new start is made.
  if (Object.values(values.slotImages).some(Boolean) && templates.some(({ id }) => id === values.templateId)) return values;
  const firstSameStyle = scenario.videoInspirationMode === 'same-style' ? templates.find(isSameStyle) : undefined;
  // The hero template comes first, then the first same-style one if the scenario asks for that
  // mode. If neither is found, it is free creation.
  const template = templates.find(({ id }) => id === scenario.videoHeroTemplateId) ?? firstSameStyle;
  // The model is reset before the defaults are applied, so the template's model wins over the
  // catalogue's default, and that over the first in the list.
  return withDefaults({ ...values, slotImages: {}, modelId: defaultModelId || models.at(0)?.id || '' }, template);
}

/**
 * An empty list counts as missing. This gives the lists in resolveOutput at least one entry, on
 * which their [0] relies.
 */
const listOr = <Entry>(list: Entry[] | undefined, otherwise: Entry[]): Entry[] => (list?.length ? list : otherwise);
/**
 * The order of the wanted values is their priority: with 4 and 8 offered, the wishes 5 and 8 give
 * 8. If none is offered, the result is undefined and the caller's own default applies.
 */
const firstOffered = <Value>(offered: Value[], ...wanted: (Value | undefined)[]) =>
  wanted.find(value => value !== undefined && offered.includes(value));

/** What the template and the model offer, and the output settings that follow from the user's choices within that. */
export function resolveOutput(values: CreationValues, template: VideoGenerationTemplate | undefined, allModels: VideoModelOption[]) {
  const models = allowedBy(template?.supportedModelIds, allModels);
  const withId = (wanted: string | undefined) => models.find(({ id }) => id === wanted);
  // The user's model wins if the template allows it, then the template's default, then the first
  // allowed one. The last step covers a template that allows none of the models; without models
  // the result is undefined.
  const model = withId(values.modelId) ?? withId(template?.defaultModelId) ?? models.at(0) ?? allModels.at(0);
  const modelRatios = listOr(model?.aspectRatios, ['16:9', '9:16', '1:1']);
  // A template that names no ratios, or none that the model has, filters out everything, and then
  // all of the model's ratios are offered.
  const ratios = listOr(
    modelRatios.filter(ratio => template?.supportedAspectRatios?.includes(ratio)),
    modelRatios,
  );
  const resolutions = listOr(
    allowedBy(template?.supportedResolutions, model?.resolutions).map(({ id }) => id),
    [defaultOutput.resolution],
  );
  // Converted because firstOffered compares strictly: an '8' in the list would not match a
  // duration of 8.
  const durations = listOr(model?.durations?.map(Number), [5, 10]);
  return {
    models,
    model,
    ratios,
    durations,
    aspectRatio: firstOffered(ratios, values.aspectRatio, template?.defaultAspectRatio) ?? model?.defaultAspectRatio ?? ratios[0],
    resolution: firstOffered(resolutions, values.resolution, template?.defaultResolution, model?.defaultResolution) ?? resolutions[0],
    durationSeconds:
      firstOffered(durations, values.durationSeconds, template?.defaultDurationSeconds) ?? model?.defaultDurationSeconds ?? durations[0],
  };
}
type VideoOutput = ReturnType<typeof resolveOutput>;

/**
 * An object without a name gives an empty string, which is never sent as a keyword.
 */
export const keywordOptionName = (option: PromptKeywordGroup['options'][number]): string =>
  typeof option === 'string' ? option : (option.name ?? '').trim();

export function toggleKeyword(
  selection: VideoKeywordSelection,
  { label, selectionMode }: PromptKeywordGroup,
  name: string,
): VideoKeywordSelection {
  const chosen = selection[label] ?? [];
  // A chosen name is taken out again in both modes, so a group with a single choice can be emptied
  // as well.
  if (chosen.includes(name)) return { ...selection, [label]: chosen.filter(other => other !== name) };
  return { ...selection, [label]: selectionMode === 'single' ? [name] : [...chosen, name] };
}

function buildPromptKeywordSelections(groups: PromptKeywordGroup[], selection: VideoKeywordSelection) {
  return groups.flatMap(({ label, options }) => {
    // Keeps the names in the order in which they were chosen, not in that of the options.
    const chosen = (selection[label] ?? []).filter(name => name && options.map(keywordOptionName).includes(name));
    // flatMap removes the empty array, so a group without a valid choice leaves no entry.
    return chosen.length > 0 ? { label, options: chosen } : [];
  });
}

/**
 * Expects text that is already trimmed. For a same-style template the result is never empty, so
 * the check for a missing prompt in creationRequest can stop only the other creations.
 */
function composePrompt(text: string, template: VideoGenerationTemplate | undefined): string {
  if (!isSameStyle(template)) return text;
  if (!isDirect(template)) return text || '请根据已上传的图片和你的要求，生成符合该同款模板风格的视频脚本。';
  const script = template?.prompt?.trim();
  // Empty parts drop out before joining, so a text or a script alone has no blank lines around it.
  // The fixed sentence stands in when both are missing.
  return [text && `【本次修改要求】${text}`, script && `【模板脚本】${script}`].filter(Boolean).join('\n\n') || '请按该同款模板生成视频。';
}

/** The materials to send: the slots of a same-style template, else those of the chosen reference mode. */
function materialsOf(values: CreationValues, template: VideoGenerationTemplate | undefined): Partial<VideoGenerationRequest> {
  if (template && isSameStyle(template)) {
    // A slot without an image yields an empty string in its place. That keeps the images in line
    // with their labels and lets creationRequest find the gap: images in slots 0 and 2 of three
    // give a, '' and c.
    const slots = template.slots ?? [];
    return {
      referenceImages: slots.map((_label, index) => values.slotImages[index] ?? ''),
      referenceImageLabels: slots.length > 0 ? slots : undefined,
      referenceVideoUrl: template.referenceVideoUrl || undefined,
    };
  }
  // The first frame is passed on even when it is empty, since creationRequest recognises the
  // missing frame by that empty string. The last frame is optional and becomes undefined.
  if (values.referenceMode === 'frames')
    return { referenceImages: [], firstFrameUrl: values.firstFrameUrl, lastFrameUrl: values.lastFrameUrl || undefined };
  return { referenceImages: values.referenceImages, referenceVideoUrl: values.referenceVideoUrl || undefined };
}

/** Builds the request, or returns the message that says what is missing. */
export function creationRequest(
  values: CreationValues,
  template: VideoGenerationTemplate | undefined,
  { model, aspectRatio, resolution, durationSeconds }: VideoOutput,
): { request: VideoGenerationRequest } | { problem: string } {
  const selections = buildPromptKeywordSelections(template?.promptKeywordGroups ?? [], values.keywords);
  const text = values.prompt.trim();
  const prompt = composePrompt(text, template);
  const materials = materialsOf(values, template);
  // Keywords alone are enough for a creation without text.
  if (!prompt && selections.length === 0) return { problem: '请输入视频生成要求或至少选择一个快捷关键词' };
  // Only the user's own text is measured; the template's script and the headings from
  // composePrompt don't count. Exactly 5000 still passes.
  if (text.length > maxPromptLength) return { problem: `视频生成要求不能超过 ${maxPromptLength} 字` };
  // Outside the frames mode the field is undefined, so the strict comparison doesn't refuse those
  // creations.
  if (materials.firstFrameUrl === '') return { problem: '首尾帧模式请先上传首帧' };
  if (materials.referenceImages?.includes('')) return { problem: '请完成所有同款槽位图片' };
  const promptKeywordSelections = selections.length > 0 ? selections : undefined;
  const output = { aspectRatio, resolution, durationSeconds };
  return { request: { templateId: template?.id, modelId: model?.id, prompt, promptKeywordSelections, ...materials, ...output } };
}
