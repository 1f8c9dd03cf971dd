/*
 * Uploads files of several kinds straight to the storage host and fetches stored ones back. The
 * usual path is a type check, a credential from enterpriseApi, a size check against that
 * credential, and a form post, after which the credential's accessUrl is the result. Uploads that
 * report progress go through postWithProgress, the others through sendForm; toForm builds the body
 * for both. Both also examine the form's files after a network failure, so that an unreadable file
 * is named as the cause.
 */
import { archiveFiles, type LicenseDownloadRequest } from '../../../common/api/archive';
import { fillPath } from '../../../common/api/contract';
import type { UploadCredential } from '../../../common/api/uploads';
import { enterpriseApi } from './clients';
import { rememberFileHost } from './fileHosts';
import { getAuthToken, readJson, serverOrigin } from './request';
import { sendForm, unreadableFileIn } from './sendForm';

// Files never pass through the product API: a credential says where one file may be posted, and records store the address from which it is
// read afterwards.

export interface UploadedFile {
  fileUrl: string;
  originalName: string;
  fileSize: number;
  /**
   * Can be empty: uploadFileByCredential passes on the browser's type unchanged, while `uploaded`
   * falls back to anyType.
   */
  mimeType: string;
}

type OnProgress = (percent: number) => void;

/**
 * Stands in when the browser does not know a file's type and leaves it empty.
 */
const anyType = 'application/octet-stream';
const isImage = (file: File) => file.type.startsWith('image/');
/**
 * Goes by the name, so a document whose type the browser does not know is still accepted. Capitals
 * pass too, as in 'A.PDF'.
 */
const isDocument = (file: File) => /\.(pdf|docx?)$/i.test(file.name);
/**
 * Rounds down so that a message does not promise more than the limit: 10.5 MB is shown as 10.
 */
const wholeMb = (bytes: number) => Math.floor(bytes / 1024 / 1024);

/**
 * Unlike fileCredential, this leaves an unknown type undefined instead of sending anyType, and
 * uploadKnowledgeFile then takes the type from the credential's form data.
 */
async function createKnowledgeUploadCredential(file: File): Promise<UploadCredential> {
  const { credential } = await enterpriseApi.createFileUploadCredential({
    fileName: file.name || 'file',
    contentType: file.type || undefined,
    category: 'knowledge-files',
  });
  return credential;
}

export async function uploadKnowledgeFile(file: File, onProgress?: OnProgress, signal?: AbortSignal): Promise<UploadedFile> {
  const credential = await createKnowledgeUploadCredential(file);
  if (file.size > credential.maxSize) throw new Error('文件超过大小限制');
  const givenType = credential.formData['Content-Type'];
  // A part without a type would be sent as application/octet-stream. The Blob has the same content
  // but no name, which is why the name is passed separately below.
  const typed = !file.type && givenType ? new Blob([file], { type: givenType }) : file;
  // The limit of 900,000 ms gives a large file 15 minutes; the other callers set none.
  await postWithProgress(credential, typed, file.name || 'document', {
    onProgress,
    signal,
    timeoutMs: 900_000,
    networkError: '网络错误，请检查网络连接后重试',
  });
  // For a nameless file the last part of the object key serves as name: 'a/b/c.md' gives 'c.md'.
  return {
    fileUrl: credential.accessUrl,
    originalName: file.name || credential.objectKey.split('/').pop() || 'document',
    fileSize: file.size,
    mimeType: file.type || givenType || '',
  };
}

export async function uploadResumeFile(file: File, onProgress?: OnProgress): Promise<UploadedFile> {
  // Checked before the credential is requested, so a wrong file causes no request.
  if (!isDocument(file)) throw new Error('仅支持 PDF、DOC 或 DOCX 简历');
  const credential = await fileCredential(file, 'recruitment-resumes');
  if (file.size > credential.maxSize) throw new Error('文件超过大小限制');
  await postWithProgress(credential, file, file.name, { onProgress });
  return uploaded(credential, file);
}

/**
 * Accepts any type of file. The result has field names of its own, not those of UploadedFile.
 */
export async function uploadOfferAttachment(file: File, onProgress?: OnProgress) {
  const credential = await fileCredential(file, 'recruitment-offer-attachments');
  if (file.size > credential.maxSize) throw new Error(`附件大小不能超过 ${wholeMb(credential.maxSize)}MB`);
  await postWithProgress(credential, file, file.name, { onProgress });
  // Progress events may be missing or stop short, so completion is reported explicitly once the
  // host has accepted the file.
  onProgress?.(100);
  return { fileName: file.name, fileUrl: credential.accessUrl, mimeType: file.type || anyType, fileSize: file.size };
}

