/*
 * Sends a file to the server as a multipart form under the device's credential and returns the
 * link it was stored under. Token and address are read anew for each upload, so a changed binding
 * takes effect without a new uploader.
 */
import { apiBase as configuredBase } from '../env';
import type { DeviceStore, Uploaded } from './context';

interface UploadOptions {
  store: Pick<DeviceStore, 'getState'>;
  apiBase?(): string;
}

/** Uploads bytes to the server. The signal must abort on sign-out, so that files are never sent with the next account's credential. */
export function createUpload({ store, apiBase = configuredBase }: UploadOptions) {
  return async (
    bytes: Uint8Array,
    fileName: string,
    { contentType, hint, signal }: { contentType?: string; hint?: string; signal?: AbortSignal } = {},
  ): Promise<Uploaded> => {
    // Checked before the token is read, so a call made after the abort never picks up the
    // credential of a later account.
    signal?.throwIfAborted();
    const { deviceToken } = store.getState();
    if (!deviceToken) throw new Error('设备未绑定');
    const form = new FormData();
    form.append('file', new Blob([bytes as Uint8Array<ArrayBuffer>], { type: contentType || 'application/octet-stream' }), fileName);
    if (hint) form.append('hint', hint);
    const answer = await fetch(`${apiBase()}/upload`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${deviceToken}` },
      body: form,
      signal,
    });
    // `fetch` resolves for error statuses too, so they have to be turned into exceptions here.
    if (!answer.ok) throw new Error(`上传失败：${answer.status}`);
    const stored = (await answer.json()) as { url?: string; fileName?: string; data?: { url?: string } } | null;
    // The link may stand at the top level or under `data`; the top level wins.
    const url = stored?.url || stored?.data?.url;
    if (!url) throw new Error('服务端未返回文件链接');
    return { url, fileName: stored?.fileName || fileName };
  };
}
export type Upload = ReturnType<typeof createUpload>;
