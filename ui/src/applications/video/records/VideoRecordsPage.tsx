/*
 * Lists video tasks as rows or as an album of tiles, narrowed by a search text. The tasks, scope,
 * mode and paging come from lists, and the page itself holds only the search text. A row opens its
 * task, while a tile plays the video if there is one. Both use the same thumbnail, which falls
 * back from cover to video still to an icon or spinner.
 */
import { useState } from 'react';
import { isActiveStatus, type VideoGenerationTask } from '../../../api/creation';
import { Box, Button, brandColor, EmptyBlock, oneLine, Spinner, thumbnailUrl } from '../../../kit';
import {
  asButton,
  contained,
  GenerationStatusChip,
  LoadMoreButton,
  mediaBox,
  note,
  PlayIcon,
  panel,
  RecordRow,
  RecordsLayout,
  row,
  tileGrid,
} from '../../../shared/media/creation';
import { formatShortDateTime } from '../../../shared/media/generationRecords';
import { promptSummary } from '../script/storyboard';
import type { VideoLists } from '../useVideoLists';
import { PlayMark, VideoStill } from '../VideoStill';
import { coverOf, secondsText } from '../videoRecords';

interface TaskActions {
  onOpen(task: VideoGenerationTask): void;
  onPreview(videoUrl: string): void;
}

export function VideoRecordsPage({
  lists,
  isEnterpriseAdmin,
  ...actions
}: TaskActions & { lists: VideoLists; isEnterpriseAdmin: boolean }) {
  const [search, setSearch] = useState('');
  // Searches only the tasks loaded so far, ignoring case. Prompt and template name are joined by a
  // space, so prompt "Red Car" with template "Ad" becomes "red car ad" and matches "CAR". Missing
  // values count as empty text, and an empty search keeps every task.
  const shown = lists.tasks.filter(task => `${task.prompt ?? ''} ${task.templateName ?? ''}`.toLowerCase().includes(search.toLowerCase()));
  const isAlbum = lists.mode === 'gallery';
  // The unfiltered list decides the text: if tasks are loaded, an empty result is due to the
  // search; otherwise there are no records to show.
  const emptyTexts =
    lists.tasks.length > 0 ? { text: '没有匹配的视频记录' } : { text: '还没有视频生成记录', hint: '去“创作”页生成第一个视频吧' };
  // The refresh button wraps loadVideoApp in an arrow function, so that the click event isn't
  // passed in the place where onScope passes a scope.
  return (
    <RecordsLayout
      count={lists.tasks.length}
      scope={isEnterpriseAdmin ? lists.scope : undefined}
      onScope={lists.loadVideoApp}
      isAlbum={isAlbum}
      onAlbum={album => lists.setMode(album ? 'gallery' : 'tasks')}
      search={search}
      onSearchText={setSearch}
      actions={
        <Button variant="outlined" onClick={() => lists.loadVideoApp()}>
          刷新
        </Button>
      }
    >
      {shown.length === 0 && <EmptyBlock icon={<PlayIcon />} {...emptyTexts} />}
      {isAlbum ? (
        <VideoAlbum tasks={shown} {...actions} />
      ) : (
        shown.map(task => (
          <RecordRow
            key={task.id}
            status={task.status}
            cover={<VideoTaskThumbnail task={task} />}
            title={task.templateName || '视频生成'}
            prompt={promptSummary(task.prompt) || '未填写视频描述'}
            facts={[task.aspectRatio, secondsText(task.durationSeconds), task.resolution, formatShortDateTime(task.createdAt)]}
            onOpen={() => actions.onOpen(task)}
          />
        ))
      )}
      {lists.hasMore && <LoadMoreButton busyLabel={lists.loadingMore && '正在加载…'} onClick={lists.loadMoreVideoTasks} />}
    </RecordsLayout>
  );
}

/**
 * Tasks with neither a video nor a cover are left out, so the album can show fewer tiles than the
 * count above it. A tile with only a cover opens the task, since there is nothing to play.
 */
function VideoAlbum({ tasks, onOpen, onPreview }: TaskActions & { tasks: VideoGenerationTask[] }) {
  return (
    <Box sx={tileGrid(240)}>
      {tasks
        .filter(task => task.resultVideoUrl || coverOf(task))
        .map(task => (
          <Box
            key={task.id}
            aria-label="查看视频"
            {...asButton(() => (task.resultVideoUrl ? onPreview(task.resultVideoUrl) : onOpen(task)))}
            sx={{ ...panel, overflow: 'hidden', cursor: 'pointer', '&:hover': { borderColor: brandColor.main } }}
          >
            <Box sx={{ ...mediaBox, aspectRatio: '16 / 9', borderRadius: 0 }}>
              <VideoTaskThumbnail task={task} />
            </Box>
            <Box sx={{ ...row, p: 1.25 }}>
              <Box sx={{ ...oneLine, flex: 1 }}>{task.templateName || promptSummary(task.prompt) || '视频生成'}</Box>
              <GenerationStatusChip status={task.status} />
            </Box>
          </Box>
        ))}
    </Box>
  );
}

/**
 * A cover is preferred even when the video exists, and album and rows then load it lazily as an
 * image.
 */
function VideoTaskThumbnail({ task }: { task: VideoGenerationTask }) {
  const cover = coverOf(task);
  if (cover) return <Box component="img" loading="lazy" src={thumbnailUrl(cover, 480)} alt="视频封面" sx={contained} />;
  if (task.resultVideoUrl)
    return (
      <>
        <VideoStill url={task.resultVideoUrl} />
        <PlayMark />
      </>
    );
  // Reached only without cover and video. An ended task gets a still icon, red after a failure, so
  // the spinner is left for active ones.
  if (!isActiveStatus(task.status)) return <PlayIcon color={task.status === 'failed' ? 'error' : 'disabled'} />;
  return (
    <>
      <Spinner />
      <Box sx={note}>生成中</Box>
    </>
  );
}
