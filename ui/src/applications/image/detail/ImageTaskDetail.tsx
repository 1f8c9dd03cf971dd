/*
 * Shows a task together with the history of its record and runs actions on the generated images.
 * The polling hook supplies the task and history, from which a flat image list is built on each
 * render for the batch actions. Single-image buttons and batch choices end in the same states,
 * savedUrls and modified, so one save dialog and one modify dialog serve both. A batch first goes
 * through a pick dialog, which closes as the follow-up starts.
 */
import { useState } from 'react';
import type { ImageGenerationTask } from '../../../api/creation';
import { Box, Button, downloadFiles, EmptyBlock, LoadingBlock, thumbnailUrl } from '../../../kit';
import { AddToLibraryDialog } from '../../../shared/media/AddToLibraryDialog';
import { contained, MediaPickDialog, TaskDetailLayout, useActiveTasks } from '../../../shared/media/creation';
import { aspectRatioFromSize, imageTaskResults } from '../../../shared/media/generationRecords';
import { MediaPreviewDialog, type PreviewMedia } from '../../../shared/media/MediaPreviewDialog';
import { ImageModifyDialog } from '../modify/ImageModifyDialog';
import type { SourceImage } from '../modify/modification';
import { ImageHistoryCard } from './ImageHistoryCard';
import { useImageTask } from './useImageTask';

/**
 * The entries give the order of the buttons and the texts of the pick dialog. Each key also needs
 * its own branch in runBatch; without one, confirming would just close the dialog.
 */
const batchActions = {
  download: { button: '批量下载', title: '选择要下载的图片', confirmText: '下载所选图片' },
  library: { button: '批量加入资料库', title: '选择要加入资料库的图片', confirmText: '加入资料库' },
  edit: { button: '批量修改', title: '选择要修改的图片', confirmText: '开始修改' },
};
type BatchAction = keyof typeof batchActions;

/**
 * Flattens the history into one list and keeps the owning task with each image, since a
 * modification starts from that task's settings.
 */
function imagesOf(history: ImageGenerationTask[]) {
  const results = history.flatMap(task => imageTaskResults(task).map(({ url, itemId }) => ({ url, itemId, task })));
  // Drops results without an address first, then numbers the rest, so the position keeps ids
  // distinct even if two images share an address. The third image, with no itemId and address 'u',
  // gets the id 'u-2'.
  return results.filter(({ url }) => url).map((image, position) => ({ ...image, id: `${image.itemId || image.url}-${position}` }));
}

interface ImageTaskDetailProps {
  taskId: string;
  /** A modification has been submitted as a task of its own. */
  onCreated(taskId: string): void;
  /** A task of the record has started or ended. */
  onProgress(): void;
}

/**
 * Remount it for another taskId: the polling hook requires that, and the dialog states below would
 * otherwise carry over.
 */
export function ImageTaskDetail({ taskId, onCreated, onProgress }: ImageTaskDetailProps) {
  const { task, history, loading, reload } = useImageTask(taskId);
  useActiveTasks(history, onProgress);
  const [preview, setPreview] = useState<PreviewMedia>();
  const [savedUrls, setSavedUrls] = useState<string[]>();
  const [batch, setBatch] = useState<BatchAction>();
  // The modify dialog takes its template, size and model from this task, so it is stored with the
  // images.
  const [modified, setModified] = useState<{ task: ImageGenerationTask; images: SourceImage[] }>();
  // The early returns stand below all hooks, whose order must not change between renders.
  if (loading) return <LoadingBlock height="calc(100vh - 290px)" />;
  if (!task) return <EmptyBlock text="任务不存在" />;
  const images = imagesOf(history);
  const name = task.templateName || '自由创作';

  // Carries out the action that was open when the user confirmed, then closes the pick dialog.
  function runBatch(chosen: typeof images) {
    const urls = chosen.map(({ url }) => url);
    // Not awaited, so the pick dialog closes while the download goes on.
    if (batch === 'download') void downloadFiles(urls, '张图片');
    if (batch === 'library') setSavedUrls(urls);
    // One task has to supply the settings for all chosen images: with pictures from the first and
    // third generation, it is the task of whichever comes first in chosen. Needs at least one
    // image. The map strips id and task down to what SourceImage holds.
    if (batch === 'edit') setModified({ task: chosen[0].task, images: chosen.map(({ url, itemId }) => ({ url, itemId })) });
    setBatch(undefined);
  }

  return (
    <>
      <TaskDetailLayout
        task={task}
        name={name}
        historyCount={`${history.length} 次生成`}
        configuration={{
          模板: name,
          尺寸: task.aspectRatio || aspectRatioFromSize(task.size) || '-',
          数量: `${task.imageCount ?? 1} 张`,
          清晰度: task.resolution || '-',
        }}
        actions={
          images.length > 0 &&
          Object.entries(batchActions).map(([action, { button }]) => (
            <Button key={action} variant={action === 'edit' ? 'contained' : 'outlined'} onClick={() => setBatch(action as BatchAction)}>
              {button}
            </Button>
          ))
        }
      >
        {history.map((entry, index) => (
          <ImageHistoryCard
            key={entry.id}
            task={entry}
            number={index + 1}
            current={entry.id === task.id}
            onPreview={(url, previewName) => setPreview({ type: 'image', url, name: previewName })}
            onSave={url => setSavedUrls([url])}
            onModify={image => setModified({ task: entry, images: [image] })}
          />
        ))}
      </TaskDetailLayout>
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
      {savedUrls && <AddToLibraryDialog imageUrls={savedUrls} onClose={() => setSavedUrls(undefined)} />}
      {modified && <ImageModifyDialog {...modified} onCreated={onCreated} onFailed={reload} onClose={() => setModified(undefined)} />}
      {batch && (
        <MediaPickDialog
          {...batchActions[batch]}
          items={images}
          hint="选择需要操作的生成图片，可多选。"
          unit="张"
          aspectRatio="1"
          drawItem={({ url }, position) => <Box component="img" src={thumbnailUrl(url, 320)} alt={`生成图片 ${position}`} sx={contained} />}
          onClose={() => setBatch(undefined)}
          onConfirm={runBatch}
        />
      )}
    </>
  );
}
