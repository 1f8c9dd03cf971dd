import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { isRecord } from '../../common/looseValues';
import { messageOf } from './accountTime';
import type { Uploaded } from './context';

type Item = Record<string, unknown>;
type UploadPicture = (bytes: Uint8Array, fileName: string, hint: string) => Promise<Uploaded>;

const picturesPerAnswer = 20;

/**
 * Copies run records, uploading up to 20 of their local screenshots and adding the addresses. Records also hold data that a page has chosen, so
 * only files that `isSnapshot` accepts are uploaded.
 */
export async function publishRunSnapshots(runs: unknown, upload: UploadPicture, isSnapshot: (path: string) => boolean): Promise<unknown> {
  let published = 0;
  const walk = async (value: unknown): Promise<unknown> => {
    if (Array.isArray(value)) {
      const copies = [];
      for (const entry of value) copies.push(await walk(entry));
      return copies;
    }
    if (!isRecord(value)) return value;
    const copy: Item = { ...value };
    const { localPath } = value;
    const isPicture = typeof localPath === 'string' && /\.(jpe?g|png)$/i.test(localPath) && isSnapshot(localPath);
    if (published < picturesPerAnswer && isPicture && (await isFile(localPath))) {
      const added = await publish(localPath, `网页技能运行现场 ${value.stepId ?? ''}`, upload);
      if (added.url) published++;
      Object.assign(copy, added);
    }
    for (const [name, field] of Object.entries(value)) if (name !== 'localPath' && name !== 'url') copy[name] = await walk(field);
    return copy;
  };
  return walk(runs);
}

/** Copies the state of a debug session, with an address for its page image. */
export async function publishDebugSnapshot(state: unknown, upload: UploadPicture): Promise<unknown> {
  if (!isRecord(state) || !isRecord(state.snapshot)) return state;
  const { localPath } = state.snapshot;
  if (typeof localPath !== 'string' || !(await isFile(localPath))) return state;
  return { ...state, snapshot: { ...state.snapshot, ...(await publish(localPath, `网页技能断点 ${state.stepId ?? ''}`, upload)) } };
}

async function publish(path: string, hint: string, upload: UploadPicture): Promise<{ url?: string; publishError?: string }> {
  try {
    return { url: (await upload(await readFile(path), basename(path), hint)).url };
  } catch (error) {
    return { publishError: messageOf(error) };
  }
}

const isFile = (path: string) =>
  stat(path).then(
    found => found.isFile(),
    () => false,
  );
