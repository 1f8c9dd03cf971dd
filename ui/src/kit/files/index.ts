export { uploadDocumentFile, uploadFileByCredential, uploadImageByCredential } from '../../api';
export { FileDrop, useFileDrag } from './FileDrop';
export { FileTiles, type ShownFile } from './FileTiles';
export { FileTypeIcon } from './FileTypeIcon';
export { ImagePreviewProvider, type ImagePreviewRequest, useImagePreview } from './ImagePreviewProvider';
export { ImageUploadField } from './ImageUploadField';
export { type PreviewImage, PreviewResourceSession } from './previewSession';
export { RemoveButton } from './RemoveButton';
export { type FileIntake, type FileIntakeOptions, type IntakeFile, isAccepted, useFileIntake } from './useFileIntake';
