/*
 * Offers one app version for download and installation, with a single main button whose meaning
 * follows the update state. That state arrives from the desktop bridge by push, by one read on
 * mount and as the answers to the calls made here, and all of them write `state`. Failures caught
 * here are kept apart in `localError` and `failed`. Each render derives the mode from these:
 * manual reinstall, install or download, and the label, disabled flag, handler and caption follow
 * from it. Without the bridge nothing is subscribed and a press has no lasting effect.
 */
import { useEffect, useState } from 'react';
import type { UpdateInfo, UpdateState } from '../../../../common/bridge';
import { qiwu } from '../../host/desktop';
import { Box, Button, fontSizes, LinearProgress, NoticeAlert, sentenceOf, uiColors } from '../../kit';

interface UpdateControlProps {
  /** A newer version. */
  update: UpdateInfo;
  fullWidth?: boolean;
  onShowNotes?(): void;
}

const phases: Record<NonNullable<UpdateState['installPhase']>, string> = {
  verifying: '正在校验安装包',
  copying: '正在复制新版本',
  finalizing: '正在完成安装',
  restarting: '正在重新启动',
};
const reinstall = '更新遇到问题，请卸载后重新安装';

/** Downloads and installs a version; the main process reports the progress. */
export function UpdateControl({ update, fullWidth = false, onShowNotes }: UpdateControlProps) {
  const [state, setState] = useState<Partial<UpdateState>>({});
  const [localError, setLocalError] = useState('');
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    if (!qiwu) return;
    // A push that arrives before the first read is answered is the newer news, so the late answer
    // is dropped. The cleanup sets the flag too, which keeps an answer from being stored after
    // unmount.
    let pushed = false;
    const stop = qiwu.onUpdateState(next => {
      pushed = true;
      setState(next);
    });
    qiwu.getUpdateState().then(
      next => !pushed && next && setState(next),
      () => {}, // the next push delivers the state
    );
    return () => {
      pushed = true;
      stop();
    };
  }, []);

  const { latestVersion = '', downloadUrl } = update;
  const downloading = state.status === 'downloading';
  // The versions must match: if 1.2.0 is downloaded while `update` offers 1.3.0, the button offers
  // the download of 1.3.0 instead of an install.
  const downloaded = state.status === 'downloaded' && state.version === latestVersion;
  const installing = state.status === 'installing';
  // Manual mode wins over the other modes below, and its fixed text replaces `state.error`. Only
  // `localError`, such as a link that didn't open, is shown before it.
  const manual = failed || state.recoverable === true;
  const error = localError || (manual ? reinstall : state.error);
  // An unknown percentage stays undefined, which makes the bar indeterminate and drops the number
  // from the label; 0 still counts as known. 41.6 becomes 42.
  const percent = state.percent === undefined ? undefined : Math.round(state.percent);

  async function download() {
    setLocalError('');
    setFailed(false);
    try {
      const next = await qiwu?.downloadUpdate(update);
      if (next) setState(next);
    } catch (failure) {
      setLocalError(sentenceOf(failure, '下载失败，请重试'));
    }
  }
  async function install() {
    setLocalError('');
    // Switches to installing before the main process answers, so the button is disabled against a
    // second press at once. Clearing the phase keeps one left from an earlier attempt from being
    // shown.
    setState(now => ({ ...now, status: 'installing', error: undefined, installPhase: undefined }));
    try {
      const next = await qiwu?.installUpdate();
      // An answer without a `status` is ignored; the view then stays at installing until a push
      // changes it.
      if (next && typeof next === 'object' && 'status' in next) setState(next as UpdateState);
    } catch {
      // Leaves the installing state so that the progress display goes away; `failed` then turns
      // the button into the manual download.
      setState(now => ({ ...now, status: 'downloaded' }));
      setFailed(true);
    }
  }
  async function downloadByHand() {
    setLocalError('');
    await qiwu?.openExternal(downloadUrl ?? '').catch(() => setLocalError('无法打开下载链接，请稍后重试'));
  }

  const [label, disabled, run] = manual
    ? (['点击下载安装包', !downloadUrl, downloadByHand] as const)
    : downloaded || installing
      ? ([installing ? '正在启动安装…' : `安装并重启 v${state.version || latestVersion}`, installing, install] as const)
      : ([
          downloading ? (percent === undefined ? '下载中…' : `下载中 ${percent}%`) : `下载 v${latestVersion}`,
          downloading || !downloadUrl,
          download,
        ] as const);
  const caption = manual
    ? '下载后请先卸载当前版本，再打开安装包重新安装。'
    : downloaded || installing
      ? '安装时应用会自动退出，完成后重新打开，无需拖动安装包或手动关闭应用。'
      : undefined;

  return (
    <Box sx={{ display: 'grid', gap: 1.25, width: '100%', maxWidth: fullWidth ? undefined : 480 }}>
      {error && <NoticeAlert severity="error">{error}</NoticeAlert>}
      {downloading && (
        <LinearProgress aria-label="正在下载更新" variant={percent === undefined ? 'indeterminate' : 'determinate'} value={percent} />
      )}
      {installing && (
        <Box sx={{ display: 'grid', gap: 0.75 }}>
          <Box sx={{ display: 'flex', justifyContent: 'space-between', fontSize: fontSizes.caption, color: uiColors.muted }}>
            <span>{state.installPhase ? phases[state.installPhase] : '正在准备安装'}</span>
            <span>{state.installPhase === 'restarting' ? '即将打开新版本' : '请勿退出应用'}</span>
          </Box>
          <LinearProgress aria-label="正在校验并安装更新" />
        </Box>
      )}
      <Box sx={{ display: 'flex', gap: 1 }}>
        <Button variant="contained" size="large" fullWidth={fullWidth} disabled={disabled} onClick={run}>
          {label}
        </Button>
        {onShowNotes && (
          <Button variant="outlined" size="large" color="inherit" onClick={onShowNotes}>
            更新说明
          </Button>
        )}
      </Box>
      {caption && <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{caption}</Box>}
    </Box>
  );
}
