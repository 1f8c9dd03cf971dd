/*
 * Shows a video task as playable videos, or as a status card with progress, error and a retry
 * button. `useFollowedTask` polls the server and keeps the latest answer in `kept`, which takes
 * precedence over what the reply said about status, video and error. A retry writes its answer
 * into the same `kept`, which changes the followed id or the settled state and so starts the
 * polling again. Videos that fail to load are left out, and when none remains the status card is
 * shown.
 */
import { useEffect, useState } from 'react';
import type { VideoGenerationTask } from '../../../../common/api/creation';
import { enterpriseApi, newRequestKey } from '../../api';
import {
  Box,
  Button,
  ButtonBase,
  Chip,
  fontSizes,
  oneLine,
  panelRadius,
  Spinner,
  saveErrorOf,
  semanticTones,
  sentenceOf,
  toast,
  uiColors,
} from '../../kit';
import { PlayIcon, toRemoteUrl, VideoIcon } from '../thread';
import type { ChatMediaTask } from './chatMediaTasks';
import type { PreviewMedia } from './MediaPreviewDialog';

interface VideoTaskCardProps {
  task: ChatMediaTask;
  onPreview?(media: PreviewMedia): void;
  /** A paused card doesn't read its task from the server. */
  paused?: boolean;
}

const refreshMs = 3000;

/** Reads a task of this system's own service from the server until its video exists or it has failed. */
function useFollowedTask({ taskId, source, status: ownStatus, outputs }: ChatMediaTask, paused: boolean) {
  const [kept, setKept] = useState<VideoGenerationTask>();
  const [refreshing, setRefreshing] = useState(false);
  // The server's answer comes first, then the status in the reply. With neither, outputs mean the
  // video is done and their absence means it is waiting.
  const status = kept?.status ?? ownStatus ?? (outputs ? 'completed' : 'pending');
  // Completed alone is not enough: while no video address has arrived, the task counts as
  // unsettled and is read again.
  const settled = status === 'failed' || (status === 'completed' && Boolean(kept?.resultVideoUrl || outputs));
  // A retry may answer with a task of another id.
  const followedId = kept?.id ?? taskId;

  useEffect(() => {
    if (source !== 'qiwu' || paused) return;
    // Each run of the effect has its own flag, so an answer that arrives after the id changed or
    // the card paused cannot overwrite newer state.
    let cancelled = false;
    async function refresh() {
      setRefreshing(true);
      try {
        const answer = await enterpriseApi.getVideoGenerationTask(followedId);
        if (!cancelled) setKept(answer.task);
      } catch (error) {
        // A failed read keeps the last known state; while the task is unsettled, the next tick
        // tries again.
        console.warn('[assistant video task] refresh failed', error);
      }
      setRefreshing(false);
    }
    void refresh();
    // A settled task gets the single read above and no timer. That read still matters for a task
    // the reply called failed, since it may have been retried since.
    const timer = settled ? undefined : setInterval(refresh, refreshMs);
    return () => {
      cancelled = true;
      clearInterval(timer);
    };
  }, [followedId, source, paused, settled]);

  // `setKept` is handed out so that a retry can replace the followed task at once instead of
  // waiting for the next poll.
  return { kept, setKept, refreshing, status, followedId };
}

