import { desktopBridge } from '../desktopBridge';
import { plainFileName } from './plainFileName';

/**
 * Hands content to the browser's download under a name. On the desktop it resolves when the file has been saved, and rejects with an
 * `AbortError` if the user chooses no place for it.
 */
export async function saveContentAsFile(content: Blob, name: string): Promise<void> {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = plainFileName(name);
  const saved = endOfDownload(link.href);
  document.body.append(link);
  link.click();
  link.remove();
  // The browser reads the address after the click has returned.
  setTimeout(() => URL.revokeObjectURL(link.href), 1000);
  await saved;
}

/** A plain browser doesn't tell. */
function endOfDownload(address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    if (!desktopBridge?.onDownloadEnd) return resolve();
    const stop = desktopBridge.onDownloadEnd(({ url, state }) => {
      if (url !== address) return;
      stop();
      if (state === 'completed') resolve();
      else reject(state === 'cancelled' ? new DOMException('已取消保存', 'AbortError') : new Error('文件没有保存成功，请重试'));
    });
  });
}

/**
 * The bytes at an address. A link to the address itself must not be used to save them: browsers ignore its `download` when the file is on
 * another host, and open the file in place of the page.
 */
export async function fetchContent(address: string): Promise<Blob> {
  const answer = await fetch(address);
  if (!answer.ok) throw new Error(`下载请求失败（HTTP ${answer.status}）`);
  return answer.blob();
}
