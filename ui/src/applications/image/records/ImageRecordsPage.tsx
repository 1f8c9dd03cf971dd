/*
 * Shows image generation records either as rows that open a task or as an album of their images.
 * useImageRecords holds the loaded pages and their query, while this page holds the view, the
 * typed text and the batch selection. Typing filters the loaded records at once; Enter or the
 * search button sends the text to the server as a keyword. Every load is told whether the album is
 * showing, since an album may need several pages to fill.
 */
import { useState } from 'react';
import { type ImageGenerationRecord, type ImageGenerationTask, isActiveStatus } from '../../../api/creation';
import { Box, Button, EmptyBlock, ErrorIcon, ImageIcon, LoadingBlock, Spinner, thumbnailUrl, useOncePerRequest } from '../../../kit';
import { cropped, LoadMoreButton, note, RecordRow, RecordsLayout } from '../../../shared/media/creation';
import { firstResultImageUrl, formatShortDateTime, latestRecordTask } from '../../../shared/media/generationRecords';
import { ImageAlbum } from './ImageAlbum';
import { useImageRecords } from './useImageRecords';

interface ImageRecordsPageProps {
  /** The page stays mounted while it is hidden. */
  shown: boolean;
  /**
   * Decides the first scope and whether the layout is given a scope at all.
   */
  isEnterpriseAdmin: boolean;
  /** Each increase reloads the first page without a loading state. */
  refreshToken: number;
  onOpenTask(taskId: string): void;
}

/**
 * Ignores case and outer spaces, so " cat " finds "Black Cat". Missing texts count as empty, and
 * an empty search matches every record because each string includes "".
 */
function matches(record: ImageGenerationRecord, typed: string): boolean {
  const task = latestRecordTask(record);
  return [task?.userPrompt, task?.templateName, record.userPrompt].some(text =>
    (text ?? '').toLowerCase().includes(typed.trim().toLowerCase()),
  );
}

export function ImageRecordsPage({ shown, isEnterpriseAdmin, refreshToken, onOpenTask }: ImageRecordsPageProps) {
  // The argument only seeds the hook's state; later changes of scope go through loadFirst.
  const list = useImageRecords(isEnterpriseAdmin ? 'enterprise' : 'mine');
  const [isAlbum, setIsAlbum] = useState(false);
  const [typed, setTyped] = useState('');
  /** The selected album images while the batch mode is on. */
  const [selected, setSelected] = useState<string[]>();
  // Token 0 stands for the initial load, when the album is still off. Higher tokens refresh with
  // the current query and view.
  useOncePerRequest(String(refreshToken), () => (refreshToken > 0 ? list.refresh(isAlbum) : list.loadFirst({}, false)));
  // The key changes when the page is hidden or shown again. On the first run no records are loaded
  // yet, so this does not compete with the initial load.
  useOncePerRequest(String(shown), () => {
    // A task may have ended after the user left its detail.
    if (shown && list.records.some(record => isActiveStatus(latestRecordTask(record)?.status))) void list.refresh(isAlbum);
  });
  // Must stay below the hooks, which have to run in the same order on each render. The typed text
  // survives this return because its state lives in this component.
  if (list.loading) return <LoadingBlock height="calc(100vh - 250px)" />;

  const records = list.records.filter(record => matches(record, typed));
  // A blank text gives keyword: undefined, which overwrites the previous keyword when the query is
  // merged and so ends the search.
  const search = () => list.loadFirst({ keyword: typed.trim() || undefined }, isAlbum);
  const more = list.hasMore && <LoadMoreButton busyLabel={list.loadingMore && '加载中…'} onClick={() => list.loadMore(isAlbum)} />;

  function body() {
    // Tests the unfiltered list: this text is for a list without any records, while a filter that
    // hides them all is handled by the views below.
    if (list.records.length === 0) return <EmptyBlock icon={<ImageIcon />} text="还没有生成记录" hint="去“创作”页生成第一张图吧" />;
    if (isAlbum) return <ImageAlbum records={records} selected={selected} onSelect={setSelected} below={more} />;
    return (
      <>
        <ImageRecordList records={records} onOpenTask={onOpenTask} />
        {more}
      </>
    );
  }

  return (
    <RecordsLayout
      count={list.total || records.length}
      scope={isEnterpriseAdmin ? list.query.scope : undefined}
      onScope={scope => {
        // The selected ids belong to the old scope's images, so batch mode ends before the new
        // list loads.
        setSelected(undefined);
        void list.loadFirst({ scope }, isAlbum);
      }}
      isAlbum={isAlbum}
      onAlbum={album => {
        setIsAlbum(album);
        setSelected(undefined);
        // Rows may have been loaded with too few images for an album, so entering it starts again
        // from the first page with filling on. Going back to rows keeps what is loaded.
        if (album) void list.loadFirst({}, true);
      }}
      search={typed}
      onSearchText={setTyped}
      onEnter={search}
      actions={
        <>
          <Button variant="outlined" onClick={search}>
            搜索
          </Button>
          {isAlbum && (
            <Button variant={selected ? 'contained' : 'outlined'} onClick={() => setSelected(selected ? undefined : [])}>
              {selected ? '取消批量' : '批量操作'}
            </Button>
          )}
        </>
      }
    >
      {body()}
    </RecordsLayout>
  );
}

/**
 * An empty array here means that the typed text matched nothing, since body handles an empty list
 * first. Records without a task are skipped because there is nothing to open.
 */
function ImageRecordList({ records, onOpenTask }: { records: ImageGenerationRecord[]; onOpenTask(taskId: string): void }) {
  if (records.length === 0) return <EmptyBlock text="没有匹配的任务" />;
  return records.map(record => {
    const task = latestRecordTask(record);
    if (!task) return null;
    const time = formatShortDateTime(record.updatedAt || task.createdAt);
    return (
      <RecordRow
        key={record.id}
        status={task.status}
        cover={<RecordCover task={task} />}
        title={task.templateName || '自由创作'}
        prompt={task.userPrompt || '未填写生成描述'}
        facts={[task.size || task.aspectRatio, `${task.imageCount ?? 1} 张`, task.resolution, time]}
        onOpen={() => onOpenTask(task.id)}
      />
    );
  });
}

/**
 * A result image wins even while the task is still active. Without one, an ended task shows an
 * icon, and an active task a spinner with its progress, where a missing value counts as 0%.
 */
function RecordCover({ task }: { task: ImageGenerationTask }) {
  const url = firstResultImageUrl(task);
  if (url) return <Box component="img" loading="lazy" src={thumbnailUrl(url, 240)} alt="任务封面" sx={cropped} />;
  if (!isActiveStatus(task.status)) return task.status === 'failed' ? <ErrorIcon color="error" /> : <ImageIcon />;
  return (
    <>
      <Spinner />
      <Box sx={note}>{task.progress ?? 0}%</Box>
    </>
  );
}
