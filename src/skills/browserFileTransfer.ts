import type { WebContents } from 'electron';
import type { FileForPage } from '../../common/skill/fileTransfer';
import { callInFrame } from '../callInPage';
import { download } from '../download';
import { pageCall } from '../pageScript';

const MAX_FILE_BYTES = 50 * 1024 * 1024;
const fetchMs = 30_000;
const unknownType = 'application/octet-stream';

interface Request {
  /** The active page; refused if it is missing or not a web page. */
  webContents: unknown;
  hint?: string;
}
type UploadBuffer<Uploaded> = (bytes: Uint8Array, fileName: string, contentType?: string, hint?: string) => Promise<Uploaded>;

/** Puts a file from the server into a page's file field. Returns a message for the user. */
export async function uploadFileToActiveBrowserPage({ webContents, fileUrl, hint = '' }: Request & { fileUrl: string }): Promise<string> {
  const page = assertWebPage(webContents);
  const { bytes, type } = await readResponse(fetch(fileUrl, { signal: AbortSignal.timeout(fetchMs) }));
  const file: FileForPage = { base64: bytes.toString('base64'), name: fileNameFromUrl(fileUrl, type), type, hint };
  const answer = await ask(page, 'fillFileInput', file);
  if (!answer?.message) throw new Error(answer?.error || '文件填入失败');
  return answer.message;
}

/** Takes the main picture or file of a page, with the page's own sign-in, and hands it to `uploadBuffer`. */
export async function captureActiveBrowserMedia<Uploaded>({
  webContents,
  hint = '',
  uploadBuffer,
}: Request & { uploadBuffer: UploadBuffer<Uploaded> }): Promise<Uploaded> {
  const page = assertWebPage(webContents);
  const found = await ask(page, 'findMedia', hint);
  if (!found?.url) throw new Error(found?.error || '页面上没有找到匹配的图片或文件');
  const { url } = found;
  const options = { session: page.session, signal: AbortSignal.timeout(fetchMs) };
  const { bytes, type } = await readResponse(url.startsWith('data:') ? fetch(url) : download(url, options));
  return uploadBuffer(bytes, fileNameFromUrl(found.url, type), type, hint);
}

function assertWebPage(given: unknown): WebContents {
  const page = given as WebContents | null | undefined;
  if (!page || page.isDestroyed()) throw new Error('当前没有可操作的内嵌浏览器页面');
  if (!/^https?:/i.test(page.getURL())) throw new Error('当前不是可操作的网页，请先打开一个普通网页');
  return page;
}

/** Call the frame directly: a call to the page waits for the load to finish, which some pages never do. */
const ask = (page: WebContents, call: string, argument: unknown) =>
  callInFrame<{ message?: string; url?: string; error?: string } | undefined>(page, pageCall(call, argument), { userGesture: true });

async function readResponse(asked: Promise<Response>): Promise<{ bytes: Buffer; type: string }> {
  const response = await asked;
  if (!response?.ok) throw new Error(`下载文件失败：${response?.status || '网络错误'}`);
  const checkSize = (bytes: number) => {
    if (bytes > MAX_FILE_BYTES) throw new Error('文件超过 50MB，暂不支持上传');
  };
  checkSize(Number(response.headers.get('content-length')));
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.length;
    checkSize(size);
    pieces.push(piece);
  }
  return { bytes: Buffer.concat(pieces), type: response.headers.get('content-type') || unknownType };
}

function fileNameFromUrl(url: string, contentType: string): string {
  const fallback = `file-${Date.now()}`;
  try {
    const name = decodeURIComponent(new URL(url).pathname.split('/').at(-1) ?? '');
    if (name.includes('.')) return safeFileName(name, fallback);
  } catch {
    // an address that can't be decoded names no file
  }
  return `${fallback}.${contentType.split(';')[0].split('/')[1]?.trim() || 'bin'}`;
}

const safeFileName = (name: string, fallback: string) => (name.split(/[\\/]/).at(-1) ?? '').replace(/[:*?"<>|]/g, '').trim() || fallback;
