/*
 * Brings files into the composer's draft and later turns a draft's attachments into the content of
 * a task. Files are checked and uploaded first, and the draft changes only once all uploads have
 * succeeded. `uploadingTo` in the drafts store names the draft being filled and also acts as a
 * lock, so a second selection is ignored meanwhile.
 */
import type { CodeTaskAttachment } from '../../../../../common/codeTask';
import { readUploadedFile } from '../../../api';
import { uploadAssistantAttachment } from '../../../api/chat';
import { toast } from '../../../kit';
import { type ComposerAttachment, draftKeyOf, sizeOf } from './drafts';
import { toastFailure } from './failures';
import type { Workspace } from './workspace';

const maxAttachments = 6;
const maxFileBytes = 20 * 1024 ** 2;
const maxSendBytes = 50 * 1024 ** 2;

/** Uploads files into the current draft: all of them that fit, or after a failure none. */
export async function addComposerAttachments(ws: Workspace, files: File[]): Promise<void> {
  const { drafts } = ws;
  if (files.length === 0 || drafts.get().uploadingTo || !ws.get().projectId) return;
  const key = draftKeyOf(ws.get());
  const current = drafts.of(key).attachments;
  // With 4 attachments in the draft and 5 files chosen, `room` is 2: the user is told of the
  // limit, and only the first 2 files are checked and uploaded.
  const room = Math.max(0, maxAttachments - current.length);
  if (files.length > room) toast.info(`最多添加 ${maxAttachments} 个附件`);
  if (room === 0) return;
  const taken = files.slice(0, room);
  const tooLarge = taken.find(({ size }) => size > maxFileBytes);
  if (tooLarge) return toast.error(`附件“${tooLarge.name || '未命名文件'}”不能超过 20MB`);
  const empty = taken.find(({ size }) => size === 0);
  if (empty) return toast.error(`附件“${empty.name || '未命名文件'}”没有内容，无法发送`);
  // `reduce` needs no starting value, because `taken` holds at least one file here.
  const total = [...current.map(sizeOf), ...taken.map(({ size }) => size)].reduce((sum, size) => sum + size);
  if (total > maxSendBytes) return toast.error('单次发送的附件总大小不能超过 50MB');

  // Nothing is awaited between the check of `uploadingTo` and this line, so two calls can't both
  // get past it.
  drafts.set({ uploadingTo: key });
  try {
    const added: ComposerAttachment[] = [];
    for (const file of taken) added.push({ file, attachment: await uploadAssistantAttachment(file) });
    const { uploadingTo } = drafts.get(); // the draft may have moved to another session
    // The attachments are read again, as they may have changed during the upload, and the limit is
    // applied once more.
    drafts.change(uploadingTo, { attachments: [...drafts.of(uploadingTo).attachments, ...added].slice(0, maxAttachments) });
  } catch (error) {
    toastFailure(error, '附件上传失败');
  }
  // The catch above swallows the failure, so the lock is released in either case.
  drafts.set({ uploadingTo: '' });
}

export async function toTaskAttachment({ file, attachment }: ComposerAttachment): Promise<CodeTaskAttachment> {
  const name = attachment.name || file?.name;
  try {
    const content = file ?? (await readUploadedFile(attachment.url));
    const mimeType = attachment.mimeType || content.type || 'application/octet-stream';
    return { name: name || 'attachment', mimeType, size: content.size, url: attachment.url, base64: await readBase64(content) };
  } catch {
    throw new Error(`无法读取附件：${name || '未命名文件'}`);
  }
}

function readBase64(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    // A data URL has its content after the comma: `data:text/plain;base64,aGk=` gives `aGk=`.
    reader.onload = () => resolve(String(reader.result).split(',').at(-1) ?? '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(content);
  });
}
