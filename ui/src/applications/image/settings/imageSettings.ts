/*
 * Works out what can be chosen for an image generation from a template and the server's options,
 * and fits existing choices to it. offeredSettings is the common base: fitting and pricing both
 * call it, so they agree on the same models, sizes and resolutions. Fitting returns new choices
 * and leaves the given ones unchanged.
 */
import type { GenerationOptions, ImageGenerationTemplate } from '../../../../../common/api/creation';
import { allowedBy, sizeOptionRatio, templateSizeOptions } from '../../../shared/media/creation/mediaSizes';

export interface ImageChoices {
  /** The id of a size option, or a custom WxH. */
  sizeId: string;
  count: number;
  /**
   * Empty when there is neither an offered model nor a default one.
   */
  modelId: string;
  resolutionId: string;
}

/** What the choices depend on. Both are absent until they have loaded. */
export interface ImageCatalogue {
  template?: ImageGenerationTemplate;
  options?: GenerationOptions;
}

/**
 * Any one of the workflow, the system key or a part of the name is enough; a missing template
 * gives false.
 */
export const isPhotoPosterTemplate = (template: ImageGenerationTemplate | undefined): boolean =>
  template !== undefined && ([template.workflow, template.systemKey].includes('photo-poster') || template.name.includes('拍照'));

/** The models that templates name, each once. */
export const modelIdsOf = (templates: ImageGenerationTemplate[]): string[] =>
  [...new Set(templates.flatMap(({ modelIds = [], defaultModelId = '' }) => [...modelIds, defaultModelId]))].filter(Boolean);

/** What can be chosen with a template and a model. */
export function offeredSettings({ template, options }: ImageCatalogue, modelId: string) {
  const models = allowedBy(template?.modelIds, options?.imageModelOptions);
  // Falls back to the first model, so that resolutions can still be offered for an unknown or
  // empty id.
  const model = models.find(({ id }) => id === modelId) ?? models.at(0);
  // An empty imageRatios list still takes precedence over sizes, because ?? passes over only null
  // and undefined.
  const sizes = templateSizeOptions(template, options?.imageRatios ?? options?.sizes ?? []);
  // Runs parallel to sizes, so that the filter below can keep the first size of each ratio: of
  // 1200x675 and 1600x900 only the former stays.
  const ratios = sizes.map(sizeOptionRatio);
  // An empty template list falls through to the server's, but an empty server list stays empty;
  // the fixed defaults apply only when the server sends none.
  const counts = template?.imageCountOptions?.length
    ? template.imageCountOptions
    : (options?.imageCountOptions?.options ?? [1, 2, 4, 6, 9]);
  return {
    models,
    model,
    sizes: sizes.filter((_size, index) => ratios.indexOf(ratios[index]) === index),
    counts: [...new Set(counts)].filter(count => count >= 1 && count <= 9).sort((one, other) => one - other),
    resolutions: allowedBy(template?.allowedResolutions, model?.resolutions),
    allowCustomSize: Boolean(template?.allowCustomAspectRatio && model?.supportsCustomAspectRatio),
    allowCustomCount: Boolean(template?.allowCustomImageCount),
  };
}

/** Keeps model, size and resolution if the catalogue offers them, and uses its defaults otherwise. */
export function fitChoices(catalogue: ImageCatalogue, choices: ImageChoices): ImageChoices {
  const { models } = offeredSettings(catalogue, choices.modelId);
  // The template's default model is taken even if it is not among the offered ones.
  const modelId = models.some(({ id }) => id === choices.modelId)
    ? choices.modelId
    : catalogue.template?.defaultModelId || models.at(0)?.id || '';
  // A second call, because the resolutions depend on the model that was just settled.
  const { sizes, resolutions } = offeredSettings(catalogue, modelId);
  const ratio = choices.sizeId && sizeOptionRatio({ id: choices.sizeId });
  // Matches by id or by ratio, so 16x9 becomes 1200x675 if that is the offered 16:9 size. Without
  // a match the first size is used.
  const size = sizes.find(option => option.id === choices.sizeId || sizeOptionRatio(option) === ratio) ?? sizes.at(0);
  const resolution = resolutions.find(({ id }) => id === choices.resolutionId) ?? resolutions.at(0);
  return { ...choices, modelId, sizeId: size?.id ?? '', resolutionId: resolution?.id ?? '' };
}

/** A creation also starts with the template's count. */
export function fitCreationChoices(catalogue: ImageCatalogue, choices: ImageChoices): ImageChoices {
  // The counts do not depend on the model, so they can be read before it is fitted. With the
  // default counts a template's 4 is taken, while 5 is not offered and gives 1.
  const { counts } = offeredSettings(catalogue, choices.modelId);
  return { ...fitChoices(catalogue, choices), count: counts.find(count => count === catalogue.template?.imageCount) ?? counts.at(0) ?? 1 };
}

export function pricePerImage(catalogue: ImageCatalogue, { modelId, resolutionId }: ImageChoices): number {
  const { model, resolutions } = offeredSettings(catalogue, modelId);
  // A resolution priced at 0 counts as having a price and does not fall back to the model's.
  return resolutions.find(({ id }) => id === resolutionId)?.creditsPerImage ?? model?.creditsPerImage ?? 0;
}
