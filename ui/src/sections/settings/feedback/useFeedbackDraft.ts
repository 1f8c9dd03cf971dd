/*
 * Holds the content of one feedback and sends it. Text and category live in React state, pictures
 * in an uploader that mirrors its list into state. Edits pass through a wrapper that renews the
 * request key, and a successful submit empties text and pictures for the next feedback.
 */
import { useEffect, useRef, useState } from 'react';
import { createRequestId, feedbackApi, getDiagnosticsSnapshot } from '../../../api';
import { createFeedbackImageUploader, type PendingImage } from './imageUploader';

const draftKey = 'qiwu-feedback-draft';

/** The feedback being written. It survives closing the dialog; its description also survives a reload of the window. */
export function useFeedbackDraft() {
  const [category, setCategory] = useState('bug');
  const [description, setDescription] = useState(() => sessionStorage.getItem(draftKey) ?? '');
  const [images, setImages] = useState<PendingImage[]>([]);
  const eventId = useRef(createRequestId());
  const uploader = useRef<ReturnType<typeof createFeedbackImageUploader>>(undefined);
  useEffect(() => {
    // Created in the effect because a disposed uploader accepts no more files; a rerun needs a new
    // one.
    uploader.current = createFeedbackImageUploader((file, signal) => feedbackApi.uploadImage(file, signal), setImages);
    return uploader.current.dispose;
  }, []);

  /** The request key changes with the content, so resending the same feedback creates no duplicate. */
  const changing =
    <Input, Answer>(change: (input: Input) => Answer) =>
    (input: Input) => {
      eventId.current = createRequestId();
      return change(input);
    };
  const describe = changing((text: string) => {
    setDescription(text);
    sessionStorage.setItem(draftKey, text);
  });

  return {
    category,
    description,
    images,
    describe,
    chooseCategory: changing(setCategory),
    addImages: changing((files: File[]) => uploader.current?.add(files) ?? ''),
    removeImage: changing((localId: number) => uploader.current?.remove(localId)),
    // Keeps the request key, since the same file is uploaded again.
    retryImage: (localId: number) => uploader.current?.retry(localId),
    async submit(chosenCategory: string) {
      // The title takes its first 80 code points; spreading the text avoids cutting an emoji in
      // half.
      const text = description.trim();
      await feedbackApi.create({
        eventId: eventId.current,
        platform: 'desktop',
        category: chosenCategory,
        title: [...text].slice(0, 80).join(''),
        description: text,
        diagnostics: getDiagnosticsSnapshot(),
        imageIds: images.flatMap(({ image }) => image?.id ?? []),
      });
      // Reached only when the create succeeded; a failure leaves content and key for another try.
      uploader.current?.clear();
      describe('');
    },
  };
}
export type FeedbackDraft = ReturnType<typeof useFeedbackDraft>;
