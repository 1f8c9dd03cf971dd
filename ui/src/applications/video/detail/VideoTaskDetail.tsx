/*
 * Shows the versions of one generation task as cards and offers batch actions on them. The
 * versions come from polling the task's record, and that one list feeds the cards, the batch
 * candidates and the progress report. Cards and the batch dialog both put versions to be saved
 * into the same state, which opens the library dialog. Retry, erase and redo end by reading the
 * versions again.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import type { VideoGenerationTask } from '../../../api/creation';
import { Button, useRecord } from '../../../kit';
import { AddToLibraryDialog } from '../../../shared/media/AddToLibraryDialog';
import { TaskDetailLayout, useActiveTasks } from '../../../shared/media/creation';
import type { PreviewMedia } from '../../../shared/media/MediaPreviewDialog';
import { isSameStyle } from '../compose/videoCreation';
import { secondsText } from '../videoRecords';
import { isErase, useVersionActions, useVersions, type VideoVersion } from './useVersions';
import { type VideoBatchAction, VideoBatchDialog } from './VideoBatchDialog';
import { VideoVersionCard } from './VideoVersionCard';

interface VideoTaskDetailProps {
  /**
   * The task the user opened. Its card is marked as current, and it stands in as the only version
   * while the record has no tasks to show.
   */
  task: VideoGenerationTask;
  /** A version has started or ended. */
  onProgress(): void;
  onPreview(videoUrl: string): void;
  onPreviewReference(media: PreviewMedia): void;
}

const toLibraryVideo = (version: VideoVersion) => ({ url: version.resultVideoUrl!, name: `${version.templateName || '视频生成'}.mp4` });

export function VideoTaskDetail({ task, onProgress, onPreview, onPreviewReference }: VideoTaskDetailProps) {
  const { versions, reload } = useVersions(task);
  useActiveTasks(versions, onProgress);
  const { retry, erase, redo, busy } = useVersionActions(reload);
  // Needed only to learn whether the template is a same-style one. Until that is known the
  // reference video stays hidden, so a template's example doesn't flash up first.
  const template = useRecord('video-template', task.templateId || undefined, id => enterpriseApi.getVideoGenerationTemplate(id));
  // The candidates are fixed when the dialog opens, so that a version that finishes later doesn't join a paid batch.
  const [batch, setBatch] = useState<{ action: VideoBatchAction; candidates: VideoVersion[] }>();
  // One version from a card or several from a batch. A batch save sets this and then clears batch,
  // so the library dialog takes the batch dialog's place.
  const [saved, setSaved] = useState<VideoVersion[]>();
  // There is at least one version, because useVersions falls back to the opened task. The name and
  // configuration above the history describe this version, even when a later one was opened.
  const [oldest] = versions;
  const videos = versions.filter(({ status, resultVideoUrl }) => status === 'completed' && resultVideoUrl);
  // Erase results can be downloaded and saved but not erased or redone. With two finished
  // generations and one finished erase, download offers three videos and redo two.
  const generations = videos.filter(version => !isErase(version));

  // Without candidates there is no button at all.
  const batchButton = (action: VideoBatchAction, label: string, candidates: VideoVersion[], disabled = false) =>
    candidates.length > 0 && (
      <Button variant={action === 'redo' ? 'contained' : 'outlined'} disabled={disabled} onClick={() => setBatch({ action, candidates })}>
        {label}
      </Button>
    );

  return (
    <>
      <TaskDetailLayout
        task={oldest}
        name={oldest.templateName || '视频生成'}
        historyCount={`${versions.length} 个版本`}
        configuration={{
          模板: oldest.templateName || '自由创作',
          比例: oldest.aspectRatio || '-',
          时长: secondsText(oldest.durationSeconds) || '-',
          清晰度: oldest.resolution || '-',
        }}
        actions={
          <>
            {batchButton('download', '批量下载', videos)}
            {batchButton('library', '批量加入资料库', videos)}
            {batchButton('subtitle', '批量去字幕', generations, busy)}
            {batchButton('redo', '批量重做', generations, busy)}
          </>
        }
      >
        {versions.map(version => (
          <VideoVersionCard
            key={version.id}
            version={version}
            current={version.id === task.id}
            busy={busy}
            hideReferenceVideo={template.loading || isSameStyle(template.value?.template)}
            onPreview={onPreview}
            onPreviewReference={onPreviewReference}
            onSave={() => setSaved([version])}
            onErase={() => erase([version.id])}
            onRedo={() => redo([version])}
            onRetry={() => retry(version.id)}
          />
        ))}
      </TaskDetailLayout>
      {batch && <VideoBatchDialog {...batch} reload={reload} onSave={setSaved} onClose={() => setBatch(undefined)} />}
      {saved && <AddToLibraryDialog videos={saved.map(toLibraryVideo)} onClose={() => setSaved(undefined)} />}
    </>
  );
}
