import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { shortened } from '../../shortFileName';

const maxBytes = 50 * 1024 * 1024;

interface Options {
  userDataDir: string;
  fetch(url: string, init: { signal: AbortSignal }): Promise<Response>;
}

/** Turns documents of the server's library into local files that a web skill can upload. */
export function createRemoteMaterials({ userDataDir, fetch }: Options) {
  const folder = join(userDataDir, 'rpa-materials');
  return {
    /** Downloads the items that have a web address and returns their local paths. The same address and name give the same path. */
    async materialize(items: unknown): Promise<string[]> {
      const paths: string[] = [];
      for (const item of Array.isArray(items) ? items.slice(0, 50) : []) {
        const url = String(item?.url ?? '').trim();
        if (!/^https?:\/\//i.test(url)) continue;
        const name = String(item.name ?? '').replace(/[\\/:*?"<>|]/g, '') || `资料-${Date.now()}`;
        const explain = (cause: Error): never => {
          throw new Error(`资料“${name}”下载失败，请检查网络后重试`, { cause });
        };
        const response = await fetch(url, { signal: AbortSignal.timeout(30_000) }).catch(explain);
        if (!response.ok) throw new Error(`资料“${name}”下载失败（${response.status}）`);
        const body = await readBody(response).catch(explain);
        if (!body) throw new Error(`资料“${name}”超过 50MB`);
        await mkdir(folder, { recursive: true });
        const prefix = `qiwu-rpa-material-${createHash('sha256').update(url).digest('hex').slice(0, 20)}-`;
        const path = join(folder, prefix + shortened(name, prefix));
        await writeFile(path, body, { mode: 0o600 });
        paths.push(path);
      }
      return paths;
    },
  };
}

/** Stops as soon as the body is too large, whatever length was declared, and returns undefined. */
async function readBody(response: Response): Promise<Buffer | undefined> {
  if (Number(response.headers.get('content-length')) > maxBytes) return undefined;
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > maxBytes) return undefined;
  }
  return Buffer.concat(chunks);
}
