/*
 * Burns fractional region boxes into a full-size bitmap of an image, and throws if the canvas
 * context or the PNG cannot be had.
 */
import { loadImage } from '../../../kit';
import { type RegionBox, regionColor } from './regions';

/** A PNG copy of the image in its own size, with the regions painted on it. */
export async function paintRegionMask(imageUrl: string, boxes: RegionBox[]): Promise<Blob> {
  const image = await loadImage(imageUrl, '遮罩图片加载失败');
  const { naturalWidth: width, naturalHeight: height } = image;
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const surface = canvas.getContext('2d');
  if (!surface) throw new Error('无法创建遮罩');
  surface.drawImage(image, 0, 0);
  surface.fillStyle = 'rgba(255,107,26,.18)';
  surface.strokeStyle = regionColor;
  // The outline grows with the shorter side, so it stays visible on large images: 1800px gives 10,
  // and anything below 810px gives the minimum of 4.
  surface.lineWidth = Math.max(4, Math.round(Math.min(width, height) / 180));
  for (const { x, y, w, h } of boxes) {
    // Fractions become pixels here: x = 0.25 on a 1200px wide image starts at 300.
    surface.fillRect(x * width, y * height, w * width, h * height);
    surface.strokeRect(x * width, y * height, w * width, h * height);
  }
  const png = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/png'));
  // toBlob reports a failed encoding as null instead of throwing.
  if (!png) throw new Error('遮罩生成失败');
  return png;
}
