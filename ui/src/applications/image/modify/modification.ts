import { uploadImageByCredential } from '../../../api';
import { type ImageGenerationRequest, imageGenerationApi } from '../../../api/creation';
import type { SaveCall } from '../../../kit';
import { paintRegionMask } from './paintRegionMask';
import type { RegionBox } from './regions';

export interface SourceImage {
  url: string;
  itemId?: string;
}

export const keyOfImage = ({ itemId, url }: SourceImage): string => itemId || url;

interface Modification {
  /** The request without its sources and masks. */
  settings: ImageGenerationRequest;
  images: (SourceImage & { boxes: RegionBox[] })[];
}

/**
 * Uploads the masks, creates the tasks and returns the first task's id. Each step is keyed by its content, so a retry
 * skips finished steps and repeats an unanswered request with the same key, unless the user has changed that content.
 */
export async function submitModification({ settings, images }: Modification, { once, requestKey }: SaveCall): Promise<string> {
  const masks: Record<string, string> = {};
  for (const image of images.filter(({ boxes }) => boxes.length > 0))
    masks[keyOfImage(image)] = await once(`mask ${JSON.stringify(image)}`, async () => {
      const png = await paintRegionMask(image.url, image.boxes);
      return uploadImageByCredential(new File([png], 'edit-mask.png', { type: 'image/png' }), 'image-edit-masks');
    });

  const sourcesOfTasks = settings.count > 1 ? images.map(image => [image]) : [images];
  const taskIds: string[] = [];
  for (const [index, sources] of sourcesOfTasks.entries()) {
    const request = {
      ...settings,
      sourceMaskUrls: Object.keys(masks).length > 0 ? masks : undefined,
      sourceItemIds: sources.flatMap(({ itemId }) => itemId || []),
      sourceImageUrls: sources.filter(({ itemId }) => !itemId).map(({ url }) => url),
    };
    const content = JSON.stringify([settings, sources]);
    const key = await once(`key ${content}`, async () => requestKey.part(index));
    const { task } = await once(`task ${content}`, () => imageGenerationApi.createImageGenerationTask(request, key));
    taskIds.push(task.id);
  }
  return taskIds[0];
}
