import { rethrowConnectionError } from '../../lostConnection';

interface UploadCredential {
  uploadUrl: string;
  method?: string;
  /** Form fields sent before the file, in this order. */
  formData: Record<string, unknown>;
  accessUrl: string;
  maxSize?: number;
}

/** Reads the platform's upload credential; throws if it is incomplete. */
export function readCredential(answer: { credential?: Partial<UploadCredential> }, refusal: string): UploadCredential {
  const { credential } = answer;
  if (!credential?.uploadUrl || !credential.accessUrl || !credential.formData) throw new Error(refusal);
  return credential as UploadCredential;
}

/** Uploads a file and returns the address at which the platform reads it. */
export async function uploadFile(credential: UploadCredential, file: File, failure: string, signal?: AbortSignal): Promise<string> {
  const form = new FormData();
  for (const [name, value] of Object.entries(credential.formData)) form.append(name, String(value ?? ''));
  form.append('file', file);
  const request = { method: credential.method || 'POST', body: form, signal };
  const response = await fetch(credential.uploadUrl, request).catch(rethrowConnectionError);
  if (!response.ok) throw new Error(`${failure}（${response.status}）`);
  return String(credential.accessUrl);
}