export async function uploadDocumentFile(file: File, category: string, onProgress?: OnProgress): Promise<UploadedFile> {
  // Images are recognised by their type and documents by their name; one of the two is enough.
  if (!isImage(file) && !isDocument(file)) throw new Error('仅支持图片、PDF、DOC 或 DOCX文件');
  const credential = await fileCredential(file, category);
  if (file.size > credential.maxSize) throw new Error(`文件大小不能超过 ${wholeMb(credential.maxSize)}MB`);
  await postWithProgress(credential, file, file.name, { onProgress });
  onProgress?.(100);
  return uploaded(credential, file);
}

/**
 * Returns only the address. The category is sent with the request for an image credential, which
 * is a separate operation from the one for other files.
 */
export async function uploadImageByCredential(file: File, category = 'images'): Promise<string> {
  if (!isImage(file)) throw new Error('仅支持图片上传');
  const { credential } = await enterpriseApi.createImageUploadCredential({
    fileName: file.name || 'image.jpg',
    contentType: file.type || 'image/jpeg',
    category,
  });
  return post(credential, file, '图片上传失败');
}

export async function uploadFileByCredential(file: File, category = 'files'): Promise<UploadedFile> {
  // Images and other files have separate credential operations; the rest of the path is the same
  // for both.
  const { credential } = isImage(file)
    ? await enterpriseApi.createImageUploadCredential({ fileName: file.name || 'image.jpg', contentType: file.type, category })
    : await enterpriseApi.createFileUploadCredential({ fileName: file.name || 'document', contentType: file.type || anyType, category });
  if (file.size > credential.maxSize) throw new Error(`文件大小不能超过 ${Math.ceil(credential.maxSize / 1024 / 1024)}MB`);
  const fileUrl = await post(credential, file, '文件上传失败');
  return { fileUrl, originalName: file.name, fileSize: file.size, mimeType: file.type };
}

/** Uploads an accounting voucher, as an image or any other file; returns its address. */
export const uploadVoucherFile = (file: File): Promise<string> => uploadPaper(file, 'finance-vouchers', 'voucher', '凭证');

/** Uploads a delivery note or another stock document; returns its address. */
export const uploadSupplyDocument = (file: File): Promise<string> => uploadPaper(file, 'supply-chain-documents', 'movement', '单据');

/**
 * The noun names the document in the error messages. Images take the image path instead, with that
 * path's messages.
 */
async function uploadPaper(file: File, category: string, defaultName: string, noun: string): Promise<string> {
  if (isImage(file)) return uploadImageByCredential(file, category);
  const credential = await fileCredential(file, category, defaultName);
  if (file.size > credential.maxSize) throw new Error(`${noun}不能超过 ${wholeMb(credential.maxSize)}MB`);
  // Calls sendForm itself because `post` gives no name: here a nameless file is sent under the
  // same default name that the credential was requested for.
  const response = await sendForm(credential.uploadUrl, {
    method: credential.method,
    body: toForm(credential, file, file.name || defaultName),
  });
  if (!response.ok) throw new Error(`${noun}上传失败（${response.status}）`);
  return credential.accessUrl;
}

export async function uploadLicenseFile(file: File): Promise<{ fileUrl: string; fileName: string }> {
  // A PDF is recognised by its type here, not by its name, so a PDF without a type is refused.
  if (!isImage(file) && file.type !== 'application/pdf') throw new Error('证照仅支持图片或 PDF 文件');
  const credential = await fileCredential(file, 'enterprise-licenses', 'license-file');
  if (file.size > credential.maxSize) throw new Error(`证照文件超过上传限制（${wholeMb(credential.maxSize)}MB）`);
  return { fileUrl: await post(credential, file, '证照上传失败'), fileName: file.name || '证照文件' };
}

export async function uploadReferenceVideo(file: File, modelId: string): Promise<string> {
  // An empty type is refused as well, since it does not start with 'video/'.
  if (!file.type.startsWith('video/')) throw new Error('仅支持视频上传');
  const { credential } = await enterpriseApi.createFileUploadCredential({
    fileName: file.name || 'reference-video.mp4',
    contentType: file.type || 'video/mp4',
    category: 'video-reference',
    modelId,
  });
  return post(credential, file, '视频上传失败');
}

/**
 * Does not check the type; an archive without one is announced as application/zip.
 */
export async function uploadCodeArchive(file: File): Promise<string> {
  const { credential } = await enterpriseApi.createFileUploadCredential({
    fileName: file.name || 'code-app.zip',
    contentType: file.type || 'application/zip',
    category: 'code-artifacts',
  });
  if (file.size > credential.maxSize) throw new Error(`应用压缩包超过上传限制（${wholeMb(credential.maxSize)}MB）`);
  return post(credential, file, '应用上传失败');
}

/**
 * Also returns the object key, which identifies the stored file independently of its address.
 */
export async function uploadAssistantFile(file: File): Promise<{ url: string; objectKey: string }> {
  const credential = await fileCredential(file, 'assistant-files', 'file');
  return { url: await post(credential, file, '附件上传失败'), objectKey: credential.objectKey };
}

