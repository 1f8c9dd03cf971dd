/*
 * Saves pictures or videos to a place in the library. Pictures go in a single request when there
 * are no videos. Videos go one after another, first the upload and then the entry that points to
 * it.
 */
import { enterpriseApi, uploadKnowledgeFile } from '../../api';
import { fetchVideo, type KnowledgePlace } from '../../api/library';
import type { SaveCall } from '../../kit';

export interface LibraryVideo {
  url: string;
  name?: string;
}

function videoFileName({ url, name }: LibraryVideo): string {
  if (name) return name;
  // Cuts query and fragment: a/clip.mp4?x=1 gives clip.mp4, and a path ending in a slash gives the
  // default.
  return url.split(/[?#]/)[0].split('/').pop() || 'video.mp4';
}

/** A retry continues with the video that failed: those before it are in the library already. */
export async function saveToLibrary(
  { videos, imageUrls }: { videos: LibraryVideo[]; imageUrls: string[] },
  place: KnowledgePlace,
  { once, requestKey }: SaveCall,
): Promise<void> {
  if (videos.length === 0) {
    await enterpriseApi.createKnowledgeSourcesFromImages({ ...place, imageUrls }, requestKey);
    return;
  }
  for (const [index, video] of videos.entries()) {
    const fileName = videoFileName(video);
    // The step's key holds the video's position, so a retry needs the same order.
    const { fileUrl, originalName, fileSize, mimeType } = await once(`upload-${index}`, async () => {
      const content = await fetchVideo(video.url);
      return uploadKnowledgeFile(new File([content], fileName, { type: content.type || 'video/mp4' }));
    });
    // Removes the last extension: a.b.mp4 becomes a.b.
    const title = fileName.replace(/\.[^.]*$/, '') || '视频';
    const fields = { ...place, title, filePath: fileUrl, originalFileName: originalName, fileSize, mimeType };
    await once(`item-${index}`, () => enterpriseApi.createKnowledgeSourceFromFile(fields, requestKey.part(index)));
  }
}
