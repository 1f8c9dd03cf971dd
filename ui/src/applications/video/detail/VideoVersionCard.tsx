/*
 * Draws one version of a video task: the result area, and for a generation also the references and
 * prompt it was made from. The result area shows a failure panel, a waiting state or the playable
 * video, depending on the URL and the status. The card keeps no state of its own; what the user
 * does goes to the parent through callbacks, except a download, which starts here.
 */
import { isActiveStatus } from '../../../api/creation';
import {
  Box,
  Button,
  ButtonBase,
  Divider,
  DownloadIcon,
  downloadFile,
  ErrorIcon,
  RefreshIcon,
  Spinner,
  semanticTones,
  uiColors,
} from '../../../kit';
import {
  AddToLibraryIcon,
  centred,
  column,
  HistoryCard,
  mediaBox,
  note,
  overlay,
  PlayIcon,
  ReferenceTile,
  row,
} from '../../../shared/media/creation';
import { ImageActionButton } from '../../../shared/media/ImageActionButton';
import type { PreviewMedia } from '../../../shared/media/MediaPreviewDialog';
import { PromptBlock } from '../../../shared/thread';
import { EraseSubtitlesIcon, VideoIcon } from '../icons';
import { PlayMark, VideoStill } from '../VideoStill';
import { coverOf, referencePictures } from '../videoRecords';
import { isErase, type VideoVersion } from './useVersions';

interface VideoVersionCardProps {
  version: VideoVersion;
  current: boolean;
  /**
   * The detail view passes the same flag to every card, so erase, redo and retry are disabled on
   * all of them together.
   */
  busy: boolean;
  /** A same-style template's reference video is the template's own example. */
  hideReferenceVideo: boolean;
  onPreview(videoUrl: string): void;
  onPreviewReference(media: PreviewMedia): void;
  onSave(): void;
  onErase(): void;
  onRedo(): void;
  onRetry(): void;
}

/**
 * An erase result leaves out the references and prompt. On narrow screens the video takes the full
 * width and the references follow below it; from sm up it is 300 pixels wide with the references
 * beside it.
 */
export function VideoVersionCard(props: VideoVersionCardProps) {
  const { version, current } = props;
  return (
    <HistoryCard task={version} label={version.label} current={current}>
      <Box sx={{ display: 'flex', flexDirection: { xs: 'column', sm: 'row' }, gap: 2 }}>
        <Box sx={{ ...mediaBox, gap: 1, width: { xs: '100%', sm: 300 }, aspectRatio: '9 / 16' }}>
          <VersionResult {...props} />
        </Box>
        {!isErase(version) && <VideoVersionReferences {...props} />}
      </Box>
    </HistoryCard>
  );
}

/**
 * The URL counts before the status: a version with a video shows it whatever its status, and the
 * failure panel appears only for a failed version without one.
 */
function VersionResult(props: VideoVersionCardProps) {
  const { version, busy, onPreview, onSave, onErase, onRedo } = props;
  const { status, resultVideoUrl: url } = version;
  if (!url && status === 'failed') return <VideoFailurePanel {...props} />;
  if (!url)
    return (
      <>
        {isActiveStatus(status) ? <Spinner /> : <PlayIcon color="disabled" />}
        {isErase(version) ? '正在去除字幕…' : '正在生成视频…'}
      </>
    );
  // The action buttons are siblings of the play button, not its children, because buttons may not
  // be nested in HTML. A click on an action therefore doesn't bubble into the preview.
  return (
    <>
      <ButtonBase aria-label="播放视频" onClick={() => onPreview(url)} sx={{ ...overlay, ...centred }}>
        <VideoStill url={url} poster={coverOf(version)} />
        <PlayMark />
      </ButtonBase>
      <Box sx={{ ...row, gap: 0.5, position: 'absolute', right: 8, bottom: 8 }}>
        <ImageActionButton title="下载" icon={<DownloadIcon />} onClick={() => downloadFile(url)} />
        <ImageActionButton title="加入资料库" icon={<AddToLibraryIcon />} onClick={onSave} />
        {!isErase(version) && (
          <>
            <ImageActionButton title="去字幕" icon={<EraseSubtitlesIcon />} disabled={busy} onClick={onErase} />
            <ImageActionButton title="重做" icon={<RefreshIcon />} disabled={busy} onClick={onRedo} />
          </>
        )}
      </Box>
    </>
  );
}

