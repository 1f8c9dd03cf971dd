import type { HrArchiveFile } from '../../../../../common/api/hr';
import { uploadImageByCredential } from '../../../api';

export const isImageFile = (file: File) => file.type.startsWith('image/');

/** Stores an image; `label` names one that has no name of its own. */
export async function uploadArchiveImage(file: File, category: string, label: string): Promise<HrArchiveFile> {
  const fileUrl = await uploadImageByCredential(file, category);
  return { fileName: file.name || label, fileUrl, mimeType: file.type || 'image/jpeg', fileSizeBytes: file.size };
}
