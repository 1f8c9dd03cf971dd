import { listOf } from '../../common/looseValues';
import { maxPackageBytes, tooLarge } from './library/skillPackage';

/** The server endpoints that the tools use, relative to the device API and authenticated with the device token. */
const paths = {
  skills: '/skills',
  skill: (name: string) => `/skills/${encodeURIComponent(name)}`,
  mcpServers: '/mcp-servers',
  mcpServer: (name: string) => `/mcp-servers/${encodeURIComponent(name)}`,
  backup: (kind: string, name: string) => `/skill-backups/${kind}/${encodeURIComponent(name)}`,
  imageTasks: '/image-tasks',
  imageTask: (id: string) => `/image-tasks/${encodeURIComponent(id)}`,
  upload: '/upload',
};

export interface CloudSkill {
  name: string;
  description?: string;
  version?: string;
}
export interface CloudMcpServer {
  name: string;
  description?: string;
  version?: string;
  config?: unknown;
}
interface ImageTask {
  status: 'pending' | 'running' | 'completed' | 'failed';
  /** Web addresses of the finished pictures. */
  images?: string[];
  error?: string;
}

/** A response with an error status. */
export class ServerRefusal extends Error {
  constructor(
    readonly status: number,
    sentence?: string,
  ) {
    super(sentence || `服务器返回 ${status}`);
  }
}

// Together these limits are shorter than the engine's tool timeout.
const requestMs = 20_000;
const transferMs = 35_000;

export function createDeviceApi({ base, token }: { base: string; token: string }) {
  // biome-ignore lint/suspicious/noExplicitAny: each operation has its own response shape
  async function send(path: string, init: RequestInit = {}, limitMs = requestMs): Promise<any> {
    const response = await fetch(base + path, {
      ...init,
      headers: { authorization: `Bearer ${token}`, ...init.headers },
      signal: AbortSignal.timeout(limitMs),
    }).catch(error => {
      throw new Error(`无法连接服务器：${error.cause?.message ?? error.message}`, { cause: error });
    });
    // biome-ignore lint/suspicious/noExplicitAny: as above
    const answer: any = await response.json().catch(() => undefined);
    if (!response.ok) throw new ServerRefusal(response.status, answer?.error?.message ?? answer?.error);
    return answer ?? {};
  }
  const sendJson = (method: string, path: string, body: unknown) =>
    send(path, { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) });

  return {
    skills: async (): Promise<CloudSkill[]> => listOf((await send(paths.skills)).skills),
    /** One skill, with the address of its package. */
    skill: async (name: string): Promise<CloudSkill & { downloadUrl?: string }> => (await send(paths.skill(name))).skill ?? {},
    mcpServers: async (): Promise<CloudMcpServer[]> => listOf((await send(paths.mcpServers)).mcpServers),
    mcpServer: async (name: string): Promise<CloudMcpServer> => (await send(paths.mcpServer(name))).mcpServer ?? {},
    saveBackup: (kind: string, name: string, backup: { description: string; content: string }) =>
      sendJson('PUT', paths.backup(kind, name), backup),
    dropBackup: (kind: string, name: string) => send(paths.backup(kind, name), { method: 'DELETE' }),

    startImageTask: async (task: object): Promise<string> => String((await sendJson('POST', paths.imageTasks, task)).taskId ?? ''),
    imageTask: (id: string): Promise<ImageTask> => send(paths.imageTask(id)),
    /** Uploads a picture and returns its address. */
    async upload(content: Uint8Array, name: string, type: string): Promise<string> {
      const form = new FormData();
      form.append('file', new Blob([content as Uint8Array<ArrayBuffer>], { type }), name);
      const { url, data } = await send(paths.upload, { method: 'POST', body: form }, transferMs);
      if (!(url || data?.url)) throw new Error('服务端未返回文件链接');
      return url || data.url;
    },

    /** Downloads a skill's package. The token is sent only to the server itself. */
    downloadPackage: (address: string) =>
      download(new URL(address, `${base}/`), {
        maxBytes: maxPackageBytes,
        tooLarge,
        headers: new URL(address, `${base}/`).origin === new URL(base).origin ? { authorization: `Bearer ${token}` } : {},
      }),
  };
}
export type DeviceApi = ReturnType<typeof createDeviceApi>;

/** Downloads a web address, up to a size limit. */
export async function download(
  address: string | URL,
  { maxBytes, tooLarge, headers }: { maxBytes: number; tooLarge: string; headers?: Record<string, string> },
): Promise<Buffer> {
  const url = new URL(address);
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error('下载地址无效');
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(transferMs) }).catch(error => {
    throw new Error(`下载失败：${error.cause?.message ?? error.message}`);
  });
  if (!response.ok || !response.body) throw new ServerRefusal(response.status);
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body as unknown as AsyncIterable<Uint8Array>) {
    size += piece.length;
    if (size > maxBytes) throw new Error(tooLarge);
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