/**
 * The message is a fallback for a version without its own errorMessage; title and refund are shown
 * in either case.
 */
const failureTexts = {
  generation: { title: '很抱歉，这次视频没生成好', message: '视频生成失败，请调整素材或描述后重新生成', refund: '本次生成算力已返还' },
  erase: { title: '很抱歉，这次字幕没有去除成功', message: '字幕擦除失败，请稍后重试', refund: '本次字幕擦除算力已返还' },
};

/**
 * Only a failed generation can be retried here, not a failed erase. The retry button disappears
 * only when retryable is exactly false, so a version that lacks the field can still be retried.
 */
function VideoFailurePanel({ version, busy, onRetry }: VideoVersionCardProps) {
  const { title, message, refund } = failureTexts[isErase(version) ? 'erase' : 'generation'];
  return (
    <Box sx={{ ...overlay, ...centred, gap: 1, p: 3, textAlign: 'center', backgroundColor: semanticTones.error.light }}>
      <ErrorIcon color="error" fontSize="large" />
      <Box sx={{ fontWeight: 600, color: uiColors.textStrong }}>{title}</Box>
      <Box sx={{ color: uiColors.muted, overflowWrap: 'anywhere' }}>{version.errorMessage || message}</Box>
      <Box sx={note}>{refund}</Box>
      {!isErase(version) && version.retryable !== false && (
        <Button variant="contained" disabled={busy} onClick={onRetry}>
          {busy ? '重新生成中...' : '重新生成'}
        </Button>
      )}
    </Box>
  );
}

/** Beside the video it takes the video's height, and the prompt scrolls. */
function VideoVersionReferences({ version, hideReferenceVideo, onPreviewReference }: VideoVersionCardProps) {
  // At most nine pictures are shown: of twelve, the last three are left out. The names serve as
  // React keys, so they must differ within a version.
  const pictures = referencePictures(version).slice(0, 9);
  // A hidden video doesn't count for the divider either, so without pictures the prompt then
  // stands alone.
  const videoUrl = hideReferenceVideo ? undefined : version.referenceVideoUrl;
  // From sm up the inner column is positioned absolutely, so its content adds nothing to the row's
  // height and the video alone sets it. Below sm it stays in the normal flow and grows with its
  // content.
  return (
    <Box sx={{ position: 'relative', flex: 1, minWidth: 0 }}>
      <Box sx={{ ...column, gap: 1, position: { sm: 'absolute' }, inset: 0 }}>
        {pictures.length > 0 && (
          <>
            <Box sx={note}>参考图片</Box>
            <Box sx={{ ...row, flexWrap: 'wrap' }}>
              {pictures.map(picture => (
                <ReferenceTile
                  key={picture.name}
                  {...picture}
                  captioned
                  onClick={() => onPreviewReference({ type: 'image', ...picture })}
                />
              ))}
            </Box>
          </>
        )}
        {videoUrl && (
          <>
            <Box sx={note}>参考视频</Box>
            <ButtonBase
              aria-label="预览参考视频"
              onClick={() => onPreviewReference({ type: 'video', url: videoUrl, name: '参考视频' })}
              sx={{ ...mediaBox, width: 64, height: 64 }}
            >
              <VideoStill url={videoUrl} />
              <PlayMark Icon={VideoIcon} />
            </ButtonBase>
          </>
        )}
        {(pictures.length > 0 || videoUrl) && <Divider />}
        <PromptBlock content={version.prompt} emptyText="未输入提示词" fillHeight />
      </Box>
    </Box>
  );
}
