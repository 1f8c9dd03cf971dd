import { chooseImageFiles, uploadImageByCredential, useSave } from '../../kit';

/** Uploads one image that the user chooses. `pick` calls back with its URL, unless the user cancels or the upload fails. */
export function useImageUpload(category: string, failure: string) {
  const upload = useSave([], ({ file }: { file: File }) => uploadImageByCredential(file, category), { failure });
  return {
    busy: upload.busy,
    async pick(onUploaded: (url: string) => void) {
      const [file] = await chooseImageFiles();
      const outcome = file && (await upload.run({ file }));
      if (outcome?.ok) onUploaded(outcome.value);
    },
  };
}
