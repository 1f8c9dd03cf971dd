import { operation } from '../contract';

/** Permits one upload: a multipart form with the given fields in order, then the file as `file`. */
export interface UploadCredential {
  uploadUrl: string;
  method: string;
  formData: Record<string, string>;
  /** The URL of the stored file, which is the value to save in records. */
  accessUrl: string;
  objectKey: string;
  /** Bytes. */
  maxSize: number;
}

export interface CredentialRequest {
  fileName: string;
  contentType?: string;
  /** What the file is for; the server derives the storage path and size limit from it. */
  category: string;
  modelId?: string;
}

export const uploadsTable = {
  createFileUploadCredential: operation('POST /api/enterprise/uploads/file-credential')
    .takes<CredentialRequest>()
    .unkeyed()
    .returns<{ credential: UploadCredential }>(),
  createImageUploadCredential: operation('POST /api/enterprise/uploads/image-credential')
    .takes<CredentialRequest>()
    .unkeyed()
    .returns<{ credential: UploadCredential }>(),
};
