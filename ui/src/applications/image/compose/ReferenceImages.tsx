/*
 * Holds the user's reference images for a generation and draws the section that manages them. The
 * hook owns the list and the uploads, which start from the file chooser or from a paste, and the
 * component shows the tiles and can replace the list through the library picker. Uploads run
 * across awaits, so each carries the generation number it started in and gives up once a reset has
 * raised that number.
 */
import { type ClipboardEvent, useRef, useState } from 'react';
import { uploadImageByCredential } from '../../../api';
import type { ImageGenerationTemplate } from '../../../api/creation';
import {
  Box,
  ButtonBase,
  brandColor,
  chooseImageFiles,
  cleanTokens,
  filesFromTransfer,
  RemoveButton,
  Spinner,
  sentenceOf,
  thumbnailUrl,
  toast,
  UploadIcon,
  useLatest,
} from '../../../kit';
import { KnowledgeMediaPicker } from '../../../shared/libraryPicker';
import { CreationSection, captionBand, cropped, LibraryIcon, mediaBox, note, row } from '../../../shared/media/creation';

/** Counts the user's images, not the template's. */
const MAX_REFERENCE_IMAGES = 6;

/** The user's reference images. An upload that was started before a `reset` changes nothing. */
export function useReferenceImages() {
  const [urls, setUrls] = useState<string[]>([]);
  // A count and not a flag, because a paste can start an upload while another runs. When the first
  // of two ends, the count goes from 2 to 1 and uploading stays true.
  const [runningUploads, setRunningUploads] = useState(0);
  // A ref, so that running uploads compare against the present number and not the one from their
  // own render.
  const generation = useRef(0);
  // Read through a ref because urls may have changed since the calling function was created. With
  // four images held, two places are free.
  const freePlaces = useLatest(MAX_REFERENCE_IMAGES - urls.length);

  // The caller takes startedIn before any waiting, so a reset made while the file chooser is open
  // also cancels the upload.
  async function uploadReferenceImages(files: File[], startedIn: number) {
    const isCurrent = () => startedIn === generation.current;
    // Leaves before the count is raised, so the finally block below has nothing to balance.
    if (files.length === 0 || !isCurrent()) return;
    setRunningUploads(count => count + 1);
    try {
      const uploaded: string[] = [];
      // Uploads one after another, which keeps the order of the files. With four images held and
      // five files given, the first two are sent.
      for (const file of files.slice(0, freePlaces.current)) {
        uploaded.push(await uploadImageByCredential(file, 'mini-reference'));
        // Drops the result and skips the remaining files after a reset.
        if (!isCurrent()) return;
      }
      // Cuts again, since overlapping uploads may each have counted the same free places: four
      // images plus two batches of two would make eight. The batch is added in one go, once its
      // last file is up.
      setUrls(known => [...known, ...uploaded].slice(0, MAX_REFERENCE_IMAGES));
    } catch (error) {
      if (isCurrent()) toast.error(sentenceOf(error, '上传失败'));
    } finally {
      // A reset has already set the count to zero; lowering it for an old upload would give -1.
      if (isCurrent()) setRunningUploads(count => count - 1);
    }
  }

  return {
    urls,
    setUrls,
    uploading: runningUploads > 0,
    async choose() {
      const startedIn = generation.current;
      await uploadReferenceImages(await chooseImageFiles(true), startedIn);
    },
    paste(event: ClipboardEvent) {
      const images = filesFromTransfer(event.clipboardData).filter(file => file.type.startsWith('image/'));
      // Without an image the browser handles the paste as usual, so text can still be pasted.
      if (images.length === 0) return;
      event.preventDefault();
      if (freePlaces.current <= 0) toast.info(`最多可上传 ${MAX_REFERENCE_IMAGES} 张参考图`);
      else void uploadReferenceImages(images, generation.current);
    },
    reset() {
      generation.current++;
      setUrls([]);
      setRunningUploads(0);
    },
  };
}

const tile = { ...mediaBox, width: 86, height: 72 };
const addTile = { ...tile, ...note, border: `1px dashed ${cleanTokens.color.borderStrong}`, '&:hover': { borderColor: brandColor.main } };

interface ReferenceImagesProps {
  template?: ImageGenerationTemplate;
  references: ReturnType<typeof useReferenceImages>;
}

/**
 * Template images are shown without a remove button and stay out of the n/6 hint. The two add
 * tiles disappear once six user images are held. Confirming the library picker replaces the whole
 * list, which is why it is given the current urls as its selection.
 */
export function ReferenceImages({ template, references: { urls, setUrls, uploading, choose } }: ReferenceImagesProps) {
  const [picking, setPicking] = useState(false);
  return (
    <CreationSection title={template?.referenceLabel || '参考图'} hint={`${urls.length}/${MAX_REFERENCE_IMAGES}`}>
      <Box sx={{ ...row, gap: 1.5, flexWrap: 'wrap' }}>
        {template?.referenceImages?.map(url => (
          <Box key={url} sx={tile}>
            <Box component="img" src={thumbnailUrl(url, 200)} alt="" sx={cropped} />
            <Box sx={captionBand}>模板</Box>
          </Box>
        ))}
        {urls.map((url, index) => (
          <Box key={url} sx={{ position: 'relative' }}>
            <Box sx={tile}>
              <Box component="img" src={thumbnailUrl(url, 200)} alt={`参考图 ${index + 1}`} sx={cropped} />
            </Box>
            <RemoveButton corner label={`移除参考图 ${index + 1}`} onClick={() => setUrls(urls.filter(other => other !== url))} />
          </Box>
        ))}
        {urls.length < MAX_REFERENCE_IMAGES && (
          <>
            <ButtonBase aria-label="上传图片" disabled={uploading} onClick={choose} sx={addTile}>
              {uploading ? <Spinner /> : <UploadIcon fontSize="small" />}
              {!uploading && '上传图片'}
            </ButtonBase>
            <ButtonBase aria-label="从资料库选取图片" disabled={uploading} onClick={() => setPicking(true)} sx={addTile}>
              <LibraryIcon fontSize="small" />
              资料库选取
            </ButtonBase>
          </>
        )}
      </Box>
      <KnowledgeMediaPicker
        open={picking}
        selectedUrls={urls}
        maxSelections={MAX_REFERENCE_IMAGES}
        onConfirm={setUrls}
        onClose={() => setPicking(false)}
      />
    </CreationSection>
  );
}
