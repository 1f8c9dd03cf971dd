import type { ImageGenerationTask, VideoGenerationTask } from '../../../../common/api/creation';
import { drawPicture } from '../../drawPicture';
import type { ServerKit } from '../../kit';
import { storeFile } from '../../storage';
import { drawCover, drawVideo } from './samples';

type With<Task, Field extends keyof Task> = Task & Required<Pick<Task, Field>> & { userId: string };

export type StoredImageTask = With<ImageGenerationTask, 'recordId' | 'size' | 'imageCount'> & { transparent?: boolean };
export type StoredVideoTask = With<VideoGenerationTask, 'recordId' | 'aspectRatio' | 'resolution' | 'durationSeconds'> & {
  creationConversationId?: string;
};

/** The picture's size in pixels. A tiny custom size such as 16x9, or a very large one, is treated as a ratio. */
function pixelsOf(size: string) {
  const [width, height] = size.split('x').map(Number);
  const longSide = Math.max(width, height);
  const scale = longSide < 256 || longSide > 4096 ? 1200 / longSide : 1;
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

const variantOf = (taskId: string) => taskId.charCodeAt(taskId.length - 1);

/** Draws and stores the pictures of a task; returns their URLs. */
export function drawImages(kit: ServerKit, { id, size, imageCount, userPrompt, templateName, transparent }: StoredImageTask): string[] {
  const caption = userPrompt || templateName || '';
  return Array.from({ length: imageCount }, (_, index) => {
    const picture = drawPicture({ ...pixelsOf(size), caption, variant: variantOf(id) + index, transparent });
    return storeFile(kit, `image-${id.slice(0, 8)}-${index + 1}.png`, picture.toBuffer('image/png')).url;
  });
}

/** Draws and stores a task's video and cover. The caption serves as the subtitle, so an erase task has none. */
export function drawVideoResult(
  kit: ServerKit,
  { id, recordId, operationType, templateName, aspectRatio, durationSeconds }: StoredVideoTask,
) {
  const caption = operationType === 'subtitle_erase' ? '' : (templateName ?? '自由创作');
  const name = `video-${id.slice(0, 8)}`;
  return {
    resultVideoUrl: storeFile(kit, `${name}.webm`, drawVideo(caption, aspectRatio, durationSeconds, variantOf(recordId))).url,
    resultCoverImageUrl: storeFile(kit, `${name}.png`, drawCover(caption, aspectRatio, variantOf(recordId))).url,
  };
}
