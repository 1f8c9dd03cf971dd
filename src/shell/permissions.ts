import { desktopCapturer, shell, systemPreferences } from 'electron';
import type { PermissionRecord } from '../../common/bridge/index';

const settings = 'x-apple.systempreferences:com.apple.preference.security?';

/** The system permissions granted to the application. Only macOS requires any. */
export function getPermissions(): PermissionRecord {
  if (process.platform !== 'darwin') return { platform: process.platform, screenRecording: 'granted', accessibility: true };
  const query = <Value>(ask: () => Value, otherwise: Value) => {
    try {
      return ask();
    } catch {
      return otherwise;
    }
  };
  return {
    platform: 'darwin',
    screenRecording: query<PermissionRecord['screenRecording']>(() => systemPreferences.getMediaAccessStatus('screen'), 'unknown'),
    accessibility: query(() => systemPreferences.isTrustedAccessibilityClient(false), false),
  };
}

/** Puts the application into the system's list and opens the page where the user allows it. */
export async function openPermission(which: unknown) {
  if (process.platform !== 'darwin') return;
  try {
    if (which === 'accessibility') systemPreferences.isTrustedAccessibilityClient(true);
    else await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } });
  } catch {
    // the user can still add the application by hand
  }
  void shell.openExternal(settings + (which === 'accessibility' ? 'Privacy_Accessibility' : 'Privacy_ScreenCapture'));
}
