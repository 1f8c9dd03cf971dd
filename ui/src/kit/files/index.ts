export { uploadFileByCredential, uploadImageByCredential } from '../../api';
export { FileDrop, useFileDrag } from './FileDrop';
export { FileTiles } from './FileTiles';
export { useImagePreview } from './ImagePreviewProvider';
export { ImageUploadField } from './ImageUploadField';
export { loadImage } from './loadImage';
export type { PreviewImage } from './previewSession';
export { RemoveButton } from './RemoveButton';
export { type FileIntake, isAccepted, useFileIntake } from './useFileIntake';
