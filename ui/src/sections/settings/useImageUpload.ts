import { chooseImageFiles, uploadImageByCredential, useSave } from '../../kit';

/** Lets the user choose one image and stores it; `pick` hands on its address, and does nothing after a failure. */
export function useImageUpload(category: string, failure: string) {
  const upload = useSave([], ({ file }: { file: File }) => uploadImageByCredential(file, category), { failure });
  return {
    busy: upload.busy,
    async pick(take: (url: string) => void) {
      const [file] = await chooseImageFiles();
      const outcome = file && (await upload.run({ file }));
      if (outcome?.ok) take(outcome.value);
    },
  };
}
