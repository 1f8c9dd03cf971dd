import { operation } from '../contract';

/** Where one file may be posted: the form's texts in their order, then the file as `file`. */
export interface UploadCredential {
  uploadUrl: string;
  method: string;
  formData: Record<string, string>;
  /** The address under which the stored file is read: this is what records keep. */
  accessUrl: string;
  objectKey: string;
  /** Bytes. */
  maxSize: number;
}

export interface CredentialRequest {
  fileName: string;
  contentType?: string;
  /** What the file is for; the server derives place and limit from it. */
  category: string;
  modelId?: string;
}

export const uploadsTable = {
  createFileUploadCredential: operation('POST /api/enterprise/uploads/file-credential')
    .takes<CredentialRequest>()
    .returns<{ credential: UploadCredential }>(),
  createImageUploadCredential: operation('POST /api/enterprise/uploads/image-credential')
    .takes<CredentialRequest>()
    .returns<{ credential: UploadCredential }>(),
};
