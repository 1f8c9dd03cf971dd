/*
 * Holds the fixed choices for image generation: models with their prices, sizes and templates.
 * `images.ts` sends them to the client and checks requests against the models and template ids, so
 * the order and the ids here affect behaviour.
 */
import type { ImageGenerationTemplate, ImageModelOption, ImageSizeOption } from '../../../../common/api/creation';
import { drawCover, sample } from './samples';

/**
 * The first model is the default, and so is the first resolution within a model. The charge is
 * taken from the resolution: the first model costs 8 at 1K and 12 at 2K. A model needs at least
 * one resolution, or requests for it are refused.
 */
export const imageModels: ImageModelOption[] = [
  {
    id: 'image-standard',
    name: '标准',
    creditsPerImage: 8,
    resolutions: [
      { id: '1K', label: '1K', creditsPerImage: 8 },
      { id: '2K', label: '2K', creditsPerImage: 12 },
    ],
    supportsCustomAspectRatio: true,
    maxAspectRatio: 3,
  },
  {
    id: 'image-fine',
    name: '精细',
    creditsPerImage: 20,
    resolutions: [
      { id: '2K', label: '2K', creditsPerImage: 20 },
      { id: '4K', label: '4K', creditsPerImage: 36 },
    ],
    supportsTransparent: true,
  },
];

/**
 * The first entry is the size used when a request names none. Ids must keep the form width, `x`,
 * height to pass the size check.
 */
export const imageRatios: ImageSizeOption[] = [
  { id: '800x800', name: '方形', ratio: '1:1' },
  { id: '900x1200', name: '竖版', ratio: '3:4' },
  { id: '1200x900', name: '横版', ratio: '4:3' },
  { id: '675x1200', name: '手机全屏', ratio: '9:16' },
  { id: '1200x675', name: '宽屏', ratio: '16:9' },
];

const picture = (name: string, caption: string) => sample(`${name}.png`, () => drawCover(caption, '1:1'));

/**
 * Model ids and resolutions named here must exist in `imageModels`. When a task is created,
 * `checkedSettings` reads the id and the name of a template; the other fields are settings for the
 * client.
 */
export const imageTemplates: ImageGenerationTemplate[] = [
  {
    id: 'marketing',
    name: '营销配图',
    description: '不限题材，尺寸和张数都可以自己定',
    modelIds: ['image-standard', 'image-fine'],
    allowCustomAspectRatio: true,
    allowCustomImageCount: true,
  },
  {
    id: 'product',
    name: '商品主图',
    description: '干净的背景，突出茶叶和包装',
    iconUrl: picture('product', '商品主图'),
    promptLabel: '商品卖点',
    referenceLabel: '商品照片',
    allowedAspectRatios: ['1:1', '3:4'],
    imageCountOptions: [1, 2, 4],
    imageCount: 4,
  },
  {
    id: 'festival',
    name: '节日海报',
    description: '沿用品牌版式，换上节日氛围',
    iconUrl: picture('festival', '节日海报'),
    promptPlaceholder: '写下节日和活动内容，例如：中秋礼盒第二件半价',
    referenceImages: [picture('festival-layout', '品牌版式')],
    allowedAspectRatios: ['9:16', '2:3'],
  },
  {
    id: 'sticker',
    name: '透明贴纸',
    description: '透明背景的小图，用于包装和直播间',
    iconUrl: picture('sticker', '透明贴纸'),
    modelIds: ['image-fine'],
    defaultModelId: 'image-fine',
    aspectRatio: '1:1',
    allowedResolutions: ['2K'],
    transparentDefault: true,
  },
  { id: 'photo-poster', name: '拍照做海报', workflow: 'photo-poster' },
];