export function VideoTaskCard({ task, onPreview, paused = false }: VideoTaskCardProps) {
  const { kept, setKept, refreshing, status, followedId } = useFollowedTask(task, paused);
  const [retrying, setRetrying] = useState(false);
  const [unplayable, setUnplayable] = useState<string[]>([]);
  const addresses = kept?.resultVideoUrl ? [kept.resultVideoUrl] : (task.outputs?.map(({ url }) => url) ?? []);
  // `unplayable` holds converted addresses, so the conversion has to come before the filter.
  const videos = addresses.map(toRemoteUrl).filter(url => !unplayable.includes(url));
  // The outputs hold raw addresses, so each is converted before it is compared with the first
  // playable video.
  const poster = kept?.resultCoverImageUrl || task.outputs?.find(({ url }) => toRemoteUrl(url) === videos[0])?.coverUrl;

  async function retry() {
    setRetrying(true);
    try {
      // Each press sends a new request key. Storing the answer moves the status away from failed,
      // which brings the timer back.
      setKept((await enterpriseApi.retryVideoGenerationTask(followedId, newRequestKey())).task);
      toast.success('视频任务已重新提交');
    } catch (error) {
      // When only the response was lost, the task is running again and a second retry would be refused.
      const current = await enterpriseApi.getVideoGenerationTask(followedId).catch(() => undefined);
      // A task that is no longer failed is taken as a successful retry, without an error message.
      // Otherwise the wording depends on whether the server could be read just now: `sentenceOf`
      // if it answered, `saveErrorOf` if it didn't.
      if (current && current.task.status !== 'failed') setKept(current.task);
      else toast.error((current ? sentenceOf : saveErrorOf)(error, '重新生成失败'));
    }
    setRetrying(false);
  }

  if (videos.length > 0) {
    const seconds = task.durationSeconds ?? kept?.durationSeconds;
    return (
      <Box sx={cardLook}>
        {videos.map(url => (
          <ButtonBase key={url} aria-label="播放视频" onClick={() => onPreview?.({ type: 'video', url })} sx={playerLook}>
            <video
              src={url}
              poster={poster && toRemoteUrl(poster)}
              muted
              preload="metadata"
              onError={() => setUnplayable(known => [...known, url])}
            />
            <PlayIcon />
          </ButtonBase>
        ))}
        <Title task={task} fallback="视频生成完成" />
        <Box sx={captionLook}>{[task.resolution ?? kept?.resolution, seconds && `${seconds}秒`].filter(Boolean).join(' · ')}</Box>
      </Box>
    );
  }

  const failed = status === 'failed';
  // Once the server has answered, its message counts even when empty, so an old error from the
  // reply disappears after a retry.
  const errorMessage = kept ? kept.errorMessage : task.errorMessage;
  // `completed` gets here only without a playable video: no address is known yet, or each one
  // failed to load.
  const statusLines = {
    failed: '生成失败',
    running: `生成中 · ${kept?.progress ?? task.progress ?? 0}%`,
    completed: '视频暂时无法播放',
    pending: '排队中',
  };
  // The icon fills the first column across two rows; the `n + 2` rule puts everything after it in
  // the second column, however many lines there are.
  return (
    <Box
      sx={{ ...cardLook, gridTemplateColumns: '28px minmax(0, 1fr)', alignItems: 'center', '& > *:nth-of-type(n + 2)': { gridColumn: 2 } }}
    >
      <Box sx={{ gridRow: 'span 2', color: failed ? semanticTones.error.main : uiColors.subtle }}>
        {refreshing && !failed ? <Spinner /> : <VideoIcon />}
      </Box>
      <Title task={task} fallback="视频生成任务" />
      <Box sx={captionLook}>{statusLines[status]}</Box>
      {errorMessage && <Box sx={{ ...captionLook, color: semanticTones.error.main }}>{errorMessage}</Box>}
      {failed && task.source === 'qiwu' && (kept?.retryable ?? task.retryable) && (
        <div>
          <Button variant="outlined" disabled={retrying} onClick={retry}>
            {retrying ? '提交中…' : '重新生成'}
          </Button>
        </div>
      )}
    </Box>
  );
}

function Title({ task, fallback }: { task: ChatMediaTask; fallback: string }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
      <Box sx={{ ...oneLine, fontSize: 13, fontWeight: 600 }}>{task.templateName || fallback}</Box>
      {task.templateType === 'same-style' && <Chip label="做同款" />}
    </Box>
  );
}

const captionLook = { fontSize: fontSizes.caption, color: uiColors.subtle, overflowWrap: 'anywhere' } as const;
const cardLook = {
  display: 'grid',
  gap: 0.5,
  width: 240,
  p: 1,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
} as const;
const playerLook = {
  overflow: 'hidden',
  borderRadius: '6px',
  backgroundColor: uiColors.textStrong,
  '& video': { width: '100%', height: 136, objectFit: 'cover' },
  '& svg': { position: 'absolute', fontSize: 40, color: uiColors.surface },
} as const;
