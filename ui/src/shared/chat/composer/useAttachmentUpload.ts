/*
 * Uploads files for a chat draft and reports whether any are still on their way. addFiles cuts the
 * list to the free room, raises the count and hands the promise of uploadInOrder to the draft
 * store, which is given it before the uploads have finished. upload handles a single file and, for
 * sessions of one source, also asks for a relay.
 */
import { useState } from 'react';
import { type AssistantAttachment, uploadAssistantAttachment } from '../../../api/chat';
import type { Chat } from '../store/chatState';
import { maxAttachments } from '../store/drafts';

/** Uploads files into the draft that is open when they are added: all of them, or after a failure none. */
export function useAttachmentUpload(chat: Chat, draftKey: string) {
  const [uploadingCount, setUploadingCount] = useState(0);

  async function upload(file: File): Promise<AssistantAttachment> {
    const attachment = await uploadAssistantAttachment(file);
    if (chat.sessionOf(draftKey)?.source !== 'dudarez') return attachment;
    const { url, name, mimeType } = attachment;
    // Without the relay the attachment is still sent, by its own address.
    const { relayed, ...relay } = await chat.api.relayAttachment({ url, name, mimeType }).catch(() => ({ relayed: false }));
    return relayed ? { ...attachment, ...relay } : attachment;
  }

  async function uploadInOrder(files: File[]): Promise<AssistantAttachment[]> {
    const uploaded: AssistantAttachment[] = [];
    for (const file of files) uploaded.push(await upload(file));
    return uploaded;
  }

  async function addFiles(files: File[]) {
    if (files.length === 0) return;
    // Files still uploading take up room as well. If the limit were 10, with 6 attached and 3
    // uploading, one more file would be taken and the others dropped without a message.
    const room = maxAttachments - chat.drafts.of(draftKey).attachments.length - uploadingCount;
    if (room <= 0) return chat.toast.info(`最多添加 ${maxAttachments} 个附件`);
    const taken = files.slice(0, room);
    setUploadingCount(count => count + taken.length);
    try {
      await chat.drafts.addUploaded(draftKey, uploadInOrder(taken));
    } catch (error) {
      chat.report(error, '上传失败');
    }
    setUploadingCount(count => count - taken.length);
  }

  return { uploading: uploadingCount > 0, addFiles };
}
