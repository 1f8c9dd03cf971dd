import { useEffect, useState } from 'react';
import type { UpdateInfo } from '../../../common/bridge';
import { onUpdateAvailable, qiwu } from '../host/desktop';
import { Box, Dialog, ForwardIcon, fontSizes, forgetEdits, radii, UpdateIcon, uiColors } from '../kit';
import { UpdateControl } from '../shared/update/UpdateControl';

/** A mandatory update; once reported, it is kept until the page reloads. */
export function useForcedUpdate(): UpdateInfo | undefined {
  const [update, setUpdate] = useState<UpdateInfo>();
  useEffect(() => {
    const stop = onUpdateAvailable(next => {
      if (next.forceUpdate && next.current && next.downloadUrl) setUpdate({ ...next, latestVersion: next.latestVersion ?? '' });
    });
    qiwu?.getForcedUpdate().then(
      next => next?.current && next.latestVersion && setUpdate(known => known ?? next),
      () => {}, // the next check announces it
    );
    return stop;
  }, []);
  return update;
}

/** Blocks the whole window until the new version is installed. */
export function ForcedUpdateDialog({ update }: { update?: UpdateInfo }) {
  useEffect(() => {
    // The dialog covers every question, and nothing behind it can be saved any more.
    if (update) forgetEdits();
  }, [update]);
  if (!update) return null;
  const { current, latestVersion, notes } = update;
  return (
    <Dialog
      open
      aria-labelledby="forced-update-title"
      maxWidth={false}
      sx={{ zIndex: 2147483647 }}
      slotProps={{ paper: { sx: { width: 500, maxWidth: 'calc(100vw - 40px)', m: 0 } } }}
    >
      <Box sx={{ display: 'grid', gap: 2, p: 3.5 }}>
        <Box
          aria-hidden
          sx={{
            display: 'grid',
            placeItems: 'center',
            width: 52,
            height: 52,
            borderRadius: `${radii.overlay}px`,
            color: 'primary.contrastText',
            backgroundColor: 'primary.main',
          }}
        >
          <UpdateIcon />
        </Box>
        <Box>
          <Box
            component="h2"
            id="forced-update-title"
            sx={{ m: 0, fontSize: fontSizes.heading, fontWeight: 600, color: uiColors.textStrong }}
          >
            需要更新后才能继续使用
          </Box>
          <Box sx={{ mt: 0.5, color: uiColors.muted }}>
            请更新至 <Emphasis>v{latestVersion}</Emphasis> 后开始使用。
          </Box>
        </Box>
        <Box
          sx={{
            display: 'flex',
            alignItems: 'center',
            justifyContent: 'space-between',
            px: 2,
            py: 1.5,
            border: `1px solid ${uiColors.border}`,
            borderRadius: `${radii.panel}px`,
          }}
        >
          <Version caption="当前版本" version={current} />
          <ForwardIcon aria-hidden sx={{ color: uiColors.subtle }} />
          <Box sx={{ textAlign: 'right', color: 'primary.main' }}>
            <Version caption="最新版本" version={latestVersion ?? ''} />
          </Box>
        </Box>
        {notes && (
          <Box
            data-update-notes=""
            sx={{
              maxHeight: 200,
              p: 1.5,
              overflowY: 'auto',
              whiteSpace: 'pre-wrap',
              color: uiColors.muted,
              backgroundColor: uiColors.canvas,
              borderRadius: `${radii.panel}px`,
            }}
          >
            {notes}
          </Box>
        )}
        <UpdateControl update={{ ...update, hasUpdate: true, forceUpdate: true }} fullWidth />
      </Box>
    </Dialog>
  );
}

const Emphasis = ({ children }: { children: React.ReactNode }) => (
  <Box component="strong" sx={{ color: 'primary.main' }}>
    {children}
  </Box>
);

const Version = ({ caption, version }: { caption: string; version: string }) => (
  <Box>
    <Box sx={{ fontSize: fontSizes.caption }}>{caption}</Box>
    <Box sx={{ fontWeight: 600 }}>v{version}</Box>
  </Box>
);
