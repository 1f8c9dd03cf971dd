import { randomUUID } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import { readFile, rm, stat } from 'node:fs/promises';
import { BlockList } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AiDownloadRequest, DownloadItem } from '../browser';
import { shortened } from '../shortFileName';
import type { DownloadAttachment } from './context';
import { contentTypeOf, safeBaseName } from './filePaths';
import type { TaskSlot } from './taskSlot';
import type { Upload } from './upload';

const sizeLimit = 500 * 1024 * 1024;
const publicTestMs = 8000;
const credentialKey = /^(auth_key|expire|expires|expiration|signature|sig|token|policy|credential|x-(amz|oss)-.+)$/i;

/** Captures the files that the AI downloads during a task, so that they are sent with the task's result. */
export function createAiDownloads({ slot, upload }: { slot: TaskSlot; upload: Upload }) {
  return function handleAiBrowserDownload({ url, fileName, mimeType, totalBytes, item }: AiDownloadRequest): boolean {
    const holder = slot.holder;
    // Only the result of an `execute` task carries files; during other tasks a download is handled normally.
    if (!holder?.downloads || !item) return false;
    const name = safeBaseName(fileName || `download-${Date.now()}`);
    const prefix = `qiwu-ai-download-${randomUUID()}-`;
    const path = join(tmpdir(), prefix + shortened(name, prefix));
    try {
      item.setSavePath(path);
    } catch {
      return false; // fall back to the browser's normal handling
    }
    const ended = new Promise<string>(done => item.once('done', (_event, state) => done(state)));
    // Aborted by a stop, and also when the account is signed out.
    const { signal } = holder.controller;
    if (signal.aborted) cancel(item);
    else signal.addEventListener('abort', () => cancel(item), { once: true });
    holder.downloads.push(
      takeOver({ url, name, mimeType, totalBytes, item, path, ended, signal }, (bytes, contentType) =>
        upload(bytes, name, { contentType, signal }),
      ).catch(() => undefined), // a failed download is left out of the result
    );
    return true;
  };
}

interface TakenOver extends Pick<AiDownloadRequest, 'url' | 'mimeType' | 'totalBytes'> {
  name: string;
  item: DownloadItem;
  path: string;
  ended: Promise<string>;
  signal: AbortSignal;
}

function cancel(item: DownloadItem) {
  try {
    item.cancel();
  } catch {
    // it has ended already
  }
}

async function takeOver(
  { url, name, mimeType, totalBytes, item, path, ended, signal }: TakenOver,
  uploadFile: (bytes: Uint8Array, contentType: string) => Promise<{ url: string; fileName: string }>,
): Promise<DownloadAttachment | undefined> {
  const contentType = mimeType || contentTypeOf(name);
  const attachment = (address: string, named: string, source: DownloadAttachment['source']): DownloadAttachment => ({
    type: 'file',
    name: named,
    fileName: named,
    url: address,
    fileUrl: address,
    mimeType: contentType,
    source,
  });
  try {
    if ((await isOnInternet(url)) && (await isServedToAnyone({ url, mimeType, totalBytes }, signal))) {
      cancel(item);
      return attachment(url, name, 'public_url');
    }
    if ((await ended) !== 'completed' || (await stat(path)).size > sizeLimit) return undefined;
    const stored = await uploadFile(await readFile(path), contentType);
    return attachment(stored.url, stored.fileName, 'uploaded');
  } finally {
    await rm(path, { force: true }).catch(() => {}); // the system empties its temporary folder itself
  }
}

const localNetworks = new BlockList();
for (const network of ['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16'])
  localNetworks.addSubnet(network.split('/')[0], Number(network.split('/')[1]), 'ipv4');
localNetworks.addAddress('::', 'ipv6');
localNetworks.addAddress('::1', 'ipv6');
localNetworks.addSubnet('fc00::', 7, 'ipv6');
localNetworks.addSubnet('fe80::', 10, 'ipv6');

/** Whether the server and colleagues elsewhere can reach the address: its host is not on this computer or in its local network. */
export async function isOnInternet(url: string) {
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) return false;
  const host = new URL(url).hostname.replace(/^\[|\]$/g, '');
  if (!/[.:]/.test(host)) return false; // only a local network knows a name without a domain
  const found = await lookup(host, { all: true }).catch(() => []);
  return found.length > 0 && found.every(({ address, family }) => !localNetworks.check(address, family === 6 ? 'ipv6' : 'ipv4'));
}

/** Whether the address serves this same file without the browser's sign-in. */
export async function isServedToAnyone(
  { url, mimeType, totalBytes }: Pick<AiDownloadRequest, 'url' | 'mimeType' | 'totalBytes'>,
  stop?: AbortSignal,
) {
  if ([...new URL(url).searchParams.keys()].some(key => credentialKey.test(key))) return false;
  try {
    const answer = await fetch(url, {
      method: 'HEAD',
      signal: AbortSignal.any([AbortSignal.timeout(publicTestMs), ...(stop ? [stop] : [])]),
    });
    if (!answer.ok) return false;
    // A login page also returns a success status; type and length distinguish it from the file.
    const type = bareType(answer.headers.get('content-type'));
    if (!type || type !== bareType(mimeType)) return false;
    if (totalBytes && totalBytes > 0) return Number(answer.headers.get('content-length')) === totalBytes;
    return type !== 'text/html';
  } catch {
    return false;
  }
}

const bareType = (type: string | null | undefined) => type?.split(';')[0].trim().toLowerCase();