/** Saves a watermarked copy of a licence as a download. */
export async function downloadLicenseFile(licenseId: string, request: LicenseDownloadRequest, context: string): Promise<void> {
  // The server first prepares the copy and answers with an id, under which the file is then
  // fetched.
  const { downloadId, fileName } = await enterpriseApi.createEnterpriseLicenseDownload(licenseId, request, context);
  const path = fillPath(archiveFiles.licenseFile.route, { id: downloadId });
  // A plain link cannot send the Authorization header, so the content is fetched here and saved
  // through a temporary link.
  const response = await fetch(serverOrigin + path, { headers: { Authorization: `Bearer ${getAuthToken()}` } });
  if (!response.ok) throw new Error(String((await readJson(response)).error || `证照下载失败：${response.status}`));
  const link = document.createElement('a');
  link.href = URL.createObjectURL(await response.blob());
  link.download = fileName || '证照文件';
  link.click();
  // Without this the page would hold on to the copy until it is closed.
  URL.revokeObjectURL(link.href);
}

/**
 * Without a default name, a nameless file is announced with an empty name. Callers check maxSize
 * themselves, as their messages differ.
 */
async function fileCredential(file: File, category: string, defaultName?: string): Promise<UploadCredential> {
  const { credential } = await enterpriseApi.createFileUploadCredential({
    fileName: file.name || (defaultName ?? ''),
    contentType: file.type || anyType,
    category,
  });
  return credential;
}

function uploaded(credential: UploadCredential, file: File): UploadedFile {
  return { fileUrl: credential.accessUrl, originalName: file.name, fileSize: file.size, mimeType: file.type || anyType };
}

/** The body of an upload. Every upload goes through here, so the server's file hosts are noted here too. */
function toForm(credential: UploadCredential, file: Blob, name?: string): FormData {
  rememberFileHost(credential.accessUrl);
  const form = new FormData();
  // Appended before the file, so the host has read these fields by the time the file's bytes
  // begin.
  for (const [field, value] of Object.entries(credential.formData)) form.append(field, value);
  // Without a third argument a File keeps its own name, while a plain Blob would be sent as
  // 'blob'.
  if (name) form.append('file', file, name);
  else form.append('file', file);
  return form;
}

/**
 * The address comes from the credential; the host's answer is only checked for its status. The
 * failure text is put before that status, as in '图片上传失败：403'.
 */
async function post(credential: UploadCredential, file: File, failure: string): Promise<string> {
  const response = await sendForm(credential.uploadUrl, { method: credential.method, body: toForm(credential, file) });
  if (!response.ok) throw new Error(`${failure}：${response.status}`);
  return credential.accessUrl;
}

interface ProgressOptions {
  onProgress?: OnProgress;
  signal?: AbortSignal;
  /**
   * Zero, the default, means no time limit.
   */
  timeoutMs?: number;
  /**
   * Shown when the connection fails although the file itself can still be read.
   */
  networkError?: string;
}

/**
 * Uses XMLHttpRequest because it reports how much of the body has been sent. The promise settles
 * once, through whichever of the load, error, timeout and abort handlers runs.
 */
function postWithProgress(
  credential: UploadCredential,
  file: Blob,
  name: string,
  { onProgress, signal, timeoutMs = 0, networkError = '网络错误，请稍后重试' }: ProgressOptions,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    const form = toForm(credential, file, name);
    const abort = () => request.abort();
    // Returns a handler rather than rejecting at once; the next line therefore calls the result.
    const fail = (message: string) => () => reject(new Error(message));
    // A signal that is already aborted fires no further event, so the listener added below would
    // miss it.
    if (signal?.aborted) return fail('上传已取消')();
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      // Counts the bytes of the whole form, not just the file: 1 of 3 gives 33. Without a known
      // total there is nothing to divide by, and no report is made.
      if (lengthComputable) onProgress?.(Math.round((loaded / total) * 100));
    };
    // A load event only means that an answer came, whatever its status, so refusals have to be
    // told apart here.
    request.onload = () => (request.status >= 200 && request.status < 300 ? resolve() : reject(new Error(`上传失败 (${request.status})`)));
    // Reading the form's files takes a moment, so the promise rejects slightly after the failure
    // itself.
    request.onerror = async () => reject((await unreadableFileIn(form)) ?? new Error(networkError));
    request.ontimeout = fail('上传超时，请检查文件大小或网络状况');
    request.onabort = fail('上传已取消');
    // Runs after success, failure, timeout and abort alike, so a long-lived signal does not keep
    // finished requests.
    request.onloadend = () => signal?.removeEventListener('abort', abort);
    signal?.addEventListener('abort', abort);
    request.open(credential.method, credential.uploadUrl);
    request.timeout = timeoutMs;
    request.send(form);
  });
}

/** The content of a file that was uploaded earlier. Its address needs no sign-in. */
export async function readUploadedFile(url: string): Promise<Blob> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`文件下载失败：${response.status}`);
  return response.blob();
}
