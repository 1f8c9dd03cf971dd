/*
 * Asks the user for camera or microphone access on behalf of one native page. A request from the
 * main process sets `mediaType`, which both opens the dialog and chooses its text; clearing it
 * closes the dialog. Allowing passes the request on to the system, and the result is shown as a
 * toast.
 */
import { useEffect, useState } from 'react';
import { Button, ConfirmDialog, toast, useFrozenView } from '../../kit';
import { qiwu } from '../desktop';

const devices: Record<string, string> = { camera: '摄像头', microphone: '麦克风' };

/** Opens when the native page requests a device that the system has not granted. */
export function MediaPermissionDialog({ viewId, name }: { viewId: string; name: string }) {
  const [mediaType, setMediaType] = useState<string>();
  const [busy, setBusy] = useState(false);
  const visible = useFrozenView('media-permission', mediaType !== undefined);
  useEffect(
    () =>
      qiwu?.browser.onMediaPermissionRequired(request => {
        // Requests of other views, and for devices without a label above, are ignored.
        if (request.navId === viewId && devices[request.mediaType]) setMediaType(request.mediaType);
      }),
    [viewId],
  );
  if (!mediaType) return null;
  const device = devices[mediaType];
  const close = () => setMediaType(undefined);

  async function allow() {
    setBusy(true);
    try {
      const answer = await qiwu?.browser.requestNavMediaPermission(mediaType!);
      // After a refusal or an error the dialog stays open, so the user can try again or cancel.
      if (answer?.granted) {
        toast.success(`${device}权限已开启，请回到网页重试`);
        close();
      } else toast.info('系统未授予权限，请在系统设置中开启后重试');
    } catch {
      toast.error('无法请求系统权限，请在系统设置中手动开启');
    } finally {
      setBusy(false);
    }
  }
  return (
    <ConfirmDialog
      open={visible}
      title={`允许网页使用${device}？`}
      message={`“${name}”正在请求${device}权限。开启后，该网页即可使用对应设备；系统会显示授权提示。`}
      loading={busy}
      onCancel={close}
      actions={
        <>
          <Button color="inherit" disabled={busy} onClick={close}>
            暂不允许
          </Button>
          <Button variant="contained" disabled={busy} onClick={allow}>
            {busy ? '正在开启…' : '开启权限'}
          </Button>
        </>
      }
    />
  );
}
