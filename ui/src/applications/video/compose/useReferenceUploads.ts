/*
 * Uploads files for a creation and writes the returned addresses into its values. The operations
 * run through uploading, which lists their target for as long as the work takes, so that cards can
 * show a spinner and submitting can be held back. The addresses are merged into the values of that
 * later moment by functional updates, because the user can go on editing during an upload. A
 * failure ends in a toast.
 */
import { type Dispatch, type SetStateAction, useState } from 'react';
import { uploadImageByCredential, uploadReferenceVideo } from '../../../api';
import type { VideoModelOption } from '../../../api/creation';
import { sentenceOf, toast } from '../../../kit';
import { type CreationValues, referenceImageLimit } from './videoCreation';

export type FrameField = 'firstFrameUrl' | 'lastFrameUrl';
/** The value that an upload is for; its card shows a spinner. */
type VideoUploadTarget = FrameField | 'referenceImages' | 'referenceVideoUrl' | 'slotImages';

/**
 * 524288000 bytes; a file of exactly this size is still accepted.
 */
const maxVideoBytes = 500 * 1024 * 1024;
const uploadImage = (file: File) => uploadImageByCredential(file, 'video-reference');
export const imagesAmong = (files: File[]) => files.filter(file => file.type.startsWith('image/'));

/** Uploads the materials of a creation and puts their addresses among its values. */
export function useReferenceUploads(values: CreationValues, setValues: Dispatch<SetStateAction<CreationValues>>, model?: VideoModelOption) {
  // A target can be listed twice while two uploads for it overlap. Each one takes out a single
  // entry when it ends, so isUploading stays true until the last is done.
  const [targets, setTargets] = useState<VideoUploadTarget[]>([]);

  /** Returns whether the work succeeded; a failure is reported. */
  async function uploading(target: VideoUploadTarget, failure: string, work: () => Promise<void>): Promise<boolean> {
    setTargets(running => [...running, target]);
    try {
      await work();
      return true;
    } catch (error) {
      toast.error(sentenceOf(error, failure));
      return false;
    } finally {
      setTargets(running => running.toSpliced(running.indexOf(target), 1));
    }
  }

  const uploadFrame = (frame: FrameField, file: File) =>
    uploading(frame, '上传失败', async () => {
      const url = await uploadImage(file);
      setValues(known => ({ ...known, [frame]: url }));
    });

  return {
    isUploading: (target: VideoUploadTarget) => targets.includes(target),
    busy: targets.length > 0,
    uploadFrame,

    async addReferenceImages(files: File[]) {
      const limit = referenceImageLimit(model);
      const freePlaces = limit - values.referenceImages.length;
      if (freePlaces <= 0) return toast.info(`当前模型最多支持 ${limit} 张参考图`);
      await uploading('referenceImages', '上传失败', async () => {
        // Other files are dropped before the cut and take no places: with two places free, a text
        // file and three images upload the first two images. If one upload fails, Promise.all
        // rejects and none of the batch is added.
        const urls = await Promise.all(imagesAmong(files).slice(0, freePlaces).map(uploadImage));
        // The free places were counted before the upload, and images may have been added since.
        // Cutting again keeps the limit: 8 known and 2 new images become 9 if the limit is 9.
        setValues(known => ({ ...known, referenceImages: [...known.referenceImages, ...urls].slice(0, limit) }));
      });
    },

    async fillEmptyFrames(images: File[]) {
      const empty = (['firstFrameUrl', 'lastFrameUrl'] as const).filter(frame => !values[frame]);
      // Fills one frame after the other and stops at the first failure; a frame filled before it
      // stays. If only the last frame is empty, it takes the first image and the others are
      // unused.
      for (const [index, frame] of empty.slice(0, images.length).entries()) if (!(await uploadFrame(frame, images[index]))) return;
    },

    async uploadVideo(file: File) {
      if (!file.type.startsWith('video/')) return toast.error('请选择视频文件作为参考视频');
      if (file.size > maxVideoBytes) return toast.error('参考视频不能超过 500MB');
      await uploading('referenceVideoUrl', '视频上传失败', async () => {
        const referenceVideoUrl = await uploadReferenceVideo(file, model?.id ?? '');
        setValues(known => ({ ...known, referenceVideoUrl }));
      });
    },

    /** Assigns the images to the slots in order, all or none. They are dropped if another template was chosen meanwhile. */
    async fillSlots(indexes: number[], images: File[], failure: string) {
      await uploading('slotImages', failure, async () => {
        const filled: Record<number, string> = {};
        // With indexes 1 and 3, the first image goes to slot 1 and the second to slot 3; surplus
        // images are ignored. The addresses gather in filled and reach the values only after the
        // last upload.
        for (const [place, index] of indexes.slice(0, images.length).entries()) filled[index] = await uploadImage(images[place]);
        // Here values is from the render in which the upload began, and known is the current
        // state.
        setValues(known => (known.templateId === values.templateId ? { ...known, slotImages: { ...known.slotImages, ...filled } } : known));
      });
    },
  };
}
