/*
 * Uploads photos into the form's draft and, for a new fixed asset, lets the AI fill blank fields
 * from one of them. Adding and recognising share one lock, so a second request made during a run
 * is dropped, not queued. Results go into the form through updater functions, which build on the
 * images present when an upload ends.
 */
import { useEffect, useRef, useState } from 'react';
import { assetApi } from '../../api';
import { type FormStore, sentenceOf, toast } from '../../kit';
import { type AssetDraft, categoryChoices, valuesFromReading, withCover } from './assetForm';
import type { AssetCategories } from './useAssetCategories';

export interface AssetPhotos {
  uploading: boolean;
  recognizing: boolean;
  busy: boolean;
  notice: string;
  add(files: File[]): Promise<void>;
  /** Stores one photo as the cover and lets the AI fill the blank fields from it. */
  recognize(files: File[]): Promise<void>;
  remove(index: number): void;
}

/** The photos of a draft: uploaded one after another, and recognised by the AI on request. */
export function useAssetPhotos(
  form: FormStore<AssetDraft>,
  categories: AssetCategories,
  onBusyChange?: (busy: boolean) => void,
): AssetPhotos {
  const [step, setStep] = useState<'uploading' | 'recognizing'>();
  const [notice, setNotice] = useState('');
  // A ref changes at once, whereas the step state changes only with the next render and would let
  // a quick second call through.
  const running = useRef(false);
  const left = useRef(false);
  useEffect(() => {
    // Strict Mode runs the cleanup and then the effect again in development; without this reset
    // the hook would count as left from then on.
    left.current = false;
    return () => {
      left.current = true;
    };
  }, []);

  async function runExclusively(work: () => Promise<void>) {
    if (running.current) return;
    running.current = true;
    onBusyChange?.(true);
    setStep('uploading');
    // The work must handle its own errors: if it rejected, the lines below would not run and the
    // lock would stay set.
    await work();
    running.current = false;
    setStep(undefined);
    onBusyChange?.(false);
  }
  const showError = (error: unknown, fallback: string) => left.current || toast.error(sentenceOf(error, fallback));

  async function readFirst(file: File) {
    const photo = await assetApi.uploadAssetPhoto(file);
    // The cover is set before recognition starts, so the photo is kept even if the AI or the
    // categories fail.
    form.set(({ images }) => ({ images: withCover(images, photo) }));
    setStep('recognizing');
    try {
      const [reading, list] = await Promise.all([assetApi.recognizeAssetPhoto(photo.fileUrl), categories.need()]);
      if (left.current) return;
      form.fillEmpty(valuesFromReading(reading, categoryChoices(list, 'fixed')));
      setNotice('AI 识别结果已回填到表单，请核对后保存。');
      toast.info('AI 识别结果已回填，请核对资产信息');
    } catch {
      if (!left.current) toast.error('识别失败，请手动填写');
    }
  }

  return {
    uploading: step === 'uploading',
    recognizing: step === 'recognizing',
    busy: step !== undefined,
    notice,
    async add(files) {
      if (!files.length) return;
      await runExclusively(async () => {
        for (const file of files) {
          // Leaving stops the files that have not been started yet. A failed upload does not stop
          // the ones after it.
          if (left.current) return;
          try {
            const photo = await assetApi.uploadAssetPhoto(file);
            form.set(({ images }) => ({ images: [...images, photo] }));
          } catch (error) {
            showError(error, '照片上传失败');
          }
        }
      });
    },
    async recognize([file]) {
      if (!file) return;
      if (form.values.id || form.values.assetType !== 'fixed') return toast.info('AI 识别仅支持固定资产');
      await runExclusively(() => readFirst(file).catch(error => void showError(error, 'AI 识别图片上传失败')));
    },
    remove: index => form.set(({ images }) => ({ images: images.filter((_, at) => at !== index) })),
  };
}
