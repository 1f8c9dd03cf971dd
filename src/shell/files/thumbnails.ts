import { readFile, stat } from 'node:fs/promises';
import { type NativeImage, nativeImage, type WebContents } from 'electron';
import { callInFrame } from '../../callInPage';
import { pageCall } from '../../pageScript';

const size = { width: 96, height: 96 };
const largestDecodedBytes = 30 * 1024 * 1024;

/**
 * A picture file at 96 × 96 as a PNG data URL; rejects when it can't be decoded. The main process reads only PNG and JPEG:
 * WebP, GIF and BMP are decoded in `page`, and HEIC by the system where it can.
 */
export async function readThumbnail(path: string, page: WebContents): Promise<string> {
  const image = nativeImage.createFromPath(path);
  if (!image.isEmpty()) return toDataUrl(image);
  if (/\.heic$/i.test(path) || (await stat(path)).size > largestDecodedBytes)
    return toDataUrl(await nativeImage.createThumbnailFromPath(path, size));
  return callInFrame<string>(page, pageCall('scalePicture', { base64: await readFile(path, 'base64'), ...size }));
}

const toDataUrl = (image: NativeImage) => image.resize({ ...size, quality: 'good' }).toDataURL();
