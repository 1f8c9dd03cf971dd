/*
 * Lets the user pick finished videos for one of four batch actions and carries that action out.
 * The picked versions go to run: a download starts here, a library save is handed to the parent,
 * and erasing or redoing goes through the version actions, whose outcome decides whether the
 * dialog closes.
 */
import { Box, downloadFiles, thumbnailUrl } from '../../../kit';
import { captionBand, contained, MediaPickDialog } from '../../../shared/media/creation';
import { PlayMark, VideoStill } from '../VideoStill';
import { coverOf } from '../videoRecords';
import { useVersionActions, type VideoVersion } from './useVersions';

const texts = {
  download: { title: '选择要下载的视频', confirmText: '下载所选视频', hint: '选择需要下载的视频，可多选。' },
  library: { title: '选择要加入资料库的视频', confirmText: '加入资料库', hint: '选择需要加入资料库的视频，可多选。' },
  subtitle: { title: '选择要去字幕的视频', confirmText: '开始去字幕', hint: '选择需要去除字幕的视频，可多选。' },
  redo: { title: '选择要重做的视频', confirmText: '开始重做', hint: '选择需要重做的视频，将按原配置重新生成。' },
};
export type VideoBatchAction = keyof typeof texts;

interface VideoBatchDialogProps {
  action: VideoBatchAction;
  /** Finished versions. */
  candidates: VideoVersion[];
  /**
   * Called once an erase or redo request has ended, also when it failed.
   */
  reload(): Promise<void>;
  onSave(versions: VideoVersion[]): void;
  onClose(): void;
}

/** Chooses the videos of a batch action and runs it. After a failure it stays open, and a retry continues with the failed video. */
export function VideoBatchDialog({ action, candidates, reload, onSave, onClose }: VideoBatchDialogProps) {
  const { erase, redo, busy } = useVersionActions(reload);

  async function run(chosen: VideoVersion[]) {
    // Neither a download nor a library save is awaited, so the dialog closes at once for both. A
    // redo needs whole versions to rebuild their requests, while erasing needs only their ids.
    if (action === 'download')
      void downloadFiles(
        chosen.map(version => version.resultVideoUrl!),
        '条视频',
      );
    else if (action === 'library') onSave(chosen);
    else if (!(await (action === 'redo' ? redo(chosen) : erase(chosen.map(({ id }) => id)))).ok) return;
    onClose();
  }

  return (
    <MediaPickDialog
      {...texts[action]}
      items={candidates}
      unit="个视频"
      aspectRatio="9 / 16"
      busy={busy}
      drawItem={version => (
        <>
          {coverOf(version) ? (
            <Box component="img" src={thumbnailUrl(coverOf(version), 320)} alt={version.label} sx={contained} />
          ) : (
            <VideoStill url={version.resultVideoUrl!} />
          )}
          <PlayMark />
          <Box sx={{ ...captionBand, inset: '0 0 auto', py: 0.75 }}>{version.label}</Box>
        </>
      )}
      onClose={onClose}
      onConfirm={run}
    />
  );
}
