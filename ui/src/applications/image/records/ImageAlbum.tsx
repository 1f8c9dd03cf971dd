/*
 * Shows the result images of the given records as tiles; a click previews an image or, in batch
 * mode, changes the selection. The parent owns the selected ids and gets a new list through
 * onSelect, while the images and their ids are derived from the records on each render. The batch
 * bar downloads the chosen images or adds them to the library. The previewed image and the urls to
 * be added are local state, each driving its own dialog.
 */
import { type ReactNode, useState } from 'react';
import type { ImageGenerationRecord } from '../../../api/creation';
import { Box, Button, brandColor, CheckIcon, cleanTokens, downloadFiles, EmptyBlock, PickCard, thumbnailUrl, uiColors } from '../../../kit';
import { AddToLibraryDialog } from '../../../shared/media/AddToLibraryDialog';
import { captionBand, centred, contained, mediaBox, panel, row, tileGrid, toggled } from '../../../shared/media/creation';
import { taskResultImageUrls } from '../../../shared/media/generationRecords';
import { MediaPreviewDialog, type PreviewMedia } from '../../../shared/media/MediaPreviewDialog';

interface ImageAlbumProps {
  records: ImageGenerationRecord[];
  /** The ids of the selected images; absent outside the batch mode. */
  selected?: string[];
  /**
   * Receives the whole new selection, not just the clicked id. It is built from the visible
   * choices, so ids hidden by a search are left out at the next click.
   */
  onSelect(ids: string[]): void;
  /** Rendered between the images and the batch bar. */
  below: ReactNode;
}

/**
 * The limit given to toggled and shown in the batch bar.
 */
const maxSelected = 9;

/**
 * Uses all tasks of a record, or its latest task when the list is missing or empty; a record with
 * neither adds nothing. An id joins the task id and the image's position, so the second image of
 * task t1 is "t1-1". Ids therefore stay valid across reloads as long as a task keeps the order of
 * its images.
 */
const albumImages = (records: ImageGenerationRecord[]) =>
  records
    .flatMap(({ tasks, latestTask }) => (tasks?.length ? tasks : (latestTask ?? [])))
    .flatMap(task => taskResultImageUrls(task).map((url, index) => ({ id: `${task.id}-${index}`, url, task })));

/**
 * Batch mode depends on selected being present, not on its length: an empty array is truthy, so
 * the bar and the marks show before anything is picked.
 */
export function ImageAlbum({ records, selected, onSelect, below }: ImageAlbumProps) {
  const [preview, setPreview] = useState<PreviewMedia>();
  // The urls as they were when the button was pressed, so the open dialog keeps its images if the
  // selection changes. Clearing them unmounts the dialog.
  const [savedUrls, setSavedUrls] = useState<string[]>();
  const images = albumImages(records);
  // Selected images that the search hides are neither counted nor acted on.
  const chosen = images.filter(({ id }) => selected?.includes(id));
  // In the order of the tiles, not of the clicks, because chosen is filtered from images;
  // chosenUrls follows the same order.
  const chosenIds = chosen.map(({ id }) => id);
  const chosenUrls = chosen.map(({ url }) => url);
  return (
    <>
      {images.length === 0 && <EmptyBlock text="没有可查看的图片" />}
      <Box sx={tileGrid(168)}>
        {images.map(({ id, url, task: { userPrompt, templateName } }, index) => (
          <PickCard
            key={id}
            aria-label={`${selected ? '选择' : '预览'}图片 ${index + 1}`}
            chosen={chosenIds.includes(id)}
            onPick={() =>
              selected
                ? onSelect(toggled(chosenIds, id, maxSelected))
                : setPreview({ type: 'image', url, name: templateName || '生成图片' })
            }
            sx={{ ...mediaBox, aspectRatio: '1' }}
          >
            <Box component="img" loading="lazy" src={thumbnailUrl(url, 480)} alt={userPrompt || '生成图片'} sx={contained} />
            <Box title={userPrompt || templateName || '生成任务'} sx={captionBand}>
              {templateName || '自由创作'}
            </Box>
            {selected && <SelectionMark chosen={chosenIds.includes(id)} />}
          </PickCard>
        ))}
      </Box>
      {below}
      {selected && (
        <Box sx={{ ...panel, ...row, position: 'sticky', bottom: 0, mt: 'auto', px: 2, py: 1, boxShadow: cleanTokens.shadow.floating }}>
          <Box sx={{ flex: 1 }}>
            已选 {chosen.length}/{maxSelected} 张
          </Box>
          <Button variant="outlined" disabled={chosen.length === 0} onClick={() => downloadFiles(chosenUrls, '张图片')}>
            下载
          </Button>
          <Button variant="contained" disabled={chosen.length === 0} onClick={() => setSavedUrls(chosenUrls)}>
            加入资料库
          </Button>
        </Box>
      )}
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
      {savedUrls && <AddToLibraryDialog imageUrls={savedUrls} onClose={() => setSavedUrls(undefined)} />}
    </>
  );
}

/**
 * Sits in the top right corner of the nearest positioned ancestor. An unchosen tile keeps an empty
 * translucent circle, which shows that it can be picked.
 */
function SelectionMark({ chosen }: { chosen: boolean }) {
  const circle = { position: 'absolute', top: 8, right: 8, width: 22, height: 22, borderRadius: '50%', border: '2px solid' };
  return (
    <Box sx={{ ...centred, ...circle, color: uiColors.surface, backgroundColor: chosen ? brandColor.main : 'rgba(15, 23, 42, 0.3)' }}>
      {chosen && <CheckIcon sx={{ fontSize: 14 }} />}
    </Box>
  );
}
