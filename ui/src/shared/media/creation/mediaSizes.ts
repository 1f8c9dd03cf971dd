import type { ImageGenerationTemplate, ImageSizeOption } from '../../../../../common/api/creation';
import { aspectRatioFromSize } from '../generationRecords';

/** A size or a ratio as a:b; only sizes are reduced. An empty string for anything else. */
export function normalizeAspectRatio(value: string | undefined): string {
  const text = (value ?? '').replace(/\s/g, '');
  if (/^\d+:\d+$/.test(text)) return text;
  return /^0*[1-9]\d*x0*[1-9]\d*$/i.test(text) ? aspectRatioFromSize(text) : '';
}

/** The text that names a size on chips and cards. */
export const sizeOptionRatio = ({ id, name, ratio }: ImageSizeOption): string =>
  ratio || (id.includes('x') && normalizeAspectRatio(id)) || name || id;

export function sizeForAspectRatio(ratio: string): string {
  const [across, down] = (normalizeAspectRatio(ratio) || '1:1').split(':').map(side => Number(side) || 1);
  if (across === down) return '800x800';
  const pixels = (side: number) => Math.max(1, Math.round((1200 * side) / Math.max(across, down)));
  return `${pixels(across)}x${pixels(down)}`;
}

/** The sizes that a template allows: the server's where it has one of that ratio, else a default size. */
export function templateSizeOptions(template: ImageGenerationTemplate | undefined, sizes: ImageSizeOption[]): ImageSizeOption[] {
  const allowed = [...new Set(template?.allowedAspectRatios?.map(normalizeAspectRatio))].filter(Boolean);
  const ratios = allowed.length > 0 ? allowed : [normalizeAspectRatio(template?.aspectRatio)].filter(Boolean);
  if (ratios.length === 0) return sizes;
  return ratios.map(ratio => {
    const known = sizes.find(size => [size.ratio, size.id].some(text => normalizeAspectRatio(text) === ratio));
    return known ? { ...known, ratio } : { id: sizeForAspectRatio(ratio), name: ratio, ratio };
  });
}

export interface Size {
  width: number;
  height: number;
}

export const noSize: Size = { width: 0, height: 0 };
/** The largest size of the content's shape that fits into the container; null while one of them has no size. */
export function fitContainSize(container: Size, content: Size): Size | null {
  if (Math.min(container.width, container.height, content.width, content.height) <= 0) return null;
  const scale = Math.min(container.width / content.width, container.height / content.height);
  return { width: Math.floor(content.width * scale), height: Math.floor(content.height * scale) };
}

/** The entries that a template's list of ids allows; an empty list allows all. */
export const allowedBy = <Entry extends { id: string }>(ids: string[] | undefined, entries: Entry[] = []): Entry[] =>
  ids?.length ? entries.filter(({ id }) => ids.includes(id)) : entries;
