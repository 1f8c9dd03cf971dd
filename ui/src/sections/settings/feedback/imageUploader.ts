/*
 * Manages the pictures of a draft outside React: it checks them, uploads them in parallel and
 * reports each change as a new list. An added or retried picture goes through the same start
 * function, and removing, clearing and disposing share one that also stops uploads and frees
 * previews.
 */
import { sentenceOf } from '../../../kit';

export interface PendingImage {
  /**
   * Identifies the picture before the server has given it an id; numbers are not reused.
   */
  localId: number;
  file: File;
  /** An object URL for the preview. */
  url: string;
  status: 'uploading' | 'ready' | 'error';
  error?: string;
  image?: { id: string };
}

export const feedbackImageTypes = ['image/png', 'image/jpeg', 'image/webp'];
export const maxFeedbackImages = 6;
const maxImageBytes = 5 * 1024 * 1024;

function refusalOf({ type, size }: File): string | undefined {
  if (!feedbackImageTypes.includes(type)) return '仅支持 PNG、JPG、WebP 图片';
  // Exactly 5,242,880 bytes still pass, one more is refused. Empty files get the same message.
  return size === 0 || size > maxImageBytes ? '单张图片不能超过 5MB' : undefined;
}

/** The screenshots of a feedback that is being written. Each is uploaded as soon as it is added. */
export function createFeedbackImageUploader(
  upload: (file: File, signal: AbortSignal) => Promise<{ id: string }>,
  onChange: (images: PendingImage[]) => void,
) {
  let images: PendingImage[] = [];
  let lastId = 0;
  let disposed = false;
  const uploads = new Map<number, AbortController>();

  function show(next: PendingImage[]) {
    images = next;
    onChange([...images]);
  }
  const update = (localId: number, change: Partial<PendingImage>) =>
    show(images.map(image => (image.localId === localId ? { ...image, ...change } : image)));

  async function start({ localId, file }: PendingImage) {
    const control = new AbortController();
    uploads.set(localId, control);
    update(localId, { status: 'uploading', error: undefined });
    const result = await upload(file, control.signal).then(
      image => ({ status: 'ready' as const, image }),
      error => ({ status: 'error' as const, error: sentenceOf(error, '上传失败') }),
    );
    // An aborted upload belongs to a picture that was dropped, so its late result is ignored.
    if (!control.signal.aborted) update(localId, result);
  }

  function drop(dropped: PendingImage[]) {
    for (const { localId, url } of dropped) {
      uploads.get(localId)?.abort();
      uploads.delete(localId);
      URL.revokeObjectURL(url);
    }
    // Compares by identity, so callers must pass objects from the current list.
    show(images.filter(image => !dropped.includes(image)));
  }

  return {
    /** Returns why files were refused, or an empty text when all were accepted. */
    add(files: File[]): string {
      const messages = new Set<string>();
      // After disposal files are ignored and the answer is an empty text.
      for (const file of disposed ? [] : files) {
        const refusal = refusalOf(file);
        if (refusal) messages.add(refusal);
        else if (images.length >= maxFeedbackImages) {
          messages.add(`最多添加 ${maxFeedbackImages} 张图片`);
          break;
        } else {
          const image: PendingImage = { localId: ++lastId, file, url: URL.createObjectURL(file), status: 'uploading' };
          // The picture must be listed before it starts: start runs synchronously up to the upload
          // call, and its update only changes and publishes listed pictures.
          images = [...images, image];
          void start(image);
        }
      }
      return [...messages].join('；');
    },
    retry(localId: number) {
      const failed = images.find(image => image.localId === localId && image.status === 'error');
      if (failed) void start(failed);
    },
    remove: (localId: number) => drop(images.filter(image => image.localId === localId)),
    clear: () => drop(images),
    dispose() {
      disposed = true;
      drop(images);
    },
  };
}
