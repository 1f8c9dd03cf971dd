/*
 * Uploads an image under a category and describes it as an archive file record, taking name, type
 * and size from the local File.
 */
import type { HrArchiveFile } from '../../../../../common/api/hr';
import { uploadImageByCredential } from '../../../api';

export const isImageFile = (file: File) => file.type.startsWith('image/');

/** Uploads an image; `label` is the fallback file name. */
export async function uploadArchiveImage(file: File, category: string, label: string): Promise<HrArchiveFile> {
  const fileUrl = await uploadImageByCredential(file, category);
  // An empty type is recorded as image/jpeg.
  return { fileName: file.name || label, fileUrl, mimeType: file.type || 'image/jpeg', fileSizeBytes: file.size };
}
