/*
 * Uploads the legal application's files and tracks progress and failure for the component that
 * uses the hook.
 */
import { useRef, useState } from 'react';
import type { LegalAttachment } from '../../../../common/api/legal';
import { uploadFileByCredential } from '../../api';
import { sentenceOf } from '../../kit';

/**
 * `isImage` relies on the type the browser reports; a file without one counts as no image.
 */
export async function uploadLegalFile(file: File, category: string): Promise<LegalAttachment> {
  const { originalName, fileUrl, fileSize } = await uploadFileByCredential(file, category);
  return { name: originalName, url: fileUrl, size: fileSize, isImage: file.type.startsWith('image/') };
}

/** Uploads files one after another and reports each at once, so that a failure keeps the files uploaded before it. */
export function useLegalUpload(
  category: string,
  failure: string,
  onUploaded: (file: LegalAttachment) => void | Promise<void>,
  onBusyChange?: (busy: boolean) => void,
) {
  const [uploading, setUploading] = useState(false);
  const [error, setError] = useState<string>();
  // A ref changes at once, while `uploading` keeps its old value until the next render, so only
  // the ref can stop a second call made in between.
  const running = useRef(false);
  const setBusy = (busy: boolean) => {
    running.current = busy;
    setUploading(busy);
    onBusyChange?.(busy);
  };
  return {
    uploading,
    error,
    setError,
    async add(files: File[]) {
      // Calls during a running upload are ignored, not queued.
      if (running.current || files.length === 0) return;
      setBusy(true);
      setError(undefined);
      try {
        // `onUploaded` is awaited too, so its failure also ends the loop and is shown.
        for (const file of files) await onUploaded(await uploadLegalFile(file, category));
      } catch (cause) {
        setError(sentenceOf(cause, failure));
      } finally {
        setBusy(false);
      }
    },
  };
}
