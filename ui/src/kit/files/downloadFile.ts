import { reportUiError } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { isAbort } from '../data/outcome';
import { desktopBridge } from '../desktopBridge';
import { toast } from '../layout/toast';
import { fetchContent, saveContentAsFile } from './saveContentAsFile';

const extensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
};

/** What follows the extension of a name that was taken from an address; in “报价.v2#1.xlsx” the extension comes later. */
const query = /(\.[a-z][a-z0-9]{1,4})[?#](?![^=]*\.[a-z][a-z0-9]{1,4}([?#]|$)).*$/i;

/**
 * The name to save under: the given one or the address's last part, with an extension for known types. A "#" or "?" within a name belongs to it,
 * as in “3#仓库.pdf”; after the extension it begins the query of an address.
 */
export function downloadFileName(url: string, contentType: string, name?: string): string {
  const base = name?.replace(query, '$1') || url.split(/[?#]/)[0].split('/').pop() || 'download';
  if (/\.[a-z0-9]{2,5}$/i.test(base)) return base;
  const extension = extensions[contentType.split(';')[0].trim().toLowerCase()];
  return extension ? `${base}.${extension}` : base;
}

async function save(url: string, name?: string): Promise<void> {
  const address = desktopBridge?.resolveServerUrl ? await desktopBridge.resolveServerUrl(url) : url;
  if (!address) throw new Error('缺少下载地址');
  const content = await fetchContent(address);
  await saveContentAsFile(content, downloadFileName(address, content.type, name));
}

/** Reports a failed download and returns what to say about it; nothing if the user has stopped it. */
function explain(error: unknown): string | undefined {
  if (isAbort(error)) return;
  reportUiError(error, { kind: 'download', feature: 'conversation-attachment', operation: 'save-file' });
  const reason = sentenceOf(error, '');
  return reason ? `下载失败：${reason}` : '下载失败，请重试';
}

/** Saves a remote file to disk and reports the outcome; never rejects. */
export async function downloadFile(url: string, name?: string): Promise<void> {
  try {
    await save(url, name);
    toast.success('已开始下载');
  } catch (error) {
    const problem = explain(error);
    if (problem) toast.error(problem);
  }
}

/** Saves several remote files and reports the outcome once; `unit` follows their number, such as “张图片”. Never rejects. */
export async function downloadFiles(urls: string[], unit: string): Promise<void> {
  const outcomes = await Promise.allSettled(urls.map(url => save(url)));
  const problems = outcomes.flatMap(outcome => (outcome.status === 'rejected' ? (explain(outcome.reason) ?? []) : []));
  // Files for which the user has chosen no place are neither saved nor a problem.
  const saved = outcomes.filter(({ status }) => status === 'fulfilled').length;
  if (problems.length === 0) return void (saved > 0 && toast.success(`已开始下载 ${saved} ${unit}`));
  toast.error(saved === 0 ? problems[0] : `已开始下载 ${saved} ${unit}，另有 ${problems.length} ${unit}下载失败`);
}
