import { join } from 'node:path';
import { isFile } from '../pathKinds';

const folders = ['public', 'static', '.', 'web/public', 'web/static', 'frontend/public', 'client/public'];
const marker = /<meta\s+name=["']qiwu-page["']\s+content=["']introduction["']\s*\/?>/i;
const maxBytes = 512 * 1024;
const limitMs = 8000;

/**
 * Whether an address serves an application's introduction page. Hosts of single-page applications answer every path
 * with their start page, so only a page that marks itself counts. Any failure counts as no such page.
 */
export async function hasPublishedIntroduction(address: string, request: typeof fetch = fetch): Promise<boolean> {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  if (!url.pathname.endsWith('/introduction.html')) return false;
  let body: ReadableStreamDefaultReader<Uint8Array> | undefined;
  try {
    const response = await request(url.href, {
      redirect: 'error',
      credentials: 'omit',
      headers: { 'cache-control': 'no-cache' },
      signal: AbortSignal.timeout(limitMs),
    });
    body = response.body?.getReader();
    if (!body || !response.ok || !response.headers.get('content-type')?.includes('text/html')) return false;
    const decoder = new TextDecoder();
    let text = '';
    for (let size = 0; ; ) {
      const { done, value } = await body.read();
      if (done) return marker.test(text + decoder.decode());
      size += value.length;
      if (size > maxBytes) return false;
      text += decoder.decode(value, { stream: true });
    }
  } catch {
    return false;
  } finally {
    await body?.cancel().catch(() => {}); // the stream has already failed
  }
}

/** Whether a service's folder has an introduction page of its own. */
export const hasLocalIntroduction = (folder: string) => folders.some(name => isFile(join(folder, name, 'introduction.html')));
