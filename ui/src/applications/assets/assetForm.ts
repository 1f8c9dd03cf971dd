import type { Asset, AssetCategory, AssetImage, AssetPayload, AssetRecognitionResult, AssetType } from '../../../../common/api/assets';
import { codeTable, type Problems } from '../../kit';

export const assetTypes = codeTable({ fixed: ['固定资产'], virtual: ['虚拟资产', 'accent'] });
export const namePlaceholders: Record<AssetType, string> = { fixed: '例如：苹果 MacBook Pro', virtual: '例如：18888888888' };
export const categoryOf = (asset: { assetCategory?: string }) => asset.assetCategory || '未分类';

export interface AssetDraft {
  /** A stored asset is being edited. */
  id?: string;
  name: string;
  code: string;
  assetType: AssetType;
  assetCategory: string;
  /** The raw text of the field, which may not be a valid number. */
  quantity: string;
  initialQuantity: number;
  /** Idle units; at most this many may be removed. */
  idleQuantity?: number;
  /** The first one is the cover. */
  images: AssetImage[];
  remark: string;
}

export const emptyDraft: AssetDraft = {
  name: '',
  code: '',
  assetType: 'fixed',
  assetCategory: '',
  quantity: '1',
  initialQuantity: 1,
  images: [],
  remark: '',
};

export function draftFromAsset(asset: Asset): AssetDraft {
  const quantity = Math.max(1, Number(asset.quantity) || 1);
  const idle = Number(asset.idleQuantity ?? Number.NaN);
  return {
    id: asset.id,
    name: asset.name ?? '',
    code: asset.code ?? '',
    assetType: asset.assetType === 'virtual' ? 'virtual' : 'fixed',
    assetCategory: asset.assetCategory ?? '',
    quantity: String(quantity),
    initialQuantity: quantity,
    ...(Number.isFinite(idle) && { idleQuantity: Math.max(0, idle) }),
    images: (asset.images ?? []).map(image => ({ ...image })),
    remark: asset.remark ?? '',
  };
}

/** Names the fields that two people have changed. */
export const assetLabels: Partial<Record<string, string>> = {
  name: '资产名称',
  code: '资产编码',
  assetCategory: '资产类别',
  quantity: '数量',
  images: '资产照片',
  remark: '备注',
};

export function toPayload({ name, code, assetType, assetCategory, quantity, images, remark }: AssetDraft): AssetPayload {
  return {
    name: name.trim(),
    ...(code.trim() && { code: code.trim() }),
    assetType,
    assetCategory,
    quantity: Number(quantity),
    images,
    ...(remark.trim() && { remark: remark.trim() }),
  };
}

/** The category names to choose from. An asset's current category stays in the list even if it has been deleted. */
export function categoryChoices(categories: readonly AssetCategory[], assetType: AssetType, stored?: string): string[] {
  const names = categories.filter(category => category.assetType === assetType).map(({ name }) => name);
  return stored && !names.includes(stored) ? [...names, stored] : names;
}

const isQuantity = (typed: string) => Number.isInteger(Number(typed)) && Number(typed) >= 1;

/** The quantity can be lowered by at most the number of idle units. */
const leastQuantity = ({ initialQuantity, idleQuantity }: AssetDraft) =>
  idleQuantity === undefined ? 1 : Math.max(1, initialQuantity - idleQuantity);

const isTooFew = (draft: AssetDraft) => draft.idleQuantity !== undefined && Number(draft.quantity) < leastQuantity(draft);

export const problemsOf = (draft: AssetDraft, choices: readonly string[]): Problems<AssetDraft> => [
  !draft.name.trim() && ['name', '请填写资产名称'],
  !choices.includes(draft.assetCategory) && ['assetCategory', '请选择资产类别'],
  !isQuantity(draft.quantity) && ['quantity', '数量必须是大于 0 的整数'],
  isTooFew(draft) && [
    'quantity',
    draft.idleQuantity ? `数量最多可减少 ${draft.idleQuantity} 件空闲在库资产` : '当前没有空闲在库的资产，不能减少数量',
  ],
];

/** The hint of the quantity field while a stored asset is edited. */
export function quantityGuidance(draft: AssetDraft): { error: boolean; text?: string } {
  const { idleQuantity } = draft;
  if (idleQuantity === undefined) return { error: false };
  const error = isTooFew(draft);
  if (idleQuantity === 0) return { error, text: '当前没有空闲在库的资产，数量不可减少。' };
  return { error, text: error ? `最多可减少 ${idleQuantity} 件空闲在库资产。` : `可减少最多 ${idleQuantity} 件空闲在库资产。` };
}

/** What has to be filled in before a new asset can be saved. */
export function missingFields(draft: AssetDraft, choices: readonly string[]): string[] {
  return [
    !draft.name.trim() && '资产名称',
    !choices.includes(draft.assetCategory) && '资产类别',
    !isQuantity(draft.quantity) && '数量',
  ].filter(name => name !== false);
}

export const withCover = (images: readonly AssetImage[], cover: AssetImage): AssetImage[] => [
  cover,
  ...images.filter(image => image.fileUrl !== cover.fileUrl),
];

/** The recognised values for the blank fields; an unknown category is dropped. */
export function valuesFromReading(reading: AssetRecognitionResult, categories: readonly string[]): Partial<AssetDraft> {
  const { name = '', code = '', assetCategory = '', remark = '' } = reading;
  return { name, code, remark, assetCategory: categories.includes(assetCategory) ? assetCategory : '' };
}
