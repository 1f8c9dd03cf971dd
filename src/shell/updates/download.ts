/*
 * Downloads an installer as a stream, reporting progress and rejecting a body of the wrong length.
 * Chunks pass from the response through `received`, which translates connection errors, and
 * `counted`, which measures them, into a temporary part file.
 */
import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { noConnection } from '../../lostConnection';
import { replaceFileWhenComplete } from '../../replaceFile';

interface Progress {
  transferred: number;
  total: number;
  percent?: number;
  bytesPerSecond: number;
}
interface Options {
  fetch(url: string): Promise<Response>;
  /** Used if the response has no content length. */
  fileSize?: number;
  onProgress(progress: Progress): void;
}
const sampleMs = 250;
const incomplete = '安装包下载不完整，请重试';

/** Streams an installer to a file, which appears only once it is complete. */
export async function downloadFile(url: string, path: string, { fetch, fileSize = 0, onProgress }: Options) {
  await mkdir(dirname(path), { recursive: true });
  const response = await fetch(url).catch(cause => {
    throw new Error(noConnection, { cause });
  });
  const { ok, body } = response;
  if (!ok || !body) throw new Error(`下载安装包失败（${response.status}）`);
  // A missing header gives 0 and falls back to `fileSize`. If that is 0 too, the size is unknown:
  // no percentage is reported and the length check is skipped.
  const total = Number(response.headers.get('content-length')) || fileSize;
  let transferred = 0;
  let sample = { at: Date.now(), transferred };

  // Wraps just the reading side, so errors from writing the file keep their own message.
  async function* received(body: AsyncIterable<Uint8Array>) {
    try {
      yield* body;
    } catch (cause) {
      throw new Error(incomplete, { cause }); // the connection was lost
    }
  }
  async function* counted(body: AsyncIterable<Uint8Array>) {
    for await (const chunk of body) {
      yield chunk;
      transferred += chunk.length;
      const elapsedMs = Date.now() - sample.at;
      if (elapsedMs < sampleMs) continue;
      // The speed covers the time since the last sample: 500,000 bytes in 250 ms give 2,000,000
      // per second. The percentage stops at 99 because the length is not yet checked.
      onProgress({
        transferred,
        total,
        percent: total ? Math.min(99, Math.round((100 * transferred) / total)) : undefined,
        bytesPerSecond: Math.round(((transferred - sample.transferred) * 1000) / elapsedMs),
      });
      sample = { at: Date.now(), transferred };
    }
  }
  await replaceFileWhenComplete(path, async part => {
    await pipeline(counted(received(body)), createWriteStream(part));
    if (total && total !== transferred) throw new Error(incomplete);
  });
  return { transferred, total: total || transferred };
}
