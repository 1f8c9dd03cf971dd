/*
 * Fetches a remote file into memory, picks a name from the given one or the address, and hands
 * both to the browser's download. The address first goes through the desktop bridge where that can
 * resolve it. Failures of these steps end in one catch, which reports them and shows a toast.
 */
import { reportUiError } from '../../api';
import { errorMessageOf } from '../data/outcome';
import { desktopBridge } from '../layout/desktopBridge';
import { toast } from '../layout/toast';
import { saveContentAsFile } from './saveContentAsFile';

const extensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
};

/** The name to save under: the given one or the address's last part, with an extension for known types. */
export function downloadFileName(url: string, contentType: string, name?: string): string {
  const base = (name || url.split(/[?#]/)[0].split('/').pop() || '').split(/[?#]/)[0] || 'download';
  // A name that already ends like `a.png` is kept, whatever the content type says.
  if (/\.[a-z0-9]{2,5}$/i.test(base)) return base;
  // Parameters and case are dropped first: `IMAGE/PNG; q=1` is looked up as `image/png`.
  const extension = extensions[contentType.split(';')[0].trim().toLowerCase()];
  return extension ? `${base}.${extension}` : base;
}

/** Saves a remote file to disk and reports the outcome; never rejects. */
export async function downloadFile(url: string, name?: string): Promise<void> {
  try {
    const address = desktopBridge?.resolveServerUrl ? await desktopBridge.resolveServerUrl(url) : url;
    // An empty address would make `fetch` load the current page.
    if (!address) throw new Error('缺少下载地址');
    const answer = await fetch(address);
    if (!answer.ok) throw new Error(`下载请求失败（HTTP ${answer.status}）`);
    const content = await answer.blob();
    saveContentAsFile(content, downloadFileName(address, content.type, name));
    toast.success('已开始下载');
  } catch (error) {
    // A cancelled download is neither reported nor shown as a failure.
    if (error instanceof DOMException && error.name === 'AbortError') return;
    reportUiError(error, { kind: 'download', feature: 'conversation-attachment', operation: 'save-file' });
    const reason = errorMessageOf(error, '');
    toast.error(reason ? `下载失败：${reason}` : '下载失败，请重试');
  }
}
