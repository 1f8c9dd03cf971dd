import { plainFileName } from './plainFileName';

/** Hands content to the browser's download under a name. */
export function saveContentAsFile(content: Blob, name: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = plainFileName(name);
  document.body.append(link);
  link.click();
  link.remove();
  // The browser reads the address after the click has returned.
  setTimeout(() => URL.revokeObjectURL(link.href), 1000);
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
