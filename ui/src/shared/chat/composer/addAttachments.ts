/*
 * Checks how many files a draft can still take, uploads that many one after another and hands the
 * whole batch to the draft store. A failure is reported to the user.
 */
import { type AssistantAttachment, uploadAssistantAttachment } from '../../../api/chat';
import type { Chat } from '../store/chatState';

export const maxAttachments = 6;

/** Uploads files into a draft: all of them, or after a failure none. */
export async function addAttachments(chat: Chat, draftKey: string, files: File[]): Promise<void> {
  const { drafts } = chat;

  async function upload(file: File): Promise<AssistantAttachment> {
    const attachment = await uploadAssistantAttachment(file);
    if (chat.sessionOf(draftKey)?.source !== 'dudarez') return attachment;
    const { url, name, mimeType } = attachment;
    // Without the relay the attachment is still sent, by its own address.
    const { relayed, ...relay } = await chat.api.relayAttachment({ url, name, mimeType }).catch(() => ({ relayed: false }));
    return relayed ? { ...attachment, ...relay } : attachment;
  }

  // One at a time, so the attachments keep the order of the files, and the first failure ends the
  // batch.
  async function uploadInOrder(files: File[]): Promise<AssistantAttachment[]> {
    const uploaded: AssistantAttachment[] = [];
    for (const file of files) uploaded.push(await upload(file));
    return uploaded;
  }

  if (files.length === 0) return;
  // Files still uploading take up room too: with 3 attached and 2 on their way, only 1 of 4 new
  // files is taken.
  const room = Math.max(0, maxAttachments - drafts.of(draftKey).attachments.length - drafts.uploadingFor(draftKey));
  if (files.length > room) chat.toast.info(`最多添加 ${maxAttachments} 个附件`);
  if (room === 0) return;
  const taken = files.slice(0, room);
  try {
    await drafts.addUploaded(draftKey, taken.length, uploadInOrder(taken));
  } catch (error) {
    chat.report(error, '上传失败');
  }
}
